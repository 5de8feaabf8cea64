// What the configuration file asks for and nobody can do: a line for each, for the operator who would look for it.
#pragma once

#include "AgentBase/AgentBase.h"
#include "Model/Ip.h"

std::vector<Pelmo::String> askedInVain(Pelmo::Ptr<Statehub::EntityManager> const& stateDatabase);

// Throws std::invalid_argument where two VRFs have one namespace: each would delete the other one's configured
// neighbours there, for ever.
void refuseSharedNamespaces(Ip::AllVrfStatusLocal const& vrfs);
