/*
 * Answers three GET routes, each with a catalogue in an envelope beside a signature over it.
 * `signed` does the shared work: a route supplies only its entries, which then get a revision, an
 * issue time and an expiry 24 hours later before they are signed. The built-in agents are narrowed
 * to those whose capabilities the caller names in a header; community agents come from
 * `published`, asked anew on each request.
 */
import { createHash } from 'node:crypto';

import { canonicalJson, sortedNamesAfterIndices } from '#shared/canonical-json.ts';
import {
  AGENT_CAPABILITIES_HEADER,
  CATALOG_CONTRACT_HEADER,
  CURRENT_CATALOG_CONTRACT,
  parseAgentCapabilities,
  selectCatalogContract,
} from '#shared/catalog/catalog-request.ts';
import type { Hosted } from '../area.ts';
import { accept, refuse } from '../http/replies.ts';
import type { Routes, ServiceRequest } from '../http/route.ts';
import { agents, workflows } from './catalogs.ts';

const LIFETIME_MS = 24 * 3_600_000;
const OTHER_CONTRACT = {
  status: 400,
  code: 'CATALOG_CONTRACT_UNSUPPORTED',
  message: 'The service has no catalog in this version.',
};

export function catalogRoutes(
  { requireAccess, signer, now }: Hosted,
  published: () => readonly object[],
): Routes {
  const signed = (entries: (request: ServiceRequest) => object) =>
    requireAccess((request) => {
      const contract = selectCatalogContract(request.headers[CATALOG_CONTRACT_HEADER]);
      if (contract !== CURRENT_CATALOG_CONTRACT) return refuse(OTHER_CONTRACT);
      // The revision hashes `source` alone, before the times are added, so it stays the same from
      // one request to the next until the entries change.
      const source = { schemaVersion: 1, ...entries(request) };
      const issued = now();
      const catalog = {
        ...source,
        revision: createHash('sha256').update(JSON.stringify(source)).digest('hex'),
        issuedAt: new Date(issued).toISOString(),
        expiresAt: new Date(issued + LIFETIME_MS).toISOString(),
      };
      const value = signer.signText(canonicalJson(catalog, sortedNamesAfterIndices));
      return accept({ envelope: { catalog, signature: { algorithm: 'Ed25519', value } } });
    });

  return {
    'GET /agents/v1/catalog': signed(({ headers }) => {
      const able = parseAgentCapabilities(headers[AGENT_CAPABILITIES_HEADER]);
      return {
        agents: agents.filter((agent) => agent.requiredCapabilities.every((one) => able.includes(one))),
      };
    }),
    'GET /agents/v1/community/catalog': signed(() => ({ agents: published() })),
    'GET /workflows/v1/catalog': signed(() => ({ workflows })),
  };
}
