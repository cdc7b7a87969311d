// Runs the automatic search when it is due. One that was missed, however often, runs once.

import { randomUUID } from 'node:crypto';
import { failureFacts } from '#shared/coded-error.ts';
import type { JobSearchSchedule, ScheduleNotification } from '#shared/jobs/job-search.ts';
import type { ActionId } from '#shared/turns/action-definitions.ts';
import type { TaskHistoryEntry } from '#shared/turns/history.ts';
import { withRequestCancellation } from '../../execution/request-cancellation.ts';
import { withExecutionWatchdog } from '../../execution/watchdog.ts';
import { type PolicyReader, requireJobSearchPresentation } from '../preferences.ts';
import type { FailedSearch, JobSearchResult, RunJobSearch } from '../search/run-job-search.ts';
import { changeSchedule, getJobSearchSchedule, untilScheduleIsOff } from './schedule-store.ts';
import { nextScheduleRun } from './schedule-time.ts';

export interface SchedulerTools {
  readonly rootDir: string;
  readonly productPolicy: PolicyReader;
  readonly search: RunJobSearch;
  readonly saveHistory: (entry: TaskHistoryEntry) => Promise<unknown>;
  /** Fails while the hosted service cannot be asked. */
  readonly ensureAccess: () => Promise<unknown>;
  readonly now?: () => number;
  readonly pollMs?: number;
}

export interface JobSearchScheduler {
  start(): void;
  stop(): void;
  /** Looks whether a search is due, and runs it. Does nothing while one runs. */
  tick(): Promise<void>;
}

/** A search that has run and been paid for, until the history and the schedule know of it. */
interface FinishedSearch {
  readonly schedule: JobSearchSchedule;
  readonly entry: TaskHistoryEntry;
  readonly notification: ScheduleNotification;
  /** Why the next searches would fail, too. */
  readonly pausedReason: JobSearchSchedule['pausedReason'];
}

export function createJobSearchScheduler(tools: SchedulerTools): JobSearchScheduler {
  const {
    rootDir,
    productPolicy,
    search,
    saveHistory,
    ensureAccess,
    now = Date.now,
    pollMs = 60_000,
  } = tools;
  let timer: NodeJS.Timeout | undefined;
  let isRunning = false;
  let finished: FinishedSearch | undefined;

  async function tick(): Promise<void> {
    if (isRunning) return;
    isRunning = true;
    try {
      finished ??= await untilScheduleIsOff(rootDir, searchWhenDue);
      if (finished) await keep(finished);
      finished = undefined;
    } finally {
      isRunning = false;
    }
  }

  async function searchWhenDue(isOff: AbortSignal): Promise<FinishedSearch | undefined> {
    const { schedule } = await getJobSearchSchedule(rootDir);
    if (!schedule || schedule.cadence === 'off') return undefined;
    const due = schedule.nextRunAt === null ? 0 : Date.parse(schedule.nextRunAt);
    if (Number.isNaN(due)) {
      await changeSchedule(rootDir, schedule.revision, { nextRunAt: runAfter(schedule, null) });
      return undefined;
    }
    return due > now() ? undefined : run(schedule, isOff);
  }

  async function run(schedule: JobSearchSchedule, isOff: AbortSignal): Promise<FinishedSearch | undefined> {
    // The policy that was kept from last time may be out of date, and comes anew with the access.
    await ensureAccess();
    const { copy } = requireJobSearchPresentation(productPolicy);
    const startedAt = new Date(now()).toISOString();
    const taskId = `job-search-${randomUUID()}`;
    let pausedReason: FinishedSearch['pausedReason'];
    const found: JobSearchResult = await withRequestCancellation(isOff, () =>
      withExecutionWatchdog({ rootDir, id: taskId }, () => search(schedule, { taskId })),
    ).catch((error: unknown): FailedSearch => {
      if (failureFacts(error).status === 402) pausedReason = 'insufficient_credits';
      const message = pausedReason ? copy.scheduledCreditsPaused : copy.scheduledFailure;
      return { ok: false, stage: 'research', reason: 'unexpected_error', message };
    });
    if (isOff.aborted && !found.ok) return undefined;
    let result = found;
    if (!found.ok && found.reason === 'background_required') {
      pausedReason = found.reason;
      result = { ...found, message: copy.scheduledBackgroundPaused ?? found.message };
    }

    const finishedAt = new Date(now()).toISOString();
    const status = result.ok ? 'completed' : 'failed';
    const entry = {
      id: taskId,
      title: copy.scheduledTitle,
      command: copy.scheduledCommand,
      startedAt,
      updatedAt: finishedAt,
      browserContext: null,
      messages: [{ role: 'assistant', text: result.message }],
      result: {
        ok: result.ok,
        status,
        assistantMessage: result.message,
        execution: { ...result, action: 'job_search' satisfies ActionId },
      },
    } as unknown as TaskHistoryEntry;
    const isEmpty = found.reason === 'no_matches';
    const notification = { taskId, status, createdAt: finishedAt, ...(isEmpty && { isEmpty }) } as const;
    return { schedule, entry, notification, pausedReason };
  }

  /**
   * Saves a finished search. What fails here is tried again by the next tick: the search itself is not to be
   * paid for twice.
   */
  async function keep({ schedule, entry, notification, pausedReason }: FinishedSearch): Promise<void> {
    await saveHistory(entry);
    const next = pausedReason
      ? ({ cadence: 'off', pausedReason, nextRunAt: null } as const)
      : { nextRunAt: runAfter(schedule, schedule.nextRunAt) };
    const { taskId, createdAt } = notification;
    const followedTasks = [...(schedule.followedTasks ?? []).slice(0, 1), taskId];
    const last = { lastTaskId: taskId, lastRunAt: createdAt, followedTasks };
    await changeSchedule(rootDir, schedule.revision, { ...last, ...next }, notification);
  }

  /**
   * When the search runs next. A stored time that the system cannot read any more must not have it run at
   * every poll.
   */
  function runAfter(schedule: JobSearchSchedule, previous: string | null): string | null {
    try {
      return nextScheduleRun(schedule, now(), previous);
    } catch {
      return nextScheduleRun({ cadence: schedule.cadence }, now());
    }
  }

  const poll = () => void tick().catch(() => {});

  return Object.freeze({
    tick,
    start() {
      if (timer) return;
      timer = setInterval(poll, pollMs).unref();
      poll();
    },
    stop() {
      clearInterval(timer);
      timer = undefined;
    },
  });
}
