import { join } from 'node:path';

import { localProfileRoot } from '#common/local-profile.ts';
import type { JsonRecord } from '#shared/checks.ts';
import {
  type CredentialService,
  GLOBAL_SECURE_CREDENTIAL_SERVICES,
  HOST_CREDENTIAL_STORE,
} from '#shared/processes/credentials.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { HostLink } from '../../runtime/host-link.ts';
import type { RuntimeSettings } from '../../runtime/settings.ts';
import { readLegacyOwner } from '../legacy-profile.ts';
import { createBrokerCredential } from './broker-credential.ts';
import { createConnectionCredentials } from './connection-credentials.ts';
import { createCredentialAccess } from './credential-access.ts';
import { CREDENTIALS_FILE } from './credential-items.ts';
import { credentialService } from './credential-service.ts';
import type { CredentialStore } from './credential-store.ts';
import { createFileCredentialStore } from './file-credential-store.ts';
import { createGoogleCredential } from './google-credential.ts';
import { createCredentialRequests } from './host-credential-requests.ts';
import { createHostCredentialStore } from './host-credential-store.ts';
import { createJiraCredential } from './jira-credential.ts';
import { withLegacyCredentials } from './legacy-credentials.ts';
import { createSecureStorageAccess } from './secure-storage-access.ts';

/** The runtime's one way to secrets: those of the open profile and the account's. */
export type Credentials = ReturnType<typeof createCredentials>;

export interface CredentialOptions {
  readonly settings: Pick<RuntimeSettings, 'baseRootDir' | 'sharedRootDir'>;
  readonly host: HostLink;
  readonly env: EnvironmentVariables;
}

export function createCredentials(options: CredentialOptions) {
  const store = openStore(options);
  const { saveCredential, ...access } = createCredentialAccess(store, options.env);
  return Object.freeze({
    ...access,
    ...createBrokerCredential(saveCredential),
    ...createGoogleCredential(access, saveCredential),
    ...createJiraCredential(saveCredential),
    ...createConnectionCredentials(access, saveCredential),
    ...createSecureStorageAccess(store.setup),
    saveToldSecrets: (files: JsonRecord) => saveCredential('told_secrets', { files }),
  });
}

function openStore({ settings, host, env }: CredentialOptions): CredentialStore {
  const { baseRootDir, sharedRootDir } = settings;
  const currentProfileId = () => env.ORVAN_LOCAL_PROFILE_ID?.trim() || null;
  const sharedFile = join(sharedRootDir, 'data', CREDENTIALS_FILE);
  const profileFile = (profileId: string) =>
    join(localProfileRoot(baseRootDir, profileId), 'data', CREDENTIALS_FILE);

  if (!host.present || env.ORVAN_SECURE_CREDENTIAL_STORE !== HOST_CREDENTIAL_STORE) {
    return createFileCredentialStore((service) => {
      const profileId = currentProfileId();
      return profileId && !isShared(service) ? profileFile(profileId) : sharedFile;
    });
  }

  return withLegacyCredentials(createHostCredentialStore(createCredentialRequests(host, currentProfileId)), {
    currentProfileId,
    isMovable: (service) => credentialService(service, env) === service,
    async findFiles() {
      const profileId = currentProfileId();
      const isLegacyOwner = profileId !== null && (await readLegacyOwner(baseRootDir)) === profileId;
      const shared = { path: sharedFile, ownsPersonal: isLegacyOwner };
      return profileId ? [{ path: profileFile(profileId), ownsPersonal: true }, shared] : [shared];
    },
  });
}

function isShared(service: CredentialService): boolean {
  return GLOBAL_SECURE_CREDENTIAL_SERVICES.has(service);
}
