import { expect, test } from 'vitest';

import { validateCommunityAgentCatalogSource } from './community-agent-catalog.ts';
import { exampleCatalogs } from './example/example-catalogs.ts';
import { isSameAgent } from './same-agent.ts';

const [agent] = exampleCatalogs.communityAgents.agents;
const catalogOf = (...agents: unknown[]) => ({ schemaVersion: 1, agents });

test('accepts agents that share an id', () => {
  expect(validateCommunityAgentCatalogSource(catalogOf(agent, agent)).agents).toEqual([agent, agent]);
});

test.each([
  { ...agent, id: 'orvanta.recipes' },
  { ...agent, revision: 0 },
  { ...agent, capabilityPolicy: 'some' },
  { ...agent, profile: { ...agent!.profile, starters: [] } },
])('refuses agent %#', (changed) => {
  expect(() => validateCommunityAgentCatalogSource(catalogOf(changed))).toThrow(
    'Unsupported community agent catalog.',
  );
});

test('knows an agent by the id that a link gives it', () => {
  expect(isSameAgent(agent!.id, 'community.recipe_box')).toBe(true);
  expect(isSameAgent(agent!.id, 'community.recipe-box')).toBe(false);
});
