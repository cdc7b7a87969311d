import { BRAND_NAME } from '#shared/brand-config.ts';
import { listOf, membersOf, textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { jsonText } from '#shared/contracts/routes.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { SavedMessage } from '#shared/turns/history.ts';
import type { ProposalChange } from '#shared/turns/proposal.ts';
import type { AgentTurnRequest } from '#shared/turns/request.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import type { VoiceScreenCapture } from '#shared/voice/overlay.ts';
import { runWaitingAfter } from '#shared/workflows/contract.ts';
import type { ApiRequest } from '../../../contracts/globals/api.ts';
import { endOfStep } from '../beside-step.ts';

const LONGEST_EXCERPT = 240;
const LONGEST_STORED = 20_000;
/** Pictures and pages take too much room. */
const NEVER_STORED = ['dataUrl', 'screenshotBase64', 'pageContent', 'visibleText'];
/** After such a pause the next question begins a task of its own: an old one would be sent along, and give its title. */
const LONGEST_PAUSE_MS = 10 * 60_000;
const JSON_HEADERS = { 'content-type': 'application/json' };

export interface SpokenAnswer {
  readonly text: string;
  readonly needsInput: boolean;
  readonly needsApproval: boolean;
  /** The step that waits for approval, in a few words. */
  readonly step: string;
  /** Empty when none waits. */
  readonly approvalToken: string;
  readonly language: string | undefined;
  readonly sawScreen: boolean;
}

export interface Conversation {
  /** Empty before the first question. */
  readonly threadId: string;
  readonly isPrivate: boolean;
  ask(
    command: string,
    screen: VoiceScreenCapture | undefined,
    listener: AnswerListener,
  ): Promise<SpokenAnswer | undefined>;
  /** Hears of the steps of every task. */
  followProposal(change: ProposalChange): void;
}

export interface AnswerListener {
  /** Asked when the answer is there: one that nobody waits for leaves no trace. */
  readonly isWanted: () => boolean;
  /** Gets the whole text so far, while the answer is written. */
  readonly onWritten: (text: string) => void;
  /** Stops the turn. */
  readonly signal: AbortSignal;
}

/** The questions of one page: each is a further turn of the last one's task, and is sent with all before it. */
export function createConversation(request: ApiRequest, isPrivate: boolean): Conversation {
  let threadId = '';
  let startedAt = '';
  let answeredAt = Number.POSITIVE_INFINITY;
  let messages: readonly SavedMessage[] = [];
  /** Approved steps that are being carried out, by their tokens. */
  const underWay = new Map<string, ProposalChange>();
  const listeners = new Set<() => void>();

  function followProposal(change: ProposalChange): void {
    if (change.state === 'runs') underWay.set(change.approvalToken, change);
    else underWay.delete(change.approvalToken);
    for (const listener of [...listeners]) listener();
  }

  const ownSteps = () => [...underWay.values()].filter((step) => step.threadId === threadId);
  const approvedWork = {
    isUnderWay: () => ownSteps().length > 0,
    stop() {
      for (const { turnId } of ownSteps()) void stop(turnId);
    },
    subscribe(listener: () => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };

  async function ask(
    command: string,
    screen: VoiceScreenCapture | undefined,
    { isWanted, onWritten, signal }: AnswerListener,
  ) {
    if (approvedWork.isUnderWay()) {
      await endOfStep(approvedWork, command);
      if (signal.aborted) return undefined;
      // It is the latest that was heard of the task, however long the approval has taken.
      answeredAt = Date.now();
    }
    if (Date.now() - answeredAt > LONGEST_PAUSE_MS) {
      threadId = '';
      startedAt = '';
      messages = [];
    }
    threadId ||= crypto.randomUUID();
    startedAt ||= new Date().toISOString();
    const earlier = messages;
    const picture = screen?.ok && screen.screenshotBase64 ? screen : undefined;
    const streamTurnId = crypto.randomUUID();
    signal.addEventListener('abort', () => void stop(streamTurnId));
    const response = await request('/api/agent-turn', {
      method: 'POST',
      headers: JSON_HEADERS,
      onProgress: ({ text }) => onWritten(text),
      body: jsonText<AgentTurnRequest>({
        threadId,
        streamTurnId,
        message: command,
        activeBrowserUrl: null,
        activePageContext: false,
        privateSession: isPrivate,
        messages: [...earlier],
        responseMode: 'voice',
        ...(picture && {
          screenContext: {
            screenshotBase64: picture.screenshotBase64,
            mimeType: picture.mimeType,
            targetName: picture.targetName,
            width: picture.width,
            height: picture.height,
          },
        }),
      }),
    });
    const result = readResult(await response.text(), response.status);
    if (!response.ok) throw new Error(textOf(result.error) || `${BRAND_NAME} could not run that task.`);
    if (!isWanted()) return undefined;

    const execution = membersOf<unknown>(result.execution);
    const said = [execution.message, result.assistantMessage, result.message].map(textOf).find(Boolean);
    const text = (said ?? 'The task finished.').trim();
    const needsLeave = execution.reason === 'permission_required';
    // The task's conversation goes on asking for it, whatever is said next.
    const asked = needsLeave && {
      askedStep: { command, execution: membersOf(historySafeResult(result)).execution },
    };
    const waitingRunId = runWaitingAfter(result);
    const answer = { role: 'assistant', text, ...asked, ...(waitingRunId && { waitingRunId }) } as const;
    messages = [...earlier, { role: 'user', text: command }, answer];
    answeredAt = Date.now();
    void saveHistory(result);
    const { subject, approvalToken } = membersOf<unknown>(execution.permission);
    const { what, where, toWhom } = membersOf(subject);
    return {
      step: [what, where, listOf(toWhom).join(', ')].map(textOf).filter(Boolean).join(' · '),
      approvalToken: textOf(approvalToken),
      text,
      needsInput: result.status === 'needs_input',
      needsApproval: needsLeave || execution.status === 'needs_approval',
      language: textOf(execution.spokenLanguage || result.spokenLanguage) || undefined,
      sawScreen: picture !== undefined,
    };
  }

  async function stop(turnId: string): Promise<void> {
    await request(`/api/agent-executions/${threadId}/cancel`, {
      method: 'POST',
      headers: JSON_HEADERS,
      body: jsonText({ turnId }),
    }).catch((error: unknown) => console.warn('[Voice] Turn not stopped:', errorMessage(error)));
  }

  /** The runtime keeps every turn by itself, too; this adds what was said in the whole conversation. */
  async function saveHistory(result: object): Promise<void> {
    if (isPrivate) return;
    const title = messages[0]?.text;
    const task = {
      id: threadId,
      title,
      command: title,
      startedAt,
      updatedAt: new Date().toISOString(),
      messages,
      result: historySafeResult(result),
    };
    await request('/api/task-history', {
      method: 'POST',
      headers: JSON_HEADERS,
      body: jsonText({ task }),
    }).catch((error: unknown) => console.warn('[Voice] History not saved:', errorMessage(error)));
  }

  return Object.freeze({
    get threadId() {
      return threadId;
    },
    isPrivate,
    ask,
    followProposal,
  });
}

function readResult(text: string, status: number): Partial<AgentTurnResult> & { readonly error?: unknown } {
  const result = parseJson(text || '{}');
  if (result !== undefined) return membersOf(result);
  throw new Error(text.trim().slice(0, LONGEST_EXCERPT) || `Voice service returned HTTP ${status}.`);
}

export function historySafeResult(result: object): unknown {
  return JSON.parse(JSON.stringify(result, storedMember));
}

function storedMember(name: string, value: unknown): unknown {
  if (NEVER_STORED.includes(name)) return undefined;
  // Nobody may approve a proposal of which only a part is left.
  if (name === 'approvalPreview' && JSON.stringify(value, shortened) !== JSON.stringify(value))
    return { unavailable: true };
  return shortened(name, value);
}

function shortened(_name: string, value: unknown): unknown {
  const isLong = typeof value === 'string' && value.length > LONGEST_STORED;
  return isLong ? `${value.slice(0, LONGEST_STORED)}…` : value;
}
