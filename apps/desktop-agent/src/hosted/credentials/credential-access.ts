import { isRecord, type JsonRecord } from '#shared/checks.ts';
import type { CredentialService } from '#shared/processes/credentials.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import { credentialService } from './credential-service.ts';
import type { CredentialStore } from './credential-store.ts';

/** The secrets by the names that the rest of the runtime knows. A name that is none has no secret. */
export interface CredentialAccess {
  getCredential(service: string): Promise<JsonRecord | null>;
  /** Whether there is one that can be used. */
  hasCredential(service: string): Promise<boolean>;
  deleteCredential(service: string): Promise<void>;
  /** "reconnect_required" once a stored secret turned out to be unreadable. */
  getCredentialHealth(service: string): 'available' | 'reconnect_required';
}

/** Only for the records whose form is written down here: each has an operation that checks it first. */
export type SaveCredential = (service: CredentialService, value: JsonRecord) => Promise<void>;

export function createCredentialAccess(
  store: CredentialStore,
  env: EnvironmentVariables,
): CredentialAccess & { readonly saveCredential: SaveCredential } {
  const find = (name: string) => credentialService(name, env);

  return {
    async getCredential(name) {
      const service = find(name);
      const value = service && (await store.get(service));
      return isRecord(value) ? value : null;
    },
    async hasCredential(name) {
      const service = find(name);
      if (!service) return false;
      const present = await store.has(service).catch(() => false);
      return present && !store.isUnreadable(service);
    },
    async deleteCredential(name) {
      const service = find(name);
      if (service) await store.delete(service);
    },
    getCredentialHealth(name) {
      const service = find(name);
      return service && store.isUnreadable(service) ? 'reconnect_required' : 'available';
    },
    saveCredential: (name, value) => store.set(find(name) ?? name, value),
  };
}
