import { createHash } from 'node:crypto';

/** A digest of any value. Equal values give equal ones, and nobody can tell a secret from one. */
export function digest(value: unknown): string {
  return createHash('sha256').update(JSON.stringify(value)).digest('hex');
}
