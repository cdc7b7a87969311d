import type { HostedAccess } from '../session/account-session.ts';
import type { HostedServices } from './hosted-services.ts';

/** Services that have this access, or fail like this, for tests of what needs them. */
export function createFakeHostedServices(
  access: HostedAccess | null = null,
  error: unknown = null,
): HostedServices {
  return {
    accessRestore: null,
    connected: access?.connected ? Promise.resolve(access) : new Promise(() => {}),
    ensureAccess: async () => access,
    requestAccess: async () => access,
    currentAccess: async () => access,
    accessError: () => error,
  };
}
