import { BRAND_NAME } from '#shared/brand-config.ts';
import { codedError } from '#shared/coded-error.ts';
import type { ProductPolicy } from '../policy/product-policy.ts';
import type { HostedAccess } from '../session/account-session.ts';
import type { AccessOptions, HostedServices } from './hosted-services.ts';

export interface AccessNeed extends AccessOptions {
  /** The user has just asked for it and may be asked for consent. */
  readonly interactive?: boolean;
  /** Uses only access that is there or on its way. */
  readonly existingOnly?: boolean;
}

/** Every hosted feature passes here before its work. Fails with the reason why there is no access. */
export async function ensureHostedAccess(
  services: HostedServices,
  { interactive = false, existingOnly = false, timings }: AccessNeed = {},
): Promise<HostedAccess & { readonly connected: true }> {
  const access = existingOnly
    ? await services.currentAccess()
    : await services[interactive ? 'requestAccess' : 'ensureAccess']({ timings });
  const error = services.accessError();
  if (error) throw error;
  if (access?.connected) return access;
  if (existingOnly) {
    throw codedError('ACCOUNT_ACCESS_PENDING', 'Account access is waiting for setup.', { status: 409 });
  }
  throw new Error(`${BRAND_NAME}'s hosted AI service is unavailable.`);
}

/**
 * Gets the policy for something the user has just done that needs it; a profile has it from its first access on. Never
 * fails: whoever then finds no policy says so.
 */
export async function requestMissingPolicy(
  services: HostedServices,
  productPolicy: Pick<ProductPolicy, 'getDesktopProductPolicy'>,
): Promise<void> {
  if (!productPolicy.getDesktopProductPolicy()) await services.requestAccess().catch(() => {});
}

/**
 * Runs work that needs access. Once, whatever comes of it: the task may have acted on the world before the service
 * refused it, so it is never begun again.
 */
export async function runHostedCapabilityWithAccessRecovery<Result>(
  run: () => Promise<Result>,
  ensureAccess: () => Promise<unknown>,
): Promise<Result> {
  await ensureAccess();
  return run();
}
