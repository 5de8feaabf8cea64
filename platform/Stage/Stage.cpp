#include "Stage/Stage.h"

namespace AgentBase {

StagesHelper::StagesHelper(Inputs inputs) : in(std::move(inputs)), next_(Kuv::activityManager().clock()) {
  watch(in.progress, &Stage::ProgressDir::stageChanged, [this] { next_.timeMinIs(0); });
  watch(&next_, &Kuv::Alarm::due, &StagesHelper::callAgent);
}

void StagesHelper::waitForStage(String const& stage) {
  awaited_.insert(stage);
  in.config->stageIs(stage);
  next_.timeMinIs(0);
}

bool StagesHelper::stageInProgress(String const& stage) const {
  return in.progress->stageHas(stage) && !agentStatus_->stageHas(stage);
}

void StagesHelper::callAgent() {
  for (auto const& stage : awaited_) {
    if (!stageInProgress(stage) || !called_.insert(stage).second) continue;
    next_.timeMinIs(0);  // other stages may be in progress, too
    return in.agent->doStage(in.stageClass, stage);
  }
}

}  // namespace AgentBase

namespace Stage {

Master::Master(Inputs inputs) : in(std::move(inputs)) {
  watch(in.config, &AgentConfig::stageChanged, &Master::handleAwaited);
  watch(in.status, &AgentStatus::stageChanged, &Master::beginNextStage);
  for (auto const& stage : in.config->stage()) awaited_.push_back(stage);
  beginNextStage();
}

void Master::handleAwaited(String const& stage) {
  std::erase(awaited_, stage);
  if (in.config->stageHas(stage)) awaited_.push_back(stage);
  beginNextStage();
}

void Master::beginNextStage() {
  if (awaited_.empty()) return;
  for (auto const& stage : awaited_) {
    if (!in.status->stageHas(stage)) return in.progress->stageIs(stage);
  }
  in.completion->completeIs(true);
}

ZduCompletionDetector::ZduCompletionDetector(Inputs inputs) : in(std::move(inputs)) {
  watch(in.bootCompletion, &CompletionStatusDir::completeChanged, [this] {
    if (in.zduStatus->hitlessReload() && in.bootCompletion->complete()) completeIs(true);
  });
}

}  // namespace Stage
