import { isSignedByService, SIGNATURE } from '#common/service-signature.ts';
import { matches, membersOf, textOf } from '#shared/checks.ts';
import {
  type DesktopProductPolicy,
  validateDesktopProductPolicy,
} from '#shared/policy/desktop-product-policy.ts';

const CLOCK_TOLERANCE_MS = 60_000;
const LONGEST_LIFETIME_MS = 7 * 86_400_000;

/** Accepts a policy only with the service's signature, at its time and within the bounds of this build. */
export function verifyDesktopProductPolicy(
  envelope: unknown,
  publicKey: string,
  now: number,
): { readonly policy: DesktopProductPolicy; readonly expiresAt: number } {
  const { policy, signature } = membersOf(envelope);
  if (!publicKey || !matches(signature, SIGNATURE)) {
    throw new Error('Desktop product policy signature is missing.');
  }
  const document = membersOf(policy);
  if (!isSignedByService(document, signature, publicKey)) {
    throw new Error('Invalid desktop product policy signature.');
  }
  const expiresAt = expiryOf(document, now);
  // What is held must not change with the envelope.
  return { policy: validateDesktopProductPolicy(structuredClone(document)), expiresAt };
}

function expiryOf(
  document: { readonly issuedAt?: unknown; readonly expiresAt?: unknown },
  now: number,
): number {
  const issuedAt = Date.parse(textOf(document.issuedAt));
  const expiresAt = Date.parse(textOf(document.expiresAt));
  const lifetime = expiresAt - issuedAt;
  // Comparisons with a date that could not be read are false.
  const isInForce = issuedAt <= now + CLOCK_TOLERANCE_MS && expiresAt > now;
  if (isInForce && lifetime > 0 && lifetime <= LONGEST_LIFETIME_MS) return expiresAt;
  throw new Error('Desktop product policy has expired or has invalid dates.');
}
