import { isLocalHostedService } from '#shared/processes/own-listener.ts';
import { digest } from '../digest.ts';
import type { LocalIdentity } from '../session/local-identity.ts';

export interface HostedCacheIdentity {
  /**
   * Names the account, the device and the service. What is kept under another one is for others. Null without access.
   */
  readonly binding: string | null;
  readonly headers: Readonly<Record<string, string>>;
}

/** Finds out on whose behalf a service is asked, so that what it told one account is never used for another. */
export async function resolveHostedCacheIdentity(
  { getLocalIdentityHeaders }: Pick<LocalIdentity, 'getLocalIdentityHeaders'>,
  endpoint: string,
  token: string,
): Promise<HostedCacheIdentity> {
  if (!endpoint || !token) return { binding: null, headers: {} };
  const headers = await getLocalIdentityHeaders();
  const { 'x-orvanta-device-id': device = '', 'x-orvanta-installation-id': installation = '' } = headers;
  // The local service is the same one after a restart, although its port and its secret are new.
  const name = isLocalHostedService(endpoint) ? 'local' : endpoint;
  return { binding: digest([name, token, device, installation]), headers };
}
