/*
 * Holds the fixed statuses for the bundled configuration and for a refused identity, and derives
 * the status of a cached configuration from its record.
 */
import type { RemoteConfigSource, RemoteConfigStatus } from '#shared/app/contract.ts';
import type { CachedConfiguration } from './configuration-cache.ts';

/**
 * This one object is the starting status of every remote configuration, so it is frozen; an error
 * is added by spreading it into a new object.
 */
export const BUNDLED: RemoteConfigStatus = Object.freeze({
  source: 'bundled',
  version: 'bundled',
  fetchedAt: null,
  expiresAt: null,
});
const REFUSED = {
  source: 'unavailable',
  version: null,
  fetchedAt: null,
  expiresAt: null,
  authRequired: true,
} as const;
/** When the service does not let this identity in, by its answer. */
export const REFUSALS: Readonly<Record<401 | 403, RemoteConfigStatus>> = {
  401: { ...REFUSED, error: 'Sign in to restore account configuration.' },
  403: { ...REFUSED, error: 'Account access was denied. Check your account permissions.' },
};

export function statusOf(
  { bundle, fetchedAt, expiresAt }: CachedConfiguration,
  source: RemoteConfigSource,
): RemoteConfigStatus {
  return { source, version: bundle?.version ?? null, fetchedAt, expiresAt };
}
