import { sha256 } from '#common/sha256.ts';
import type { PermissionRequest } from '#shared/turns/execution.ts';

/** Names a step, so that leave for it is found again however its words are spaced and written. */
export function buildPermissionKey({ action, risk, domain, scope }: Partial<PermissionRequest>): string {
  const parts = [action || 'unknown_action', risk || 'unknown_risk', domain || 'local', scope || 'unscoped'];
  return parts.map(keyPart).join(':');
}

function keyPart(text: string): string {
  const plain = text.trim().toLowerCase();
  const words = plain.replace(/[^a-z0-9_.-]+/g, '_').replace(/^_+|_+$/g, '');
  // What only other scripts or signs tell apart must not come out alike.
  const isTold = words !== '' && /^\p{ASCII}*$/u.test(plain);
  return isTold ? words : `${words}~${shortDigest(plain.normalize())}`;
}

/** Enough of a SHA-256 to tell one thing from every other. */
export function shortDigest(text: string): string {
  return sha256(text).slice(0, 24);
}
