// How what a thread waits for lies on the disk. Pages save the task's history, but never this.
import type { VersionedStoreOptions } from '#common/storage/versioned-store.ts';
import { isRecord, listOf, membersOf } from '#shared/checks.ts';
import { ANY_MASK } from '#shared/secrets/typed-secrets.ts';
import type { PreparedChatAttachment } from '#shared/turns/attachments.ts';
import type { PendingTask } from '#shared/turns/execution.ts';
import { NOT_UNDERSTOOD, type ProposalDraft, type ProposalStanding } from '#shared/turns/proposal.ts';
import { redactTaskText } from '../redaction/message.ts';
import { storedForm } from '../redaction/task-history-entry.ts';
import type { SignInTask } from '../thread/thread-state.ts';
import type { ProposedStep } from './proposed-step.ts';

export interface Proposal {
  standing: ProposalStanding;
  /** Null once it is settled, or when it could not outlive the process. */
  step: ProposedStep | null;
  /** The person has approved it, which waits for a message of theirs to be understood. */
  isPressed?: boolean;
  /** A message is being understood that may change it. */
  isInQuestion?: boolean;
  /** The person has said no, in a message that is still being understood. It holds if the process ends now. */
  isRefused?: boolean;
  /** What to tell if the process ends now: the step is done, and its task goes on. */
  confirmed?: string;
  /** What to tell then of that which was to follow on the step under way. */
  rest?: string;
  /** What the person's latest message took up of what they were changing in it. */
  heardDraft?: ProposalDraft;
  /** The same invitation as their next message has changed it. What they still change in this one counts there. */
  newer?: Proposal;
}

export interface ThreadProposals {
  /** The oldest first. */
  proposals: Proposal[];
  /** The task that the user's next message may go on with. Absent when none was ever kept here. */
  pendingTask?: PendingTask | null;
  /** The files that it works with. */
  taskAttachments?: readonly PreparedChatAttachment[];
  /** The tasks that go on after a sign-in. */
  signIns?: readonly SignInTask[];
}

export const proposalFile: VersionedStoreOptions<ThreadProposals> = {
  version: 1,
  holds: 'proposals',
  createDefault: () => ({ proposals: [] }),
  validate({ proposals }) {
    const isWhole = listOf(proposals).every((proposal) => isRecord(membersOf(proposal).standing));
    if (!Array.isArray(proposals) || !isWhole) throw new Error('Proposals are invalid.');
  },
};

/** A copy that may lie on the disk. */
export function storedThread(
  { proposals, pendingTask, taskAttachments, signIns }: ThreadProposals,
  threadId: string,
): ThreadProposals {
  return {
    proposals: proposals.map(({ standing, step, isInQuestion, isRefused, confirmed, rest }) => ({
      standing: step ? { ...standing, note: noteAfter(standing, isInQuestion) } : standing,
      step: step && storedStep(step, threadId),
      ...(isRefused && { isRefused }),
      ...(confirmed && { confirmed }),
      ...(rest && { rest }),
    })),
    ...(pendingTask !== undefined && { pendingTask: pendingTask && storedTask(pendingTask, threadId) }),
    ...(taskAttachments && { taskAttachments }),
    ...(signIns && {
      signIns: signIns.map((one) => ({
        ...one,
        asked: redactTaskText(one.asked, threadId) ?? '',
        task: storedTask(one.task, threadId),
      })),
    }),
  };
}

/** What a step that waits is to say if the process ends now. The next one knows nothing of a message in between. */
const noteAfter = ({ note }: ProposalStanding, isInQuestion = false) =>
  isInQuestion || note === NOT_UNDERSTOOD ? NOT_UNDERSTOOD : null;

/** Stands for a task that had a secret in it, and so could not be kept. */
export const INCOMPLETE_TASK = 'incomplete_task';

/**
 * A task as it may lie on the disk. One with a secret is only marked as incomplete: with a hole in its place it would
 * be carried out wrong.
 */
function storedTask(task: PendingTask, threadId: string): PendingTask {
  const masks = (value: PendingTask) => JSON.stringify(value).split(ANY_MASK).length;
  const stored = storedForm(task, threadId);
  return masks(stored) > masks(task) ? { action: INCOMPLETE_TASK } : stored;
}

/**
 * A step as it may lie on the disk, or null. What runs must come back as it was, so a plan that holds a secret stays in
 * memory, like one that is bound to a page as it is now.
 */
function storedStep(
  { plans, credentials, attachments, ...told }: ProposedStep,
  threadId: string,
): ProposedStep | null {
  if (plans.sandboxPlan || plans.inlineApiApprovalContext || credentials) return null;
  const isPlain = JSON.stringify(storedForm(plans, threadId)) === JSON.stringify(plans);
  // Files lie on the disk as they were sent.
  return isPlain ? { ...storedForm(told, threadId), plans, ...(attachments && { attachments }) } : null;
}
