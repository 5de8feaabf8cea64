#include "Kuv/StateMachine.h"

namespace Kuv {

namespace {
// Each may be deleted by what the reaction does: the machine and all owners above it stay until it returns.
template <class F> void holding(Entity* entity, F run) {
  if (!entity) return run();
  Ptr<Entity> const hold(entity);
  holding(entity->parent(), run);
}
}  // namespace

StateMachine::StateMachine() { machine_ = true; }
StateMachine::~StateMachine() = default;

void StateMachine::react(void (*run)(void*), void* reaction) {
  for (Entity const* entity = this; entity; entity = entity->parent()) {
    if (entity->silent_ || entity->ended_) return;
  }
  holding(this, [&] {
    try {
      run(reaction);
    } catch (std::exception const& failure) {
      TRACE(0, "{}: {}", path(), failure.what());
    }
  });
}

void StateMachine::keep(void const* source, Watch watch) { watches_.emplace(source, std::move(watch)); }

void StateMachine::drop(void const* source) { watches_.erase(source); }

}  // namespace Kuv
