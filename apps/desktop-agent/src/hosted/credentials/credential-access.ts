import { isRecord, type JsonRecord } from '#shared/checks.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { BrokerCredential } from './broker-credential.ts';
import { credentialService } from './credential-service.ts';
import type { CredentialStore } from './credential-store.ts';
import type { GoogleWorkspaceCredential } from './google-credential.ts';
import type { JiraCredential } from './jira-credential.ts';

/** What is kept for a service. */
interface CredentialForms {
  readonly external_integrations: { readonly connections: JsonRecord };
  readonly google_calendar: GoogleWorkspaceCredential;
  readonly google_workspace: GoogleWorkspaceCredential;
  readonly orvan_broker: BrokerCredential;
  readonly jira: JiraCredential;
  readonly told_secrets: { readonly files: JsonRecord };
}

/** A secret as it was read: its members are still to be checked. */
export type StoredCredential<Service extends string> = Service extends keyof CredentialForms
  ? { readonly [Name in keyof CredentialForms[Service]]?: unknown }
  : JsonRecord;

/** The secrets by the names that the rest of the runtime knows. A name that is none has no secret. */
export interface CredentialAccess {
  getCredential<Service extends string>(service: Service): Promise<StoredCredential<Service> | null>;
  /** Whether there is one that can be used. */
  hasCredential(service: string): Promise<boolean>;
  deleteCredential(service: string): Promise<void>;
  /** "reconnect_required" once a stored secret turned out to be unreadable. */
  getCredentialHealth(service: string): 'available' | 'reconnect_required';
}

/** Saves a secret. Only for the records whose form is written down here: each has an operation that checks it first. */
export type SaveCredential = <Service extends keyof CredentialForms>(
  service: Service,
  value: CredentialForms[Service],
) => Promise<void>;

export function createCredentialAccess(
  store: CredentialStore,
  env: EnvironmentVariables,
): CredentialAccess & { readonly saveCredential: SaveCredential } {
  const find = (name: string) => credentialService(name, env);

  return {
    async getCredential<Service extends string>(name: Service) {
      const service = find(name);
      const value = service && (await store.get(service));
      return isRecord(value) ? (value as StoredCredential<Service>) : null;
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
