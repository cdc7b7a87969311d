import type { ProposalChange, ProposalDecision } from '#shared/turns/proposal.ts';
import type { MessageAction } from '../conversation/conversation.ts';

export interface HeardProposal extends ProposalChange {
  /** ISO time of the decision. */
  readonly at: string;
}

/** How the steps stand that were put before the person. */
export interface ProposalsFeature {
  /** Takes what the host tells of a change. */
  hear(change: ProposalChange): void;
  /** Asks how the steps of a conversation stand that nothing was heard of; without one, which steps wait anywhere. */
  load(threadId?: string): Promise<void>;
  /** Undefined when nothing has been heard of it since the page began. */
  get(approvalToken: string): HeardProposal | undefined;
  /** Whether a step of the conversation waits for an answer. */
  isWaiting(threadId: string): boolean;
  /** Whether an approved step of the conversation is under way. */
  isRunning(threadId: string): boolean;
  /** The turns that came to the steps which are under way: each step runs, and is stopped, under that name. */
  runningTurns(threadId: string): readonly string[];
  /**
   * Tells the runtime how many messages of the task wait here for their turn, again and again until there is none, and of
   * one that is about to be sent: no window may approve what they may change.
   */
  expectWords(threadId: string, countWaiting: () => number, isOneSent?: boolean): void;
  /**
   * Waits until it is understood what was said in the task, here or elsewhere. False when nobody knows whether that changes
   * what was approved meanwhile.
   */
  isAllHeard(threadId: string): Promise<boolean>;
  /** What stays of the question. Undefined as long as it waits. */
  decision(asked: Pick<MessageAction, 'permission' | 'approvalPreview'>): ProposalDecision | undefined;
  /** Says no for good. False when it is not known whether that has arrived. */
  refuse(approvalToken: string): Promise<boolean>;
  /** Whether the person has said so on a card of this window. */
  isRefusedHere(approvalToken: string): boolean;
  subscribe(listener: () => void): () => void;
}
