import { isOneOf, matches, textOf } from '../checks.ts';

/** The largest answer to a request for any catalog. */
export const MAX_AGENT_CATALOG_BYTES = 1024 * 1024;

/** Names the version of the catalogs that a client reads. */
export const CATALOG_CONTRACT_HEADER = 'x-orvanta-catalog-contract';
export const LEGACY_CATALOG_CONTRACT = '1';
export const PREVIOUS_CATALOG_CONTRACT = '2';
export const CURRENT_CATALOG_CONTRACT = '3';

/** Lists what a client can do with agents, separated by commas. */
export const AGENT_CAPABILITIES_HEADER = 'x-orvanta-agent-capabilities';
export const BASELINE_AGENT_CAPABILITIES = Object.freeze([
  'workflow.launch.v1',
  'job_search.chat.v1',
  'mcp.connection.v1',
] as const);

const CONTRACTS = [LEGACY_CATALOG_CONTRACT, PREVIOUS_CATALOG_CONTRACT, CURRENT_CATALOG_CONTRACT] as const;
export type CatalogContractVersion = (typeof CONTRACTS)[number];

const MOST_CAPABILITIES = 40;

/** The version that a request's header asks for. One we don't know is never answered with an older form. */
export function selectCatalogContract(header: unknown): CatalogContractVersion | null {
  // Clients from before there were versions send none.
  if (header === undefined || header === null) return LEGACY_CATALOG_CONTRACT;
  const version = String(header).trim();
  return isOneOf(version, CONTRACTS) ? version : null;
}

/** What a request's header says the client can do with agents. Every client can do the basic things. */
export function parseAgentCapabilities(header: unknown): string[] {
  const declared = textOf(header)
    .split(',')
    .map((name) => name.trim())
    .filter((name) => matches(name, /^[a-z][a-z0-9._-]{0,63}$/));
  return [...new Set([...BASELINE_AGENT_CAPABILITIES, ...declared])].sort().slice(0, MOST_CAPABILITIES);
}
