import { isRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import type { SavedMessage } from '#shared/turns/history.ts';
import type { ApprovalPreview, ProposalDecision } from '#shared/turns/proposal.ts';
import {
  APPROVED,
  DISCARDED,
  NOT_COMPLETED,
  NOT_CONFIRMED,
  ownDeedOf,
  type ProposalChange,
  type ProposalState,
  type ProposalSubject,
} from '#shared/turns/proposal.ts';
import type { HeardProposal, ProposalsFeature } from '../../../../contracts/tasks/answers/proposals.ts';
import { approvalPreviewUnavailable, subjectOf } from '../../../../page/results/approval-preview.ts';
import { useSubscription } from '../../../core/use-subscription.ts';
import { historySafeResult } from '../../history/saving/history-safe-result.ts';
import { hearProposalDraft } from '../../turns/approval/approval-drafts.ts';
import { askedStepOf, refuseProposal } from './pending-approval.ts';

/** How the steps stand that were put before the person, as the runtime tells every window. No card keeps that itself. */
export const proposals: ProposalsFeature = createProposals();

/** How often a window tells that it is there. The runtime takes one for gone that is silent for longer. */
const TELL_EVERY_MS = 4_000;

function createProposals(): ProposalsFeature {
  const known = new Map<string, HeardProposal>();
  const listeners = new Set<() => void>();
  const refusedHere = new Set<string>();
  const windowId = crypto.randomUUID();
  const telling = new Map<string, ReturnType<typeof setTimeout>>();

  function hear(change: ProposalChange, settledAt?: string | null): void {
    // What the person reads is when it was decided, and not when its last step ended.
    const before = known.get(change.approvalToken);
    const at = before && before.state !== 'waits' ? before.at : (settledAt ?? new Date().toISOString());
    known.set(change.approvalToken, { ...change, at });
    if (change.draft) hearProposalDraft(change.approvalToken, change.draft);
    for (const listener of [...listeners]) listener();
  }

  function expectWords(threadId: string, countWaiting: () => number, isOneSent = false): void {
    clearTimeout(telling.get(threadId));
    const isTold = telling.delete(threadId);
    const count = countWaiting() + (isOneSent ? 1 : 0);
    if (count === 0 && !isTold) return;
    const body = { threadId, windowId, count };
    window.OrvanApi.json('/api/permissions/expect-words', { method: 'POST', body }).catch(() => null);
    if (count > 0) telling.set(threadId, setTimeout(expectWords, TELL_EVERY_MS, threadId, countWaiting));
  }

  const inState = (threadId: string, state: ProposalState) =>
    [...known.values()].filter((change) => change.threadId === threadId && change.state === state);
  const hasOne = (threadId: string, state: ProposalState) => inState(threadId, state).length > 0;

  return Object.freeze({
    hear: (change) => hear(change),
    async load(threadId = '') {
      const path = `/api/proposals?threadId=${encodeURIComponent(threadId)}` as const;
      const { proposals: standings } = await window.OrvanApi.json(path);
      for (const standing of standings) {
        const { approvalToken, settledAt, draft } = standing;
        if (!known.has(approvalToken)) hear(standing, settledAt);
        else if (draft) hearProposalDraft(approvalToken, draft);
      }
    },
    get: (approvalToken) => known.get(approvalToken),
    isWaiting: (threadId) => hasOne(threadId, 'waits'),
    isRunning: (threadId) => hasOne(threadId, 'runs'),
    runningTurns: (threadId) => inState(threadId, 'runs').map(({ turnId }) => turnId),
    expectWords,
    async isAllHeard(threadId) {
      const body = { threadId, windowId };
      return (await window.OrvanApi.json('/api/permissions/hear-words', { method: 'POST', body })).isHeard;
    },
    decision: ({ permission, approvalPreview }) =>
      decisionOn(known.get(textOf(permission?.approvalToken)), subjectOf(permission), approvalPreview),
    isRefusedHere: (approvalToken) => refusedHere.has(approvalToken),
    async refuse(approvalToken) {
      refusedHere.add(approvalToken);
      const standing = await refuseProposal(window.OrvanApi.request, approvalToken);
      if (standing) hear(standing);
      return standing !== null;
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  } satisfies ProposalsFeature);
}

/** How a proposal stands. Undefined as long as nothing was heard of it: it waits then. */
export function useProposal(approvalToken: string): HeardProposal | undefined {
  return useSubscription(proposals.subscribe, () => proposals.get(approvalToken), [approvalToken]);
}

const DECISIONS: Readonly<Record<Exclude<ProposalState, 'waits'>, string>> = {
  runs: APPROVED,
  done: APPROVED,
  failed: NOT_COMPLETED,
  refused: DISCARDED,
  // Something newer stands in its place, or the person has gone on without it.
  replaced: 'Not carried out',
  expired: 'Expired',
  unknown: NOT_CONFIRMED,
};

/** The decision as it stays with the question. Undefined as long as it waits. */
export function decisionOn(
  standing: HeardProposal | undefined,
  subject: ProposalSubject | undefined,
  approvalPreview: ApprovalPreview | undefined,
): ProposalDecision | undefined {
  if (!standing || standing.state === 'waits') return undefined;
  const { state, note, at } = standing;
  return {
    text: ownDeedOf({ note })?.kept ?? DECISIONS[state],
    what: subject?.what ?? '',
    isApproved: state === 'runs' || state === 'done',
    at,
    shown: shownOf(subject, approvalPreview),
  };
}

/** What the card showed, as far as it is saved with its message: it holds no more than history may. */
function shownOf(
  subject: ProposalSubject | undefined,
  approvalPreview: ApprovalPreview | undefined,
): ProposalDecision['shown'] {
  const execution = { reason: 'permission_required', approvalPreview } as const;
  const kept = approvalPreview && historySafeResult({ execution }).execution?.approvalPreview;
  if (!kept || approvalPreviewUnavailable(kept)) return undefined;
  return { where: subject?.where ?? '', toWhom: subject?.toWhom ?? [], approvalPreview: kept };
}

/** A conversation in which each answer that asked for leave says what was decided, in whichever way that was. */
export function withDecisions<Message extends SavedMessage>(messages: readonly Message[]): Message[] {
  return messages.map((message) => {
    const execution = message.decision ? null : askedStepOf(message)?.execution;
    const permission = membersOf<unknown>(execution?.permission);
    const standing = proposals.get(textOf(permission.approvalToken));
    if (!standing || standing.state === 'runs') return message;
    const decision = decisionOn(standing, subjectOf(permission), execution?.approvalPreview);
    return decision ? { ...message, decision } : message;
  });
}

/** The decision as it was saved with its message. */
export function savedDecision(saved: unknown): ProposalDecision | undefined {
  const { text, what, isApproved, at, shown } = membersOf(saved);
  if (!textOf(text)) return undefined;
  const { where, toWhom, approvalPreview } = membersOf(shown);
  return {
    text: textOf(text),
    what: textOf(what),
    isApproved: isApproved === true,
    at: textOf(at),
    ...(isRecord(approvalPreview) && {
      shown: { where: textOf(where), toWhom: listOf(toWhom).map(textOf), approvalPreview },
    }),
  };
}
