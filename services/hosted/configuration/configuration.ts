import { createHash } from 'node:crypto';

import type { JsonRecord } from '#shared/checks.ts';
import { examplePolicy } from '#shared/policy/example/example-policy.ts';
import type { RequireAccess } from '../accounts/require-access.ts';
import type { Reply, Routes } from '../http/route.ts';
import type { Signer } from './signing.ts';

const DAY_MS = 24 * 3_600_000;
const POLICY_LIFETIME_MS = 7 * DAY_MS;
const FRESH_SECONDS = 3600;
const STALE_SECONDS = 7 * 24 * 3600;

/** What a test wants otherwise: sections of the policy and members of the manifest. */
export interface ConfigurationChanges {
  readonly policy?: JsonRecord;
  readonly manifest?: JsonRecord;
}

interface Issue {
  readonly issuedAt: number;
  readonly bundle: JsonRecord;
  readonly etag: string;
}

/** The signed configuration of every desktop. It stays the same for a day, so that clients may keep theirs. */
export function createConfiguration(signer: Signer, now: () => number, ofAreas: () => ConfigurationChanges) {
  let changes: ConfigurationChanges = {};
  let latest: Issue | undefined;

  function publish(next: ConfigurationChanges): void {
    changes = next;
    latest = undefined;
  }

  function current(): Issue {
    if (!latest || now() - latest.issuedAt >= DAY_MS) {
      const { policy, manifest } = ofAreas();
      const content = {
        policy: { ...policy, ...changes.policy },
        manifest: { ...manifest, ...changes.manifest },
      };
      latest = issue(signer, content, now());
    }
    return latest;
  }

  return Object.freeze({ publish, current });
}

function issue(
  signer: Signer,
  { policy: sections, manifest }: ConfigurationChanges,
  issuedAt: number,
): Issue {
  const expiresAt = new Date(issuedAt + POLICY_LIFETIME_MS).toISOString();
  const policy = { ...examplePolicy(issuedAt), expiresAt, ...sections };
  const signature = signer.sign(policy);
  const version = createHash('sha256')
    .update(JSON.stringify([signature, manifest]))
    .digest('hex')
    .slice(0, 16);
  const bundle = {
    schemaVersion: 2,
    version,
    cacheTtlSeconds: FRESH_SECONDS,
    staleIfErrorSeconds: STALE_SECONDS,
    manifest: {
      schemaVersion: 1,
      siteUrls: {},
      defaultActions: [],
      integrationDefinitions: [],
      disabledCapabilities: [],
      productPolicy: { policy, signature },
      ...manifest,
    },
  };
  return { issuedAt, bundle, etag: `"${version}"` };
}

export function configurationRoutes(
  requireAccess: RequireAccess,
  { current }: ReturnType<typeof createConfiguration>,
): Routes {
  return {
    'GET /config/v2/desktop': requireAccess((request): Reply => {
      const { bundle, etag } = current();
      const headers = {
        etag,
        'x-orvan-cache-ttl-seconds': String(FRESH_SECONDS),
        'x-orvan-stale-if-error-seconds': String(STALE_SECONDS),
      };
      if (request.headers['if-none-match'] === etag) return { status: 304, headers };
      return { status: 200, headers, body: { ok: true, ...bundle } };
    }),
  };
}
