import type { PolicySection, PolicySnapshot } from '#shared/app/contract.ts';
import { codedError } from '#shared/coded-error.ts';
import { deepFreeze } from '#shared/deep-freeze.ts';
import type { DesktopProductPolicy } from '#shared/policy/desktop-product-policy.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import { verifyDesktopProductPolicy } from './verify-product-policy.ts';

type Section = keyof DesktopProductPolicy;
type SectionSnapshot<Kind extends Section> = PolicySnapshot<PolicySection<Kind>>;

/**
 * The one place where the runtime keeps the signed policy. Read it whenever it is needed: it runs out and is
 * replaced while the runtime works.
 */
export interface ProductPolicy {
  /** Replaces the policy, or clears it when there is no envelope. One that is refused changes nothing. */
  applyDesktopProductPolicy(envelope: unknown): DesktopProductPolicy | null;
  /** Checks an envelope and leaves the held policy as it is. */
  verifyDesktopProductPolicy(envelope: unknown): DesktopProductPolicy;
  /** Null while there is none that is still valid. */
  getDesktopProductPolicy(): DesktopProductPolicy | null;
  getDesktopProductPolicySnapshot(): PolicySnapshot<DesktopProductPolicy>;
  featureProductPolicySnapshot<Kind extends Section>(kind: Kind): SectionSnapshot<Kind>;
  /** A section of the policy, for features that cannot work without it: its absence is answered with 503. */
  requireFeatureProductPolicy<Kind extends Section>(kind: Kind): NonNullable<DesktopProductPolicy[Kind]>;
}

const NONE: PolicySnapshot<DesktopProductPolicy> = Object.freeze({ policy: null, expiresAt: 0 });

export function createProductPolicy(env: EnvironmentVariables, now: () => number = Date.now): ProductPolicy {
  let held = NONE;

  const verify = (envelope: unknown) =>
    verifyDesktopProductPolicy(envelope, env.ORVAN_CONFIG_SIGNING_PUBLIC_KEY ?? '', now());
  const snapshot = () => (now() < held.expiresAt ? held : NONE);

  function sectionSnapshot<Kind extends Section>(kind: Kind): SectionSnapshot<Kind> {
    const { policy, expiresAt } = snapshot();
    return { policy: policy?.[kind] || null, expiresAt };
  }

  return Object.freeze({
    applyDesktopProductPolicy(envelope) {
      // Everyone reads the same one.
      held = envelope ? deepFreeze(verify(envelope)) : NONE;
      return held.policy;
    },
    verifyDesktopProductPolicy: (envelope) => verify(envelope).policy,
    getDesktopProductPolicy: () => snapshot().policy,
    getDesktopProductPolicySnapshot: snapshot,
    featureProductPolicySnapshot: sectionSnapshot,
    requireFeatureProductPolicy(kind) {
      const { policy } = sectionSnapshot(kind);
      if (!policy) throw policyUnavailable('Refresh product settings and try again.');
      return policy;
    },
  } satisfies ProductPolicy);
}

/** What a feature throws that lacks its part of the policy. */
export function policyUnavailable(message: string): Error {
  return codedError('PRODUCT_POLICY_UNAVAILABLE', message);
}
