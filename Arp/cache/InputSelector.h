// Merges the requests of all agents for neighbour cache files into one configuration.
//
// A request names a file, and says whether neighbours are to be written to it or restored from it. Each increment of
// its opCount requests another run. The run is complete when the status has the same opCount (Model/ArpFile.h). Each
// client has its own input in the directory "arp/file/input/config". This agent's own input is called "zdu".
//
// Each file has one merged request. If this agent's own input has a request for the file, it is used. Otherwise, the
// first input that has one is used. If no input has one, the merged request is removed. When a whole input is removed,
// its requests stay until the next start. The merged requests also stay when these state machines end, so that a
// restarted agent finds what has already been done.
#pragma once

#include "Kuv/Dir.h"
#include "Kuv/StateMachine.h"
#include "Model/ArpFile.h"

namespace Arp::File {
class InputSelector;

// Watches one input.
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
