// Runs show commands, with which an operator queries a running agent. The most important one is "dumpState".
//
// The agent registers a callback for each command. run() returns the complete answer: it lets the callback create an
// instance, and calls the instance's produceOutput() until the answer is complete.
#pragma once

#include "Kovkit/Task.h"

namespace cliprint {
struct NonBlockingCliTxnBuffer {
  Pelmo::String text;
};
// Writes a dump into a buffer.
class DumpStateWriterCallback {
 public:
  explicit DumpStateWriterCallback(NonBlockingCliTxnBuffer* buffer) : buffer_(buffer) {}
  void operator()(std::string_view text) const { buffer_->text += text; }

 private:
  NonBlockingCliTxnBuffer* buffer_;
};
}  // namespace cliprint

namespace Agent {
using Pelmo::Ptr, Pelmo::String;

struct AsynchShowCommandAnchor : Kuv::Entity {};

class AgentCommandCallbackParams : public Pelmo::Node {
 public:
  explicit AgentCommandCallbackParams(String parameters) : parameters_(std::move(parameters)) {}
  String const& toStrep() const { return parameters_; }

 private:
  String const parameters_;
};

class AsynchShowCommandInstanceSm : public Pelmo::Node {
 public:
  AsynchShowCommandInstanceSm(Ptr<AsynchShowCommandAnchor> anchor, Ptr<Kovkit::TaskScheduler> scheduler,
                              Ptr<AgentCommandCallbackParams> parameters)
      : anchor_(std::move(anchor)), scheduler_(std::move(scheduler)), parameters_(std::move(parameters)) {}
  cliprint::NonBlockingCliTxnBuffer* buffer() { return &buffer_; }
  virtual bool produceOutput() = 0;  // writes the next part of the answer; false: it was the last one

 protected:
  Ptr<AgentCommandCallbackParams> const& parameters() const { return parameters_; }

 private:
  Ptr<AsynchShowCommandAnchor> const anchor_;
  Ptr<Kovkit::TaskScheduler> const scheduler_;
  Ptr<AgentCommandCallbackParams> const parameters_;
  cliprint::NonBlockingCliTxnBuffer buffer_;
};

class AsynchShowCommandCallback : public Pelmo::Node {
 public:
  AsynchShowCommandCallback(String command, Ptr<AsynchShowCommandAnchor> anchor, Ptr<Kovkit::TaskScheduler> scheduler)
      : command_(std::move(command)), anchor_(std::move(anchor)), scheduler_(std::move(scheduler)) {}
  String const& command() const { return command_; }
  Ptr<AsynchShowCommandAnchor> const& anchor() const { return anchor_; }
  Ptr<Kovkit::TaskScheduler> const& scheduler() const { return scheduler_; }
  virtual Ptr<AsynchShowCommandInstanceSm> createInstanceSm(Ptr<AgentCommandCallbackParams> const& parameters) = 0;

 private:
  String const command_;
  Ptr<AsynchShowCommandAnchor> const anchor_;
  Ptr<Kovkit::TaskScheduler> const scheduler_;
};

class AgentCommandRequestDirSm : public Kuv::Entity {
 public:
  void agentCommandCallbackWithHeartbeatIs(Ptr<AsynchShowCommandCallback> callback);
  void agentCommandCallbackDelAll();
  String run(String const& command, String const& parameters);  // empty if the command isn't registered

 private:
  std::map<String, Ptr<AsynchShowCommandCallback>> callbacks_;
};
Ptr<AgentCommandRequestDirSm> agentCommandRequestDirSm();  // the only instance

}  // namespace Agent
