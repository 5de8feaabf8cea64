// Carries the neighbours over a hitless reload, in which the hardware goes on forwarding while the software starts
// anew.
//
//   saving       shutdown stage "NetworkAgentShutdown": the neighbour table is written to a file of its own, unless the
//                last one's neighbours are still to be restored from it
//   announcing   the file is complete: the switch tells its hosts its addresses once more, so that they keep them while
//                nobody answers. Each neighbour is told by itself, then all hosts on each interface
//   restoring    boot stage "ArpStatusUpdate": the saved neighbours are put back. The stage is complete when the table
//                has them, or after 55 seconds, with a line in syslog that says how many are missing
//
// When the whole reload is over, all neighbours are refreshed. File and requests are those of every cache file
// (InputSelector.h). A machine that is made anew takes up the stage in progress: the switch waits for it.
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

String zduArpFileName();  // ZDU_PERSISTENT_FILE in the environment, or the usual one

// Sends on the interfaces of one namespace.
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

  void handleZduShutdown();                                  // the stage has begun
  void restoreZduArpEntries();                               // validateArpState follows
  KUV_CHILDREN(NamespaceName, PamCollection, pamCollection)  // while the hosts are told
  KUV_ATTRIBUTE(U32, numUnsolicitedArpRepliesSent)
  KUV_ATTRIBUTE(U32, numArpPktsSent)  // gratuitous ones
  KUV_ATTRIBUTE(U32, numNDPktsSent)

 private:
  struct Port {  // where to send, and as whom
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
