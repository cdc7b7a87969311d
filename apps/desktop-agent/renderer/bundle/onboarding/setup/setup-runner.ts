// Works through the setup jobs in the background, one at a time, and remembers the imports that are left.
import { isOneOf } from '#shared/checks.ts';
import type { OnboardingImportResult } from '../../../contracts/browser-import/onboarding-import.ts';
import type { Observable } from '../../../contracts/observable.ts';
import {
  type PendingBrowserSetup,
  readPendingBrowserSetup,
  writePendingBrowserSetup,
} from '../../browser-import/contract.ts';
import { createObservableStore } from '../../core/observable-store.ts';
import type { Help } from './import-sources.ts';
import type { Attempt, Outcome, SetupJob } from './setup-jobs.ts';

export type StepState =
  | 'pending'
  | 'running'
  /** Waits for the person. */
  | 'permission'
  | 'error'
  /** Finished with a warning. */
  | 'partial'
  | 'complete'
  /** Left for later. */
  | 'skipped';

/** A job as the progress card shows it. */
export interface SetupStep
  extends Pick<
    SetupJob,
    | 'id'
    | 'kind'
    | 'requiresFile'
    | 'exportSteps'
    | 'startWithImport'
    | 'groupId'
    | 'groupLabel'
    | 'label'
    | 'retryLabel'
    | 'actionLabel'
    | 'completeStatus'
  > {
  readonly state: StepState;
  readonly message: string;
  readonly permissionHelp?: Help | undefined;
  /** The person has seen the warning and goes on. */
  readonly warningAcknowledged?: boolean;
  readonly canceled?: boolean;
  readonly empty?: boolean;
  readonly staysOpen?: boolean;
}

export interface SetupProgress {
  /** In the order of the jobs. */
  readonly steps: readonly SetupStep[];
  readonly running: boolean;
}

/** What a password import brought that ran outside, in the Preferences. */
export type OutsidePasswordResult = {
  readonly passwordImportCanceled?: boolean;
  readonly passwordImportIncomplete?: boolean;
  readonly passwordMessage?: string;
} & Partial<OnboardingImportResult>;

/** All but `saved` do nothing while the jobs run. */
export interface BrowserSetupJobs extends Observable<SetupProgress> {
  /** In place of all jobs that it holds. */
  start(jobs: readonly SetupJob[]): Promise<void>;
  retry(id: string): Promise<void>;
  /** Stops at the first that does not complete. */
  retryPasswords(ids: readonly string[]): Promise<void>;
  /** The warning of a bookmark import has been read. */
  acknowledge(id: string): void;
  skip(id: string): void;
  /** Forgets every job. */
  dismiss(): void;
  saved(): readonly PendingBrowserSetup[];
  /** Leaves the imports alone that another window has settled, and gives those that no job here stands for. */
  reconcileSaved(saved: readonly PendingBrowserSetup[]): readonly PendingBrowserSetup[];
  /** Adds jobs that wait for the person. */
  restore(jobs: readonly SetupJob[]): void;
  passwordResult(job: SetupJob, result: OutsidePasswordResult): void;
}

interface Entry {
  readonly job: SetupJob;
  /** The next attempt. */
  attempt: Attempt;
  step: SetupStep;
  /** It stands in the list of imports that are offered again. */
  isListed: boolean;
}

const LEFT_FOR_LATER = 'Left for later. You can set this up in Preferences.';
const RETRYABLE = ['error', 'partial', 'permission'] as const;

export const isSettled = ({ state }: SetupStep) => isOneOf(state, ['complete', 'skipped', 'partial']);

const isOver = ({ state }: SetupStep) => isOneOf(state, ['complete', 'skipped']);
const isRetryable = ({ state }: SetupStep) => isOneOf(state, RETRYABLE);

function isSameSetup(a: PendingBrowserSetup | undefined, b: PendingBrowserSetup | undefined): boolean {
  if (a?.kind === 'email' || b?.kind === 'email') return a?.kind === b?.kind;
  return a !== undefined && a.kind === b?.kind && a.browserId === b.browserId && a.profileId === b.profileId;
}

export function createBrowserSetupJobs(): BrowserSetupJobs {
  const progress = createObservableStore<SetupProgress>({ steps: [], running: false });
  let entries: Entry[] = [];

  function publish(running = progress.snapshot().running): void {
    updateSaved(entries);
    progress.replace({ steps: entries.map(({ step }) => step), running });
    window.dispatchEvent(new Event('browser-setup:changed'));
  }

  /**
   * Saves which imports are left. Other windows have some of their own in the list, so only what was begun or
   * settled here changes in it.
   */
  function updateSaved(of: readonly Entry[], isForgotten = false): void {
    const changed = of.filter(
      ({ job, step, isListed }) => job.resume && isListed !== (!isForgotten && !isOver(step)),
    );
    if (changed.length === 0) return;
    for (const entry of changed) entry.isListed = !entry.isListed;
    const others = readPendingBrowserSetup().filter(
      (record) => !changed.some(({ job }) => isSameSetup(job.resume, record)),
    );
    const begun = changed.flatMap(({ job, isListed }) => (isListed && job.resume) || []);
    writePendingBrowserSetup([...others, ...begun]);
  }

  function change(entry: Entry, fields: Partial<SetupStep>): void {
    entry.step = { ...entry.step, ...fields };
    publish();
  }

  async function pass(chosen: readonly Entry[], stopsAtFailure = false): Promise<void> {
    if (progress.snapshot().running || chosen.length === 0) return;
    publish(true);
    const queue = [...chosen];
    let passwordsWait = false;
    for (const entry of queue) {
      const { job } = entry;
      if (job.kind === 'passwords' && job.startWithImport && passwordsWait) {
        change(entry, { state: 'permission', message: job.permissionMessage ?? '' });
        continue;
      }
      change(entry, {
        state: 'running',
        message: job.pending,
        warningAcknowledged: false,
        canceled: false,
      });
      const outcome = await entry.attempt().catch(() => null);
      queue.push(...settle(entry, outcome));
      const isComplete = entry.step.state === 'complete';
      if (job.kind === 'passwords' && !isComplete) passwordsWait = true;
      if (stopsAtFailure && !isComplete) break;
    }
    publish(false);
  }

  /** Gives the follow-ups that run at once. */
  function settle(entry: Entry, outcome: Outcome | null): Entry[] {
    const { job } = entry;
    if (!outcome) {
      change(entry, { state: 'error', message: job.failure });
    } else if ('requiresPermission' in outcome) {
      const { run, requiresPermission: _, message, actionLabel, canceled = false, ...more } = outcome;
      entry.attempt = run;
      change(entry, { state: 'permission', message, actionLabel, canceled, ...more });
    } else if ('needsAttention' in outcome) {
      entry.attempt = outcome.retry ?? entry.attempt;
      change(entry, { state: 'error', message: outcome.message });
    } else {
      const { warning, retry, completionMessage, completeStatus, followUps = [] } = outcome;
      const { empty = false, staysOpen = false } = outcome;
      if (warning && retry) entry.attempt = retry;
      const added = followUps
        .filter(({ id }) => !entries.some((known) => known.job.id === id))
        .map((next) => (next.startWithImport ? queued(next) : waiting(next, next.permissionMessage)));
      entries = [...entries, ...added];
      change(entry, {
        state: warning ? 'partial' : 'complete',
        message: [completionMessage || job.complete, warning].filter(Boolean).join(' '),
        completeStatus: completeStatus ?? job.completeStatus,
        empty,
        staysOpen,
      });
      return added.filter(({ step }) => step.state === 'pending');
    }
    return [];
  }

  const whenIdle =
    <Args extends readonly unknown[]>(act: (...args: Args) => void) =>
    (...args: Args): void => {
      if (!progress.snapshot().running) act(...args);
    };
  const find = (id: string, isWanted: (step: SetupStep) => boolean) =>
    entries.find(({ step }) => step.id === id && isWanted(step));
  const isWarning = ({ kind, state }: SetupStep) => kind === 'bookmarks' && state === 'partial';

  function acknowledge(id: string): void {
    const entry = find(id, isWarning);
    if (entry) change(entry, { warningAcknowledged: true });
  }

  return Object.freeze<BrowserSetupJobs>({
    subscribe: progress.subscribe,
    snapshot: progress.snapshot,
    async start(jobs) {
      if (progress.snapshot().running) return;
      entries = jobs.map(queued);
      await pass(entries);
    },
    retry: (id) => pass([find(id, isRetryable) ?? []].flat()),
    retryPasswords: (ids) =>
      pass(
        entries.filter(({ step }) => step.kind === 'passwords' && ids.includes(step.id) && isRetryable(step)),
        true,
      ),
    acknowledge: whenIdle(acknowledge),
    skip: whenIdle((id: string) => {
      if (find(id, isWarning)) return acknowledge(id);
      const entry = find(id, isRetryable);
      if (entry) change(entry, { state: 'skipped', message: entry.job.skipMessage ?? LEFT_FOR_LATER });
    }),
    dismiss: whenIdle(() => {
      updateSaved(entries, true);
      entries = [];
      publish();
    }),
    saved: readPendingBrowserSetup,
    reconcileSaved(saved) {
      if (progress.snapshot().running) return [];
      const open = entries.filter(({ job, step }) => job.resume && !isOver(step));
      const settledElsewhere = open.filter(
        ({ job }) => !saved.some((record) => isSameSetup(record, job.resume)),
      );
      for (const entry of settledElsewhere)
        entry.step = { ...entry.step, state: 'skipped', message: LEFT_FOR_LATER };
      if (settledElsewhere.length > 0) publish();
      return saved.filter((record) => !open.some(({ job }) => isSameSetup(record, job.resume)));
    },
    restore: whenIdle((jobs: readonly SetupJob[]) => {
      let hasChanged = false;
      for (const job of jobs) {
        const place = entries.findIndex((known) =>
          job.resume ? isSameSetup(known.job.resume, job.resume) : known.job.id === job.id,
        );
        const known = entries[place];
        if (known && !isOver(known.step)) continue;
        const message = job.groupLabel
          ? `${job.groupLabel} import pending. Continue when you’re ready.`
          : job.permissionMessage;
        const restored = waiting(job, message);
        entries = known ? entries.with(place, restored) : [...entries, restored];
        hasChanged = true;
      }
      if (hasChanged) publish();
    }),
    passwordResult: whenIdle((job: SetupJob, result: OutsidePasswordResult) => {
      const isOpen = result.passwordImportCanceled === true || result.passwordImportIncomplete === true;
      let entry = entries.find((known) => isSameSetup(known.job.resume, job.resume));
      if (!entry && !isOpen) return;
      if (!entry) {
        entry = waiting(job, '');
        entries = [...entries, entry];
      }
      if (isOpen) change(entry, { state: 'permission', canceled: true, message: 'Password import pending' });
      else
        change(entry, { state: 'complete', message: result.passwordMessage || 'Password import finished.' });
    }),
  });
}

const queued = (job: SetupJob) => entryOf(job, 'pending', job.pending);
const waiting = (job: SetupJob, message = '') => entryOf(job, 'permission', message);

function entryOf(job: SetupJob, state: StepState, message: string): Entry {
  const { run, resume: _, pending: _p, complete: _c, failure: _f, skipMessage: _s, ...shown } = job;
  return { job, attempt: run, step: { ...shown, state, message }, isListed: false };
}

export interface SetupGroup {
  readonly key: string;
  readonly kind: 'bookmarks' | 'passwords' | 'setup';
  readonly label: string;
  readonly steps: readonly SetupStep[];
}

const GROUP_ORDER = ['bookmarks', 'passwords', 'setup'] as const;

/** The bookmarks of each browser, then all passwords together, then the rest. */
export function groupSetupSteps(steps: readonly SetupStep[]): SetupGroup[] {
  const groups = Map.groupBy(steps, (step) => {
    const kind = step.kind === 'bookmarks' || step.kind === 'passwords' ? step.kind : 'setup';
    return JSON.stringify([kind, kind === 'passwords' ? kind : (step.groupId ?? step.id)]);
  });
  const listed = [...groups].map(([key, members]): SetupGroup => {
    const [kind] = JSON.parse(key) as [SetupGroup['kind']];
    const [first] = members;
    const label = kind === 'passwords' ? 'Passwords' : (first?.groupLabel ?? first?.label ?? '');
    return { key, kind, label, steps: members };
  });
  return GROUP_ORDER.flatMap((kind) => listed.filter((group) => group.kind === kind));
}
