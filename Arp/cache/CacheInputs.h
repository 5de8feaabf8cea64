// The inputs that all state machines for cache files need.
#pragma once

#include "Arp/input/InputRoot.h"
#include "Arp/view/CommonData.h"
#include "Model/ArpTable.h"
#include "Model/Ip.h"

namespace Arp {

struct CacheInputs {
  Ptr<Table::Status const> arpQuarm;
  Ptr<Vrf::VrfIdMap::NameToIdMapWrapper const> vrfNameToIdMapWrapper;
  Ptr<Ip::Status const> ipStatus;
  Ptr<Ip6::Status const> ip6Status;
  Ptr<Input::ConfigLookupHelper const> inputConfigLookupHelper;
  Ptr<Ip::AllVrfStatusLocal const> allVrfStatusLocal;
  Ptr<CommonData> arpCommonData;
  Ptr<Kuv::Clock const> clock;
  bool standbyMode = false;
  bool operator==(CacheInputs const&) const = default;
};

}  // namespace Arp
