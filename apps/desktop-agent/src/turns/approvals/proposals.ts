import { randomBytes } from 'node:crypto';
import { readdir, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';

import { scheduleQuietly } from '#common/schedule.ts';
import { logFailure, storageTrouble } from '#common/storage/storage-trouble.ts';
import { readVersionedStore, writeVersionedStore } from '#common/storage/versioned-store.ts';
import type { PreparedChatAttachment } from '#shared/turns/attachments.ts';
import type { PendingTask, PermissionRequest } from '#shared/turns/execution.ts';
import { isPlainNo } from '#shared/turns/plain-no.ts';
import {
  NOT_UNDERSTOOD,
  type OwnDeed,
  ownDeedOf,
  type ProposalChange,
  type ProposalDraft,
  type ProposalStanding,
  type ProposalState,
} from '#shared/turns/proposal.ts';
import { buildPermissionKey } from '../permissions/permission-key.ts';
import { validateThreadId } from '../thread/thread-id.ts';
import type { SignInTask } from '../thread/thread-state.ts';
import { taskWithDraft } from './edited-invitation.ts';
import { type Proposal, proposalFile, storedThread, type ThreadProposals } from './proposal-file.ts';
import { notBegunNote, proposalNote, unshownNote } from './proposal-notes.ts';
import type { ProposedStep } from './proposed-step.ts';
import { createReplies, type Reply } from './replies.ts';
import {
  goingOnAs,
  isReadForAnother,
  isSameNewFile,
  isSamePageAction,
  isSameTask,
  seenText,
} from './same-step.ts';
import { undoRefusedApproval } from './void-approvals.ts';

/**
 * Owns every step that was put before the user, and the task that waits for their next message. Whatever shows a
 * proposal asks here how it stands. A token that is not known stands for nothing that could still be approved.
 */
export interface Proposals {
  /** Resolves once it is known, and written down, what the last process left. */
  opened(): Promise<void>;
  /**
   * Puts a step before the person. What it takes the place of can be approved no more: the very same step, which makes
   * it a repeated one, unless each request wants a reading of its own, and what waited with the tasks that it goes on
   * with.
   */
  propose(
    step: ProposedStep,
    continuedTasks?: readonly PendingTask[],
  ): Promise<{ readonly standing: ProposalStanding; readonly isRepeated: boolean }>;
  /**
   * Tells that so many messages of the person are still kept back in a window, or on their way from it. Nothing is
   * approved that they may change.
   */
  expectWords(threadId: string, windowId: string, count: number): void;
  /**
   * Waits until it is understood what the person has said in the thread, for what waits there and is no proposal. False
   * when nobody knows whether they still want it. What that window itself keeps back waits for the very decision.
   */
  isAllHeard(threadId: string, windowId: string): Promise<boolean>;
  /** Whether messages of the thread are still kept back in a window, or on their way from it. */
  isAnyExpected(threadId: string): boolean;
  /**
   * Notes that a message of the person begins to be worked on. It may change what waits, so an approval waits for it.
   * `wasExpected`: it is one of those that a window keeps back, or that are on their way.
   */
  hear(threadId: string, message: string, from?: HeardFrom): HeardReply;
  /**
   * Whether the person has pressed "Approve" for this very step while their message was being understood. What they
   * approved is done once, and then whatever else the message asks for.
   */
  joinPressed(
    threadId: string,
    permission: PermissionRequest,
    newer: Pick<ProposedStep, 'plans' | 'attachments'>,
  ): boolean;
  /** The step, as long as it waits. */
  peek(approvalToken: string): Promise<ProposedStep | null>;
  /**
   * Gives the step to the one who carries it out, and to nobody else ever. It is on the disk as running before that,
   * so that a crash never leads to a second try. What the person has said since is understood first: if it changes the
   * step, or nobody knows whether it does, there is none to carry out.
   */
  take(approvalToken: string): Promise<ProposedStep | null>;
  /** Keeps what the person is changing in a step that waits. */
  keepDraft(approvalToken: string, draft: ProposalDraft): Promise<void>;
  /**
   * A waiting task with what the person is changing in its step, which belongs to that task from now on. `changed` is the
   * task with what they have changed elsewhere.
   */
  takeUpDraft(threadId: string, task: PendingTask, changed?: PendingTask): Promise<PendingTask>;
  /** Writes down that a step under way is done, with what to tell should the process end before its task does. */
  confirm(approvalToken: string, done: { message: string; rest?: string; given?: string }): Promise<void>;
  /** Ends what was taken. */
  finish(approvalToken: string, state: 'done' | 'failed' | 'unknown'): Promise<void>;
  /** Lets a step be approved again, because nothing has come of it, and says why. */
  giveBack(approvalToken: string, step: ProposedStep, failure: unknown): Promise<void>;
  /** Ends what waits. Null when it was decided already. */
  withdraw(approvalToken: string, state: Withdrawn): Promise<ProposalStanding | null>;
  /** Ends the step that was bound to a page which has moved on. Gives it when the person has done it there themselves. */
  withdrawPage(mcpApproval: string, ownDeed?: OwnDeed | null): Promise<ProposedStep | null>;
  /**
   * Ends whatever waits with a task of the thread, or all that waits there, for a turn that itself tells what became of it. Gives what it has to
   * say of the pages.
   */
  withdrawTask(threadId: string, task: PendingTask | null, state: Withdrawn): Promise<string[]>;
  standing(approvalToken: string): Promise<ProposalStanding | null>;
  /**
   * How proposals stand: of a thread all that are known, the oldest first; else all that wait, but for those of private
   * windows.
   */
  standings(threadId?: string): Promise<ProposalStanding[]>;

  /** The task that waits in the thread. Undefined when nothing was ever kept for it. */
  readPendingTask(threadId: string): Promise<PendingTask | null | undefined>;
  /** Keeps the task that waits. Without files it goes on with those that it had. */
  keepPendingTask(
    threadId: string,
    task: PendingTask | null,
    attachments?: readonly PreparedChatAttachment[],
  ): Promise<void>;
  /** The files of the task that was kept. */
  readTaskAttachments(threadId: string): Promise<readonly PreparedChatAttachment[]>;
  /** The tasks that go on after a sign-in. */
  readSignIns(threadId: string): Promise<readonly SignInTask[]>;
  keepSignIns(threadId: string, signIns: readonly SignInTask[]): Promise<void>;
  /** The files of a task whose step waits. Undefined when it has no such step. */
  proposedAttachments(
    threadId: string,
    task: PendingTask,
  ): Promise<readonly PreparedChatAttachment[] | undefined>;
  /** The tasks of the steps that wait, the newest last. */
  proposedTasks(threadId: string): Promise<PendingTask[]>;

  /** Ends what the thread waits for. */
  resetThread(threadId: string): Promise<void>;
  /** Forgets every thread, also on the disk. */
  clear(): Promise<void>;
}

interface HeardFrom {
  /** Whether a window has told of it before. */
  readonly wasExpected?: boolean;
  /** The turn that works on it. What that puts before the person is no answer to an older wish. */
  readonly turnId?: string;
}

interface HeardReply extends Reply {
  /** Resolves once it is understood whether what the person has sent before changes that step. */
  untilHeardBefore(approvalToken: string): Promise<unknown>;
}

type Withdrawn = 'refused' | 'replaced' | 'expired';

export interface ProposalsOptions {
  /** The profile's folder. */
  readonly rootDir: string;
  /** Hears of every proposal that is made or changes. */
  readonly announce?: (change: ProposalChange) => void;
  /**
   * Writes down how a proposal ended of which no turn tells, before anybody hears of it. `wasUnderWay`: when the last
   * process ended.
   */
  readonly settled?: (standing: ProposalStanding, wasUnderWay?: boolean) => Promise<unknown>;
  readonly now?: () => number;
  readonly createToken?: () => string;
}

/** What a proposal was before. Whatever it has become once it was decided is final. */
const COMES_AFTER = {
  runs: 'waits',
  refused: 'waits',
  replaced: 'waits',
  expired: 'waits',
  done: 'runs',
  failed: 'runs',
  unknown: 'runs',
} as const satisfies { readonly [State in ProposalState]?: ProposalState };

/** For how long a card in an old conversation is told how its proposal ended. */
const KEPT_MS = 30 * 86_400_000;

const PRESSED = 'This waits until I know whether your last message changes it.';
const NOT_HEARD =
  'Not approved yet: a message of yours is still to be read, and may change this. Approve it once that is answered.';

export function createProposals(options: ProposalsOptions): Proposals {
  const { rootDir, announce = () => {}, settled = async () => {}, now = Date.now } = options;
  // In hexadecimal: any other random text may look like a password, and would be hidden where tasks are stored.
  const { createToken = () => randomBytes(16).toString('hex') } = options;
  const folder = join(rootDir, 'data', 'proposals');
  const fileOf = (threadId: string) => join(folder, `${validateThreadId(threadId)}.json`);
  const timestamp = () => new Date(now()).toISOString();
  const threads = new Map<string, ThreadProposals>();
  const replies = createReplies(now);
  let opening: Promise<void> | undefined;

  /** Loads what the last process left, once. Nothing is answered before that is known. */
  const open = () => (opening ??= load());

  async function load(): Promise<void> {
    const names = await readdir(folder).catch((): string[] => []);
    const files = names.filter((name) => name.endsWith('.json'));
    await Promise.all(
      files.map(async (name) => {
        const kept = await readVersionedStore(join(folder, name), proposalFile).catch(() => null);
        if (kept) await takeOver(basename(name, '.json'), kept).catch(logFailure);
      }),
    );
  }

  /**
   * Takes over what the last process left of a thread. A step under way when that ended has perhaps happened, unless it
   * was confirmed. One that was not kept whole cannot be done.
   */
  async function takeOver(threadId: string, stored: ThreadProposals): Promise<void> {
    const { proposals, pendingTask } = stored;
    const since = now() - KEPT_MS;
    const kept = proposals.filter(
      ({ standing: { settledAt } }) => !settledAt || Date.parse(settledAt) > since,
    );
    if (kept.length === 0 && !pendingTask) return rm(fileOf(threadId), { force: true }).catch(logFailure);
    const thread = { ...stored, proposals: kept };
    threads.set(threadId, thread);
    const refused = kept.filter(({ isRefused }) => isRefused);
    for (const proposal of refused) await end(proposal, 'refused', settled);
    for (const proposal of kept) {
      const next = proposal.standing.state === 'runs' && kept.find((one) => followsOn(one, proposal));
      if (!next) continue;
      proposal.rest = unshownNote(next);
      await end(next, 'expired', settled);
    }
    // The next message must not go on with what has perhaps happened, or was refused.
    if (refused.length > 0 || kept.some(({ standing }) => standing.state === 'runs')) {
      thread.pendingTask = proposedTasksOf(thread).at(-1) ?? null;
      await save(threadId).catch(logFailure);
    }
    const settledUnderWay = (standing: ProposalStanding) => settled(standing, true);
    for (const proposal of kept) {
      const { state } = proposal.standing;
      if (state === 'runs') await end(proposal, proposal.confirmed ? 'done' : 'unknown', settledUnderWay);
      if (state === 'waits' && (!proposal.step || isLate(proposal))) await end(proposal, 'expired', settled);
    }
  }

  function tell(standing: ProposalStanding, more: Pick<ProposalChange, 'draft' | 'isDone'> = {}): void {
    const { approvalToken, threadId, turnId, privateSession, state, note } = standing;
    announce({ approvalToken, threadId, turnId, privateSession, state, note, ...more });
  }

  function threadOf(threadId: string): ThreadProposals {
    const thread = threads.get(threadId) ?? { proposals: [] };
    threads.set(threadId, thread);
    return thread;
  }

  async function propose(step: ProposedStep, continuedTasks: readonly PendingTask[] = []) {
    await open();
    const { threadId, turnId, question, privateSession, subject, about, hasEarlierSteps, plans } = step;
    const key = buildPermissionKey(step.permission);
    const { proposals } = threadOf(threadId);
    const waiting = proposals.filter(isWaiting);
    const repeated = waiting.filter((earlier) => buildPermissionKey(earlier.step.permission) === key);
    const replaced = new Set([
      ...repeated.filter((earlier) => !isReadForAnother(earlier.step, step)),
      ...waiting.filter((earlier) => continuedTasks.some((task) => belongsTo(task)(earlier))),
      ...waiting.filter((earlier) => isSameNewFile(earlier.step, step)),
    ]);
    const isAskedAgain =
      repeated.some((earlier) => replaced.has(earlier)) ||
      waiting.some(
        (earlier) => isSameNewFile(earlier.step, step) && seenText(earlier.step) === seenText(step),
      ) ||
      isSamePageAction(proposals.at(-1), step);
    const standing: ProposalStanding = {
      approvalToken: createToken(),
      threadId,
      turnId,
      privateSession,
      state: 'waits',
      subject,
      hasEarlierSteps,
      proposedAt: timestamp(),
      settledAt: null,
      note: null,
      ...(question && { question }),
      ...(about && { about }),
      expiresAt: deadlineOf(plans, now()),
    };
    const proposal: WaitingProposal = { standing, step };
    proposals.push(proposal);
    for (const earlier of replaced) {
      if (plans.calendarApiPlan && earlier.step.plans.calendarApiPlan) earlier.newer = proposal;
      passOnDraft(earlier, earlier.step.draft);
      await endReplaced(earlier, step);
    }
    await save(threadId).catch(logFailure);
    endInTime(proposal);
    tell(standing, draftOf(proposal));
    return { standing, isRepeated: isAskedAgain };
  }

  /** Gives the step that came of a message what the person has gone on changing in its card meanwhile. */
  function passOnDraft({ newer, heardDraft }: Proposal, draft: ProposalDraft | undefined): boolean {
    if (!newer || !isWaiting(newer) || !draft) return false;
    const isLater = ([name, value]: [string, unknown]) => value !== heardDraft?.values[name];
    const later = Object.fromEntries(Object.entries(draft.values).filter(isLater));
    if (Object.keys(later).length === 0) return false;
    newer.step = { ...newer.step, draft: { ...draft, values: { ...newer.step.draft?.values, ...later } } };
    return true;
  }

  /**
   * Ends a proposal that a newer one replaces. A page that the newer step has left would else be held for one that
   * nobody can approve any more.
   */
  async function endReplaced(earlier: WaitingProposal, { plans }: ProposedStep): Promise<void> {
    const { mcpApproval } = earlier.step.plans.sandboxPlan ?? {};
    await end(earlier, 'replaced');
    if (mcpApproval && mcpApproval !== plans.sandboxPlan?.mcpApproval) await undoRefusedApproval(mcpApproval);
  }

  function endInTime(proposal: Proposal): void {
    const { expiresAt } = proposal.standing;
    if (!expiresAt) return;
    const expire = () => void withdraw(proposal.standing.approvalToken, 'expired');
    scheduleQuietly(expire, Math.max(0, Date.parse(expiresAt) - now()) + 1);
  }

  async function find(approvalToken: string): Promise<Proposal | null> {
    await open();
    for (const { proposals } of threads.values()) {
      const proposal = proposals.find(({ standing }) => standing.approvalToken === approvalToken);
      if (proposal) return proposal;
    }
    return null;
  }

  /**
   * The proposal, if it still waits. Its time is looked at here too, for a timer is late after the computer has slept.
   */
  async function findWaiting(approvalToken: string): Promise<WaitingProposal | null> {
    const proposal = await find(approvalToken);
    if (!proposal || !isWaiting(proposal)) return null;
    if (!isLate(proposal)) return proposal;
    await end(proposal, 'expired', settled);
    return null;
  }

  async function withdraw(approvalToken: string, state: Withdrawn): Promise<ProposalStanding | null> {
    const proposal = await findWaiting(approvalToken);
    const isEnded = proposal && (await end(proposal, state, settled));
    return isEnded ? proposal.standing : null;
  }

  const isLate = ({ standing: { expiresAt } }: Proposal) =>
    expiresAt !== null && Date.parse(expiresAt) < now();

  async function take(approvalToken: string): Promise<ProposedStep | null> {
    const pressed = await findWaiting(approvalToken);
    if (!pressed || !(await isStillMeant(pressed))) return null;
    const proposal = await findWaiting(approvalToken);
    const step = proposal?.step;
    if (!step || !enter(proposal, 'runs')) return null;
    try {
      await save(step.threadId);
    } catch (error) {
      // It can be approved once there is room again.
      await giveBack(approvalToken, step, error);
      return null;
    }
    tell(proposal.standing);
    return step;
  }

  function say(proposal: Proposal, note: string | null): void {
    if (!isWaiting(proposal)) return;
    proposal.standing = { ...proposal.standing, note };
    tell(proposal.standing);
  }

  /** Takes back the note that messages were still to be read, once they have been or were taken back. */
  function forgetNotHeard(threadId: string): void {
    if (replies.isAnyOpen(threadId) || replies.isAnyExpected(threadId)) return;
    for (const proposal of threads.get(threadId)?.proposals ?? [])
      if (proposal.standing.note === NOT_HEARD) say(proposal, null);
  }

  /** Tells beside the steps that a message may change whether it has failed: they would look as if they were changed. */
  function noteReply(
    threadId: string,
    { tasks, turnId, isDone }: { tasks?: readonly PendingTask[]; turnId?: string; isDone: boolean },
  ): void {
    for (const proposal of threads.get(threadId)?.proposals.filter(isWaiting) ?? []) {
      const isItsOwn = turnId !== undefined && proposal.standing.turnId === turnId;
      const mayChange = !isItsOwn && (!tasks || tasks.some((task) => belongsTo(task)(proposal)));
      if (!isDone && mayChange) say(proposal, NOT_UNDERSTOOD);
      else if (isDone && proposal.standing.note === NOT_UNDERSTOOD) say(proposal, null);
    }
  }

  async function isStillMeant(proposal: WaitingProposal): Promise<boolean> {
    const { threadId } = proposal.standing;
    if (replies.isAnyOpen(threadId) && !replies.isAnyExpected(threadId)) {
      proposal.isPressed = true;
      say(proposal, PRESSED);
      const isMeant = await replies.leave(
        threadId,
        (task) => isWaiting(proposal) && belongsTo(task)(proposal),
      );
      proposal.isPressed = false;
      say(proposal, isMeant ? null : NOT_UNDERSTOOD);
      if (!isMeant) return false;
    }
    if (!replies.isAnyExpected(threadId)) return true;
    // Behind a turn that has to end first it would wait for an approval that waits for it.
    say(proposal, NOT_HEARD);
    return false;
  }

  async function giveBack(approvalToken: string, step: ProposedStep, failure: unknown): Promise<void> {
    logFailure(failure);
    const proposal = await find(approvalToken);
    if (proposal?.standing.state !== 'runs') return;
    const note = `Not approved yet. ${storageTrouble(failure) ?? 'Try again.'}`;
    const before: Pick<Proposal, 'step' | 'standing'> = {
      step,
      standing: { ...proposal.standing, state: 'waits', note },
    };
    Object.assign(proposal, before);
    delete proposal.rest;
    await save(step.threadId).catch(logFailure);
    tell(proposal.standing);
  }

  /**
   * Puts a proposal into a new state. False when it was decided in another way: of two who decide in the same moment
   * only one does.
   */
  function enter(proposal: Proposal, state: keyof typeof COMES_AFTER): boolean {
    const { standing, step, confirmed, rest } = proposal;
    if (standing.state !== COMES_AFTER[state]) return false;
    const settledAt = state === 'runs' ? null : timestamp();
    const { hasEarlierSteps, subject } = standing;
    const told = { step, hasEarlierSteps, isOneOfSeveral: isOneOfSeveral(proposal) };
    const note = proposalNote(state, { ...told, where: subject.where, rest });
    const brokenOff = state === 'done' && confirmed && [confirmed, rest].filter(Boolean).join('\n\n');
    proposal.standing = { ...standing, state, settledAt, note: brokenOff || note };
    proposal.step = null;
    delete proposal.confirmed;
    delete proposal.isRefused;
    delete proposal.rest;
    if (state === 'runs') proposal.rest = notBegunNote(step?.plans);
    return true;
  }

  /** Whether another one waits, or has waited beside it and was not approved. */
  function isOneOfSeveral({ standing: { threadId, approvalToken, proposedAt } }: Proposal): boolean {
    return threadOf(threadId).proposals.some(
      ({ standing: other }) =>
        other.approvalToken !== approvalToken &&
        (other.state === 'waits' || (other.state === 'refused' && (other.settledAt ?? '') >= proposedAt)),
    );
  }

  async function end(
    proposal: Proposal,
    ended: Exclude<ProposalState, 'waits' | 'runs'>,
    writeDown: typeof settled = async () => {},
    onPage: OwnDeed | null = null,
  ): Promise<boolean> {
    const { step, isPressed, standing: asked } = proposal;
    const isChanging = () =>
      isWaiting(proposal) && replies.isAnyAbout(asked.threadId, (task) => belongsTo(task)(proposal));
    // What the person has said since is being done, on the same page perhaps. Planning this anew would undo that.
    const state = ended === 'expired' && (isPressed || isChanging()) ? 'replaced' : ended;
    if (!enter(proposal, state)) return false;
    const { mcpApproval } = step?.plans.sandboxPlan ?? {};
    const isOver = state === 'refused' || state === 'expired';
    const page = (isOver && mcpApproval && (await undoRefusedApproval(mcpApproval))) || onPage;
    if (page) {
      const { hasEarlierSteps } = proposal.standing;
      const told = { step, hasEarlierSteps, isOneOfSeveral: isOneOfSeveral(proposal) };
      const note = proposalNote(state, { ...told, page });
      proposal.standing = { ...proposal.standing, note };
    }
    const { standing } = proposal;
    await save(standing.threadId).catch(logFailure);
    // Of one that is replaced the newer one tells.
    if (state !== 'replaced') await writeDown(standing).catch(logFailure);
    tell(standing);
    return true;
  }

  /** Writes a thread down. Of a private window nothing reaches the disk. */
  async function save(threadId: string): Promise<void> {
    const thread = threads.get(threadId);
    if (!thread || thread.proposals.some(({ standing }) => standing.privateSession)) return;
    await writeVersionedStore(fileOf(threadId), storedThread(thread, threadId), proposalFile);
  }

  async function resetThread(threadId: string): Promise<void> {
    await open();
    const thread = threads.get(threadId);
    if (!thread) return;
    thread.pendingTask = null;
    delete thread.taskAttachments;
    delete thread.signIns;
    await save(threadId).catch(logFailure);
    for (const proposal of thread.proposals.filter(isWaiting)) await end(proposal, 'expired', settled);
    if (thread.proposals.some(({ standing }) => standing.privateSession)) threads.delete(threadId);
  }

  return Object.freeze({
    opened: open,
    propose,
    take,
    giveBack,
    withdraw,
    resetThread,

    expectWords(threadId, windowId, count) {
      replies.expect(threadId, windowId, count);
      forgetNotHeard(threadId);
    },

    isAllHeard: replies.leaveAll,
    isAnyExpected: replies.isAnyExpected,

    hear(threadId, message, { wasExpected = true, turnId } = {}) {
      const { noteTasks, end: endReply, leaveEarlier } = replies.begin(threadId, wasExpected);
      let changed: readonly PendingTask[] | undefined;
      let isOver = false;
      const reply: HeardReply = {
        noteTasks(tasks) {
          changed = tasks;
          noteTasks(tasks);
        },
        untilHeardBefore: (approvalToken) =>
          leaveEarlier((task) => {
            const waiting = threads.get(threadId)?.proposals.filter(isWaiting).filter(belongsTo(task));
            return waiting?.some(({ standing }) => standing.approvalToken === approvalToken) ?? false;
          }),
        end(isDone) {
          endReply(isDone);
          forgetNotHeard(threadId);
          if (!isOver) noteReply(threadId, { tasks: changed, turnId, isDone });
          isOver = true;
        },
      };
      const { proposals = [], pendingTask = null } = threads.get(threadId) ?? {};
      const waiting = proposals.filter(isWaiting);
      if (waiting.length === 0) return reply;
      const refused = isPlainNo(message) ? waiting.filter(belongsTo(pendingTask)) : [];
      const note = (isOpen: boolean) => {
        for (const proposal of waiting) if (isWaiting(proposal)) proposal.isInQuestion = isOpen;
        for (const proposal of refused) if (isWaiting(proposal)) proposal.isRefused = isOpen;
        void save(threadId).catch(logFailure);
      };
      note(true);
      return {
        ...reply,
        end(isDone) {
          reply.end(isDone);
          note(false);
        },
      };
    },

    joinPressed(threadId, permission, newer) {
      const key = buildPermissionKey(permission);
      const waiting = threads.get(threadId)?.proposals.filter(isWaiting) ?? [];
      const pressed = waiting.find(
        ({ isPressed, step }) => isPressed && buildPermissionKey(step.permission) === key,
      );
      if (pressed) pressed.step = goingOnAs(newer, pressed.step);
      return pressed !== undefined;
    },

    peek: async (approvalToken) => (await findWaiting(approvalToken))?.step ?? null,

    async keepDraft(approvalToken, draft) {
      const proposal = await findWaiting(approvalToken);
      if (!proposal) {
        const earlier = await find(approvalToken);
        const { newer } = earlier ?? {};
        if (!earlier || !newer || !passOnDraft(earlier, draft)) return;
        await save(newer.standing.threadId).catch(logFailure);
        return tell(newer.standing, draftOf(newer));
      }
      proposal.step = { ...proposal.step, draft };
      await save(proposal.step.threadId).catch(logFailure);
    },

    async takeUpDraft(threadId, task, changed = task) {
      await open();
      const proposal = threads.get(threadId)?.proposals.filter(isWaiting).findLast(belongsTo(task));
      const pendingTask = proposal && taskWithDraft({ ...proposal.step, pendingTask: changed });
      if (!pendingTask) return changed;
      proposal.heardDraft = proposal.step.draft;
      proposal.step = { ...proposal.step, pendingTask };
      return pendingTask;
    },

    async confirm(approvalToken, { message, rest = '', given }) {
      const proposal = await find(approvalToken);
      if (proposal?.standing.state !== 'runs') return;
      Object.assign(proposal, { confirmed: message, rest });
      if (given) proposal.standing = { ...proposal.standing, given };
      await save(proposal.standing.threadId).catch(logFailure);
      // It may have ended meanwhile.
      if (proposal.confirmed) tell(proposal.standing, { isDone: true });
    },

    async finish(approvalToken, state) {
      const proposal = await find(approvalToken);
      if (proposal) delete proposal.confirmed;
      if (proposal) await end(proposal, state, state === 'unknown' ? settled : undefined);
    },

    async withdrawPage(mcpApproval, ownDeed) {
      const waiting = [...threads.values()].flatMap(({ proposals }) => proposals.filter(isWaiting));
      const proposal = waiting.find(({ step }) => step.plans.sandboxPlan?.mcpApproval === mcpApproval);
      if (!proposal) return null;
      const { step } = proposal;
      await end(proposal, 'expired', settled, ownDeed);
      return ownDeedOf(proposal.standing) ? step : null;
    },

    async withdrawTask(threadId, task, state) {
      await open();
      const waiting = threads.get(threadId)?.proposals.filter(isWaiting) ?? [];
      const ended = task ? waiting.filter(belongsTo(task)) : waiting;
      // Refusing an invitation leaves its form as it is, and there is nothing to say of that.
      const onPages = ended.filter(
        ({ step: { plans, permission } }) =>
          plans.sandboxPlan?.mcpApproval && permission.action !== 'send_calendar_invite',
      );
      for (const proposal of ended) await end(proposal, state);
      return onPages.flatMap(({ standing: { note } }) => note ?? []);
    },

    async standing(approvalToken) {
      await findWaiting(approvalToken);
      return (await find(approvalToken))?.standing ?? null;
    },

    async standings(threadId) {
      await open();
      const known = threadId ? [threads.get(threadId)] : [...threads.values()];
      const standings = known
        .flatMap((thread) => thread?.proposals ?? [])
        .map(({ standing, step }) => ({ ...standing, ...(step?.draft && { draft: step.draft }) }));
      return threadId
        ? standings
        : standings.filter(({ state, privateSession }) => state === 'waits' && !privateSession);
    },

    async readPendingTask(threadId) {
      await open();
      return threads.get(threadId)?.pendingTask;
    },

    async keepPendingTask(threadId, task, attachments) {
      await open();
      // Most threads never wait for anything.
      if (!task && !threads.has(threadId)) return;
      const thread = threadOf(threadId);
      thread.pendingTask = task;
      if (attachments) thread.taskAttachments = attachments;
      if (!task || thread.taskAttachments?.length === 0) delete thread.taskAttachments;
      await save(threadId);
    },

    async readTaskAttachments(threadId) {
      await open();
      return threads.get(threadId)?.taskAttachments ?? [];
    },

    async readSignIns(threadId) {
      await open();
      return threads.get(threadId)?.signIns ?? [];
    },

    async keepSignIns(threadId, signIns) {
      await open();
      const { signIns: known = [] } = threads.get(threadId) ?? {};
      if (signIns.length + known.length === 0) return;
      threadOf(threadId).signIns = signIns;
      await save(threadId);
    },

    async proposedAttachments(threadId, task) {
      await open();
      const proposal = threads.get(threadId)?.proposals.filter(isWaiting).findLast(belongsTo(task));
      return proposal && (proposal.step.attachments ?? []);
    },

    async proposedTasks(threadId) {
      await open();
      const thread = threads.get(threadId);
      return thread ? proposedTasksOf(thread) : [];
    },

    async clear() {
      await open();
      for (const threadId of [...threads.keys()]) {
        await resetThread(threadId);
        // The file goes with the next start: removed now, a save under way would bring it back.
        Object.assign(threadOf(threadId), { proposals: [] });
        await save(threadId);
        threads.delete(threadId);
      }
    },
  } satisfies Proposals);
}

type WaitingProposal = Proposal & { step: ProposedStep };

/**
 * Whether a step came after another one of its task, which has not ended. Nobody has seen it then: it is shown with what
 * came of that.
 */
const followsOn = ({ standing: next }: Proposal, { standing: underWay }: Proposal) =>
  next.state === 'waits' && next.hasEarlierSteps && next.turnId === underWay.turnId;

/** What the person is changing in it, as the windows are told. */
const draftOf = ({ step }: Proposal) => (step?.draft ? { draft: step.draft } : {});

function isWaiting(proposal: Proposal): proposal is WaitingProposal {
  return proposal.standing.state === 'waits' && proposal.step !== null;
}

const proposedTasksOf = ({ proposals }: ThreadProposals) =>
  proposals.filter(isWaiting).flatMap(({ step }) => step.pendingTask ?? []);

const belongsTo =
  (task: PendingTask | null) =>
  ({ step }: WaitingProposal) =>
    task !== null && isSameTask(step.pendingTask, task);

/**
 * Until when a step can be approved; null for any time. Only a prepared browser plan grows stale, because its page
 * moves on. An unreadable deadline has passed.
 */
function deadlineOf({ sandboxPlan }: ProposedStep['plans'], now: number): string | null {
  if (sandboxPlan?.engine !== 'playwright_mcp') return null;
  const deadline = Number(sandboxPlan.expiresAt);
  return new Date(Number.isFinite(deadline) ? deadline : now - 1).toISOString();
}
