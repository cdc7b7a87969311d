import type { CredentialService, SecureStorageSetupStatus } from '#shared/processes/credentials.ts';
import { type CredentialStore, warnOfFailedRead } from './credential-store.ts';
import type { RequestCredential } from './host-credential-requests.ts';

/** What is known of one secret, or being found out. A change of the secret puts a new record in its place. */
interface Known {
  value?: Promise<unknown>;
  present?: Promise<boolean>;
  unreadable?: boolean;
}

/**
 * Secrets that the host keeps. Reading may make the system ask the user, so everything is read once, also what is not
 * there.
 */
export function createHostCredentialStore(request: RequestCredential): CredentialStore {
  const secrets = new Map<CredentialService, Known>();

  function knownOf(service: CredentialService): Known {
    const known = secrets.get(service) ?? {};
    secrets.set(service, known);
    return known;
  }

  async function read(service: CredentialService, known: Known): Promise<unknown> {
    try {
      const { value = null, credentialInvalid } = await request('get', service);
      // What was written meanwhile is newer than this answer.
      if (secrets.get(service) !== known) return (await secrets.get(service)?.value) ?? null;
      known.unreadable = credentialInvalid === true;
      return value;
    } catch (error) {
      known.value = undefined;
      warnOfFailedRead(service, error);
      throw error;
    }
  }

  async function check(service: CredentialService, known: Known): Promise<boolean> {
    try {
      const { value } = await request('has', service);
      if (secrets.get(service) !== known) return (await secrets.get(service)?.present) ?? false;
      return Boolean(value);
    } catch (error) {
      known.present = undefined;
      throw error;
    }
  }

  const setupRequest = async (operation: 'setup-status' | 'setup-enable') =>
    (await request(operation, 'orvan_broker')).value as SecureStorageSetupStatus;

  return Object.freeze({
    async get(service) {
      const known = knownOf(service);
      known.value ??= read(service, known);
      return structuredClone(await known.value);
    },
    async has(service) {
      const known = knownOf(service);
      known.present ??= check(service, known);
      return known.present;
    },
    async set(service, value) {
      const kept = structuredClone(value);
      await request('set', service, kept);
      secrets.set(service, { value: Promise.resolve(kept), present: Promise.resolve(true) });
    },
    async delete(service) {
      await request('delete', service);
      secrets.delete(service);
    },
    isUnreadable: (service) => secrets.get(service)?.unreadable === true,
    setup: Object.freeze({
      status: () => setupRequest('setup-status'),
      enable: () => setupRequest('setup-enable'),
      async verify() {
        await request('setup-verify', 'orvan_broker');
      },
    }),
  } satisfies CredentialStore);
}
