import type { PendingTask } from '#shared/turns/execution.ts';
import type { OwnDeed, ProposalStanding } from '#shared/turns/proposal.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import { stepsByRun, type WaitingTask, withSignIn } from '../conversation/waiting-tasks.ts';
import { foundNote, restNote } from '../core/steps/task-plan-progress.ts';
import type { SignInTask } from '../thread/thread-state.ts';
import type { ProposedStep } from './proposed-step.ts';
import { isSameTask } from './same-step.ts';

type Threads = Pick<RuntimeServices, 'proposals' | 'threadStates' | 'privateThreadStates'>;

/**
 * Discards a step that waits. That is final: it can't be approved any more, and no later message goes on with its task.
 */
export async function refuseProposal(
  approvalToken: string,
  services: Threads,
): Promise<ProposalStanding | null> {
  const step = await services.proposals.peek(approvalToken);
  const refused = step && (await services.proposals.withdraw(approvalToken, 'refused'));
  if (!refused) return null;
  await moveOn(step, null, services);
  return refused;
}

/**
 * Discards some of what waits, because the person has said so. Gives what there is to say of it, with what was to follow
 * unless the task `goesOn` in other steps.
 */
export async function refuseTasks(
  { threadId, privateSession }: Pick<ProposedStep, 'threadId' | 'privateSession'>,
  refused: readonly WaitingTask[],
  services: Threads,
  { goesOn }: { readonly goesOn: boolean },
): Promise<string[]> {
  const noteOf = goesOn ? foundNote : restNote;
  const notes: string[] = [];
  for (const { task, inRun } of refused) {
    if (inRun) continue;
    const ofPages = await services.proposals.withdrawTask(threadId, task, 'refused');
    // What is said of a page holds that already.
    notes.push(...(ofPages.length > 0 ? ofPages : [noteOf(task)].filter(Boolean)));
    await moveOn({ threadId, privateSession, pendingTask: task }, null, services);
  }
  for (const [run, stepIds] of stepsByRun(refused)) {
    if (!(await run.giveUp('refused', stepIds)))
      notes.push(`“${run.name}” no longer waited: it was decided elsewhere meanwhile.`);
  }
  return notes;
}

/**
 * Ends what was to be approved on a page that has moved on. Who has done it themselves is not asked for it again.
 */
export async function withdrawFromPage(
  [mcpApproval, ownDeed]: readonly [mcpApproval: string, ownDeed?: OwnDeed | null],
  services: Threads,
): Promise<void> {
  const done = await services.proposals.withdrawPage(mcpApproval, ownDeed);
  if (done) await moveOn(done, null, services);
}

/**
 * Ends the task of a step that was decided, or has it wait for `pendingTask`. Without that, whatever else was proposed
 * is what the next message may mean. A task that the user has begun since stays as it is. With `signIn`, `pendingTask`
 * goes on after a sign-in, whatever is asked for before that. Gives whether it can still go on.
 */
export async function moveOn(
  {
    threadId,
    privateSession,
    pendingTask: decided,
    attachments = [],
  }: Pick<ProposedStep, 'threadId' | 'privateSession' | 'pendingTask' | 'attachments'>,
  pendingTask: PendingTask | null,
  { proposals, threadStates, privateThreadStates }: Threads,
  signIn?: Pick<SignInTask, 'turnId' | 'asked'>,
): Promise<boolean> {
  const threads = privateSession ? privateThreadStates : threadStates;
  const proposed = pendingTask ?? (await proposals.proposedTasks(threadId)).at(-1);
  const files = pendingTask
    ? attachments
    : proposed && (await proposals.proposedAttachments(threadId, proposed));
  await threads.change(threadId, (state) => {
    const open = state.signIns.filter(({ task }) => !isSameTask(task, decided));
    const signIns =
      signIn && pendingTask ? withSignIn(open, { ...signIn, task: pendingTask, attachments }) : open;
    if (!isSameTask(state.pendingTask, decided)) return { signIns };
    const next = proposed ? { task: proposed, attachments: files } : signIns.at(-1);
    return { signIns, pendingTask: next?.task ?? null, taskAttachments: next?.attachments ?? [] };
  });
  const { pendingTask: kept, taskAttachments, signIns } = await threads.get(threadId);
  if (!privateSession) {
    await proposals.keepPendingTask(threadId, kept, taskAttachments);
    await proposals.keepSignIns(threadId, signIns);
  }
  return (
    pendingTask !== null &&
    [kept, ...signIns.map(({ task }) => task)].some((task) => isSameTask(task, pendingTask))
  );
}
