import { isFilledText, isOneOf, listOf, membersOf, type Unread } from '../../checks.ts';
import { list, whole } from '../../shapes.ts';
import { CANDIDATE_FIELD_TYPES, type CandidateFieldType } from '../../web/form-fields.ts';
import { parseSecureUrl } from '../../web/web-url.ts';
import type { ContactEntry } from '../replies/forms.ts';

export const CANDIDATE_PROFILE_FIELDS = CANDIDATE_FIELD_TYPES;

/** How to reach a candidate. What the résumé doesn't say is the empty text. */
export type CandidateProfile = Record<CandidateFieldType, string>;

/** Builds the profile from those values only that the cited passages of the résumé really hold. */
export function candidateProfileFromEvidence(
  entries: unknown,
  passages: readonly string[],
): CandidateProfile {
  const found = new Map<CandidateFieldType, Set<string>>();
  for (const entry of listOf(entries)) {
    const { field, value, evidencePassages } = membersOf(entry as Unread<ContactEntry>);
    if (!isOneOf(field, CANDIDATE_PROFILE_FIELDS)) continue;
    const supported = supportedValue(value, evidencePassages, passages);
    if (!supported || (LINKS.includes(field) && !parseSecureUrl(supported))) continue;
    found.set(field, (found.get(field) ?? new Set()).add(supported));
  }
  // Of two different values neither is trusted.
  const values = CANDIDATE_PROFILE_FIELDS.map((field) => {
    const [value = '', ...others] = found.get(field) ?? [];
    return [field, others.length > 0 ? '' : value];
  });
  return Object.fromEntries(values) as CandidateProfile;
}

/** The passages of a text whose lines are numbered from [1] on, or none when any line isn't. */
export function numberedResumePassages(text: string): string[] {
  const lines = text.split('\n').map((line, index) => ({ line, prefix: `[${index + 1}] ` }));
  if (!lines.every(({ line, prefix }) => line.startsWith(prefix))) return [];
  return lines.map(({ line, prefix }) => line.slice(prefix.length));
}

const LINKS: readonly CandidateFieldType[] = ['linkedin', 'portfolio'];

function supportedValue(value: unknown, cited: unknown, passages: readonly string[]): string | null {
  if (!isFilledText(value, 500) || !list(whole(passages.length, 1), 10, 1)(cited)) return null;
  const source = listOf(cited).map((number) => passages[Number(number) - 1]);
  const plain = normalizePassage(value);
  return normalizePassage(source.join(' ')).includes(plain) ? plain : null;
}

/**
 * The form in which two passages are compared. Scripts and documents write the same words with different widths and
 * spaces.
 */
export function normalizePassage(text: string): string {
  return text.normalize('NFKC').replace(/\s+/g, ' ').trim();
}
