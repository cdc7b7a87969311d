import { membersOf, textOf } from '#shared/checks.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { SavedMessage } from '#shared/turns/history.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import type {
  ApprovalContext,
  ApprovalEntry,
  PageChatApprovalFeature,
  RevisionOutcome,
} from '../../../../contracts/tasks/answers/chat-action-approval.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import { approvalPreviewUnavailable } from '../../../../page/results/approval-preview.ts';
import { writtenFileOf } from '../actions/written-file-actions.ts';
import {
  askedStep,
  askedStepOf,
  grantPendingApproval,
  reviewToken,
  reviseCalendarInvitation,
  UNCONFIRMED,
} from './pending-approval.ts';
import { proposals } from './proposals.ts';

const EXPIRED = 'This review has expired. Retry the request to review a fresh proposal.';
const NOT_CONFIRMED = 'The approval result could not be confirmed. Check the page before retrying.';

/** Answers the reviews of a chat beside a page. What comes back after the user has moved on is dropped. */
export function createPageChatApproval(): PageChatApprovalFeature {
  const inFlight = new Set<string>();
  let context: ApprovalContext | undefined;

  /** Runs one request at a time for the entry's review; nothing while it has none or is no longer current. */
  async function withReview<Outcome>(
    entry: ApprovalEntry,
    work: (token: string, chat: ApprovalContext) => Promise<Outcome>,
  ): Promise<Outcome | undefined> {
    const token = reviewToken(entry.task.result?.execution);
    if (!token || inFlight.has(token) || !context?.isCurrent(entry)) return undefined;
    inFlight.add(token);
    return work(token, context).finally(() => inFlight.delete(token));
  }

  async function approvePendingAction(entry: ApprovalEntry): Promise<TaskResult | undefined> {
    const { action, approvalPreview } = entry.task.result?.execution ?? {};
    if (approvalPreviewUnavailable(approvalPreview)) return undefined;
    const fail = (reason: Reason = UNCONFIRMED, message = NOT_CONFIRMED) =>
      publishApprovedExecution(entry, { ok: false, action, reason, message });

    return withReview(entry, async (token, chat) => {
      const endStep = chat.beginStep(entry);
      try {
        const { threadId } = proposals.get(token) ?? {};
        const granted = await grantPendingApproval(chat.apiRequest, token, threadId);
        if ('busy' in granted || !chat.isCurrent(entry)) return undefined;
        if (!granted.ok) {
          return await fail(
            granted.reason,
            granted.reason === 'approval_expired' ? EXPIRED : granted.error || undefined,
          );
        }
        return await publishApprovedExecution(withRevision(entry, granted.revision), granted.execution);
      } finally {
        endStep();
      }
    }).catch(() => fail());
  }

  async function requestCalendarInvitationRevision(
    entry: ApprovalEntry,
    inputs: object,
  ): Promise<RevisionOutcome> {
    if (entry.task.result?.execution?.approvalPreview?.kind !== 'calendar_invitation') return { ok: false };
    const outcome = await withReview(entry, async (token, chat) => {
      const { execution, error } = await reviseCalendarInvitation(chat.apiRequest, token, inputs);
      if (!chat.isCurrent(entry)) return { ok: false };
      if (!execution) return { ok: false, error };
      await publishApprovedExecution(entry, execution);
      return { ok: true };
    });
    return outcome ?? { ok: false };
  }

  async function publishApprovedExecution(entry: ApprovalEntry, given: Partial<TaskExecution>) {
    const chat = context;
    if (!chat?.isCurrent(entry)) return undefined;
    const route = routeOf(given) || routeOf(entry.task.result?.execution);
    const execution = route ? { ...given, route } : given;
    const ok = execution.ok === true;
    const status = execution.needsUserInput ? 'needs_input' : ok ? 'completed' : 'blocked';
    const text =
      execution.message ||
      (ok ? 'The approved action is complete.' : 'The approved action could not be completed.');
    const executableCommand = entry.task.command;
    const result: TaskResult = {
      ok,
      mode: 'agent_turn',
      status,
      assistantMessage: text,
      executableCommand,
      execution,
    };
    const { browserActionTrace } = execution;
    const answer = {
      role: 'assistant' as const,
      text,
      route,
      pdfExportable: ok,
      browserActionTrace,
      ...askedStep(executableCommand, chat.historySafeResult(result)),
      writtenFile: writtenFileOf(execution) || undefined,
    };
    const messages = [...withDecision(entry), answer];
    chat.publish(entry, { ...entry.task, status, result, displayMessage: text }, messages);
    if (!entry.task.privateSession) await save(chat, { ...entry, messages }, result).catch(() => undefined);
    return result;
  }

  return Object.freeze({
    configureApproval(given) {
      context = given;
    },
    canReviewAction: (execution) => reviewToken(execution) !== '',
    approvePendingAction,
    requestCalendarInvitationRevision,
    publishApprovedExecution,
    async requestFreshApprovalReview(entry) {
      if (context?.isCurrent(entry)) await context.resume(entry, entry.task.command);
    },
  } satisfies PageChatApprovalFeature);
}

/**
 * The entry with the revision that its task has now. The chat knows what made that, unless somebody has said
 * more before.
 */
function withRevision(entry: ApprovalEntry, revision: number | undefined): ApprovalEntry {
  const { task } = entry;
  return revision === (task.revision ?? 0) + 1 ? { ...entry, task: { ...task, revision } } : entry;
}

/** The messages with the decision on the step. The one that asked says what was decided. */
function withDecision({ messages, task }: ApprovalEntry): ApprovalEntry['messages'] {
  const { permission, approvalPreview } = task.result?.execution ?? {};
  const decision = proposals.decision({ permission: permission && { ...permission }, approvalPreview });
  const token = reviewToken(task.result?.execution);
  const isAsking = (message: SavedMessage) => reviewToken(askedStepOf(message)?.execution) === token;
  const latest = messages.findLastIndex(({ role }) => role === 'assistant');
  const asked = token && messages.some(isAsking) ? messages.findLastIndex(isAsking) : latest;
  const message = messages[asked];
  return decision && message ? messages.with(asked, { ...message, decision }) : messages;
}

function routeOf(execution: unknown): string {
  const { route } = membersOf(execution);
  return typeof route === 'string' ? route : textOf(membersOf(route).route);
}

async function save(chat: ApprovalContext, { task, messages, startedAt }: ApprovalEntry, result: TaskResult) {
  const { id, revision, lastTurnId, browserContext } = task;
  const command = messages.find(({ role }) => role === 'user')?.text || task.command;
  await chat.saveTaskHistory({
    id,
    revision,
    lastTurnId,
    browserContext,
    command,
    startedAt,
    messages,
    title: chat.titleFromCommand(command),
    updatedAt: new Date().toISOString(),
    result: chat.historySafeResult(result),
  });
}
