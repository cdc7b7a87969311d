import { integerWithin, matches, membersOf } from '../../checks.ts';
import { policyTexts } from './policy-values.ts';

const DAY_MS = 86_400_000;

/** How long a calendar snapshot stays fresh for a question about a day and about the next meeting. */
export interface CalendarCachePolicy {
  readonly dayTtlMs: number;
  readonly nextTtlMs: number;
}

/** How far research before meetings goes. */
export interface MeetingPreparationPolicy {
  /** Sharing one of these with the user says nothing about working together. */
  readonly publicEmailDomains: readonly string[];
  readonly researchSubjectLimit: number;
  readonly lookaheadDays: number;
  readonly maxLookaheadDays: number;
  readonly meetingsPerDay: number;
}

export function validateCalendarCache(value: unknown): CalendarCachePolicy {
  const { dayTtlMs, nextTtlMs } = membersOf(value);
  const message = 'Invalid product policy limit.';
  return {
    dayTtlMs: integerWithin(dayTtlMs, 1, DAY_MS, message),
    nextTtlMs: integerWithin(nextTtlMs, 1, DAY_MS, message),
  };
}

export function validateMeetingPreparation(value: unknown): MeetingPreparationPolicy {
  const section = membersOf(value);
  const publicEmailDomains = policyTexts(section.publicEmailDomains);
  if (!publicEmailDomains.every((domain) => matches(domain, /^[a-z0-9.-]+\.[a-z]{2,}$/))) {
    throw new Error('Invalid meeting email domain.');
  }
  const limit = (number: unknown, lowest: number, highest: number) =>
    integerWithin(number, lowest, highest, 'Invalid suggestion policy limit.');
  const researchSubjectLimit = limit(section.researchSubjectLimit, 1, 50);
  const lookaheadDays = limit(section.lookaheadDays, 0, 14);
  return {
    publicEmailDomains,
    researchSubjectLimit,
    lookaheadDays,
    maxLookaheadDays: limit(section.maxLookaheadDays, lookaheadDays, 14),
    meetingsPerDay: limit(section.meetingsPerDay, 1, 50),
  };
}
