// Whether something is for the weekday that the person has named.
import type { AnyFacts } from '#shared/ai/operations.ts';
import { listOf, membersOf, textOf } from '#shared/checks.ts';

const DAY_MS = 24 * 60 * 60 * 1000;
const dateOf = (text: string) => new Date(/^\d{4}-\d\d-\d\d(?!.*Z$)/i.exec(text.trim())?.[0] ?? '');
const weekdayIn = (locale: string, date: Date) =>
  date.toLocaleDateString(locale, { weekday: 'long', timeZone: 'UTC' });

/** The numbers of weekdays by what they are called. A first of January was a Sunday. */
const WEEKDAYS = new Map(
  [0, 1, 2, 3, 4, 5, 6].flatMap((day) =>
    ['en', 'de'].map((locale) => [
      weekdayIn(locale, new Date(Date.UTC(2023, 0, day + 1))).toLowerCase(),
      day,
    ]),
  ),
);
const WEEKDAY = new RegExp(`(?<!\\p{L})(?:${[...WEEKDAYS.keys()].join('|')})(?!\\p{L})`, 'giu');
const TOMORROW = /(?<!\p{L})(?:tomorrow|morgen)(?!\p{L})/iu;
const MONTH = '(?:jan|feb|mar|mär|apr|may|mai|jun|jul|aug|sep|o[ck]t|nov|de[cz])';
/** "Today", "two days before Friday", "the 5th", "8 May", "1/8": they tell the day, and the weekday may be of something else. */
const TELLS_OTHERWISE = new RegExp(
  `(?<!\\p{L})(?:to(?:day|night)|heute|übermorgen|days?|tage?n?|weekend|wochenende|${MONTH}\\p{L}* \\d)(?!\\p{L})|\\d(?:st|nd|rd|th|\\.? (?:of )?${MONTH}|[/-]\\d|\\.\\d+\\.)`,
  'iu',
);

/** What the person says of the day: now, or before they were asked for something else. */
function lastWords({ message, request, conversationMessages }: AnyFacts): string[] {
  const now = textOf(message) || textOf(request);
  const said = listOf(conversationMessages).map((one) => {
    const { role, text, content } = membersOf(one);
    return { role, text: textOf(text) || textOf(content) };
  });
  const [before, question] = said.filter(({ text }) => text !== now).slice(-2);
  const isAnswer = question?.role === 'assistant' && /[?？]\s*$/.test(question.text);
  return isAnswer && before ? [now, before.text] : [now];
}

const OTHER_WEEK = /(?<!\p{L})(?:weeks?|wochen?|months?|monate?n?)(?!\p{L})/iu;

export const tellsDay = (text: string): boolean =>
  [WEEKDAY, TOMORROW, TELLS_OTHERWISE, OTHER_WEEK].some((day) => text.search(day) >= 0);

/**
 * The day that was told, if the model has taken another one. Small models count badly: "on Tuesday" becomes a
 * Wednesday, which the person hardly sees by its date.
 */
export function otherDayThanTold(day: unknown, facts: AnyFacts) {
  const [today, start] = [textOf(facts.localNow), textOf(day)].map(dateOf);
  if (!today || !start || Number.isNaN(today.getTime() + start.getTime())) return undefined;
  const told = lastWords(facts).find((text) => [WEEKDAY, TOMORROW].some((day) => text.search(day) >= 0));
  if (!told || TELLS_OTHERWISE.test(told)) return undefined;
  const days = (told.match(WEEKDAY) ?? []).map((name) => WEEKDAYS.get(name.toLowerCase()));
  if (TOMORROW.test(told)) days.push((today.getUTCDay() + 1) % 7);
  if (days.includes(start.getUTCDay())) return undefined;
  // Who means today rarely says its weekday.
  const meant = [1, 2, 3, 4, 5, 6, 7]
    .map((offset) => new Date(today.getTime() + offset * DAY_MS))
    .filter((date) => days.includes(date.getUTCDay()));
  const [named, given] = [meant, [start]].map((dates) =>
    dates.map((date) => date.toLocaleDateString('en', { dateStyle: 'full', timeZone: 'UTC' })).join(' or '),
  );
  return {
    fault: `The day would be ${given}, but the person speaks of ${named}. Give the day that they mean.`,
    question: `Which day is it for, ${named} or ${given}?`,
  };
}
