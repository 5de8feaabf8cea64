// Finds settings in the configuration file that can't have any effect, and returns a message to the operator for each.
#pragma once

#include "AgentBase/AgentBase.h"
#include "Model/Ip.h"

std::vector<Pelmo::String> ineffectiveSettings(Pelmo::Ptr<Statehub::EntityManager> const& stateDatabase);

// Throws std::invalid_argument if two VRFs have the same namespace. Otherwise, each of them would delete the other
// one's configured neighbours there, again and again.
void refuseSharedNamespaces(Ip::AllVrfStatusLocal const& vrfs);
