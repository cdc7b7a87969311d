import { listOf, membersOf, textOf } from '#shared/checks.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import type { BackgroundJob } from '../../execution/background-jobs.ts';
import type { TaskAnalytics } from '../../hosted/analytics/task-analytics.ts';
import type { ActivePage } from '../inputs/active-page.ts';
import type { TaskIdentity } from '../inputs/task-identity.ts';
import type { Turn } from '../run/turn.ts';

type Told = TaskIdentity & Pick<ActivePage, 'activeBrowserUrl' | 'activePageContext'>;

/** Tells that a task has begun. */
export function startedTaskEvents(turn: Turn, inputs: Told, analytics: TaskAnalytics): BackgroundJob[] {
  const { traceId, turnKind } = inputs;
  const event = {
    action: 'unknown',
    capability: 'unknown',
    entrySurface: analytics.analyticsEntrySurface(turn.request.entrySurface),
    ...analytics.analyticsTaskTarget({ activeBrowserUrl: pageOf(inputs) }),
    traceId,
    turnKind,
    insertId: `${traceId}:started`,
  };
  return turn.privateSession ? [] : [() => analytics.trackAgentTaskStarted(event)];
}

/** Tells how it went. */
export function finishedTaskEvents(
  turn: Turn,
  inputs: Told,
  result: AgentTurnResult,
  analytics: TaskAnalytics,
): BackgroundJob[] {
  if (turn.privateSession) return [];
  const { execution, mode, status, details } = result;
  const { traceId, turnKind } = inputs;
  const event = {
    completedAt: new Date().toISOString(),
    action: execution?.action,
    capability: analytics.analyticsCapability(execution?.action),
    durationMs: details?.requestTimings?.totalMs,
    entrySurface: analytics.analyticsEntrySurface(turn.request.entrySurface),
    executionSource: details?.source,
    ...analytics.analyticsTaskTarget({ activeBrowserUrl: pageOf(inputs), result }),
    traceId,
    turnKind,
    verificationPresent: isVerified(result),
  };
  const finished = {
    ...event,
    approvalRequired: execution?.reason === 'permission_required',
    outcome: analytics.analyticsTaskOutcome(result),
    reasonCategory: analytics.analyticsReasonCategory(result),
    insertId: `${traceId}:finished`,
  };
  const isChat = mode === 'chat';
  const isDone = status === 'completed' && execution?.ok === true && execution.needsUserInput !== true;
  return [
    () => analytics.trackAgentTaskFinished(finished),
    !isChat &&
      isDone &&
      (() => analytics.trackAgentTaskCompleted({ ...event, insertId: `${traceId}:completed` })),
    isChat &&
      turnKind === 'initial' &&
      (() => analytics.trackChatStarted({ ...event, insertId: `${turn.threadId}:chat_started` })),
  ].filter((job) => job !== false);
}

function pageOf({ activePageContext, activeBrowserUrl }: Told): string | null {
  return activePageContext ? activeBrowserUrl : null;
}

function isVerified({ execution, evidence, planSteps }: AgentTurnResult): boolean {
  if (execution?.evidenceCache || evidence) return true;
  return listOf(planSteps)
    .map(membersOf)
    .some(({ title, status }) => status === 'done' && /verify|confirm/i.test(textOf(title)));
}
