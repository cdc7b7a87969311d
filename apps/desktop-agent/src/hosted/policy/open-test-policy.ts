/*
 * Builds a product policy holder for tests, with a fresh signing key, a clock that moves only when
 * a test sets it, and a signed policy already applied. The holder reads `env` and `clock` again at
 * each use, so changing either one changes what it accepts or still serves.
 */
import type { JsonRecord } from '#shared/checks.ts';
import { examplePolicy } from '#shared/policy/example/example-policy.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import { createSigner, newSigningKey } from '../../../../../services/hosted/configuration/signing.ts';
import { createProductPolicy } from './product-policy.ts';

/** Holds the example policy, with other sections if the test wants them. */
export function openTestPolicy(sections?: JsonRecord) {
  const clock = { now: Date.now() };
  const signer = createSigner(newSigningKey());
  const env: EnvironmentVariables = { ORVAN_CONFIG_SIGNING_PUBLIC_KEY: signer.publicKey };
  const productPolicy = createProductPolicy(env, () => clock.now);

  /** An envelope as the service sends it. */
  function seal(changes?: JsonRecord) {
    // The merge is shallow: a section in `changes` replaces the example's whole section.
    const policy: JsonRecord = { ...examplePolicy(clock.now), ...changes };
    return { policy, signature: signer.sign(policy) };
  }

  productPolicy.applyDesktopProductPolicy(seal(sections));
  return { ...productPolicy, env, clock, seal };
}
