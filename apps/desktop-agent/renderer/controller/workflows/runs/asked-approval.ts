// The card that asks for the approval of a run's steps, with what is typed into it and said to it while it is open.
import type { JsonRecord } from '#shared/checks.ts';
import { isPendingApproval, type PendingApproval, type WorkflowRun } from '#shared/workflows/contract.ts';
import type { ApiGlobal } from '../../../contracts/globals/api.ts';
import type { InlineApprovalOptions } from '../../../contracts/tasks/conversation/task-inline-approval.ts';
import type { TaskInteractionOwner } from '../../../contracts/tasks/conversation/task-output.ts';
import type { SinceAsked } from '../../../contracts/workflows/operations.ts';
import type { PageParts } from '../../page-parts.ts';
import { approvalCard, deedsOf, shownAgain } from './run-result.ts';

export interface ApprovalSources {
  readonly api: ApiGlobal;
  readonly taskLifecycle: Pick<
    PageParts['taskLifecycle'],
    'closeInlineTaskApproval' | 'openInlineTaskApproval'
  >;
}

/** The task in which a card asks, and what it hears of that. */
export interface ApprovalTurn {
  owner(): TaskInteractionOwner;
  /** A card asks for approval. */
  readonly onAsked?: () => void;
  /** The user has answered a card in words. It stays open after a yes. */
  readonly onAnswered?: (said: string, openCard: InlineApprovalOptions | null) => void;
  /** The user has decided what a card asks, which goes with that. */
  readonly onDecided?: (isApproved: boolean, what: string, card: InlineApprovalOptions) => void;
  /** Whether an approval still counts after what was said before it, perhaps in another window. */
  readonly isAllHeard?: () => Promise<boolean>;
}

/** What has closed a card other than its first button. */
interface OtherWay {
  /** The invitation as the user has corrected it. */
  inputs?: JsonRecord;
  changeAccount?: true;
  refused?: true;
  /** A no in words has ended the run already. */
  isEnded?: true;
  /** The run waits for something else by now, or for nothing. */
  newer?: WorkflowRun;
}

export interface ApprovalAnswer extends Readonly<OtherWay> {
  /** What the steps do. */
  readonly deeds: string;
  readonly card: InlineApprovalOptions;
  /** What stood in the fields of the card at last. */
  readonly typed: JsonRecord;
  readonly isPressed: boolean;
  /** It was pressed, and what was said to the card before that was a yes. */
  readonly isApproved: boolean;
  /** False when something said elsewhere may still change what was approved. */
  readonly isStillMeant: boolean;
}

/** Shows the card, and waits until it is gone and all that was said to it is heard. */
export async function askApproval(
  { api, taskLifecycle }: ApprovalSources,
  turn: ApprovalTurn,
  run: WorkflowRun,
  pending: PendingApproval,
  since?: SinceAsked,
): Promise<ApprovalAnswer> {
  const { token: approvalToken } = pending;
  const deeds = deedsOf(pending) || run.workflowName;
  const otherWay: OtherWay = {};
  let isAsking = true;
  /** Whether the card is gone. What was written before that is still being heard. */
  let isSettled = false;
  let lastReply: Promise<boolean> | undefined;
  let typed = pending.draft ?? {};
  let keeping = Promise.resolve();

  const closeCard = () => taskLifecycle.closeInlineTaskApproval(false, turn.owner().taskId);

  /**
   * Keeps what is typed for the time after this window. Of what is typed while one write is under way only
   * the last is written.
   */
  function keepTyped(draft: JsonRecord): void {
    typed = draft;
    const body = { runId: run.id, approvalToken, draft };
    async function keep(): Promise<void> {
      if (typed === draft && isAsking) await api.json('/api/workflows/draft', { method: 'POST', body });
    }
    keeping = keeping.then(keep).catch(() => {});
  }

  /**
   * Has the runtime judge a reply to the card, and tells whether it was an answer. A no ends the run, and a yes leaves
   * it to the button. Anything else is heard first, while the run waits.
   */
  async function understand(reply: string): Promise<boolean> {
    const body = { runId: run.id, approvalToken, reply };
    const heard = await api.json('/api/workflows/resume', { method: 'POST', body }).catch(() => null);
    const isAnswer = heard?.isAnswer === true;
    // The button has decided meanwhile, and an answer to its card asks for nothing more.
    if (!isAsking) return isAnswer;
    const isRefused = heard?.run.status === 'failed';
    // The words are about what the person sees, and whoever hears them next knows the run only as it is stored.
    if (heard && !isRefused && !isAnswer && Object.keys(typed).length > 0) {
      const edit = { runId: run.id, inputs: typed };
      await api.json('/api/workflows/resume', { method: 'POST', body: edit }).catch(() => null);
      if (!isAsking) return false;
    }
    if (isAnswer) turn.onAnswered?.(reply, isRefused || isSettled ? null : card);
    if (isRefused) {
      otherWay.isEnded = true;
      turn.onDecided?.(false, deeds, card);
    }
    if (isRefused || !isAnswer) closeCard();
    return isAnswer;
  }

  async function checkStillAsked(): Promise<void> {
    const newer = await findNewer(api, run.id, approvalToken);
    if (!newer || !isAsking) return;
    otherWay.newer = newer;
    closeCard();
  }

  const card = approvalCard(run, pending, {
    onEdit: (inputs) => Object.assign(otherWay, { inputs }),
    onDraft: keepTyped,
    onAlternate: () => Object.assign(otherWay, { changeAccount: true }),
    onRefuse: () => Object.assign(otherWay, { refused: true }),
    onReply: (reply) => (lastReply = understand(reply)),
    onShownAgain: () => void checkStillAsked(),
  });
  const pressed = taskLifecycle.openInlineTaskApproval(since ? shownAgain(card, since) : card);
  void pressed.then(() => (isSettled = true));
  turn.onAsked?.();
  const isPressed = await pressed;
  // What was said before the press may refuse or change it.
  const isApproved = isPressed && (await (lastReply ?? true));
  const isStillMeant = !isApproved || (await (turn.isAllHeard?.() ?? true));
  isAsking = false;
  return { ...otherWay, deeds, card, typed, isPressed, isApproved, isStillMeant };
}

/** The run, when it waits no longer for what a card shows: another window may have been answered. */
export async function findNewer(
  api: ApiGlobal,
  runId: string,
  approvalToken: string,
): Promise<WorkflowRun | undefined> {
  const url = `/api/workflow-runs/${encodeURIComponent(runId)}` as const;
  const stored = await api.json(url, { cache: 'no-store' }).catch(() => null);
  const waits = isPendingApproval(stored?.run.pending) && stored.run.pending.token === approvalToken;
  return waits ? undefined : stored?.run;
}
