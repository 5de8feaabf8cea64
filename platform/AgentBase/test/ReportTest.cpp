// Tests what an operator sees and controls: messages, records of changes, toggles and show commands.
#include <gtest/gtest.h>

#include <fstream>

#include "AgentBase/AgentBase.h"
#include "AgentBase/Log.h"
#include "AgentBase/ShowCommand.h"
#include "AgentBase/Toggle.h"

namespace {

TEST(Log, WritesOneLineWithoutControlCharacters) {
  std::vector<std::pair<int, std::string>> lines;
  Kuv::logSinkIs([&](int severity, std::string_view line) { lines.emplace_back(severity, line); });
  constexpr Kuv::LogDescriptor message{"ARP_TEST", "neighbor %s on %a, %d times", "", "\x01", 4};
  // The text argument contains placeholders of its own, which must come out unchanged instead of
  // consuming the next argument. Its line break and escape character each become a question mark,
  // and the empty interface id prints as nothing.
  Kuv::log(message, Pelmo::String("%n%s\nARP_FORGED: \x1b[2J"), Kovnet::IntfId(), 3U);
  // One argument for three placeholders: the two that are left over stay in the line as written.
  Kuv::log(message, Pelmo::String("short of arguments"));
  // The previous sink refers to the local vector, so it must be replaced before the test returns.
  Kuv::logSinkIs([](int, std::string_view) {});
  ASSERT_EQ(lines.size(), 2U);
  EXPECT_EQ(lines[0], std::pair(4, std::string("ARP_TEST: neighbor %n%s?ARP_FORGED: ?[2J on , 3 times")));
  EXPECT_EQ(lines[1].second, "ARP_TEST: neighbor short of arguments on %a, %d times");
}

TEST(EventMonitor, WritesALineForEachRecord) {
  std::vector<std::string> lines;
  auto const helper = Pelmo::make<EventMon_Arp::GenericEventMonHelper>();
  EventMon_Arp::ArpEvent event("", "");
  event.changeType = "added";
  event.ipGenAddr = *Kovnet::IpGenAddr::fromText("10.0.1.2");
  event.intfId.handleInitialized("Ethernet1");
  event.vrfName = "default";
  event.ethAddr = *Kovnet::EthAddr::fromText("02:00:00:00:00:09");
  helper->logArp(event);  // there is no output yet, so this record is dropped
  EventMon_Arp::outputIs([&](std::string_view line) { lines.emplace_back(line); });
  // A nonzero isStatic adds the word "static" at the end of the line.
  event.isStatic = 1;
  helper->logArp(event);
  event.vrfName = "blue\nremoved \x1b[2J";
  event.changeType = "removed";
  event.isStatic = 0;
  // The event still holds its MAC, but the line expected from this call has none. The control
  // characters in the VRF name become question marks, so one record cannot pass for two lines.
  helper->logNeighbor(event);
  // Takes away the output that refers to the local vector.
  EventMon_Arp::outputIs({});
  EXPECT_EQ(lines, (std::vector<std::string>{"added 10.0.1.2 Ethernet1 default 02:00:00:00:00:09 static",
                                             "removed 10.0.1.2 Ethernet1 blue?removed ?[2J"}));
}

TEST(Toggles, ReadTheFileOnceAndHaveADefaultValue) {
  auto const directory = testing::TempDir();
  // The temporary stream closes at the end of the statement, so the text is in the file before
  // anything reads it.
  auto const file = [&](char const* text) { std::ofstream(directory + "/Toggles.json") << text; };
  toggleDirectoryIs(directory);
  // The default is true throughout, so only a proper JSON false may change the result. The text
  // "false", the number 0, a missing name and a file that cannot be parsed all leave the default.
  struct {
    char const* text;
    bool state;
  } const cases[] = {{R"({"Feature": false})", false},
                     {R"({"Feature": true})", true},
                     {R"({"Feature": "false"})", true},
                     {R"({"Feature": 0})", true},
                     {R"({"Other": false})", true},
                     {R"({"Feature": false)", true},
                     {"", true},
                     {R"(["Feature"])", true}};
  for (auto const& [text, state] : cases) {
    file(text);
    EXPECT_EQ(getToggleState("Feature", "Toggles.json", true), state) << text;
  }
  EXPECT_FALSE(getToggleState("Feature", "Missing.json", false));

  Toggle const toggles[] = {{"Feature", "Toggles.json", true}, {"Second", "Toggles.json", true}};
  file(R"({"Feature": "false", "Second": false, "Third": false})");
  // "Second" has a proper value and gives no message; a value of the wrong type and an unknown
  // name give one each.
  EXPECT_EQ(toggleMistakes("Toggles.json", toggles),
            (std::vector<Pelmo::String>{"Toggles.json: Feature must be true or false, not \"false\"",
                                        "Toggles.json: there is no toggle Third"}));
  file(R"({"Feature": false)");
  // A file that cannot be parsed is a single mistake, whereas a missing file is none, as the
  // defaults then apply.
  EXPECT_EQ(toggleMistakes("Toggles.json", toggles).size(), 1);
  EXPECT_TRUE(toggleMistakes("Missing.json", toggles).empty());

  file(R"({"Feature": false})");
  Toggle const toggle("Feature", "Toggles.json", true);
  EXPECT_FALSE(toggle());
  file(R"({"Feature": true})");
  // The toggle keeps the value it had at its first use, although the file now says true.
  // getToggleState, by contrast, saw each new text above.
  EXPECT_FALSE(toggle());
  {
    // Matches the toggle by name, takes precedence over the value already read, and ends with this
    // block.
    ToggleOverride const on("Feature", true);
    EXPECT_TRUE(toggle());
    file(R"({"Feature": false})");
    EXPECT_TRUE(toggle());
  }
  EXPECT_FALSE(toggle());
  toggleDirectoryIs("");
}

struct Count : Agent::AsynchShowCommandInstanceSm {
  using AsynchShowCommandInstanceSm::AsynchShowCommandInstanceSm;
  int steps = 0;
  // Returning true asks for another call. For "x" the calls append "x 0;", "x 1;" and "x 2;"; the
  // last raises steps to 3 and returns false, which ends the output.
  bool produceOutput() override {
    buffer()->text += Kuv::format("{} {};", parameters()->toStrep(), steps);
    return ++steps < 3;
  }
};
struct CountCommand : Agent::AsynchShowCommandCallback {
  using AsynchShowCommandCallback::AsynchShowCommandCallback;
  // Makes a new instance for each run, so steps starts at 0 again and a second run prints as much
  // as the first.
  Pelmo::Ptr<Agent::AsynchShowCommandInstanceSm> createInstanceSm(
      Pelmo::Ptr<Agent::AgentCommandCallbackParams> const& parameters) override {
    return Pelmo::make<Count>(anchor(), scheduler(), parameters);
  }
};

TEST(ShowCommands, CanRunRepeatedlyAfterTheirRegistration) {
  AgentBase::Services::current() = AgentBase::Services::fresh(testing::TempDir() + "/tables");
  auto const directory = Agent::agentCommandRequestDirSm();
  directory->agentCommandCallbackWithHeartbeatIs(Pelmo::make<CountCommand>("count", nullptr, nullptr));
  // The callback is registered, but the command produces nothing until its name is also entered in
  // the agent's debug registry below.
  EXPECT_EQ(directory->run("count", "x"), "");
  auto const registry = boost::dynamic_pointer_cast<AgentLib::ShowDebug>(
      AgentBase::Services::current().stateDatabase->entityIs("agent/debug/registry/Arp"));
  registry->commandTypeIs("count");
  EXPECT_EQ(directory->run("count", "x"), "x 0;x 1;x 2;");
  EXPECT_EQ(directory->run("count", "y"), "y 0;y 1;y 2;");
  // A command nobody registered gives empty output rather than an exception.
  EXPECT_EQ(directory->run("unknown", ""), "");
  directory->agentCommandCallbackDelAll();
}

}  // namespace
