import { type RuntimeArea, vacant } from '../area.ts';
import { noAgentsAndSkills } from './agents-and-skills.ts';

export function create(): RuntimeArea {
  return {
    turn: { agentsAndSkills: noAgentsAndSkills },
    routes: [
      { step: 3, name: 'personalAgents', create: vacant },
      { step: 21, name: 'skills', create: vacant },
      { step: 22, name: 'agentMarketplace', create: vacant },
      { step: 22, name: 'skillCatalog', create: vacant },
    ],
  };
}
