// Dataflow machines: a machine keeps its outputs equal to a function of its inputs, whatever changes and whenever.
//
// A machine declares paths. One that it reads goes from an entity or a directory down through keyed collections to the
// entries of the last one, or to one attribute; each has a step, a member function that is called with the keys on the
// way and with the value before and now. One that it writes goes down to the entries of a collection: putting a value
// makes the entities on the way, taking it out takes along those that are left empty. All decisions stand in the steps,
// in plain C++, and a step may be called again for what it has done already:
//
//   SourceRootMergeSm::SourceRootMergeSm(Inputs inputs) : Machine("SourceRootMergeSm", asynchronous, inputs.control) {
//     queued("v4InputStream", from("input", in.input, source, vrf, ipv4), &SourceRootMergeSm::eventToGenInputStream);
//     v4 = into("outputV4", in.outputV4, vrf, afEntry);
//     start();
//   }
//
// Changes of a queued path wait, one for each key with its first old and last new value, for a task that drains them;
// those of a direct path are handled inside the notification. A synchronous machine queues nothing and is ready when it
// is made.
//
// The states of a machine:
//   watching     it subscribes to all its inputs, and the steps are silent
//   reporting    it reports every value that is there, as old and new value; from here on changes reach the steps
//   catching up  the queues work off what the report has put into them
//   settling     an output that held entries from an earlier run loses those that the machine did not produce, then
//                gets those that it did. Until then it has stayed as it was, so that no right entry ever leaves it
//   ready        for good; changes keep flowing
// All of it is work in slices, on tasks. Switched off or gone, a machine calls no step any more, and its outputs stay.
//
// This header is for those who use a machine. A machine's source file includes Kovx/Paths.h.
#pragma once

#include <memory>

#include "Kovkit/Task.h"
#include "Kuv/StateMachine.h"

namespace Kovx {
using Pelmo::Ptr, Pelmo::String;

enum Mode : std::uint8_t { ownMode, synchronous, asynchronous };

// What the owner of a machine decides.
struct SmControl {
  Ptr<Kovkit::TaskScheduler> scheduler = {};    // null: the agent's
  Brisktrace::TraceHandle* bkHandle = nullptr;  // null: the agent's
  String traceName = {};                        // the debug trace's; empty: the machine's own
  Kovkit::TaskPriority priority = 3;
  std::uint8_t mode = ownMode;
  bool operator==(SmControl const&) const = default;
};

// Which outputs are complete, by name ("outputV4VrfAfEntryOutputReady"); ready: all of them.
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

// What a step writes to, an output or a record of the machine's own. No value takes out; of a set (V is void) the value
// is whether the member is in it. Tells whether that changed what stands there.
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
  void doDeleteAll();  // as if all inputs had gone

 protected:
  Machine(char const* name, Mode mode, SmControl control, char const* traceName = "InputSm");
  template <class Sm, class V, class... K, class... A>
  void queued(char const* name, From<V, K...> const& path, void (Sm::*step)(A...));
  template <class Sm, class V, class... K, class... A>
  void direct(char const* name, From<V, K...> const& path, void (Sm::*step)(A...));
  template <class E, class... Members> static auto from(char const* name, Ptr<E> const& entity, Members... members);
  template <class E, class... Members> auto into(char const* name, Ptr<E> const& entity, Members... members);
  void start();  // the last thing in the constructor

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
  // The states above; the last one, ready, is that of outputState.
  enum class State : std::uint8_t { watching, reporting, catchingUp, settling } state_ = State::watching;
  Kuv::Signal<Change const&> changed_;  // the machine watches it, so it handles a change as a reaction like any other
  std::vector<std::unique_ptr<Stream>> streams_;
  std::vector<std::unique_ptr<Output>> outputs_;
  std::unique_ptr<Scan> scan_;  // with the places of all inputs
};

}  // namespace Kovx
