// What the configuration file asks for and nobody can do: a line for each, for the operator who would look for it.
#pragma once

#include "AgentBase/AgentBase.h"

std::vector<Pelmo::String> askedInVain(Pelmo::Ptr<Statehub::EntityManager> const& stateDatabase);
