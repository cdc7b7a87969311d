import { withShown } from '#shared/ai/told-words.ts';
import type { PreparedChatAttachment } from '#shared/turns/attachments.ts';
import type { PendingTask } from '#shared/turns/execution.ts';
import type { SaidMessage } from '#shared/turns/history.ts';
import type { PlannedTask, PlannedTurn } from '#shared/turns/plan.ts';
import { TOLD_AS } from '#shared/turns/proposal.ts';
import { resumableTask } from '../../planner/retained-task.ts';
import type { WaitingRun } from '../../workflows/contract.ts';
import { INCOMPLETE_TASK } from '../approvals/proposal-file.ts';
import { isSameTask } from '../approvals/same-step.ts';
import type { AgentTurnOptions } from '../core/types.ts';
import type { SignInTask } from '../thread/thread-state.ts';

/** Something that waits for the person when their message comes: a proposed step, a question, a step of an automation. */
export interface WaitingTask {
  /** What the planner calls it, for this one turn. */
  readonly waitingId: string;
  readonly task: PendingTask;
  /** It waits for a yes, and nothing that the person says does it. */
  readonly isProposed?: boolean;
  /** The files that it works with. */
  readonly attachments?: readonly PreparedChatAttachment[];
  /** The automation that it is a step of, and which. */
  readonly inRun?: { readonly run: WaitingRun; readonly id: string; readonly name: string };
}

/** The last one is what a message is about that names none. */
type Waiting = readonly WaitingTask[];

interface MessageFiles {
  readonly chatAttachments: readonly PreparedChatAttachment[];
  readonly conversationAttachments: readonly PreparedChatAttachment[];
  readonly waiting: Waiting;
}

type Meaning = Pick<
  PlannedTurn,
  'relationship' | 'relationship_unknown' | 'refuses_pending' | 'refuses_all' | 'refuses' | 'replaces'
>;

export function listWaitingTasks(
  pendingTask: PendingTask | null,
  proposed: readonly PendingTask[],
  runs: readonly WaitingRun[],
  signIns: readonly PendingTask[] = [],
): Waiting {
  const others = [...signIns, ...proposed].filter((task) => !isSameTask(task, pendingTask));
  const asked = [
    ...runs.flatMap((run) => run.steps.map(({ id, name, task }) => ({ task, inRun: { run, id, name } }))),
    ...[...others, pendingTask].flatMap((task) =>
      task ? [{ task, isProposed: proposed.some((one) => isSameTask(one, task)) }] : [],
    ),
  ].map((one, place): WaitingTask => ({ ...one, waitingId: String(place + 1) }));
  // Of an automation the first step is meant before the others.
  const last = newest(asked)[0];
  return last ? [...asked.filter((one) => one !== last), last] : [];
}

/** What waits for a sign-in, with one more. It stands there once, however often it asks for that. */
export function withSignIn(signIns: readonly SignInTask[], one: SignInTask): readonly SignInTask[] {
  return [...signIns.filter(({ task }) => !isSameTask(task, one.task)), one];
}

/** The waiting task as the planner is told of it, with whatever else waits in the conversation. */
export function toldPendingTask(pendingTask: PendingTask | null, waiting: Waiting): PendingTask | null {
  const others = waiting.slice(0, -1);
  const last = waiting.at(-1);
  if (!pendingTask || !last) return pendingTask;
  const told = isShown(last) ? pendingTask : { ...pendingTask, isShown: false };
  if (others.length === 0) return told;
  const alsoWaiting = others.map((one) => ({
    ...resumableTask(one.task),
    ...(!isShown(one) && { isShown: false }),
    ...nameOf(one),
  }));
  return { ...told, ...nameOf(last), alsoWaiting } as PendingTask;
}

/** Whether the person can approve it. One whose review has expired is only kept for another try. */
const isShown = ({ isProposed, inRun }: WaitingTask) => isProposed === true || inRun !== undefined;

/**
 * The conversation for who only answers in words, and is told of no waiting task: with what the person was shown, and
 * whether they have just refused it.
 */
export function withWaitingSteps(
  {
    conversationMessages = [],
    waiting = [],
  }: Partial<Pick<AgentTurnOptions, 'conversationMessages' | 'waiting'>>,
  planned?: Meaning,
): readonly SaidMessage[] {
  const refused = refusedTasks(waiting, planned);
  const open = waiting.filter((one) => !refused.includes(one));
  const told = (tasks: Waiting, as: string): readonly SaidMessage[] => {
    const shown = tasks.map(({ task }) => proposalIn(task)).filter(Boolean);
    return shown.length > 0 ? [{ role: 'assistant', text: withShown(`${as}.`, shown) }] : [];
  };
  return [
    ...conversationMessages,
    ...told(refused, TOLD_AS.justRefused),
    ...told(open.filter(isShown), TOLD_AS.waits),
    ...told(
      open.filter((one) => !isShown(one)),
      TOLD_AS.notBegun,
    ),
  ];
}

/** What the AI is told of a waiting task. */
function proposalIn({ pendingStep, ...task }: PlannedTask): unknown {
  if (pendingStep?.task) return proposalIn(pendingStep.task);
  const isUntold = task.connectedProvider || task.action === INCOMPLETE_TASK;
  return task.proposedCall ?? (isUntold ? undefined : task);
}

const nameOf = ({ waitingId, inRun }: Partial<WaitingTask> = {}) => ({
  waitingId,
  ...(inRun && { automation: inRun.run.name, step: inRun.name }),
});

/** What the person was asked last. An automation asks about all its steps at once. */
function newest(waiting: Waiting): Waiting {
  const last = waiting.at(-1);
  return waiting.filter((one) => one === last || (one.inRun && one.inRun.run === last?.inRun?.run));
}

/** What the plan takes the place of. The last one is what it goes on with. */
export function continuedTasks(waiting: Waiting, planned: Meaning | undefined): Waiting {
  if (planned?.relationship !== 'continue_pending') return [];
  return named(waiting, planned.replaces) ?? newest(waiting);
}

/** What a message works with: its own files, else those of the task that it goes on with, else the conversation's last. */
export function attachmentsFor(
  { chatAttachments, conversationAttachments, waiting }: MessageFiles,
  planned: Meaning | undefined,
): readonly PreparedChatAttachment[] {
  const { attachments = [] } = continuedTasks(waiting, planned).at(-1) ?? {};
  return [chatAttachments, attachments].find(({ length }) => length > 0) ?? conversationAttachments;
}

/** The one of several that the plan goes on with, if it names any. */
export function namedTask(waiting: Waiting, { replaces }: Meaning): PendingTask | undefined {
  return named(waiting, replaces)?.at(-1)?.task;
}

/** What the person does not want any more. */
export function refusedTasks(waiting: Waiting, planned: Meaning | undefined): Waiting {
  if (planned?.refuses_all) return waiting;
  if (!planned?.refuses_pending) return [];
  return named(waiting, planned.refuses) ?? newest(waiting);
}

/** Whether nobody knows what the person changes or which of several they mean. Nothing may be done then that they approved meanwhile. */
export function isUnclear(waiting: Waiting, planned: Meaning | undefined): boolean {
  if (!planned || planned.refuses_all) return false;
  if (planned.relationship_unknown) return waiting.length > 0;
  if (waiting.length === newest(waiting).length) return false;
  return (
    (planned.refuses_pending === true && !named(waiting, planned.refuses)) ||
    (planned.relationship === 'continue_pending' && !named(waiting, planned.replaces))
  );
}

/** Whether the planner names others than what the person was asked last. */
export function isLastLeftOpen(waiting: Waiting, planned: Meaning | undefined): boolean {
  const last = waiting.at(-1);
  const isNaming = Boolean(planned?.refuses || planned?.replaces);
  const meant = [...refusedTasks(waiting, planned), ...continuedTasks(waiting, planned)];
  return isNaming && last !== undefined && !meant.includes(last);
}

/** The steps of automations among them. */
export function stepsByRun(tasks: Waiting): [WaitingRun, string[]][] {
  const steps = tasks.flatMap(({ inRun }) => inRun ?? []);
  return [...Map.groupBy(steps, ({ run }) => run)].map(([run, of]) => [run, of.map(({ id }) => id)]);
}

/** The waiting tasks that a plan names. Null when it names none of them, as one does that is not asked to. */
function named(waiting: Waiting, ids: readonly string[] | null | undefined): Waiting | null {
  const meant = waiting.filter(({ waitingId }) => ids?.includes(waitingId));
  return meant.length > 0 ? meant : null;
}
