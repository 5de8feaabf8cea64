/*
 * Runs a dataflow machine: sets up its paths, tasks and outputs, and takes it from the first scan
 * to ready. Declarations build streams and trees of branches, and start() creates a place for each
 * root and schedules the scan. Workers (the scan, streams and outputs) run through schedule() and
 * work(), and after each slice proceed() checks whether the next state can begin. Without a task,
 * schedule() does the work at once, so a synchronous machine passes through its states inside
 * start().
 */
#include "Kovx/Machine.h"

#include <algorithm>

#include "Kovx/Inputs.h"
#include "Kovx/Output.h"

namespace Kovx {

// Null sorts before a key, so a list comes before the longer ones that begin with it: {a} < {a,
// b}. Separate boxes with equal values compare as 0, and the next position decides.
bool Keys::operator<(Keys const& other) const {
  for (std::size_t i = 0; i < size(); ++i) {
    auto const &a = (*this)[i], &b = other[i];
    if (a == b) continue;
    if (!a || !b) return !a;
    if (int const order = a->compare(b->value)) return order < 0;
  }
  return false;
}

// Fills the first null position. One must be free; pathOf() limits the hops of a path to the size
// of Keys.
Keys Keys::with(Ptr<Box const> key) const {
  auto keys = *this;
  *std::find(keys.begin(), keys.end(), nullptr) = std::move(key);
  return keys;
}

// The pointers lead into the boxes, so they are valid only while something holds these boxes.
std::array<void const*, 4> Keys::values() const {
  std::array<void const*, 4> all{};
  for (std::size_t i = 0; i < size() && (*this)[i]; ++i) all[i] = (*this)[i]->value;
  return all;
}

String Keys::text() const {
  String text;
  for (std::size_t i = 0; i < size() && (*this)[i]; ++i) {
    text += (i ? ", k" : "k") + std::to_string(i + 1) + "=" + (*this)[i]->text();
  }
  return text;
}

void changeIs(Feed& feed, void const* key, void const* old) { feed.machine.changed_({feed, key, old}); }

// Watches all inputs, then reports all their values to the steps.
class Machine::Scan : public Worker {
 public:
  explicit Scan(Machine& machine) : machine_(machine) {}
  bool work(Slice const& slice) override {
    if (machine_.state_ == State::watching) {
      if (!all(Round::watch, slice)) return false;
      // This must come before the report round, because isSilent() is true while watching. It also
      // makes later slices skip the watch round.
      machine_.state_ = State::reporting;
      auto const& traceScope = machine_.traceScope;
      TRACE_DEBUG(9, "Initial scan done for child SMs. Now scanning with events triggered.");
    }
    if (!all(Round::report, slice)) return false;
    machine_.state_ = State::catchingUp;
    // The passes begin after the whole report round, so they cover everything that it has left
    // waiting.
    for (auto const& stream : machine_.streams_) stream->passIs();
    return true;
  }
  std::size_t left() const override { return machine_.state_ < State::catchingUp ? roots.size() : 0; }

  std::vector<std::unique_ptr<Root>> roots;  // in the order in which they were declared

 private:
  bool all(Round round, Slice const& slice) const {
    // Stops at the first root that doesn't finish in this slice, so a root is scanned only when
    // those before it are complete.
    return std::all_of(roots.begin(), roots.end(), [&](auto const& root) { return root->place->scan(round, slice); });
  }
  Machine& machine_;
};

// The mode in control takes precedence: asynchronous there with synchronous here gives an
// asynchronous machine, while ownMode there leaves the choice to the argument.
Machine::Machine(char const* name, Mode mode, SmControl control, char const* traceName)
    : name_(name),
      control_(std::move(control)),
      traceScope(control_.traceName.empty() ? traceName : control_.traceName.c_str(), name),
      synchronous_(control_.mode == synchronous || (control_.mode != asynchronous && mode == synchronous)),
      scan_(std::make_unique<Scan>(*this)) {
  if (!control_.scheduler) control_.scheduler = Kovkit::TaskSchedulerRoot::findOrCreateScheduler();
  bkHandleIs(control_.bkHandle);
  watch(this, &Machine::changed, [](Change const& change) { change.feed.handle(change.key, change.old); });
}

// Defined here because Scan, Stream and Output are incomplete in the header, and their unique_ptrs
// need the complete types to delete them.
Machine::~Machine() = default;

void Machine::bkHandleIs(Brisktrace::TraceHandle* handle) {
  control_.bkHandle = handle;
  // The ring gets the address of the member, not of the parameter, which ends with this call.
  traceScope.ring = handle ? &control_.bkHandle : nullptr;
}

bool Machine::idle() const {
  return ready() &&
         std::all_of(streams_.begin(), streams_.end(), [](auto const& stream) { return stream->left() == 0; });
}

void Machine::doDeleteAll() {
  // The places are created by start(), so this can't be called before it.
  for (auto root = scan_->roots.rbegin(); root != scan_->roots.rend(); ++root) (*root)->place->end();
}

Path Machine::pathOf(char const* name, Ptr<Pelmo::Node const> entity, std::vector<Hop> hops) {
  REQUIRE(entity, "{}() && \"Pointer SM args cannot be null unless they are marked Optional\"", name);
  REQUIRE(hops.size() <= Keys().size());
  String text = name;
  // The name input with the hops vrf and mac gives "input.vrf[].mac[]". An attribute gets no
  // brackets.
  for (auto const& hop : hops) text += "." + String(hop.name) + (hop.keyed ? "[]" : "");
  return {std::move(text), std::move(entity), std::move(hops)};
}

void Machine::follow(char const* name, bool queued, Path const& path, std::unique_ptr<Step> step) {
  auto& stream = *streams_.emplace_back(
      std::make_unique<Stream>(*this, String(name) + " = from( " + path.text + " )", std::move(step)));
  if (queued && !synchronous_) taskFor(stream, name);

  auto& roots = scan_->roots;
  auto root = std::find_if(roots.begin(), roots.end(), [&](auto const& known) { return known->entity == path.entity; });
  // Here root is the end, so the new root is appended and the order of declaration is kept.
  if (root == roots.end()) root = roots.insert(root, std::make_unique<Root>(path.entity));
  auto* branches = &(*root)->branches;
  for (auto const& hop : path.hops) {
    auto& branch = branchIs(*branches, hop);
    if (&hop == &path.hops.back()) branch.stream = &stream;
    branches = &branch.below;
  }
}

Output& Machine::outputIs(char const* name, Path path) {
  auto& output = *outputs_.emplace_back(std::make_unique<Output>(*this, name, std::move(path)));
  TRACE_DEBUG(9, "Reconciling {}: {}", output.name(), !output.settled());
  if (!output.settled() && !synchronous_) taskFor(output, output.name());
  return output;
}

void Machine::taskFor(Worker& worker, String const& name) {
  // For example "CopySm-macsTask".
  String const taskName = String(name_) + "-" + name + "Task";
  worker.task = taskIs(taskName, {control_.scheduler, control_.priority, taskName});
  watch(worker.task, &Kovkit::Task::taskRun, [this, &worker] { work(worker); });
}

void Machine::start() {
  if (!synchronous_) taskFor(*scan_, "inputScan");
  // The places follow the finished trees, so all paths must be declared by now. A synchronous
  // machine already calls its steps in here, so whatever they use must be set, too.
  for (auto const& root : scan_->roots) {
    root->place = std::make_shared<Place>(root->entity, Keys());
    root->place->follow(*this, root->branches);
  }
  schedule(*scan_);
}

void Machine::schedule(Worker& worker) {
  if (!worker.task) return work(worker);
  worker.task->scheduleTask();
}

void Machine::work(Worker& worker) {
  Slice const slice(worker.task.get());
  bool const done = worker.work(slice);
  if (worker.task) {
    worker.task->taskWorkCountInc(slice.items());
    worker.task->taskWorkPendingIs(worker.left());
  }
  if (!done) {
    TRACE_DEBUG(8, "yielding after {}/{} iterations", slice.items(), worker.left());
    schedule(worker);
  }
  proceed();
}

// Enters the next states, as far as their conditions are met.
void Machine::proceed() {
  auto const passed = [](auto const& stream) { return stream->passed(); };
  if (state_ == State::catchingUp && std::all_of(streams_.begin(), streams_.end(), passed)) {
    // Set before the loop: without a task, schedule() works at once and calls proceed() again,
    // which must not enter this block a second time.
    state_ = State::settling;
    for (auto const& output : outputs_) {
      TRACE_DEBUG(9, "Input scans for {} complete", output->name());
      if (!output->settled()) schedule(*output);
    }
  }
  if (state_ != State::settling || ready()) return;
  // Stays true if there are no outputs. Such a machine is ready as soon as all streams have
  // passed.
  bool complete = true;
  for (auto const& output : outputs_) {
    if (output->settled()) outputState()->outputReadyIs(output->name() + "Ready", true);
    complete &= output->settled();
  }
  if (complete) outputState()->readyIs(true);
}

}  // namespace Kovx
