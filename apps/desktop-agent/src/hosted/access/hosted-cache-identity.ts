import { isLocalHostedService } from '#shared/processes/own-listener.ts';
import { digest } from '../digest.ts';
import type { LocalIdentity } from '../session/local-identity.ts';

export interface HostedCacheIdentity {
  /** What is kept under another binding belongs to another account, device or service. Null without access. */
  readonly binding: string | null;
  readonly headers: Readonly<Record<string, string>>;
}

/** Keeps what the service told one account from ever being used for another. */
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
