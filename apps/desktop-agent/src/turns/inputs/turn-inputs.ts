import { listOf, membersOf, textOf, type Unread } from '#shared/checks.ts';
import { errorCode, errorMessage } from '#shared/coded-error.ts';
import { secretsInMessage } from '#shared/secrets/typed-secrets.ts';
import { oneLine } from '#shared/text/one-line.ts';
import type { PreparedChatAttachment } from '#shared/turns/attachments.ts';
import type { PendingTask } from '#shared/turns/execution.ts';
import type { Deed, SaidMessage, SavedMessage } from '#shared/turns/history.ts';
import type { ProposalStanding } from '#shared/turns/proposal.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import type { MusicService, ScreenContext, TurnContinuation } from '#shared/turns/request.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import { ATTACHMENT_TOO_LONG } from '../../documents/contract.ts';
import { raceRequestCancellation } from '../../execution/request-cancellation.ts';
import { requireFeatureContext } from '../../hosted/ai/context-budgets.ts';
import {
  type LaunchCatalogs,
  resolveLaunchedAgent,
  resolveTrustedLaunchContext,
} from '../../planner/conversation/trusted-launch-context.ts';
import { browserRecoveryTask } from '../../planner/retained-task.ts';
import { runtimeLog } from '../../runtime/runtime-log.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import { PERSONAL_AGENT_GONE, type PersonalAgent } from '../../skills/contract.ts';
import type { WaitingRun } from '../../workflows/contract.ts';
import { INCOMPLETE_TASK } from '../approvals/proposal-file.ts';
import { isSameTask } from '../approvals/same-step.ts';
import { questionNumber, withDecidedProposals } from '../conversation/decided-proposals.ts';
import { type DecidedStep, withDecidedRuns } from '../conversation/decided-runs.ts';
import { sanitizeConversationMessages } from '../conversation/sanitize-conversation.ts';
import { secretsShown } from '../conversation/shown-proposals.ts';
import { listWaitingTasks, type WaitingTask } from '../conversation/waiting-tasks.ts';
import type { TrustedLaunchContext } from '../core/types.ts';
import { joinConversations } from '../history/join-messages.ts';
import { extractInlineExecutionContext, type InlineExecutionContext } from '../redaction/inline-secrets.ts';
import { extractInlineJiraCredential, type InlineJiraCredential } from '../redaction/jira-credential.ts';
import { redactMessage, redactTaskText } from '../redaction/message.ts';
import { noteTypedSecrets } from '../redaction/noted-secrets.ts';
import { asTyped, withTyped } from '../redaction/typed-messages.ts';
import type { Turn } from '../run/turn.ts';
import { commitThread } from '../thread/commit-thread.ts';
import type { ThreadState } from '../thread/thread-state.ts';
import { type ActivePage, readActivePage } from './active-page.ts';
import { choosePersonalAgent } from './choose-personal-agent.ts';
import { normalizedScreenContext } from './screen-context.ts';
import { type TaskIdentity, taskIdentity } from './task-identity.ts';
import type { TurnRequest } from './turn-request.ts';

type Saved = Unread<readonly SavedMessage[]> | null;

/** The request as the executors work with it: checked, and with what the thread knows. */
export interface TurnInputs extends ActivePage, TaskIdentity {
  readonly message: string;
  /** As the conversation shows it. */
  readonly displayMessage: string;
  /** Which of the person's messages in the conversation this is, the first being 1. */
  readonly question: number;
  readonly personalAgent: PersonalAgent | null;
  readonly conversationMessages: readonly SaidMessage[];
  /** Files of this message. */
  readonly chatAttachments: readonly PreparedChatAttachment[];
  /** Those, or else the last ones of the conversation. */
  readonly conversationAttachments: readonly PreparedChatAttachment[];
  readonly threadState: ThreadState;
  /** All that waits in the conversation, also of its automations. The thread's waiting task is the last. */
  readonly waiting: readonly WaitingTask[];
  /** The last step that was approved has perhaps just happened, and may still lead its page on. */
  readonly isStepUnconfirmed: boolean;

  readonly inlineExecutionContext: InlineExecutionContext | null;
  readonly inlineJiraCredential: InlineJiraCredential | null;
  readonly screenContext: ScreenContext | null;
  readonly responseMode: 'voice' | 'display';
  readonly continuation: TurnContinuation | null;
  readonly goalEffect: 'read' | null;
  readonly providerRouteChoice: 'browser' | null;
  readonly applicationFill: boolean;
  readonly launchContext: TrustedLaunchContext | null;
  readonly preferredMusicService: MusicService | null;
}

/** How long a page may take to show what has come of a step. */
const LONGEST_WAY_MS = 60_000;

/** Reads what the turn needs before anything is planned, or answers the turn when its files are not there whole. */
export async function readTurnInputs(
  turn: Turn,
  services: RuntimeServices,
): Promise<{ inputs: TurnInputs } | { refusal: AgentTurnResult }> {
  const { request, clock } = turn;
  const prepared = await prepareAttachments(turn, services);
  if ('refusal' in prepared) return prepared;
  const { chatAttachments } = prepared;
  const known = await clock.time('Thread state', turn.thread.snapshot);
  const message = asTyped(request.message, known.typedMessages, turn.threadId);
  noteTypedSecrets(message, turn.threadId, lastExchange(turn, await secretsOnCards(turn, services)));
  logRequest(turn);

  const catalogs: LaunchCatalogs = {
    getCatalogWorkflow: services.savedWorkflows.getWorkflow,
    resolveAgent: services.agentsAndSkills.resolveInstalledAgent,
  };
  const personalAgent = await findAgent(turn, services, catalogs);
  if (personalAgent === 'gone') return { refusal: agentGone() };
  const typedMessages = withTyped(message, known.typedMessages, turn.threadId);
  if (typedMessages !== known.typedMessages) await turn.thread.commit({ typedMessages });
  const said = await saidBefore(turn, services);
  const standings = await services.proposals.standings(turn.threadId);
  const conversationMessages = await conversationFor(turn, services, {
    said,
    message,
    typedMessages,
    decided: [...known.deeds.map(asDecided), ...standings],
  });
  if (chatAttachments.length > 0) await keepAttachments(turn, chatAttachments, services);

  const page = readActivePage(request);
  const waiting = await findWaiting(turn, services, known, message);
  const task = readTask(turn, message, waiting.at(-1)?.task ?? null, page.activeBrowserUrl);
  const { pendingTask } = task;
  return {
    inputs: {
      ...page,
      ...task,
      ...taskIdentity(turn, conversationMessages),
      displayMessage: oneLine(request.displayMessage, 2000),
      question: questionNumber(said, !request.withoutQuestion),
      personalAgent,
      conversationMessages,
      chatAttachments,
      conversationAttachments: chatAttachments.length > 0 ? chatAttachments : known.attachments,
      threadState: { ...known, pendingTask },
      waiting: pendingTask ? waiting : [],
      isStepUnconfirmed: isJustUnconfirmed(standings.at(-1)),
      screenContext: normalizedScreenContext(request.screenContext),
      responseMode: request.responseMode,
      continuation: request.continuation,
      goalEffect: request.goalEffect,
      providerRouteChoice: isWebsiteChosen(request, pendingTask, page) ? 'browser' : null,
      applicationFill: request.applicationFill,
      launchContext: await resolveTrustedLaunchContext(request.launchContext, catalogs),
      preferredMusicService: request.preferredMusicService,
    },
  };
}

/** Reads the files of the message. */
async function prepareAttachments(
  { request, threadId, privateSession }: Turn,
  { chatDocuments }: Pick<RuntimeServices, 'chatDocuments'>,
): Promise<{ chatAttachments: PreparedChatAttachment[] } | { refusal: AgentTurnResult }> {
  try {
    return { chatAttachments: await chatDocuments.prepareChatAttachments(request.attachments) };
  } catch (error) {
    const reason = 'attachment_unreadable';
    runtimeLog.warn('agent-turn:attachment-rejected', { threadId: privateSession ? null : threadId, reason });
    const tooLong = errorCode(error) === ATTACHMENT_TOO_LONG ? errorMessage(error) : '';
    return { refusal: unreadableAttachment(reason, tooLong) };
  }
}

/** The agent that was chosen for the message, or whose conversation it is. */
function findAgent(
  { request, signal }: Turn,
  { agentsAndSkills }: Pick<RuntimeServices, 'agentsAndSkills'>,
  catalogs: LaunchCatalogs,
): Promise<PersonalAgent | null | 'gone'> {
  return raceRequestCancellation(signal, async () => {
    const { launchedId } = request;
    const own = await choosePersonalAgent(request, agentsAndSkills.personalAgents);
    return own ?? (launchedId ? resolveLaunchedAgent(launchedId, catalogs) : null);
  }).catch((error) => {
    if (errorCode(error) === PERSONAL_AGENT_GONE) return 'gone' as const;
    throw error;
  });
}

/** The conversation as models are given it, with what became of the steps and automations that it speaks of. */
async function conversationFor(
  turn: Turn,
  { productPolicy, savedWorkflows }: Pick<RuntimeServices, 'productPolicy' | 'savedWorkflows'>,
  {
    said,
    message,
    typedMessages,
    decided,
  }: {
    readonly said: readonly unknown[];
    readonly message: string;
    readonly typedMessages: ThreadState['typedMessages'];
    readonly decided: readonly DecidedStep[];
  },
): Promise<readonly SaidMessage[]> {
  const budget = () => requireFeatureContext(productPolicy, 'conversation');
  return withDecidedProposals(
    sanitizeConversationMessages(
      turn.request.messages && said,
      budget,
      (text) => asTyped(text, typedMessages, turn.threadId),
      message,
    ),
    withDecidedRuns(said, decided, await savedWorkflows.findRefusedSteps(runIdsIn(turn))),
    questionNumber(said),
    () => budget().messages,
    message,
  );
}

/** All that waits in the conversation, with what the person has changed in it since. */
async function findWaiting(
  turn: Turn,
  services: RuntimeServices,
  known: ThreadState,
  message: string,
): Promise<WaitingTask[]> {
  const { proposals, googleApps } = services;
  const takeUp = async (task: PendingTask) =>
    proposals.takeUpDraft(turn.threadId, task, await googleApps.takeUpInvitation(task));
  const waiting =
    known.pendingTask && !isToldAnew(known.pendingTask, message) ? await takeUp(known.pendingTask) : null;
  if (waiting !== known.pendingTask) {
    await commitThread(turn.thread, { pendingTask: waiting }, turn, services);
  }
  const proposed = await proposals.proposedTasks(turn.threadId);
  return withAttachments(
    listWaitingTasks(
      signedInFor(turn, known, proposed) ?? waiting,
      // What the person writes meanwhile must not make two of one.
      await Promise.all(proposed.map((one) => (isSameTask(one, waiting) ? one : takeUp(one)))),
      turn.request.continuation ? [] : await findWaitingRuns(turn, services),
      known.signIns.map(({ task }) => task),
    ),
    async (task) =>
      (await proposals.proposedAttachments(turn.threadId, task)) ??
      known.signIns.find((one) => isSameTask(one.task, task))?.attachments,
    known.taskAttachments,
  );
}

/** What a turn goes on with after a sign-in, where something else was asked for since. */
function signedInFor(
  { request: { continuation, message } }: Turn,
  { signIns, pendingTask }: ThreadState,
  proposed: readonly PendingTask[],
): PendingTask | undefined {
  if (!continuation) return undefined;
  if (continuation === 'login_complete')
    return signIns.findLast(({ asked, task }) => asked === message || task.originalCommand === message)?.task;
  // A connection says nothing of its request. What only waits for a yes can't be meant.
  const isMeant = pendingTask && !proposed.some((one) => isSameTask(one, pendingTask));
  return isMeant ? undefined : signIns.at(-1)?.task;
}

/**
 * What the person asked last, the secrets that they have seen on cards since, and what was answered. The new message may be
 * among them already.
 */
function lastExchange({ request: { messages }, threadId }: Turn, onCards: readonly string[]): string[] {
  const said = listOf(messages as Saved).map(membersOf);
  const answered = said.findLastIndex(({ role }) => role === 'assistant');
  const asked = said.slice(0, answered + 1).findLastIndex(({ role }) => role === 'user');
  const decided = said
    .slice(asked + 1, answered + 1)
    .flatMap(({ decision }) => secretsShown(membersOf(membersOf(decision).shown).approvalPreview, threadId));
  return [textOf(said[asked]?.text), ...decided, ...onCards, textOf(said[answered]?.text)];
}

/** What the cards that wait for the person say of secrets. */
async function secretsOnCards(
  turn: Turn,
  services: Pick<RuntimeServices, 'proposals' | 'savedWorkflows'>,
): Promise<string[]> {
  const { threadId } = turn;
  const { proposals } = services;
  const standings = await proposals.standings(threadId);
  const waiting = standings.filter(({ state }) => state === 'waits');
  const steps = await Promise.all(waiting.map((one) => proposals.peek(one.approvalToken)));
  const runs = await findWaitingRuns(turn, services);
  return [
    ...steps.flatMap((step) => step?.secretsShown ?? []),
    ...runs.flatMap((run) => run.steps.flatMap(({ task }) => secretsShown(task, threadId))),
  ];
}

/** Whether the message tells again what a task lost because it was secret. Then nothing has to be asked for. */
const isToldAnew = ({ action }: PendingTask, message: string) =>
  action === INCOMPLETE_TASK && secretsInMessage(message).length > 0;

const asDecided = (deed: Deed) => ({ ...deed, state: 'unknown' as const });

const isJustUnconfirmed = (last: ProposalStanding | undefined) =>
  last?.state === 'unknown' && Date.now() - Date.parse(last.settledAt ?? '') < LONGEST_WAY_MS;

/** The conversation as its caller knows it, with what others have added since. As it is stored for one who sends none. */
async function saidBefore(
  { request: { messages, taskHistory: known }, threadId, privateSession }: Turn,
  { taskHistory }: Pick<RuntimeServices, 'taskHistory'>,
): Promise<readonly unknown[]> {
  if (privateSession) return messages ?? [];
  const stored = await taskHistory.getTaskHistory(threadId).catch(() => null);
  if (!messages) return stored?.messages ?? [];
  if (!stored || Number(known.revision ?? -1) >= (stored.revision ?? 0)) return messages;
  // The question of this turn may be there already.
  const isAsked = stored.messages.at(-1)?.role === 'user';
  const answered = isAsked ? stored.messages.slice(0, -1) : stored.messages;
  return joinConversations(answered, messages as SavedMessage[]);
}

/** The automations that wait for the person in the conversation. */
export function findWaitingRuns(
  turn: Turn,
  { savedWorkflows }: Pick<RuntimeServices, 'savedWorkflows'>,
): Promise<readonly WaitingRun[]> {
  return savedWorkflows.findWaitingRuns(runIdsIn(turn));
}

/** The automations that have asked the person something in the conversation. */
function runIdsIn({ request }: Turn): string[] {
  const runIds = listOf(request.messages as Saved).map((message) => textOf(membersOf(message).waitingRunId));
  return [...new Set(runIds.filter(Boolean))];
}

/**
 * What waits, each with its files. A later question may have brought other files into the conversation than a task
 * works with.
 */
function withAttachments(
  waiting: readonly WaitingTask[],
  proposed: (task: PendingTask) => Promise<WaitingTask['attachments']>,
  others: readonly PreparedChatAttachment[],
): Promise<WaitingTask[]> {
  return Promise.all(
    waiting.map(async (one) =>
      one.inRun ? one : { ...one, attachments: (await proposed(one.task)) ?? others },
    ),
  );
}

/**
 * Keeps the files of the message for the thread, which without any keeps its earlier ones; a private thread's stay in
 * memory.
 */
async function keepAttachments(
  { thread, threadId, request, privateSession }: Turn,
  attachments: PreparedChatAttachment[],
  { chatDocuments }: Pick<RuntimeServices, 'chatDocuments'>,
): Promise<void> {
  await thread.commit({ attachments }, () =>
    privateSession ? undefined : chatDocuments.writeChatAttachments(threadId, request.attachments),
  );
}

/**
 * What is to be done, as it was typed: a key may belong into a form. A credential typed in answer to a waiting task lets
 * that task begin anew.
 */
function readTask(
  turn: Turn,
  message: string,
  pendingTask: PendingTask | null,
  activeBrowserUrl: string | null,
) {
  const inlineJiraCredential = extractInlineJiraCredential({ message, activeBrowserUrl });
  const task = {
    message,
    pendingTask,
    inlineJiraCredential,
    inlineExecutionContext: extractInlineExecutionContext(message),
  };
  if (!inlineJiraCredential || turn.privateSession || !pendingTask) return task;
  const { originalCommand, description } = pendingTask;
  return { ...task, message: originalCommand || description || task.message, pendingTask: null };
}

/** Whether the user prefers the website to a connected app, and there is something to do there. */
function isWebsiteChosen(
  { providerRouteChoice }: TurnRequest,
  pendingTask: PendingTask | null,
  { activePageContext }: ActivePage,
): boolean {
  if (providerRouteChoice !== 'browser') return false;
  return pendingTask ? browserRecoveryTask(pendingTask) !== null : activePageContext;
}

function logRequest({ request, threadId, privateSession }: Turn): void {
  const { activeBrowserUrl, continuation, activePageContext, applicationFill, entrySurface } = request;
  runtimeLog.info('agent-turn:request', {
    message: privateSession ? null : redactMessage(request.message, threadId).trim().slice(0, 300),
    continuation,
    activeBrowserUrl: privateSession ? null : redactTaskText(activeBrowserUrl ?? '', threadId) || null,
    activePageContext,
    applicationFill,
    privateSession,
    entrySurface,
    threadId,
  });
}

function agentGone(): AgentTurnResult {
  const reason = 'personal_agent_gone';
  return {
    ok: false,
    status: 'blocked',
    reason,
    assistantMessage:
      'This agent was deleted, so this conversation cannot continue with it. Start a new task to go on.',
    execution: { ok: false, action: 'direct_answer', reason, presentation: 'conversation' },
  };
}

function unreadableAttachment(reason: Reason, tooLong: string): AgentTurnResult {
  return {
    ok: false,
    status: 'needs_input',
    reason,
    assistantMessage: tooLong
      ? `${tooLong} Attach a shorter part of it, or retry without the attachment.`
      : 'The attachment could not be read. Attach a text-based PDF, DOCX, or TXT file again, or retry without the attachment.',
    execution: {
      ok: false,
      action: 'attachment_read',
      reason,
      presentation: 'conversation',
      attachmentsRequired: true,
    },
  };
}
