#include "Kuv/StateMachine.h"

namespace Kuv {

StateMachine::StateMachine() { machine_ = true; }
StateMachine::~StateMachine() = default;

void StateMachine::react(void (*run)(void*), void* reaction) {
  for (Entity const* entity = this; entity; entity = entity->parent()) {
    if (entity->silent_ || entity->ended_) return;
  }
  Impl::holding(this, [&] {
    try {
      run(reaction);
    } catch (std::exception const& failure) {
      TRACE(0, "{}: {}", path(), failure.what());
    }
  });
}

void StateMachine::keep(void const* source, Watch watch) { watches_.emplace(source, std::move(watch)); }

void StateMachine::drop(void const* source) {
  while (watches_.extract(source)) {  // one by one, because a handler may release objects that call this again
  }
}

}  // namespace Kuv
