// Preserves the neighbours across a hitless reload, in which the software restarts while the hardware continues to
// forward.
//
//   saving       shutdown stage "NetworkAgentShutdown": the neighbour table is written to a separate file. If that file
//                still contains neighbours of the last reload that haven't been restored, it is kept instead
//   announcing   the file is complete, or couldn't be written. The switch announces its own addresses to each
//                neighbour, and to all hosts on each interface, so that they keep these addresses while the switch
//                can't answer
//   restoring    boot stage "ArpStatusUpdate": the saved neighbours are restored. The stage is complete when the
//                neighbour table has them. After 55 seconds, it is completed anyway, and syslog says how many are
//                missing
//
// When the whole reload is complete, all neighbours are refreshed. The file is written and restored through requests,
// like all cache files (InputSelector.h). If this state machine is replaced during a stage, the new one continues the
// stage, because the switch waits for it.
#pragma once

#include "Arp/view/CommonData.h"
#include "Interface/PamManager.h"
#include "Kovkit/Passes.h"
#include "Model/ArpFile.h"
#include "Model/Ip.h"
#include "Stage/Stage.h"

namespace ArpZdu {
using namespace Model;
inline constinit Pelmo::TraceScope const traceScope{"ArpZdu"};

String zduArpFileName();  // the environment variable ZDU_PERSISTENT_FILE, or the default

// Sends packets on the interfaces of one network namespace.
struct PamCollection : Kuv::Entity {
  KUV_KEY(NamespaceName, netNs)
  KUV_CHILD(Interface::PamDesiredIntfDir, pamDesiredIntfDir)
  KUV_CHILD(Interface::EthDevPamCollection, ethDevPamCollection)
  KUV_CHILD(Interface::EthDevPamManager, ethDevPamManager)
};

class ArpZduSm : public Kuv::StateMachine {
 public:
  struct Inputs {
    Ptr<Ip::AllVrfStatusLocal const> allVrfStatusLocal;
    Ptr<Ip::Status const> ipStatus;
    Ptr<Ip6::Status const> ip6Status;
    Ptr<Interface::AllIntfStatusDir const> intfStatusAll;
    Ptr<Arp::Table::Status const> arpQuarm;
    Ptr<Arp::CommonData> arpCommonData;
    Ptr<AgentBase::StagesHelper> bootStagesHelper, shutdownStagesHelper;
    Ptr<Arp::File::Input::Config> arpFileInputConfig;
    Ptr<Arp::File::Status const> arpFileStatus;
    Ptr<Kuv::Clock const> clock;
    Ptr<Stage::ZduCompletionDetector const> zduCompletionDetector;
    bool operator==(Inputs const&) const = default;
  } const in;
  explicit ArpZduSm(Inputs inputs);

  void handleZduShutdown();                                  // called when the shutdown stage has begun
  void restoreZduArpEntries();                               // the caller then sets validateArpState
  KUV_CHILDREN(NamespaceName, PamCollection, pamCollection)  // exists only while announcing
  KUV_ATTRIBUTE(U32, numUnsolicitedArpRepliesSent)
  KUV_ATTRIBUTE(U32, numArpPktsSent)  // gratuitous ones
  KUV_ATTRIBUTE(U32, numNDPktsSent)

 private:
  struct Port {  // where to send packets, and the source MAC
    Ptr<Kovnet::Pam> pam;
    EthAddr mac;
  };
  enum class State { idle, saving, announcing, restoring };

  void handleFile();
  bool isRunOver() const;
  bool hasNotRestored() const;
  void storeZduArpEntries();
  void moveZduArpFile() const;

  void handleValidateArpState();
  void handleTimeout();
  void completeRestore();

  void announce();
  void handleRun();
  void sendUnsolicitedArpReplies(Arp::Table::ArpEntry const& neighbor);
  void sendUnicastNAPkt(Arp::Table::ArpEntry const& neighbor);
  template <class Family> void sendToAll(typename Family::Intf const& intf);
  Port portOf(IntfId intfId, Ptr<L3::Intf::Status const> const& l3Status);
  Ptr<PamCollection> pamCollectionOf(VrfName const& vrfName);

  String const zduArpFileName_, zduArpBackUpFileName_;
  State state_ = State::idle;
  Kuv::Alarm timeout_;
  Kovkit::Run run_;
  Kovkit::Passes passes_;
};

}  // namespace ArpZdu
