import { createHash } from 'node:crypto';

/** One digest for one meaning: the order in which an object's members were written does not matter. */
export function externalOperationKey(value: unknown): string {
  const canonical = JSON.stringify(value, (_, member) => sortMembers(member)) ?? 'null';
  return createHash('sha256').update(canonical).digest('hex');
}

function sortMembers(value: unknown): unknown {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return value;
  return Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)));
}
