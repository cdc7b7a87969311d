import type { AgentProfile } from '../skills/personal-agents.ts';
import { createCatalogContract, type SignedCatalog } from './catalog-contract.ts';
import { MAX_AGENT_CATALOG_BYTES } from './catalog-request.ts';
import { list, oneOf, pattern, record, text } from './json-schema.ts';

export const MAX_COMMUNITY_AGENT_CATALOG_ITEMS = 100;
/** Leaves room for what signing adds. */
export const MAX_COMMUNITY_AGENT_CATALOG_SOURCE_BYTES = MAX_AGENT_CATALOG_BYTES - 4_096;

/** The agents that people built and published. */
export type CommunityAgentCatalog = SignedCatalog<'agents', CommunityAgentCatalogEntry>;

export interface CommunityAgentCatalogEntry {
  /** Links carry it in lower case: compare with `isSameAgent`. */
  readonly id: string;
  readonly revision: number;
  readonly publisherName: string;
  readonly profile: Omit<AgentProfile, 'capabilityPolicy'>;
  readonly capabilityPolicy: AgentProfile['capabilityPolicy'];
  readonly checksum: string;
  readonly publishedAt: string;
}

const contract = createCatalogContract<'agents', CommunityAgentCatalogEntry>({
  list: 'agents',
  most: MAX_COMMUNITY_AGENT_CATALOG_ITEMS,
  entry: record({
    id: pattern('^community\\.[A-Za-z0-9._-]+$', 160),
    revision: { type: 'integer', minimum: 1 },
    publisherName: text(100),
    profile: record({
      name: text(160),
      description: text(500),
      instructions: text(16_000),
      boundaries: text(4_000),
      starters: list(text(240), 4, 1),
    }),
    capabilityPolicy: oneOf('all'),
    checksum: pattern('^[0-9a-f]{64}$'),
    publishedAt: text(40),
  }),
  time: text(40),
  unsupported: 'Unsupported community agent catalog.',
});

export const validateCommunityAgentCatalogSource = contract.validateSource;
export const validateCommunityAgentCatalog = contract.validate;
export const canonicalCommunityAgentCatalog = contract.canonical;
