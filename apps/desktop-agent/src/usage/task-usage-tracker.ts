// Counts tasks and openings of the browser, and tells the hosted service the sums about once a day. Nothing else about a
// task is kept.
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';

import {
  readVersionedStore,
  updateVersionedStore,
  type VersionedStoreOptions,
} from '#common/storage/versioned-store.ts';
import { type CreditCapability, normalizedCreditCapability } from '#shared/ai/billing-capabilities.ts';
import { isIntegerWithin, isRandomUuid, type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import { createSingleFlight } from '#shared/single-flight.ts';
import { brokerServiceBaseUrl, getAIBrokerConfig } from '../hosted/broker-config.ts';
import { brokerReplyError, readBrokerReply } from '../hosted/broker-reply.ts';
import { isoTime } from './iso-time.ts';

interface MonthCount {
  readonly taskCount: number;
  readonly browserOpenCount: number;
}

/**
 * The requestId is made when the task is counted and stays the same over each retry. The time is
 * stored but not sent.
 */
interface CreditAuthorization {
  readonly requestId: string;
  readonly capability: CreditCapability;
  readonly occurredAt: string;
}

interface TaskUsageState {
  readonly months: Readonly<Record<string, MonthCount>>;
  readonly days: Readonly<Record<string, number>>;
  readonly pendingCreditAuthorizations: readonly CreditAuthorization[];
  /**
   * Set before a sync asks for anything, while lastSyncedAt is set only at its end. Comparing the
   * two tells whether the last attempt succeeded.
   */
  readonly lastSyncAttemptAt: string | null;
  readonly lastSyncedAt: string | null;
}

export interface TaskUsageOptions {
  readonly rootDir: string;
  /** Makes sure that this device may ask; it may bring a new token. */
  readonly ensureAccess: () => Promise<unknown>;
  readonly fetch?: typeof fetch;
  readonly now?: () => number;
  readonly env?: EnvironmentVariables;
}

export const SYNC_INTERVAL_MS = 24 * 60 * 60 * 1000;
export const RETRY_INTERVAL_MS = 60 * 60 * 1000;
export const CHECK_INTERVAL_MS = 60 * 60 * 1000;
const MOST_MONTHS = 24;
const MOST_DAYS = 90;
const MOST_AUTHORIZATIONS = 10_000;
const REQUEST_LIMIT_MS = 30_000;

const isCount = (value: unknown): value is number => isIntegerWithin(value, 0, Number.MAX_SAFE_INTEGER);
const isMonth = (key: string) => /^\d{4}-(?:0[1-9]|1[0-2])$/.test(key);
/**
 * The pattern alone would let '2025-02-30' through. Such a day either can't be read or comes back
 * as another date, so the comparison with the ISO form refuses it.
 */
const isDay = (key: string) => /^\d{4}-\d{2}-\d{2}$/.test(key) && isoTime(key)?.startsWith(key) === true;
type StoredMonth = [month: string, Readonly<Record<keyof MonthCount, unknown>>];
const isMonthCount = (entry: StoredMonth): entry is [string, MonthCount] =>
  isMonth(entry[0]) && isCount(entry[1].taskCount) && isCount(entry[1].browserOpenCount);
/**
 * Keys of fixed width, such as '2025-02' and '2025-03', sort as text in the order of time. The end
 * of the sorted list therefore holds the newest, and older entries fall away.
 */
const newest = <Value>(entries: [string, Value][], most: number) =>
  Object.fromEntries(entries.sort(([one], [other]) => (one < other ? -1 : 1)).slice(-most));

const STORE: VersionedStoreOptions<TaskUsageState> = {
  version: 5,
  holds: null,
  createDefault: () => ({
    months: {},
    days: {},
    pendingCreditAuthorizations: [],
    lastSyncAttemptAt: null,
    lastSyncedAt: null,
  }),
  migrate(stored) {
    // An array called `pending` marks the oldest form, whose entries are counted by month. Without
    // it, the stored months are read. Entries that can't be read are dropped in both cases.
    const { pending } = membersOf<unknown>(stored);
    // Also stands in for a missing attempt, so a store that knows only its last success isn't
    // taken for one that never tried.
    const lastSyncedAt = isoTime(stored.lastSyncedAt);
    return {
      months: newest(Array.isArray(pending) ? countEvents(pending) : readMonths(stored.months), MOST_MONTHS),
      days: newest(
        Object.entries(membersOf(stored.days)).filter(
          (entry): entry is [string, number] => isDay(entry[0]) && isCount(entry[1]),
        ),
        MOST_DAYS,
      ),
      pendingCreditAuthorizations: listOf(stored.pendingCreditAuthorizations)
        .flatMap(readAuthorization)
        .slice(-MOST_AUTHORIZATIONS),
      lastSyncAttemptAt: isoTime(stored.lastSyncAttemptAt) ?? lastSyncedAt,
      lastSyncedAt,
    };
  },
  // Refuses where migrate would drop or trim: a state that breaks a limit or holds a malformed key
  // is an error here.
  validate({ months, days, pendingCreditAuthorizations: pending }) {
    const refuse = (message: string) => {
      throw new Error(message);
    };
    const [monthly, daily] = [Object.entries(months), Object.entries(days)];
    // Days are checked before months, so a bad clock that spoils both keys is reported as a fault
    // of the daily counters.
    if (daily.length > MOST_DAYS || !daily.every(([day, count]) => isDay(day) && isCount(count)))
      refuse('Daily task usage counters are invalid.');
    if (monthly.length > MOST_MONTHS) refuse('Task usage counters are invalid.');
    if (!monthly.every(isMonthCount)) refuse('Task usage counter is invalid.');
    if (pending.length > MOST_AUTHORIZATIONS) refuse('Pending credit authorizations are invalid.');
    for (const { requestId, capability, occurredAt } of pending) {
      if (!isRandomUuid(requestId)) refuse('Pending credit request ID is invalid.');
      if (!isoTime(occurredAt)) refuse('Pending credit timestamp is invalid.');
      // Called for its error alone: it throws for a capability it doesn't know.
      normalizedCreditCapability(capability);
    }
  },
};

export type TaskUsageTracker = ReturnType<typeof createTaskUsageTracker>;

/** Counts tasks and tells the sums. It checks every hour whether they are due, until it is closed. */
export function createTaskUsageTracker(options: TaskUsageOptions) {
  const { rootDir, ensureAccess, fetch: ask = fetch, now = Date.now, env = process.env } = options;
  const file = join(rootDir, 'task-usage.local.json');
  const read = () => readVersionedStore(file, STORE);
  const update = (change: (state: TaskUsageState) => TaskUsageState) =>
    updateVersionedStore(file, STORE, change);
  // The whole ISO timestamp, not just the date. It is in UTC, so days and months change at
  // midnight UTC and not at local midnight.
  const today = () => new Date(now()).toISOString();

  async function count(what: keyof MonthCount, capability?: CreditCapability) {
    // Read once, so that month, day and authorization agree even if midnight passes during the
    // update. '2025-02-28T23:59:59.000Z' gives '2025-02' and '2025-02-28'.
    const occurredAt = today();
    const [month, day] = [occurredAt.slice(0, 7), occurredAt.slice(0, 10)];
    // The count and the authorization go into one update, so neither can be stored without the
    // other.
    const state = await update((before) => {
      const counted = before.months[month] ?? { taskCount: 0, browserOpenCount: 0 };
      const months = { ...before.months, [month]: { ...counted, [what]: counted[what] + 1 } };
      // Kept only when a task is counted: opening the browser raises the count of the month but
      // not that of the day.
      const days = { ...before.days, [day]: (before.days[day] ?? 0) + 1 };
      const pending = before.pendingCreditAuthorizations;
      return {
        ...before,
        months: newest(Object.entries(months), MOST_MONTHS),
        ...(what === 'taskCount' && { days: newest(Object.entries(days), MOST_DAYS) }),
        ...(capability && {
          pendingCreditAuthorizations: [...pending, { requestId: randomUUID(), capability, occurredAt }],
        }),
      };
    });
    // Falls back to 0 because the month may have been trimmed at once, if it is older than the 24
    // already kept.
    return { month, count: state.months[month]?.[what] ?? 0 };
  }

  /** Tells the service of some sums. Fails unless it has taken all that it was sent. */
  async function tell(path: string, body: JsonRecord, sent: number, failure: string): Promise<void> {
    // The token is read for each request, since ensureAccess may have brought a new one.
    const response = await ask(brokerServiceBaseUrl(env) + path, {
      method: 'POST',
      headers: {
        authorization: `Bearer ${getAIBrokerConfig(env).token}`,
        'content-type': 'application/json',
      },
      body: JSON.stringify(body),
      signal: AbortSignal.timeout(REQUEST_LIMIT_MS),
    });
    const reply = await readBrokerReply(response);
    // A partial acceptance is a failure too: with 3 sent and 2 accepted this throws, the caller
    // marks nothing as done, and all 3 go out again later.
    if (!reply.ok || reply.body.accepted !== sent) throw brokerReplyError(reply, failure);
  }

  /** Why the service can't be asked. Undefined when it can. */
  async function obstacle(): Promise<string | undefined> {
    // Without an address there is nothing to get access to, so this comes first. The token is
    // looked at only after ensureAccess, which may have just supplied it.
    if (!brokerServiceBaseUrl(env)) return 'broker_url_missing';
    await ensureAccess();
    return getAIBrokerConfig(env).token ? undefined : 'not_connected';
  }

  const flush = createSingleFlight(async () => {
    const pending = (await read()).pendingCreditAuthorizations;
    // Returns before access is asked for, so an empty queue costs no request.
    if (pending.length === 0) return { accepted: 0 };
    const reason = await obstacle();
    if (reason) return { accepted: 0, reason };
    const authorizations = pending.map(({ requestId, capability }) => ({ requestId, capability }));
    await tell(
      '/usage/v1/tasks/authorize-batch',
      { authorizations },
      pending.length,
      'Credit authorization batch was not accepted.',
    );
    // Only the ids that were sent are removed. An authorization added while the request was under
    // way stays for the next flush. If tell throws, this isn't reached and the whole queue
    // remains.
    const sent = new Set(pending.map(({ requestId }) => requestId));
    await update((state) => ({
      ...state,
      pendingCreditAuthorizations: state.pendingCreditAuthorizations.filter(
        ({ requestId }) => !sent.has(requestId),
      ),
    }));
    return { accepted: pending.length };
  });

  // Shared between sync and the run it starts, since the single flight takes no argument. A run
  // reads and clears it at once, so the force isn't carried into later runs.
  let isForced = false;
  const syncOnce = createSingleFlight(async () => {
    const force = isForced;
    isForced = false;
    if (!force && !syncDue(await read(), now())) return { synced: false, reason: 'not_due' };
    // Stored before the first step that can fail, so that failures are spaced by the retry
    // interval too.
    const lastSyncAttemptAt = today();
    await update((state) => ({ ...state, lastSyncAttemptAt }));
    const reason = await obstacle();
    // lastSyncedAt stays as it was, so this counts as a failed attempt and is due again after an
    // hour.
    if (reason) return { synced: false, reason };
    // Goes first: if the service refuses the authorizations, this throws and the sums aren't sent
    // in this run.
    const { accepted: creditAuthorizations } = await flush();
    // Read again after the flush, so tasks counted in the meantime are included. The sums are
    // totals and not differences, so sending a month twice repeats or raises its figure and adds
    // nothing up here.
    const { months, days } = await read();
    const monthly = Object.entries(months).map(([month, counts]) => ({ month, ...counts }));
    // With no months there is nothing to send, yet the run still counts as a success.
    if (monthly.length > 0) {
      const daily = Object.entries(days).map(([date, taskCount]) => ({ date, taskCount }));
      await tell(
        '/usage/v1/tasks/monthly',
        { months: monthly, days: daily },
        monthly.length,
        'Task usage sync was not accepted.',
      );
    }
    const lastSyncedAt = today();
    await update((state) => ({ ...state, lastSyncedAt }));
    return { synced: true, accepted: monthly.length, creditAuthorizations };
  });

  function sync({ force = false } = {}) {
    // Only ever switches the flag on, so a plain call can't undo a force that is still waiting.
    isForced ||= force;
    return syncOnce();
  }

  // A failure is dropped here because a later check tries again. Unref keeps the timer from
  // holding the process open.
  const timer = setInterval(() => void sync().catch(() => undefined), CHECK_INTERVAL_MS).unref();

  return Object.freeze({
    async record() {
      const { month, count: taskCount } = await count('taskCount');
      return { month, taskCount };
    },
    async recordBrowserOpen() {
      const { month, count: browserOpenCount } = await count('browserOpenCount');
      return { month, browserOpenCount };
    },
    async currentMonth() {
      const month = today().slice(0, 7);
      return { month, ...((await read()).months[month] ?? { taskCount: 0, browserOpenCount: 0 }) };
    },
    async authorizeAndRecord(capability: CreditCapability) {
      // An unknown capability throws before anything is counted. If the flush fails afterwards,
      // the caller gets the error, but the task stays counted and its authorization waits for the
      // next flush.
      const { month, count: taskCount } = await count('taskCount', normalizedCreditCapability(capability));
      return { month, taskCount, authorized: true, batched: true, accepted: (await flush()).accepted };
    },
    sync,
    close: () => clearInterval(timer),
  });
}

/** Whether the sums are to be told: once a day after a success, once an hour after a failure. */
export function syncDue({ lastSyncAttemptAt, lastSyncedAt }: TaskUsageState, now: number): boolean {
  if (!lastSyncAttemptAt) return true;
  // Both are ISO times in UTC, so comparing them as text compares their moments.
  const hasSucceeded = lastSyncedAt !== null && lastSyncedAt >= lastSyncAttemptAt;
  // A success on an earlier UTC day is enough, however few hours ago: one at 23:00:01 makes the
  // sums due at 01:00 the next day.
  if (hasSucceeded && lastSyncedAt.slice(0, 10) < new Date(now).toISOString().slice(0, 10)) return true;
  // After a failure, an attempt at 00:00 is due again at exactly 01:00, while one at 00:01 is not
  // yet.
  return now - Date.parse(lastSyncAttemptAt) >= (hasSucceeded ? SYNC_INTERVAL_MS : RETRY_INTERVAL_MS);
}

/** The tasks of each month in a file of the first version, which kept an entry for each task. */
function countEvents(events: readonly unknown[]): [string, MonthCount][] {
  const months = new Map<string, number>();
  for (const event of events) {
    // An entry whose time can't be read belongs to no month and is skipped.
    const month = isoTime(membersOf(event).occurredAt)?.slice(0, 7);
    if (month) months.set(month, (months.get(month) ?? 0) + 1);
  }
  return [...months].map(([month, taskCount]) => [month, { taskCount, browserOpenCount: 0 }]);
}

function readMonths(months: unknown): [string, MonthCount][] {
  return Object.entries(membersOf(months)).flatMap(([month, stored]) => {
    // A bare number is the older form, which counted tasks only; 5 becomes 5 tasks and 0 openings.
    const { taskCount, browserOpenCount } = isCount(stored)
      ? { taskCount: stored, browserOpenCount: 0 }
      : membersOf(stored);
    const entry: StoredMonth = [month, { taskCount, browserOpenCount }];
    return isMonthCount(entry) ? [entry] : [];
  });
}

/**
 * Gives a list of one or none, so that flatMap drops bad entries. The catch keeps one unknown
 * capability from costing all the others.
 */
function readAuthorization(value: unknown): CreditAuthorization[] {
  const stored = membersOf(value);
  const requestId = textOf(stored.requestId).trim().toLowerCase();
  const occurredAt = isoTime(stored.occurredAt);
  try {
    const capability = normalizedCreditCapability(stored.capability);
    return isRandomUuid(requestId) && occurredAt ? [{ requestId, capability, occurredAt }] : [];
  } catch {
    return [];
  }
}
