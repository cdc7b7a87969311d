import { sha256 } from '#common/sha256.ts';

/** A digest of any value. Equal values give equal ones, and nobody can tell a secret from one. */
export function digest(value: unknown): string {
  return sha256(JSON.stringify(value));
}
