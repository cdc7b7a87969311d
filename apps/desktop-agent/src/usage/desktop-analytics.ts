// Tells the hosted service that something has happened, never what it was about. It can neither block nor fail anything.
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';

import { sha256 } from '#common/sha256.ts';
import {
  readVersionedStore,
  updateVersionedStore,
  type VersionedStoreOptions,
} from '#common/storage/versioned-store.ts';
import { isOneOf, matches, membersOf, textOf } from '#shared/checks.ts';
import { TOUR_EVENTS, TOUR_SOURCES, TOUR_STEP_IDS } from '#shared/onboarding/contract.ts';
import { safeAnalyticsCall } from '#shared/policy/analytics-delivery.ts';
import { createSingleFlight } from '#shared/single-flight.ts';
import type { HostedAccount } from '../hosted/account/hosted-account.ts';
import type { TaskEndEvent, TaskEvent, TaskOutcomeEvent } from '../hosted/analytics/task-analytics.ts';
import type { BodyOf } from '../runtime/body-readers.ts';
import { runtimeLog } from '../runtime/runtime-log.ts';
import { isoTime } from './iso-time.ts';

/**
 * The id is null until the first event is told. Each time is null until the service has taken the
 * event it belongs to, so null means "still to be offered".
 */
interface AnalyticsState {
  readonly analyticsId: string | null;
  readonly signUpCompletedAt: string | null;
  readonly firstLaunchAt: string | null;
  readonly activationCompletedAt: string | null;
}

type OnceField = Exclude<keyof AnalyticsState, 'analyticsId'>;

export interface DesktopAnalyticsOptions {
  readonly rootDir: string;
  readonly appVersion: string;
  readonly releaseChannel: string;
  readonly account: Pick<HostedAccount, 'recordBrokerDesktopEvent' | 'recordBrokerTaskCompletion'>;
  readonly logError?: (error: unknown) => void;
}

const PLATFORMS: Readonly<Record<string, string>> = { darwin: 'macos', win32: 'windows', linux: 'linux' };
/**
 * The limits are exclusive and must stay in rising order, since the first one above the duration
 * wins: 1000 ms falls in '1_5s', and 300,000 ms is past the last.
 */
const DURATIONS = [
  [1000, 'under_1s'],
  [5000, '1_5s'],
  [15_000, '5_15s'],
  [60_000, '15_60s'],
  [300_000, '1_5m'],
] as const;
const IDENTITY = /^analytics_[\da-f-]{36}$/;

/**
 * Also the list of fields whose times are validated. The Record type demands a message for each
 * once-only field, so a new one can't be left out of the check.
 */
const INVALID_TIMES: Readonly<Record<OnceField, string>> = {
  signUpCompletedAt: 'Analytics state is invalid.',
  firstLaunchAt: 'Analytics first-launch state is invalid.',
  activationCompletedAt: 'Analytics activation state is invalid.',
};
const STORE: VersionedStoreOptions<AnalyticsState> = {
  version: 6,
  holds: null,
  createDefault: () => ({
    analyticsId: null,
    signUpCompletedAt: null,
    firstLaunchAt: null,
    activationCompletedAt: null,
  }),
  // Drops what validate would refuse instead of failing. A lost id is made anew with the next
  // event, and a lost time means that its event is offered again.
  migrate: (stored) => ({
    analyticsId: matches(stored.analyticsId, IDENTITY) ? stored.analyticsId : null,
    signUpCompletedAt: isoTime(stored.signUpCompletedAt),
    firstLaunchAt: isoTime(stored.firstLaunchAt),
    activationCompletedAt: isoTime(stored.activationCompletedAt),
  }),
  validate({ analyticsId, ...state }) {
    if (analyticsId !== null && !matches(analyticsId, IDENTITY))
      throw new Error('Analytics identity is invalid.');
    for (const [field, message] of Object.entries(INVALID_TIMES)) {
      const time = state[field as OnceField];
      // Null passes, as it stands for an event that isn't marked yet. Anything else must be
      // readable as a time.
      if (time !== null && isoTime(time) === null) throw new Error(message);
    }
  },
};

export type DesktopAnalytics = ReturnType<typeof createDesktopAnalytics>;

export function createDesktopAnalytics({ rootDir, account, ...options }: DesktopAnalyticsOptions) {
  const { logError = (error) => runtimeLog.warn('analytics', 'desktop telemetry delivery failed:', error) } =
    options;
  const file = join(rootDir, 'data', 'analytics.local.json');
  // New for each call of createDesktopAnalytics and never stored. It goes into the seeds of events
  // that count once per session.
  const session = randomUUID();
  const application = {
    platform: PLATFORMS[process.platform] ?? 'unknown',
    app_version: normalizedValue(options.appVersion),
    release_channel: normalizedValue(options.releaseChannel),
  };
  const safely = <Result>(work: () => Promise<Result>) => safeAnalyticsCall(work, logError);

  /**
   * Tells the service of an event. The same one with the same seed is told under the same id, so that the
   * service can drop it.
   */
  async function track(
    event: string,
    properties: object,
    seed: string,
    occurredAt = new Date().toISOString(),
  ) {
    // A stored id wins; the new one is kept only where there was none. The id is stored before the
    // event is sent, so a later try after a failure gets the same insertId.
    const { analyticsId } = await updateVersionedStore(file, STORE, (state) => ({
      ...state,
      analyticsId: state.analyticsId ?? `analytics_${randomUUID()}`,
    }));
    // The seed goes out only within this hash. The identity is part of it, so the same seed under
    // two identities gives two ids.
    const insertId = sha256([analyticsId, event, seed].join(':'));
    return account.recordBrokerDesktopEvent({ event, insertId, occurredAt, properties });
  }

  /** Makes an event that is told once. It is offered again each time until the service has taken it. */
  const once = (field: OnceField, event: string, properties?: object) =>
    createSingleFlight(async () => {
      // Calls that overlap share one run, so two at the same moment can't both find the field
      // empty and tell the event twice.
      if ((await readVersionedStore(file, STORE))[field])
        return { tracked: false, reason: 'already_tracked' };
      // The name of the event is its own seed, so each new offer carries the same insertId as the
      // one before.
      const answer = await track(event, { ...properties, ...application }, event);
      // Only an explicit `tracked: true` marks the event. Any other answer is handed back and
      // leaves the field null, and so does an error, which is passed on.
      if (membersOf(answer).tracked !== true) return answer;
      // The time at which the service took the event, which can be later than the first offer.
      const at = new Date().toISOString();
      await updateVersionedStore(file, STORE, (state) => ({ ...state, [field]: at }));
      return answer;
    });
  const firstLaunch = once('firstLaunchAt', 'desktop_first_launch');
  const signUp = once('signUpCompletedAt', 'sign_up_completed', { sign_up_method: 'google' });
  const trackDesktopActivation = once('activationCompletedAt', 'desktop_activation_completed');

  // The trace id is sent as the first 24 hex digits of its hash: enough to tie the events of one
  // task together without giving the id itself.
  const taskProperties = (event: Omit<TaskEvent, 'insertId'>) => ({
    action: normalizedValue(event.action),
    capability: normalizedValue(event.capability),
    entry_surface: normalizedValue(event.entrySurface),
    task_trace_id: sha256(event.traceId).slice(0, 24),
    turn_kind: normalizedValue(event.turnKind),
    ...application,
  });
  const outcomeProperties = (event: TaskEndEvent) => ({
    duration_bucket: durationBucket(event.durationMs),
    execution_source: normalizedValue(event.executionSource || 'runtime'),
    verification_present: event.verificationPresent,
  });

  return Object.freeze({
    // The seed holds only the session, so a second call in the same session repeats the insertId.
    trackAppOpened: () =>
      safely(() =>
        track(
          'desktop_app_opened',
          { ...application, session_id: sha256(session).slice(0, 24) },
          `${session}:opened`,
        ),
      ),
    trackFirstLaunch: () => safely(firstLaunch),
    trackSignUpCompleted: () => safely(signUp),

    trackAgentTaskStarted: (event: TaskEvent) =>
      safely(async () => {
        // The first task to start or end also completes activation. Once that is stored, this call
        // only reads the store and returns.
        await trackDesktopActivation();
        return track('agent_task_started', taskProperties(event), event.insertId);
      }),

    trackAgentTaskFinished: (event: TaskOutcomeEvent) =>
      safely(async () => {
        const isCompleted = event.outcome === 'completed';
        const properties = {
          ...taskProperties(event),
          ...outcomeProperties(event),
          approval_required: event.approvalRequired,
          outcome: normalizedValue(event.outcome),
          reason_category: normalizedValue(event.reasonCategory),
        };
        // Undefined lets track fall back to the present time, so only a completed task carries its
        // own time of completion.
        const at = isCompleted ? event.completedAt : undefined;
        // The finally block runs even if activation or the event throws, so an unreachable
        // analytics service costs no completed task its count. The error still goes on to the
        // guard around it.
        try {
          await trackDesktopActivation();
          return await track('agent_task_finished', properties, event.insertId, at);
        } finally {
          // Counted by the account service whatever became of the event.
          if (isCompleted) {
            // A missing duration becomes NaN, and NaN >= 0 is false, so durationSeconds is left
            // out, as it is for a negative one. 1000 ms is sent as 1 second.
            const durationMs = Number(event.durationMs);
            await account.recordBrokerTaskCompletion({
              completedAt: event.completedAt,
              taskType: 'ask',
              ...(durationMs >= 0 && { durationSeconds: durationMs / 1000 }),
            });
          }
        }
      }),

    trackAgentTaskCompleted: (event: TaskEndEvent) =>
      safely(async () => {
        await trackDesktopActivation();
        const properties = { ...taskProperties(event), ...outcomeProperties(event) };
        return track('agent_task_completed', properties, event.insertId, event.completedAt);
      }),

    trackChatStarted: (event: TaskEvent) =>
      safely(() => {
        // These three values replace whatever the caller sent, so a chat is described alike
        // wherever it began.
        const chat = { ...event, action: 'chat', capability: 'chat', turnKind: 'initial' };
        const properties = { ...taskProperties(chat), interaction_type: 'chat' };
        return track('chat_started', properties, event.insertId);
      }),

    trackOnboardingTourEvent: ({
      event,
      step = 'none',
      source = 'first_run',
    }: BodyOf<'POST /api/analytics/onboarding-tour'>) =>
      safely(async () => {
        // The values come from the body of a request, and the event becomes part of the name sent
        // on. All three must be known ones before anything is told.
        const isKnown =
          isOneOf(event, TOUR_EVENTS) &&
          isOneOf(step, [...TOUR_STEP_IDS, 'none']) &&
          isOneOf(source, TOUR_SOURCES);
        if (!isKnown) return { tracked: false, reason: 'invalid_event' };
        // Within a session, the same event at the same step from the same source keeps one id; a
        // new session gives it another.
        const seed = [session, 'onboarding-tour', event, step, source].join(':');
        return track(`onboarding_tour_${event}`, { step, source, ...application }, seed);
      }),
  });
}

function normalizedValue(value: unknown): string {
  // 'Beta channel' becomes 'beta_channel'. Text of signs alone shrinks to one underscore, which is
  // then stripped, and the empty rest becomes 'unknown'.
  const text = textOf(value)
    .trim()
    .toLowerCase()
    .replace(/[^a-z\d_.-]+/g, '_')
    .replace(/^_+|_+$/g, '');
  return text.slice(0, 120) || 'unknown';
}

function durationBucket(durationMs = 0): string {
  // A missing duration counts as 0 and so as 'under_1s'.
  return DURATIONS.find(([limit]) => durationMs < limit)?.[1] ?? 'over_5m';
}
