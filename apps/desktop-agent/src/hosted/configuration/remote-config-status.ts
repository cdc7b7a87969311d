import type { CachedConfiguration } from './configuration-cache.ts';

/** Where the configuration in force comes from, and what went wrong last. */
export interface RemoteConfigStatus {
  readonly source: RemoteConfigSource;
  readonly version: string | null;
  readonly fetchedAt: string | null;
  readonly expiresAt: string | null;
  readonly error?: string;
  readonly authRequired?: true;
}

export type RemoteConfigSource =
  /** None has come yet. */
  | 'bundled'
  | 'cache'
  /** No longer fresh, but there is no newer one. */
  | 'stale_cache'
  | 'backend'
  /** Cached, and the service has just said that it still holds. */
  | 'validated_cache'
  /** The service does not let this identity in. */
  | 'unavailable';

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
