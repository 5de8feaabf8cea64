// Collects what agents want of neighbour cache files into one configuration.
//
// A request names a file and says whether neighbours are to be written to it or restored from it; each raise of its
// opCount asks for one more run, which is over when the status has the same count (Model/ArpFile.h). Every requester
// has an input of its own in the directory "arp/file/input/config", this agent one named "zdu".
//
// What is merged for a file depends on its name alone: the first input that has a request for it supplies it, the
// agent's own before all others; when none has, it goes. An input that goes leaves its requests until the next start.
// So do these machines when they end: a restarted agent finds what has been done.
#pragma once

#include "Kuv/Dir.h"
#include "Kuv/StateMachine.h"
#include "Model/ArpFile.h"

namespace Arp::File {
class InputSelector;

// Follows one input.
class ConfigReactor : public Kuv::StateMachine {
 public:
  struct Inputs {
    InputSelector* selector;  // the owner
    Ptr<Input::Config const> inputConfig;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ConfigReactor(Inputs inputs);

 private:
  void handleFileEntry(String const& fileName, Ptr<Entry> const& old);
  void follow(String const& fileName);
};

class InputSelector : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<Kuv::Dir const> inputDir;
    Ptr<Input::Config const> fileInputConfigLocal;  // the agent's own
    Ptr<Config> config;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit InputSelector(Inputs inputs);
  void merge(String const& fileName);
  KUV_CHILDREN(String, ConfigReactor, fileConfigReactor)

 private:
  void handleInput(String const& name);
  void follow(String const& name);
  void mergeAll();
  Ptr<Entry const> request(String const& fileName) const;
};

}  // namespace Arp::File
