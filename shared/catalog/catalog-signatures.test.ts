import { generateKeyPairSync, sign, verify } from 'node:crypto';

import { describe, expect, test } from 'vitest';

import { isRecord } from '../checks.ts';
import { canonicalAgentCatalog } from './agent-catalog.ts';
import { canonicalCommunityAgentCatalog } from './community-agent-catalog.ts';
import { exampleCatalogs } from './example/example-catalogs.ts';
import { canonicalWorkflowCatalog } from './workflow-catalog.ts';

const keys = generateKeyPairSync('ed25519');
const { agents, communityAgents, workflows } = exampleCatalogs;
const signing = {
  revision: 'a'.repeat(64),
  issuedAt: '2026-01-01T00:00:00.000Z',
  expiresAt: '2026-01-02T00:00:00.000Z',
};

function withMembersReversed(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withMembersReversed);
  if (!isRecord(value)) return value;
  const members = Object.entries(value).map(([name, member]) => [name, withMembersReversed(member)]);
  return Object.fromEntries(members.reverse());
}

describe.each([
  { canonical: canonicalAgentCatalog, source: agents, list: 'agents', entries: agents.agents },
  {
    canonical: canonicalCommunityAgentCatalog,
    source: communityAgents,
    list: 'agents',
    entries: communityAgents.agents,
  },
  { canonical: canonicalWorkflowCatalog, source: workflows, list: 'workflows', entries: workflows.workflows },
])('the signature of catalog %#', ({ canonical, source, list, entries }) => {
  const catalog = { ...source, ...signing };
  const signature = sign(null, Buffer.from(canonical(catalog)), keys.privateKey);
  const verifies = (value: unknown) => verify(null, Buffer.from(canonical(value)), keys.publicKey, signature);

  test('holds however the members are ordered', () => {
    expect(verifies(withMembersReversed(catalog))).toBe(true);
  });

  test.each([
    ['a letter more', JSON.parse(JSON.stringify(catalog).replace('"name":"', '"name":"x'))],
    ['a later end', { ...catalog, expiresAt: '2026-01-02T00:00:00.001Z' }],
    ['an entry less', { ...catalog, [list]: entries.slice(1) }],
    ['entries in another order', { ...catalog, [list]: entries.toReversed() }],
  ])('breaks by %s', (_, changed) => {
    expect(verifies(changed)).toBe(false);
  });
});
