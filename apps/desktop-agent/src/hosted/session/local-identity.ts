import { textOf } from '#shared/checks.ts';
import type { Credentials } from '../credentials/credentials.ts';
import { getOrCreateLocalInstallation } from '../local-installation.ts';

export interface LocalIdentity {
  getOrCreateInstallationId(): Promise<string>;
  /** Says who is calling: the enrolled device, or the installation before there is one. */
  getLocalIdentityHeaders(): Promise<Readonly<Record<string, string>>>;
}

export function createLocalIdentity(
  sharedRootDir: string,
  { getCredential }: Pick<Credentials, 'getCredential'>,
): LocalIdentity {
  const getOrCreateInstallationId = async () =>
    (await getOrCreateLocalInstallation(sharedRootDir)).installationId;

  return Object.freeze({
    getOrCreateInstallationId,
    async getLocalIdentityHeaders() {
      const deviceId = textOf((await getCredential('orvan_broker'))?.deviceId);
      const headers: Record<string, string> = deviceId
        ? { 'x-orvanta-device-id': deviceId }
        : { 'x-orvanta-installation-id': await getOrCreateInstallationId() };
      return headers;
    },
  } satisfies LocalIdentity);
}
