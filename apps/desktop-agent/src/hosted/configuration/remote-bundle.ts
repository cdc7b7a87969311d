import {
  integerWithin,
  isRecord,
  type JsonRecord,
  listOf,
  matches,
  membersOf,
  textOf,
} from '#shared/checks.ts';

/** What the service tells every desktop, as it came. What it says of the product is signed apart. */
export interface RemoteConfigBundle {
  readonly schemaVersion: 2;
  readonly version: string;
  readonly cacheTtlSeconds: number;
  readonly staleIfErrorSeconds: number;
  readonly manifest: RemoteManifest;
}

export interface RemoteManifest {
  readonly schemaVersion: 1;
  /** These two are part of the format; the addresses and definitions that count are those of the signed policy. */
  readonly siteUrls: JsonRecord;
  readonly integrationDefinitions: readonly unknown[];
  readonly defaultActions: readonly unknown[];
  readonly disabledCapabilities: readonly unknown[];
  /** The policy and its signature. */
  readonly productPolicy?: unknown;
  readonly providerRecipes: readonly unknown[];
}

/** Checks its form; the signatures are checked when it is applied. */
export function validateRemoteBundle(value: unknown): RemoteConfigBundle {
  const { schemaVersion, version, manifest, ...members } = membersOf(value);
  if (schemaVersion !== 2 || !version || !manifest) {
    throw new Error('Desktop configuration bundle is incomplete.');
  }
  if ('prompts' in members) throw new Error('Runtime configuration must not include prompts.');
  return {
    schemaVersion,
    version: textOf(version).slice(0, 80),
    manifest: readManifest(membersOf(manifest)),
    cacheTtlSeconds: freshnessSeconds(members.cacheTtlSeconds),
    staleIfErrorSeconds: staleSeconds(members.staleIfErrorSeconds),
  };
}

/** How long a configuration is fresh. */
export function freshnessSeconds(value: unknown): number {
  return duration(value, 300, 86_400);
}

/** How much longer it may be used when there is no newer one. */
export function staleSeconds(value: unknown): number {
  return duration(value, 3_600, 30 * 86_400);
}

function readManifest(manifest: JsonRecord): RemoteManifest {
  const { schemaVersion, siteUrls, defaultActions, integrationDefinitions, disabledCapabilities } = manifest;
  if (
    schemaVersion !== 1 ||
    !isRecord(siteUrls) ||
    !Array.isArray(defaultActions) ||
    !Array.isArray(integrationDefinitions) ||
    !Array.isArray(disabledCapabilities)
  ) {
    throw new Error('Desktop manifest is invalid.');
  }
  return {
    schemaVersion,
    siteUrls,
    integrationDefinitions: integrationDefinitions.slice(0, 50),
    defaultActions: defaultActions.slice(0, 12),
    disabledCapabilities: disabledCapabilities.slice(0, 100),
    ...(manifest.productPolicy ? { productPolicy: manifest.productPolicy } : {}),
    providerRecipes: listOf(manifest.providerRecipes),
  };
}

/** A header gives it as text. */
function duration(value: unknown, lowest: number, highest: number): number {
  const seconds = matches(value, /^[0-9]+$/) ? Number(value) : value;
  return integerWithin(
    seconds,
    lowest,
    highest,
    'Desktop configuration freshness metadata is missing or invalid.',
  );
}
