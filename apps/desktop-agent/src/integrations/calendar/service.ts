// The one road to the user's meetings: it keeps answers for a while, and lets one read run at a time.

import type { CalendarQuery } from '#shared/ai/evidence/calendar-query.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { codedError } from '#shared/coded-error.ts';
import {
  type CalendarCacheNote,
  type CalendarMeetingsResult,
  localDateKey,
  normalizeAccountSlots,
} from '#shared/integrations/calendar.ts';
import type { GoogleStatus } from '#shared/integrations/google.ts';
import { systemCalendarTimeZone } from '#shared/local-time.ts';
import { createSequence } from '#shared/sequence.ts';
import type { TaskInputs } from '#shared/turns/plan.ts';
import { hostedAccessFailure } from '../../hosted/access/hosted-access-failure.ts';
import type { ProductPolicy } from '../../hosted/policy/product-policy.ts';
import type { BrowserRuntime } from '../../runtime/browser-runtimes.ts';
import { hasTimedMeeting, nextMeetingResultFromDay, READ_MEETINGS } from './meetings.ts';
import { createCalendarSnapshots } from './snapshots.ts';

/** One real read of the calendar. */
export interface CalendarRead extends CalendarQuery {
  readonly browserRuntime: BrowserRuntime | null;
  readonly accountSlots: readonly string[];
  /** The page's text may be sent to the hosted AI. */
  readonly allowSemanticExtraction: boolean;
  readonly preferConnectedAccount: boolean;
  /** Nobody has asked for it, so it is done without what costs time, such as join links. */
  readonly background: boolean;
}

export interface CalendarRunOptions
  extends Partial<Pick<CalendarRead, 'allowSemanticExtraction' | 'preferConnectedAccount' | 'background'>> {
  readonly forceRefresh?: boolean;
}

export interface CalendarServiceOptions {
  readonly rootDir: string;
  readonly productPolicy: Pick<
    ProductPolicy,
    'getDesktopProductPolicy' | 'featureProductPolicySnapshot' | 'requireFeatureProductPolicy'
  >;
  readonly read: (read: CalendarRead) => Promise<CalendarMeetingsResult>;
  readonly setConnection: (connected: boolean, accountHint: string | null) => Promise<unknown>;
  /** `interactive` for what the person has just asked for. */
  readonly ensurePolicy: (access: { readonly interactive: boolean }) => Promise<unknown>;
  readonly normalizeQuery: (parameters: TaskInputs) => Promise<CalendarQuery>;
  readonly now?: () => number;
}

export type CalendarService = ReturnType<typeof createCalendarService>;

type Scope = CalendarQuery['scope'];

interface CacheEntry {
  readonly cachedAt: string;
  readonly expiresAt: number;
  readonly scope: Scope;
  readonly result: CalendarMeetingsResult;
  /** It was no background read. */
  readonly complete: boolean;
}

const CONNECTION_CHANGED: CalendarMeetingsResult = Object.freeze({
  ok: false,
  action: READ_MEETINGS,
  reason: 'calendar_connection_changed',
  error: 'Calendar connection changed. Refresh to load the current account.',
  message: 'Calendar connection changed. Refresh to load the current account.',
});

const ignore = () => {};

export function createCalendarService(options: CalendarServiceOptions) {
  const { productPolicy, now = Date.now } = options;
  const snapshots = createCalendarSnapshots(options.rootDir, now);
  const cache = new Map<string, CacheEntry>();
  const pending = new Map<string, { request: Promise<CalendarMeetingsResult>; complete: boolean }>();
  /** A number that rises when the connection changes: what was read before is never kept. */
  let generation = 0;
  /**
   * A number that rises when we have changed the calendar: a read that began before is answered, but not
   * kept.
   */
  let changes = 0;
  const inTurn = createSequence();
  let isUsed = false;

  const selection = () => productPolicy.featureProductPolicySnapshot('calendarSelection');
  const ttl = (scope: Scope) => productPolicy.requireFeatureProductPolicy('calendarCache')[`${scope}TtlMs`];
  const expiryOf = ({ expiresAt, cachedAt }: Pick<CacheEntry, 'cachedAt' | 'expiresAt'>, scope: Scope) =>
    Math.min(expiresAt, Date.parse(cachedAt) + ttl(scope));

  async function preparePolicy({ interactive = false } = {}): Promise<void> {
    const isThere = () =>
      Boolean(productPolicy.getDesktopProductPolicy()?.calendarCache && selection().policy);
    if (isThere()) return;
    await options
      .ensurePolicy({ interactive })
      .catch((cause) => Promise.reject(missingPolicy(hostedAccessFailure(cause).authRequired)));
    if (!isThere()) throw missingPolicy(false);
  }

  function calendarCacheKey(scope: Scope, dayOffset: number, slots: readonly string[]): string {
    const day = localDateKey(now(), dayOffset);
    return `calendar-${scope}-v5:${systemCalendarTimeZone()}:${day}:${slots.join('-') || 'default'}`;
  }

  function keyOf(read: CalendarRead, scope = read.scope): string {
    const source = read.preferConnectedAccount ? ':connected' : '';
    const key = calendarCacheKey(scope, read.dayOffset, read.accountSlots);
    return key + (read.allowSemanticExtraction ? ':semantic' : '') + source;
  }

  function withCache(result: CalendarMeetingsResult, scope: Scope, note: Omit<CalendarCacheNote, 'scope'>) {
    return { ...result, selection: selection(), cache: { ...note, scope: `calendar_${scope}` as const } };
  }

  function usableEntry(read: CalendarRead, scope = read.scope): CacheEntry | null {
    const entry = cache.get(keyOf(read, scope));
    return entry && expiryOf(entry, scope) > now() && (entry.complete || read.background) ? entry : null;
  }

  function fromCache(read: CalendarRead): CalendarMeetingsResult | null {
    const entry = usableEntry(read);
    if (!entry) return null;
    const expiresAt = expiryOf(entry, read.scope);
    return withCache(entry.result, read.scope, {
      hit: true,
      date: keyOf(read),
      cachedAt: entry.cachedAt,
      expiresAt,
    });
  }

  async function nextFromDayCache(read: CalendarRead): Promise<CalendarMeetingsResult | null> {
    const fromDay = (day: Pick<CacheEntry, 'result' | 'cachedAt' | 'expiresAt'> | null) => {
      const expiresAt = day ? expiryOf(day, 'next') : 0;
      if (!day || expiresAt <= now()) return null;
      const next = nextMeetingResultFromDay(day.result, {
        dayOffset: read.dayOffset,
        now: now(),
        productPolicy,
      });
      // It may be tomorrow's, which this day doesn't know.
      if (read.dayOffset === 0 && !hasTimedMeeting(next)) return null;
      const note = { hit: true, date: keyOf(read), cachedAt: day.cachedAt, expiresAt };
      return withCache(next, 'next', { ...note, source: 'calendar_day' });
    };
    const kept = fromDay(usableEntry(read, 'day'));
    if (kept) return kept;
    await pending.get(keyOf(read, 'day'))?.request;
    return fromDay(usableEntry(read, 'day'));
  }

  async function run(
    browserRuntime: BrowserRuntime | null,
    parameters: TaskInputs,
    { forceRefresh = false, background = false, ...wishes }: CalendarRunOptions = {},
  ): Promise<CalendarMeetingsResult> {
    await preparePolicy({ interactive: !background });
    const read: CalendarRead = {
      ...(await options.normalizeQuery(parameters)),
      browserRuntime,
      accountSlots: normalizeAccountSlots(parameters.accountSlots),
      allowSemanticExtraction: wishes.allowSemanticExtraction === true && !background,
      preferConnectedAccount: wishes.preferConnectedAccount === true,
      background,
    };
    if (!forceRefresh) {
      const known = (read.scope === 'next' ? await nextFromDayCache(read) : null) ?? fromCache(read);
      if (known) return known;
      const underWay = pending.get(keyOf(read));
      if (underWay && (underWay.complete || background)) return underWay.request;
    }

    const key = keyOf(read);
    const asked = generation;
    const request = inTurn(() => {
      if (generation !== asked) return CONNECTION_CHANGED;
      return (!forceRefresh && fromCache(read)) || fetchAndKeep(read, key);
    });
    pending.set(key, { request, complete: !background });
    return request.finally(() => pending.get(key)?.request === request && pending.delete(key));
  }

  async function fetchAndKeep(read: CalendarRead, key: string): Promise<CalendarMeetingsResult> {
    const { scope, dayOffset, background } = read;
    const began = generation;
    const known = changes;
    const result = await options.read(read);
    if (generation !== began) return CONNECTION_CHANGED;
    const { needsLogin = false } = result;
    // A read that failed for another reason says nothing of the sign-in.
    if (result.ok || needsLogin) {
      await options
        .setConnection(!needsLogin, needsLogin ? null : result.title || 'Google Calendar')
        .catch(ignore);
    }
    if (generation !== began) return CONNECTION_CHANGED;
    if (needsLogin) await clear();
    if (needsLogin || !result.ok) return result;
    // Midnight has passed, or the time zone or the calendar itself has changed.
    if (keyOf(read) !== key || known !== changes) return { ...result, selection: selection() };

    const cachedAt = new Date(now()).toISOString();
    const expiresAt = Math.min(now() + ttl(scope), selection().expiresAt);
    if (read.preferConnectedAccount && scope === 'day' && dayOffset <= 1) {
      await snapshots.save(dayOffset, read.accountSlots, result, cachedAt).catch(ignore);
      if (generation !== began) return CONNECTION_CHANGED;
    }
    const wouldLoseDetail = background && usableEntry(read)?.complete;
    if (!wouldLoseDetail) cache.set(key, { cachedAt, expiresAt, scope, result, complete: !background });
    return withCache(result, scope, { hit: false, date: key, cachedAt, expiresAt });
  }

  async function clear(): Promise<void> {
    generation++;
    cache.clear();
    pending.clear();
    await snapshots.clear().catch(ignore);
  }

  /** Forgets what was read, as we have changed the calendar ourselves. */
  function calendarChanged(): void {
    changes++;
    cache.clear();
    pending.clear();
  }

  /** The stored agenda of today or tomorrow, however old. */
  async function readSnapshot(
    dayOffset: number,
    accountSlots: unknown,
  ): Promise<CalendarMeetingsResult | null> {
    await preparePolicy();
    if (dayOffset !== 0 && dayOffset !== 1) return null;
    const slots = normalizeAccountSlots(accountSlots);
    const began = generation;
    const stored = await snapshots.read(dayOffset, slots);
    if (!stored || generation !== began) return null;
    const { result, cachedAt } = stored;
    const expiresAt = Date.parse(cachedAt) + ttl('day');
    const date = calendarCacheKey('day', dayOffset, slots);
    return withCache(result, 'day', { hit: true, date, cachedAt, expiresAt, stale: expiresAt <= now() });
  }

  /**
   * Tells that there is a fresh agenda to suggest something from, once the user has shown interest in the
   * calendar.
   */
  function suggestionContext(): { readonly available: true; readonly cachedAt: string } | null {
    if (!isUsed || !productPolicy.getDesktopProductPolicy()?.calendarCache) return null;
    const fresh = [...cache.values()].filter((entry) => expiryOf(entry, entry.scope) > now());
    const cachedAt = fresh
      .map((entry) => entry.cachedAt)
      .sort()
      .at(-1);
    return cachedAt ? { available: true, cachedAt } : null;
  }

  function markUsed(): void {
    isUsed = true;
  }

  return Object.freeze({ clear, calendarChanged, readSnapshot, markUsed, suggestionContext, run });
}

function missingPolicy(authRequired: boolean): Error {
  const message = authRequired
    ? `Restore ${BRAND_NAME} account access to load Calendar. Your Google Calendar connection is kept.`
    : 'Calendar settings could not be loaded. Use Refresh to try again.';
  return codedError('PRODUCT_POLICY_UNAVAILABLE', message, {
    status: 503,
    retryable: !authRequired,
    authRequired,
  });
}

/**
 * Whether meetings are read with the grant, and not from Calendar's page. Without an OAuth client there can be no grant,
 * and the browser's account slots cannot be matched to its account.
 */
export function readsWithGrant({ configured }: GoogleStatus, accountSlots: unknown): boolean {
  return configured && normalizeAccountSlots(accountSlots).length === 0;
}
