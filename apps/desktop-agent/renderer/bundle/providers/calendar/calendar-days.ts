// The agendas of today and tomorrow as this page knows them, and the requests that bring them.

import { membersOf, textOf } from '#shared/checks.ts';
import {
  type CalendarMeetingsResult,
  localDateKey,
  normalizeAccountSlots,
} from '#shared/integrations/calendar.ts';
import type { ActionId } from '#shared/turns/action-definitions.ts';
import { reasonFrom } from '#shared/turns/reasons.ts';
import type { CalendarSources } from '../../../contracts/providers/calendar.ts';
import type { Day } from './calendar-view.ts';

export type CalendarDays = ReturnType<typeof createCalendarDays>;

/**
 * `satisfies` checks the name against the known actions but keeps its literal type.
 */
const ACTION = 'get_calendar_meetings' satisfies ActionId;
const LONGEST_LOAD_MS = 45_000;
/**
 * Captures the account number in a Google address: a path of /calendar/u/2/r gives '2'. The digits
 * must be followed by a slash or the end.
 */
const ACCOUNT_SLOT = /^https:\/\/(?:mail|calendar)\.google\.com\/(?:mail|calendar)\/u\/(\d+)(?:\/|$)/i;

/** Whether an agenda can be shown: only while the rule that chooses its next meeting holds. */
export function isUsableAgenda(result: unknown): result is CalendarMeetingsResult {
  // A missing or unreadable expiry becomes NaN, and NaN is greater than nothing, so such an answer
  // is refused.
  const { ok, action, meetings, selection } = membersOf(result);
  return (
    ok === true &&
    action === ACTION &&
    Array.isArray(meetings) &&
    Number(membersOf(selection).expiresAt) > Date.now()
  );
}

export function createCalendarDays({
  apiRequest,
  savedAppUrls,
}: Pick<CalendarSources, 'apiRequest' | 'savedAppUrls'>) {
  const cache = new Map<string, CalendarMeetingsResult>();
  const requests = new Map<
    string,
    { readonly answer: Promise<CalendarMeetingsResult>; readonly rich: boolean }
  >();
  /** The account of the grant; null while the browser's sign-in is used. */
  let account: string | null = null;
  /** Rises when what was loaded may be somebody else's. */
  let epoch = 0;

  const slots = () =>
    account === null ? normalizeAccountSlots(savedAppUrls().map((url) => ACCOUNT_SLOT.exec(url)?.[1])) : [];
  /** The key of a loaded day. Whatever changes the answer changes it. */
  const keyOf = (day: Day) =>
    JSON.stringify([
      localDateKey(Date.now(), day),
      slots(),
      new Intl.DateTimeFormat().resolvedOptions().timeZone,
      epoch,
    ]);

  // Expiry is checked on reading, since an entry can outlive its selection while it lies in the
  // map.
  function cached(day: Day): CalendarMeetingsResult | null {
    const result = cache.get(keyOf(day));
    return isUsableAgenda(result) ? result : null;
  }

  // Clearing alone would not do: a request still under way could store its answer afterwards. The
  // raised epoch changes each key, so that answer no longer matches.
  function forget(): void {
    epoch++;
    cache.clear();
  }

  /** A request that the user has made is rich: it brings join links, and is not served by one in the background. */
  function fetchDay(day: Day, { forceRefresh = false, rich = false } = {}): Promise<CalendarMeetingsResult> {
    const key = keyOf(day);
    const underWay = requests.get(key);
    // A rich request under way serves everybody, one in the background only others in the
    // background. A rich one therefore starts anew and takes over the entry of the same key.
    if (underWay && (underWay.rich || !rich)) return underWay.answer;
    // Reads `answer` before its declaration, which works because it runs only in the callbacks
    // below, after the assignment.
    const isLatest = () => requests.get(key)?.answer === answer;
    const answer: Promise<CalendarMeetingsResult> = ask(day, forceRefresh, rich)
      .then((result) => {
        // While the request ran, midnight may have passed or the account, the slots or the time
        // zone may have changed. The answer still goes to the caller, but isn't kept.
        if (result.ok && isLatest() && key === keyOf(day)) cache.set(key, result);
        return result;
      })
      .finally(() => isLatest() && requests.delete(key));
    requests.set(key, { answer, rich });
    return answer;
  }

  async function ask(dayOffset: Day, forceRefresh: boolean, rich: boolean): Promise<CalendarMeetingsResult> {
    const signal = AbortSignal.timeout(LONGEST_LOAD_MS);
    const params = { scope: 'day', dayOffset, accountSlots: slots() };
    const body = { action: ACTION, params, forceRefresh, background: !rich };
    const response = await apiRequest('/api/command', { method: 'POST', body, signal }).catch((error) => {
      // Nothing but the time limit aborts this signal, so an aborted one means that the limit was
      // reached.
      throw signal.aborted ? new Error('Calendar took too long to respond. Please try again.') : error;
    });
    const result = membersOf(await response.json());
    const { ok, needsLogin, error, message, code, reason, authRequired } = result;
    // Needing a login is an answer and not an error. It has `ok: false`, so `fetchDay` passes it
    // on without keeping it.
    if (response.ok && needsLogin === true) return { ok: false, needsLogin, reason: reasonFrom(reason) };
    if (!response.ok || ok !== true) {
      throw Object.assign(new Error(textOf(error || message) || 'Could not fetch Calendar.'), {
        code,
        reason,
        authRequired,
      });
    }
    if (isUsableAgenda(result)) return result;
    // An answer of the right shape that still isn't usable lacks a valid selection. Its code lets
    // `showFailure` suggest a refresh.
    throw result.action === ACTION && Array.isArray(result.meetings)
      ? Object.assign(new Error('Refresh Calendar selection settings and try again.'), {
          code: 'PRODUCT_POLICY_UNAVAILABLE',
        })
      : new Error('Calendar returned an invalid result.');
  }

  async function loadSnapshot(day: Day): Promise<void> {
    const key = keyOf(day);
    const accounts = slots().map((slot) => `&accountSlot=${slot}`);
    const response = await apiRequest(`/api/calendar/snapshot?dayOffset=${day}${accounts.join('')}`);
    const { snapshot } = membersOf(await response.json());
    // A snapshot only fills a gap: an agenda fetched in the meantime stays.
    if (isUsableAgenda(snapshot) && key === keyOf(day) && !cached(day)) cache.set(key, snapshot);
  }

  return Object.freeze({
    keyOf,
    cached,
    forget,
    fetchDay,
    usesGrant: () => account !== null,
    useAccount(email: string | null): void {
      if (email !== account) forget();
      account = email;
    },
    loadSnapshots: () => Promise.allSettled([loadSnapshot(0), loadSnapshot(1)]),
    prefetch(day: Day): void {
      // This is the expiry of the answer's own cache, not that of its selection, so a day can
      // still be shown and yet be fetched again. Without one, the day counts as stale.
      const isFresh = Number(cached(day)?.cache?.expiresAt) > Date.now();
      if (!isFresh) fetchDay(day).catch(() => {});
    },
  });
}
