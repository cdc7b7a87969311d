import { sha256 } from '#common/sha256.ts';

/** One digest for one meaning: the order in which an object's members were written does not matter. */
export function externalOperationKey(value: unknown): string {
  const canonical = JSON.stringify(value, (_, member) => sortMembers(member)) ?? 'null';
  return sha256(canonical);
}

function sortMembers(value: unknown): unknown {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return value;
  return Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)));
}
