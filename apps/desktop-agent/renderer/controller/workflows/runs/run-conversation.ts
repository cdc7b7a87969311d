// Starts a run, and takes it through what it stops for: questions, sign-ins and approvals, all within its task.
import { type JsonRecord, listOf, textOf } from '#shared/checks.ts';
import {
  draftIdOf,
  isPendingApproval,
  type PendingApproval,
  type RunProgress,
  type WorkflowRun,
  type WorkflowsContract,
} from '#shared/workflows/contract.ts';
import type { ApiGlobal } from '../../../contracts/globals/api.ts';
import type { TaskInputOptions } from '../../../contracts/tasks/answers/task-input.ts';
import type { InlineApprovalOptions } from '../../../contracts/tasks/conversation/task-inline-approval.ts';
import type { SinceAsked } from '../../../contracts/workflows/operations.ts';
import type { PageParts } from '../../page-parts.ts';
import { type ApprovalTurn, askApproval, findNewer } from './asked-approval.ts';
import { CONNECTION_STYLE, connectGoogle, type GoogleConnection } from './google-connection.ts';
import { isWaiting } from './run-result.ts';

type Routes = WorkflowsContract['routes'];
export type RunRequest = Routes['POST /api/workflows/run']['body'];
type Resumption = Omit<Routes['POST /api/workflows/resume']['body'], 'runId'>;
/** The run has come to wait for something else: it must not be resumed for that, only asked about. */
type NewerRun = { readonly newer: WorkflowRun };

export interface RunConversationSources {
  readonly api: ApiGlobal;
  readonly taskLifecycle: Pick<
    PageParts['taskLifecycle'],
    | 'closeInlineTaskApproval'
    | 'isCurrentTaskInteraction'
    | 'isTaskInteractionCurrent'
    | 'openInlineTaskApproval'
  >;
  readonly taskQuestions: Pick<PageParts['taskQuestions'], 'open'>;
  readonly inlineJira: Pick<PageParts['inlineJira'], 'openInlineJiraSetup'>;
  readonly connections: Pick<PageParts['connections'], 'openIntegrations'>;
  readonly workflows: Pick<PageParts['workflows'], 'collectWorkflowInputs'>;
  openExternalAuthorizationUrl(url: string): Promise<boolean>;
}

/** The task for which a run is driven. */
export interface RunTurn extends ApprovalTurn {
  /** Stops the run in the runtime. */
  readonly signal?: AbortSignal;
  readonly onAnswerDelta?: (text: string) => void;
  /** The run has stopped, and the user is about to be asked. */
  readonly onWaiting?: (run: WorkflowRun) => Promise<unknown>;
  readonly onResuming?: () => void;
  /** The run goes on, and `stop` ends that. Gives what to call when it has. */
  readonly onGoingOn?: (stop: () => void) => () => void;
  /** What the last approval was for was not done, or perhaps not. */
  readonly onSetback?: (setback: Setback) => void;
  /** The card went without a decision: what the person has written may hold one. */
  readonly onPutOff?: (run: WorkflowRun, what: string, card: InlineApprovalOptions) => void;
}

export type Setback = 'withdrawn' | 'failed' | 'unknown';

const MOST_PREPARATION_MESSAGES = 12;
const CALENDAR_STOPS = ['google_calendar_login_required', 'google_workspace_account_changed'];
const INTEGRATION_LABELS: Readonly<Record<string, string>> = {
  slack: 'Slack',
  atlassian: 'Atlassian',
  google_workspace: 'Google Workspace',
  wordpress: 'WordPress',
};

/** The tokens of approvals that were not taken: words that had come before the press were then no yes. */
const pressedInVain = new Set<string>();

export function createRunConversation(sources: RunConversationSources, turn: RunTurn) {
  const { api, taskLifecycle, connections } = sources;
  const { owner, signal } = turn;
  const isOpen = () => !signal?.aborted && taskLifecycle.isTaskInteractionCurrent(owner());
  const isOnScreen = () => isOpen() && taskLifecycle.isCurrentTaskInteraction(owner());
  const ask = (question: TaskInputOptions) => sources.taskQuestions.open(question, owner());
  const posting = {
    method: 'POST',
    onProgress: ({ type, text }: RunProgress) =>
      type === 'answer_delta' && text.trim() && turn.onAnswerDelta?.(text),
  } as const;

  /**
   * Starts a run. A request in the user's own words may have to be tried again, or completed, before one
   * comes of it.
   */
  async function start(body: RunRequest): Promise<WorkflowRun> {
    const draftId = draftIdOf(body.id);
    if (draftId)
      return (
        await api.json('/api/workflows/author/run', {
          ...posting,
          signal,
          body: { draftId, inputs: body.inputs },
        })
      ).run;

    const response = await api.request('/api/workflows/run', { ...posting, signal, body });
    const reply = await response.json();
    if (reply.ok) return reply.run;
    const preparation = 'inputPreparation' in reply ? reply.inputPreparation : null;
    const question = preparation?.needsUserInput && preparation.clarification?.message;
    if (!preparation?.retryable && !question)
      throw Object.assign(new Error(reply.error), { status: response.status });
    if (!isOpen()) throw new Error('The meeting task is no longer active.');
    if (question && !preparation.retryable)
      return start({ ...body, inputs: await clarify(question, body.inputs) });

    const { confirmed } = await ask({ ...CONNECTION_STYLE, detail: reply.error, confirmLabel: 'Try again' });
    if (!confirmed || !isOpen())
      throw new Error('Your request is still in this conversation. Nothing was sent.');
    return start(body);
  }

  async function clarify(question: string, inputs: JsonRecord = {}): Promise<JsonRecord> {
    const { confirmed, value } = await ask({
      detail: question,
      useComposer: true,
      recordAnswer: true,
      composerPlaceholder: 'Reply with the meeting details…',
      inputLabel: 'Your reply',
      inputRequired: true,
      cancelLabel: 'Not now',
      dismissal: 'pause',
    });
    if (!confirmed || !isOpen())
      throw new Error('The meeting details are kept in this task. Nothing was sent.');
    if (isOnScreen()) turn.onResuming?.();
    const request = value.trim();
    if (!request) return inputs;
    const before = listOf(
      inputs.preparationConversation ?? [{ role: 'user', content: textOf(inputs.request) }],
    );
    const said = [...before, { role: 'assistant', content: question }, { role: 'user', content: request }];
    return {
      ...inputs,
      request,
      originalRequest: inputs.originalRequest || inputs.request,
      preparationConversation: said.slice(-MOST_PREPARATION_MESSAGES),
    };
  }

  async function resume(runId: string, how: Resumption): Promise<WorkflowRun> {
    const waiting = new AbortController();
    /** Stops the run, and tells what was done until then. Another window may have let it go on. */
    async function stop(): Promise<void> {
      const body = { runId };
      const stopping = await api.json('/api/workflows/stop', { method: 'POST', body }).catch(() => null);
      if (!stopping?.stopped) waiting.abort();
    }
    const end = turn.onGoingOn?.(() => void stop());
    try {
      const options = {
        ...posting,
        signal: waiting.signal,
        body: { runId, ...how, threadId: owner().taskId },
      };
      return (await api.json('/api/workflows/resume', options)).run;
    } finally {
      end?.();
    }
  }

  /**
   * Gives the run as it stands when it has ended, or when the user lets it wait. What has come `since` it asked is told
   * with that alone: what it asks after it is new.
   */
  async function drive(run: WorkflowRun, since?: SinceAsked): Promise<WorkflowRun> {
    if (isWaiting(run) && isOnScreen()) await turn.onWaiting?.(run);
    if (!isOnScreen()) return run;
    const how = await answer(run, since);
    if (how && 'newer' in how) return drive(how.newer);
    // A decision counts, whatever is on screen by now. So does an answer, while the task is open.
    if (!how || !(how.approvalToken ? !signal?.aborted : isOpen())) return run;
    if (isOnScreen()) turn.onResuming?.();
    const next = await resume(run.id, how);
    const setback = how.approved && isPendingApproval(run.pending) && setbackOf(next, run.pending);
    if (setback) turn.onSetback?.(setback);
    return drive(next);
  }

  /** How the user lets the run go on; null when they don't. */
  async function answer(run: WorkflowRun, since?: SinceAsked): Promise<Resumption | NewerRun | null> {
    const { status, pending } = run;
    if (isPendingApproval(pending)) return status === 'needs_approval' ? approve(run, pending, since) : null;
    if (status !== 'needs_input' || !pending) return null;
    // It was started by its name alone.
    if (pending.type === 'workflow_inputs') {
      // What is there of them is of no use, and would be taken for the answer.
      const usable = Object.entries(run.inputs).filter(([name]) => !pending.fields?.includes(name));
      const settings = { inputs: Object.fromEntries(usable), owner: owner() };
      const inputs = await sources.workflows.collectWorkflowInputs(run.workflow, settings);
      return inputs ? { inputs } : { refused: true };
    }
    if (CALENDAR_STOPS.includes(pending.type)) {
      const hasBegun = run.stepRuns.some(({ id, attempts }) => id === pending.stepId && attempts > 0);
      // Who has connected Google reads what that lacks: it may only let meetings be read.
      const google = await api.json('/api/connections/google-workspace').catch(() => null);
      return connect({ setback: hasBegun || google?.connected ? textOf(run.message) : '' });
    }
    // The calendar is not what it was: the run shows the invitation anew, and says why.
    if (pending.type === 'calendar_conflicts_changed') return {};
    if (pending.type === 'calendar_availability_unavailable') {
      const { confirmed } = await ask({
        ...CONNECTION_STYLE,
        title: 'Google Calendar could not be read',
        // The conversation keeps it, too.
        detail: textOf(run.message),
        confirmLabel: 'Try again',
      });
      return confirmed ? {} : null;
    }
    if (pending.googleAccess) return connect({ access: pending.googleAccess });
    if (pending.integration) await offerSetup(run, pending.integration);
    return null;
  }

  async function connect(options?: GoogleConnection): Promise<Resumption | null> {
    return (await connectGoogle({ ...sources, ask, isCurrent: isOpen }, options)) ? {} : null;
  }

  async function approve(
    run: WorkflowRun,
    pending: PendingApproval,
    since?: SinceAsked,
  ): Promise<Resumption | NewerRun | null> {
    const { token: approvalToken } = pending;
    const isPressLost = pressedInVain.delete(approvalToken) && since === 'answer';
    const reply = await askApproval(sources, turn, run, pending, isPressLost ? 'press' : since);
    const { deeds, card, isApproved } = reply;
    /** Asks once more, with what stood in the card. */
    const askAgain = (told?: SinceAsked) =>
      isOnScreen() ? approve(run, { ...pending, draft: reply.typed }, told) : null;

    // The run tells how it went on.
    if (reply.isEnded) return {};
    if (reply.inputs) return { inputs: reply.inputs };
    // Who keeps the account has still to decide.
    if (reply.changeAccount) return (await connect({ changeAccount: true })) ?? askAgain(since);
    const mayBeDecided = isApproved || reply.refused;
    const newer = reply.newer ?? (mayBeDecided ? await findNewer(api, run.id, approvalToken) : undefined);
    if (newer) {
      // Whoever has decided tells how it went on. Only a turn has to end with that, too, and keeps the decision.
      if (!isPendingApproval(newer.pending)) {
        if (!signal) return null;
        if (pending.steps.every(({ id }) => newer.approvedStepIds.includes(id)))
          turn.onDecided?.(true, deeds, card);
        return {};
      }
      // A no is meant for what has become of it, too.
      return reply.refused ? { refused: true, approvalToken: newer.pending.token } : { newer };
    }
    if (reply.refused) {
      // The run tells only the names of its steps, and "Do it after all, but without the paper" means what they hold.
      turn.onDecided?.(false, deeds, card);
      return { refused: true, approvalToken };
    }
    if (!reply.isStillMeant) return askAgain('failure');
    if (!isApproved) {
      if (reply.isPressed) pressedInVain.add(approvalToken);
      turn.onPutOff?.(run, deeds, card);
      return null;
    }
    turn.onDecided?.(true, deeds, card);
    return { approved: true, approvalToken };
  }

  /** Offers to connect the app that the run lacks. Whoever completes that resumes the run. */
  async function offerSetup(run: WorkflowRun, integration: string): Promise<unknown> {
    if (integration === 'jira') return sources.inlineJira.openInlineJiraSetup(run);
    const { confirmed } = await ask({
      title: `Connect ${INTEGRATION_LABELS[integration] ?? integration}`,
      detail: run.message || 'Complete the missing setup, then continue this task.',
      confirmLabel: 'Open Connections',
      // The run goes on waiting.
      cancelLabel: 'Not now',
      dismissal: 'pause',
    });
    if (!confirmed || !isOnScreen()) return;
    return connections.openIntegrations({ integration, runId: run.id, workflowName: run.workflowName });
  }

  return Object.freeze({ start, resume, drive });
}

/**
 * Why an approval came to nothing, if it did. `withdrawn`: the run waits again before any of these steps was
 * done, and needs another approval for them.
 */
function setbackOf(run: WorkflowRun, { steps }: PendingApproval): Setback | null {
  const isDone = ({ id, status, iterations }: WorkflowRun['stepRuns'][number]) =>
    run.approvedStepIds.includes(id) ||
    [status, ...iterations.map((one) => one.status)].includes('completed');
  const asked = run.stepRuns.filter(({ id }) => steps.some((step) => step.id === id));
  if (isWaiting(run)) return asked.some(isDone) ? null : 'withdrawn';
  if (!asked.some(({ status }) => status === 'failed')) return null;
  return run.failure?.outcomeUnknown ? 'unknown' : 'failed';
}
