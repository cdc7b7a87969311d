// APIs that the user gives a key for. The descriptor is kept in a file, the key only among the credentials.

import { sha256 } from '#common/sha256.ts';
import { isFilledText, listOf, membersOf, textOf } from '#shared/checks.ts';
import type { GenericApiConnection } from '#shared/providers/site-access.ts';
import { discoveryDomain } from '#shared/web/discovery-domain.ts';
import { parseSecureUrl } from '#shared/web/web-url.ts';
import { createKeyedLock } from '../../execution/keyed-lock.ts';
import type { ConnectionCredentials } from '../../hosted/credentials/connection-credentials.ts';
import { openKeyedStore } from '../keyed-store.ts';
import type { GenericApiConnections, GenericApiCredential } from '../types.ts';

const PATH_PREFIX = /^\/[\w.~!$&'()*+,;=:@%/-]+\/$/;

const credentialKey = (id: string) => `generic_api:${id}`;

export function createGenericApiConnections(
  rootDir: string,
  credentials: Pick<
    ConnectionCredentials,
    'getExternalIntegrationCredential' | 'updateExternalIntegrationCredential'
  >,
): GenericApiConnections {
  const store = openKeyedStore<GenericApiConnection>(rootDir, 'generic-api-connections.local.json', {
    holds: 'connections',
    invalid: 'Generic API connection store is invalid.',
  });
  const lock = createKeyedLock();
  const listGenericApiConnections = async () => Object.values(await store.all());

  /**
   * Lets one piece of work at a time change an API. Descriptor and key are two writes: whoever came between them would
   * send one API's key to another.
   */
  async function alone<Result>(work: () => Promise<Result>): Promise<Result> {
    const release = await lock.acquire();
    return work().finally(release);
  }

  async function save(input: unknown): Promise<GenericApiConnection> {
    const { descriptor, credential } = readInput(input);
    const key = credentialKey(descriptor.id);
    const earlier = await credentials.getExternalIntegrationCredential(key);
    await credentials.updateExternalIntegrationCredential(key, () => credential);
    try {
      return await store.update(descriptor.id, () => descriptor);
    } catch (error) {
      await credentials.updateExternalIntegrationCredential(key, () => earlier);
      throw error;
    }
  }

  async function remove(id: string): Promise<void> {
    const descriptor = await store.get(id);
    if (descriptor) await store.update(id, () => undefined);
    try {
      await credentials.updateExternalIntegrationCredential(credentialKey(id), () => null);
    } catch (error) {
      // The user sees the connection again, and can try once more.
      await store
        .update(id, () => descriptor)
        .catch((second) => {
          throw new AggregateError(
            [error, second],
            'Could not delete the API credential or restore its connection record.',
          );
        });
      throw error;
    }
  }

  async function find(service: string, activeUrl?: string | null) {
    const page = URL.parse(activeUrl ?? '');
    const [descriptor, ...others] = (await listGenericApiConnections()).filter(
      (api) =>
        isNamedApi(api, service) ||
        (page && (page.hostname === new URL(api.baseUrl).hostname || page.origin === api.websiteOrigin)),
    );
    if (!descriptor || others.length > 0) return null;
    const credential = await credentials.getExternalIntegrationCredential(credentialKey(descriptor.id));
    return isFilledText(credential?.value) ? { descriptor, credential: readCredential(credential) } : null;
  }

  return Object.freeze({
    listGenericApiConnections,
    saveGenericApiConnection: (input) => alone(() => save(input)),
    deleteGenericApiConnection: (id) => alone(() => remove(id)),
    findGenericApiConnection: (service, activeUrl) => alone(() => find(service, activeUrl)),
  } satisfies GenericApiConnections);
}

export function isNamedApi({ id, label, aliases }: GenericApiConnection, service: string): boolean {
  return [id, label, ...aliases].some((name) => name.toLowerCase() === service.trim().toLowerCase());
}

/** Reads what the user has entered. The first rule that is broken names the refusal. */
function readInput(input: unknown): { descriptor: GenericApiConnection; credential: GenericApiCredential } {
  const given = membersOf(input);
  const baseUrl = readOrigin(
    given.baseUrl,
    'API connection origin must be public HTTPS without a path, credentials, or query parameters.',
  ).origin;
  const website =
    given.websiteOrigin === undefined
      ? null
      : readOrigin(given.websiteOrigin, 'Choose a public HTTPS website origin for this connection.');
  const label = textOf(given.label).trim();
  const names = distinctTexts([website?.hostname, ...listOf(given.aliases)])
    .filter(Boolean)
    .slice(0, 20);
  const pathPrefixes = distinctTexts(listOf(given.pathPrefixes));
  if (!label || pathPrefixes.length === 0 || !pathPrefixes.every(isSafePrefix)) {
    throw new Error('API connection needs a label and safe allowed path prefixes.');
  }
  const credential = readCredential(given.credential);
  const id = textOf(given.id || `api_${sha256(`${baseUrl}:${label}`).slice(0, 24)}`).toLowerCase();
  if (!/^[a-z][a-z0-9_]{1,60}$/.test(id)) throw new Error('API connection identifier is invalid.');
  const savedAt = new Date().toISOString();
  const descriptor = {
    id,
    label,
    aliases: distinctTexts([label, ...names]),
    baseUrl,
    ...(website && { websiteOrigin: website.origin }),
    pathPrefixes,
    createdAt: savedAt,
    updatedAt: savedAt,
  };
  return { descriptor, credential };
}

function readOrigin(value: unknown, refusal: string): URL {
  const url = parseSecureUrl(value);
  if (!url || url.href !== `${url.origin}/` || !discoveryDomain(url.href)) throw new Error(refusal);
  return url;
}

function isSafePrefix(prefix: string): boolean {
  return PATH_PREFIX.test(prefix) && !prefix.includes('..') && !prefix.includes('//');
}

function readCredential(credential: unknown): GenericApiCredential {
  const given = membersOf(credential);
  const value = textOf(given.value).trim();
  const scheme = textOf(given.scheme).toLowerCase();
  const headerName = textOf(given.headerName).toLowerCase();
  if (value && scheme === 'bearer') return { value, scheme, headerName: 'authorization' };
  if (value && scheme === 'header' && /^x-[a-z0-9-]+$/.test(headerName)) return { value, scheme, headerName };
  throw new Error('API connection credential must use bearer or an explicit x-* header.');
}

function distinctTexts(values: readonly unknown[]): string[] {
  return [...new Set(values.map((value) => textOf(value).trim()))];
}
