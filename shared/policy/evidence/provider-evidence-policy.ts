import { hasRepeats, isOneOf, type LimitsOf, limitsWithin, membersOf } from '../../checks.ts';

export const EVIDENCE_CEILINGS = {
  maximumBytes: 64_000,
  pageBytes: 20_000,
  inlineReadBytes: 24_000,
  inlinePrerequisiteBytes: 4_000,
  inlineResultBytes: 12_000,
  previewMembers: 8,
  previewValueBytes: 256,
  descriptionKeys: 30,
  readMembers: 100,
  readChars: 2_000,
} as const;

const CLASSES = ['result', 'prerequisite'] as const;
const RECENCIES = ['newest_first', 'oldest_first'] as const;

/** A prerequisite finds out about accounts, sites or schemas before records can be read. */
export type EvidenceClass = (typeof CLASSES)[number];

/** How much of what a provider's tools returned is sent to the AI, and which results go first. */
export interface ProviderEvidencePolicy extends LimitsOf<typeof EVIDENCE_CEILINGS> {
  readonly priority: readonly EvidenceClass[];
  readonly recency: (typeof RECENCIES)[number];
}

export function validateProviderEvidencePolicy(value: unknown): ProviderEvidencePolicy {
  const budgets = limitsWithin(EVIDENCE_CEILINGS, value, 'Invalid provider evidence budget.');
  const { priority, recency } = membersOf(value);
  if (!isClassOrder(priority) || !isOneOf(recency, RECENCIES)) {
    throw new Error('Invalid provider evidence selection policy.');
  }
  return { ...budgets, priority: [...priority], recency };
}

function isClassOrder(value: unknown): value is EvidenceClass[] {
  return (
    Array.isArray(value) &&
    value.length === CLASSES.length &&
    !hasRepeats(value) &&
    value.every((name) => isOneOf(name, CLASSES))
  );
}
