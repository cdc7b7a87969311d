// A conversation of its own: each utterance is a turn of one task, and after the answer the microphone opens again.
import { membersOf } from '#shared/checks.ts';
import { jsonText } from '#shared/contracts/routes.ts';
import type { SavedMessage } from '#shared/turns/history.ts';
import type { AgentTurnRequest } from '#shared/turns/request.ts';
import { runWaitingAfter } from '#shared/workflows/contract.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';
import type { VoiceModePage } from '../../../contracts/voice/voice-mode.ts';
import { resultApprovalToken, resultNeedsApproval } from '../../../page/results/result-approval.ts';
import { compactVoiceModeText, voiceModeSpokenResult } from '../../../page/results/voice-result.ts';
import { readTurnReply } from '../../../page/turns/read-turn-reply.ts';
import { endOfStep } from '../../../page/voice/beside-step.ts';
import { brandText } from '../../core/brand-text.ts';
import { userMessageIdFor, userMessageIdHeader } from '../../core/user-message-id.ts';
import { askedStep, grantPendingApproval, proposals } from '../../tasks/contract.ts';
import {
  approvalTurnResult,
  approvedStep,
  isDecided,
  isUnderWay,
  requestVoiceApprovalDecision,
} from './spoken-approval.ts';
import type { VoicePanel } from './voice-mode.ts';

type TurnStatus = 'working' | 'completed' | 'needs_input' | 'approval_required' | 'blocked';

/** The turn that works, or the one answered last. */
export interface VoiceModeTask {
  /** The conversation, and its entry in the task history. */
  readonly id: string;
  readonly command: string;
  readonly status: TurnStatus;
  readonly result: TaskResult | null;
  readonly displayMessage: string;
}

interface CarriedOut {
  readonly result: TaskResult;
  /** The words only decided about a step. What came of it is told below the step, as after a press on its card. */
  readonly isDecision?: boolean;
}

const CONTINUE_AFTER_MS = 250;
const LONGEST_NOTICE = 160;
const PAYMENT_REQUIRED = 402;
const NOTHING_HEARD = 'I didn’t hear a request. Speak for a moment, then try again.';

export function createConversation(page: VoiceModePage, panel: VoicePanel) {
  let task: VoiceModeTask | undefined;
  /** The result whose step a "yes" approves. */
  let pendingApproval: TaskResult | undefined;
  let threadId = '';
  let startedAt = '';
  let messages: readonly SavedMessage[] = [];
  let isPrivate = false;
  /** The panel was minimized, and is only open for a step that waits for a word. */
  let isOpenForStep = false;
  let continuation: ReturnType<typeof setTimeout> | undefined;

  /**
   * Runs a turn for what was said. Without a decision it is for the runtime to tell whether the words are
   * one.
   */
  async function run(transcript: string, decision?: 'approve'): Promise<void> {
    if (task?.status === 'working') return;
    const utterance = transcript.trim();
    if (!utterance) return panel.render('retry', { message: NOTHING_HEARD });

    const isCurrent = panel.generations.begin();
    if (!threadId) {
      threadId = page.history.createTaskHistoryId();
      startedAt = new Date().toISOString();
      isPrivate = page.stores.privacy.isDraft();
    }
    const id = threadId;
    const history = messages;
    const displayMessage = brandText('{{BRAND_NAME}} is completing your request.');
    task = { id, command: utterance, status: 'working', result: null, displayMessage };
    panel.render('working', { command: utterance });

    const carriedOut = await carryOut(utterance, isCurrent, decision).catch(failed);
    if (!carriedOut || !isCurrent()) return;
    const { result, isDecision = false } = carriedOut;
    pendingApproval = resultApprovalToken(result) ? result : undefined;
    const { display, speech, written = display } = voiceModeSpokenResult(result);
    const status = statusOf(result);
    task = { id, command: utterance, status, result, displayMessage: display };
    const asked = askedStep(utterance, page.history.historySafeResult(result));
    const waitingRunId = runWaitingAfter(result);
    messages = [
      ...history,
      ...(isDecision ? [] : [{ role: 'user' as const, text: utterance }]),
      { role: 'assistant', text: written, ...asked, ...(waitingRunId && { waitingRunId }) },
    ];
    const saving = save(result);
    answer(task, speech);
    await saving;
  }

  /** Has a turn worked out. Undefined when the conversation has moved on. */
  async function carryOut(
    utterance: string,
    isCurrent: () => boolean,
    decision?: 'approve',
  ): Promise<CarriedOut | undefined> {
    const userMessageId = userMessageIdFor({ hasMessage: true });
    const pending = pendingApproval;
    if (pending && (decision || !isUnderWay(tokenOfStep()))) {
      const question = { result: pending, threadId, transcript: utterance, userMessageId, isCurrent };
      const reply = decision ?? (await requestVoiceApprovalDecision(question));
      if (reply === 'stale') return undefined;
      if (reply === 'approve') {
        const granted = await grantPendingApproval(window.OrvanApi.request, resultApprovalToken(pending));
        if (!isCurrent()) return undefined;
        if (!('proposal' in granted)) {
          return { result: approvalTurnResult(reply, pending, granted), isDecision: true };
        }
      } else if (reply !== 'other' && !(reply === 'expired' && isDecided(tokenOfStep()))) {
        return { result: approvalTurnResult(reply, pending), isDecision: reply === 'reject' };
      }
    }
    if (isUnderWay(tokenOfStep())) {
      const step = approvedStep(tokenOfStep(), () => page.turns.stopApprovedWork(threadId));
      await endOfStep(step, utterance);
      if (!isCurrent()) return undefined;
    }
    pendingApproval = undefined;
    return { result: await ask(utterance, userMessageId) };
  }

  const tokenOfStep = () => (pendingApproval ? resultApprovalToken(pendingApproval) : '');

  async function ask(message: string, userMessageId: string | null): Promise<TaskResult> {
    const response = await window.OrvanApi.request('/api/agent-turn', {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...userMessageIdHeader(userMessageId) },
      body: jsonText<AgentTurnRequest>({
        threadId,
        message,
        activeBrowserUrl: null,
        activePageContext: false,
        entrySurface: 'voice_mode',
        privateSession: isPrivate,
        messages: [...messages],
      }),
    });
    return readTurnReply(response);
  }

  async function failed(error: unknown): Promise<CarriedOut> {
    const { billing, resultFormat } = page;
    const account = billing.isCreditExhaustionError(error)
      ? await billing.loadAccountIdentity().catch(() => null)
      : null;
    const isUnpaid = membersOf(error).status === PAYMENT_REQUIRED;
    const result: TaskResult = {
      ok: false,
      status: isUnpaid ? PAYMENT_REQUIRED : 'blocked',
      assistantMessage: resultFormat.assistantTurnErrorMessage(error, account),
      ...(isUnpaid && { errorCode: 'CREDITS_INSUFFICIENT' }),
      ...(account && { creditAccountVerified: account.verified === true }),
    };
    return { result };
  }

  /**
   * Shows and speaks an answer. Whoever had minimized the panel sees it, and gets the panel out of the way
   * again. A step stays in sight as long as a "yes" would approve it.
   */
  function answer({ status, command, result, displayMessage }: VoiceModeTask, speech: string): void {
    const wasHidden = panel.isHidden() || isOpenForStep;
    if (panel.isHidden() && !panel.isSilent()) panel.show();
    panel.render(status, { message: displayMessage, command, result });
    if (document.hidden) notify();
    const isCurrent = panel.generations.watch();
    const goesOn = () => isCurrent() && panel.state() !== 'idle';
    panel.speak(speech, () => {
      if (status === 'blocked' || !goesOn()) return;
      clearTimeout(continuation);
      continuation = setTimeout(() => {
        if (!goesOn()) return;
        isOpenForStep = wasHidden && pendingApproval !== undefined;
        if (wasHidden && !isOpenForStep) panel.hide();
        panel.listen({ continueConversation: true, keepPanelState: true, automatic: true });
      }, CONTINUE_AFTER_MS);
    });
  }

  async function save(result: TaskResult): Promise<void> {
    if (isPrivate) return;
    const { history } = page;
    const command = messages[0]?.text ?? '';
    const entry = {
      id: threadId,
      command,
      startedAt,
      messages,
      title: history.titleFromCommand(command),
      updatedAt: new Date().toISOString(),
      browserContext: null,
      result: history.historySafeResult(result),
    };
    await history.saveTaskHistory(entry).catch(() => null);
  }

  /** Tells a user of the answer who is looking at something else by now. */
  function notify(): void {
    if (!task) return;
    const title = {
      working: '',
      approval_required: '{{BRAND_NAME}} needs your approval',
      needs_input: '{{BRAND_NAME}} needs your input',
      completed: 'Voice answer ready',
      blocked: 'Voice task couldn’t complete',
    }[task.status];
    const text = compactVoiceModeText(
      task.displayMessage || brandText('Open {{BRAND_NAME}} to review the task.'),
    );
    const body = text.length > LONGEST_NOTICE ? `${text.slice(0, LONGEST_NOTICE - 3).trim()}…` : text;
    window.orvanBrowser?.notifyTask?.({ taskId: task.id, title: brandText(title), body }).catch(() => {});
  }

  function cancelContinuation(): void {
    clearTimeout(continuation);
  }

  /** Approves the step by the panel's button, which may be pressed while that is listening. */
  async function approve(): Promise<void> {
    page.voiceInput.stop({ discard: true });
    panel.stopSpeech();
    await run('Approve', 'approve');
  }

  /** Ends the wait for a word on a step that was discarded on its card, or decided elsewhere. */
  function followProposal(): void {
    const standing = proposals.get(tokenOfStep());
    if (!standing || standing.state === 'waits' || task?.status === 'working') return;
    const isAsking = panel.state() === 'approval_required';
    if (standing.state === 'runs') {
      if (isAsking) panel.stopSpeech();
      panel.render(isAsking ? 'working' : panel.state(), { command: task?.command });
      return;
    }
    pendingApproval = undefined;
    const displayMessage = standing.note ?? '';
    if (task) task = { ...task, status: 'completed', displayMessage };
    if (task && panel.state() === 'working') answer(task, displayMessage);
    else panel.render(isAsking ? 'completed' : panel.state(), { message: displayMessage });
  }
  proposals.subscribe(followProposal);

  return {
    run: (transcript: string) => run(transcript),
    approve,
    /** The result whose step waits for a word or a press. */
    proposal: () => (task?.status === 'working' || isUnderWay(tokenOfStep()) ? undefined : pendingApproval),
    cancelContinuation,
    hasBegun: () => messages.length > 0,
    task: () => task,
    forgetTask() {
      task = undefined;
    },
    forget() {
      cancelContinuation();
      task = undefined;
      pendingApproval = undefined;
      isOpenForStep = false;
      threadId = '';
      startedAt = '';
      messages = [];
    },
  };
}

function statusOf(result: TaskResult): TurnStatus {
  if (resultNeedsApproval(result)) return 'approval_required';
  if (result.status === 'needs_input') return 'needs_input';
  return result.ok || result.status === 'completed' ? 'completed' : 'blocked';
}
