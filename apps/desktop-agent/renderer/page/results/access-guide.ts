import { type JsonRecord, membersOf, textOf } from '#shared/checks.ts';

/** The guide, while it is valid and tells of access through the service's website. */
export function currentAccessGuide(guide: unknown): JsonRecord | null {
  const known = membersOf(guide);
  const isCurrent = known.website && !known.nativeAction && Date.parse(textOf(known.expiresAt)) > Date.now();
  return isCurrent ? known : null;
}
