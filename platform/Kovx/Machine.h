// Dataflow machines: state machines whose outputs are always a function of their inputs, in whatever order these
// change.
//
// This example copies the MAC addresses of all VRFs. Its input and output have KUV_CHILDREN(String, Vrf, vrf), each Vrf
// has KUV_MAP(IpAddr, EthAddr, mac), and macs_ is a Kovx::Into<EthAddr, String, IpAddr>:
//
//   CopySm::CopySm(Inputs inputs) : Machine("CopySm", Kovx::asynchronous, inputs.control), in(std::move(inputs)) {
//     queued("macs", from("input", in.input, vrf, mac), &CopySm::handleMac);
//     macs_ = into("output", in.output, vrf, mac);
//     start();
//   }
//   void CopySm::handleMac(String const& name, IpAddr const& addr, Optional<EthAddr> const& old,
//                          Optional<EthAddr> const& now) {
//     macs_.put(name, addr, now);
//   }
//
// from() and into() declare paths. A path leads from an entity through collections to the entries of the last one. A
// path that is read may also begin at a directory, or end at an attribute. Each path that is read has a step: a member
// function that is called when an entry changes, with the keys on the path, the old value and the new value. The steps
// make all decisions. A step may be called again for a change that it has already handled. put() creates missing
// entities on the path. Without a value, it removes the entry, and the entities that this leaves empty.
//
// With queued(), changes wait for a task, which calls the step. Several changes of an entry become one, with the first
// old and the last new value. With direct(), the step is called at once, inside the notification. A synchronous machine
// queues nothing, and is ready as soon as it is created.
//
// A machine passes through these states:
//   watching     It begins to watch all its inputs. No steps are called yet.
//   reporting    It reports all existing values to the steps, each as both the old and the new value. From now on,
//                changes are reported, too.
//   catching up  The tasks process what has been queued by the reports.
//   settling     It corrects the outputs that contain entries of an earlier run. First it removes the entries that the
//                steps haven't written, then it adds those that they have. Until then, such an output isn't changed, so
//                a correct entry is never removed.
//   ready        This state is permanent. Changes are still processed.
//
// All of this is done by tasks, in slices. A machine that is switched off or has ended calls no more steps, and its
// outputs stay as they are.
//
// Include this header to use a machine, and Kovx/Paths.h in the machine's own source file.
#pragma once

#include <memory>

#include "Kovkit/Task.h"
#include "Kuv/StateMachine.h"

namespace Kovx {
using Pelmo::Ptr, Pelmo::String;

enum Mode : std::uint8_t { ownMode, synchronous, asynchronous };

// The settings that the owner of a machine can choose.
struct SmControl {
  Ptr<Kovkit::TaskScheduler> scheduler = {};    // null: the agent's
  Brisktrace::TraceHandle* bkHandle = nullptr;  // null: the agent's
  String traceName = {};                        // the name for the debug trace; empty: the machine's own
  Kovkit::TaskPriority priority = 3;
  std::uint8_t mode = ownMode;
  bool operator==(SmControl const&) const = default;
};

// outputReady: which outputs are complete, by name ("outputV4VrfAfEntryOutputReady"). ready: all outputs are complete.
struct OutputState : Kuv::Entity {
  KUV_MAP(String, bool, outputReady)
  KUV_ATTRIBUTE(bool, ready)
};

class Feed;
class Output;
class Step;
class Stream;
class Worker;
struct Hop;
struct Path;
template <class V, class... K> struct From;

bool put(Output& output, std::initializer_list<void const*> keys, void const* value);

// The target of a step: an output, or a collection of the machine itself. put() without a value removes the entry. For
// a set (V is void), the value says whether the member is in the set. Returns true if this changed the collection.
template <class V, class... K> struct Into {
  Output* output = nullptr;
  bool put(K const&... key, std::optional<V> const& value) const {
    return Kovx::put(*output, {&key...}, value ? &*value : nullptr);
  }
};
template <class... K> struct Into<void, K...> {
  Output* output = nullptr;
  bool put(K const&... key, bool there) const { return Kovx::put(*output, {&key...}, there ? &there : nullptr); }
};

class Machine : public Kuv::StateMachine {
 public:
  ~Machine() override;
  KUV_PART(OutputState, outputState)
  KUV_CHILDREN(String, Kovkit::Task, task)
  bool ready() const { return outputState()->ready(); }
  bool idle() const;  // ready, and no change is waiting
  void bkHandleIs(Brisktrace::TraceHandle* handle);
  void doDeleteAll();  // as if all inputs had been removed

 protected:
  Machine(char const* name, Mode mode, SmControl control, char const* traceName = "InputSm");
  template <class Sm, class V, class... K, class... A>
  void queued(char const* name, From<V, K...> const& path, void (Sm::*step)(A...));
  template <class Sm, class V, class... K, class... A>
  void direct(char const* name, From<V, K...> const& path, void (Sm::*step)(A...));
  template <class E, class... Members> static auto from(char const* name, Ptr<E> const& entity, Members... members);
  template <class E, class... Members> auto into(char const* name, Ptr<E> const& entity, Members... members);
  void start();  // must be called at the end of the constructor

 private:
  char const* const name_;
  SmControl control_;

 protected:
  Pelmo::TraceScope traceScope;

 private:
  friend class Feed;
  friend class Output;
  friend class Stream;
  class Scan;
  struct Change {  // of one of the inputs
    Feed& feed;
    void const *key, *old;
  };
  friend void changeIs(Feed& feed, void const* key, void const* old);
  Kuv::Signal<Change const&> const& changed() const { return changed_; }
  bool isSilent() const { return state_ == State::watching; }
  static Path pathOf(char const* name, Ptr<Pelmo::Node const> entity, std::vector<Hop> hops);
  void follow(char const* name, bool queued, Path const& path, std::unique_ptr<Step> step);
  Output& outputIs(char const* name, Path path);
  void taskFor(Worker& worker, String const& name);
  void schedule(Worker& worker);
  void work(Worker& worker);
  void proceed();

  bool const synchronous_;
  // The states described above. The last one, ready, is stored in outputState.
  enum class State : std::uint8_t { watching, reporting, catchingUp, settling } state_ = State::watching;
  Kuv::Signal<Change const&> changed_;  // the machine watches it, so StateMachine's rules apply to each change
  std::vector<std::unique_ptr<Stream>> streams_;
  std::vector<std::unique_ptr<Output>> outputs_;
  std::unique_ptr<Scan> scan_;  // contains the places of all inputs
};

}  // namespace Kovx
