// Takes the place of the agent in tests of the input pipeline: provides its inputs, and creates its root.
#pragma once

#include "Arp/input/InputRoot.h"

namespace Arp::Input {

struct Core {
  Ptr<Kuv::Dir> const writers = Pelmo::make<Kuv::Dir>(), local = Pelmo::make<Kuv::Dir>();
  Ptr<InputStatus> const status = Pelmo::make<InputStatus>();
  Ptr<InputConfig> const proxy = Pelmo::make<InputConfig>(), resolution = Pelmo::make<InputConfig>();
  Ptr<L3::Intf::StatusDir> const intfs = Pelmo::make<L3::Intf::StatusDir>();
  Ptr<Interface::AllIntfStatusDir> const devices = Pelmo::make<Interface::AllIntfStatusDir>();
  Ptr<Lib::NeighborResolution::Config::SourceRoot> const neighbors =
      Pelmo::make<Lib::NeighborResolution::Config::SourceRoot>();
  Ptr<ReadyStatus> ready;
  Ptr<Root> root;

  // The same objects are fields and members of `local`, so the root gets them both directly and
  // through the directory. Their sources must differ from 0 to be published.
  Core() {
    proxy->sourceIs(93);
    resolution->sourceIs(190);
    local->entityPtrIs("proxy", Ptr<Kuv::Entity>(proxy));
    local->entityPtrIs("neighborResolution", Ptr<Kuv::Entity>(resolution));
  }
  // Separate from the constructor, so that a test can fill the inputs first. A second call starts
  // with a new ready flag but keeps the other objects, and makes the new root before it drops the
  // old one.
  void create() {
    ready = Pelmo::make<ReadyStatus>();
    root = Pelmo::make<Root>({writers, local, status, proxy, intfs, devices, neighbors, resolution, ready});
  }
};

}  // namespace Arp::Input
