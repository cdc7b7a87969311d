import type { AreaContract, Done } from '../contracts/area-contract.ts';
import type { ConversationChange, TaskHistoryEntry } from '../turns/history.ts';
import type { ProposalChange } from '../turns/proposal.ts';
import type { DetachPoint } from '../windows/tear-off.ts';
import type { InteractionEpochs, TaskSession, TaskSessionResult } from './task-session.ts';
import type { UnsentFieldTexts, UnsentText } from './unsent-text.ts';

export interface TasksContract extends AreaContract {
  methods: {
    /** Makes this window the one in which the task asks its questions. */
    claimTaskSession(
      taskId: string,
      options: { readonly privateSession: boolean; readonly profileId?: string },
    ):
      | (TaskSessionResult & {
          readonly session?: Partial<TaskSession> | null;
          readonly isExecutionOwner?: boolean;
        })
      | null;
    getTaskSession(taskId: string): Done & { readonly session: TaskSession | null };
    /** Shows the task in a window of its own, with what it waits for. This window goes on running it. */
    detachTask(
      taskId: string,
      point?: DetachPoint,
      interaction?: unknown,
    ): TaskSessionResult & { readonly windowId?: number; readonly existing?: boolean };
    /** Shows a notification of the system, once for each task. */
    notifyTask(notice: TaskNotice): TaskNoticeResult;
    /** Tells the other windows how a task stands that this one runs. */
    publishTaskState(taskId: string, state: unknown): TaskSessionResult;
    /**
     * Tells the other windows what the task waits for; null once it waits no more. A draft only fills the same question
     * in.
     */
    publishTaskInteraction(
      taskId: string,
      interaction: unknown,
      options?: InteractionEpochs,
    ): TaskSessionResult;
    /** Answers what a task asks that another window runs. */
    submitTaskInteraction(taskId: string, answer: unknown): TaskSessionResult | null;
    /** Keeps all that waits in this window to be sent, also for the time after it and after the application. */
    keepUnsentTexts(texts: readonly UnsentText[]): Done;
    /**
     * Gives a window what closed ones have left for tasks and beside pages, and what has come here with its page, once.
     * One that is alone gets the rest, too.
     */
    takeUnsentTexts(): Done & { readonly texts: readonly UnsentText[] };
    /** Keeps what is in a file that belongs to a kept text. */
    keepUnsentFile(id: string, dataUrl: string): Done;
    /** What is in such a file; null when it isn't there any more. */
    readUnsentFile(id: string): Done & { readonly dataUrl: string | null };
    /**
     * Keeps what was typed into a form of ours until it is sent; without any field it forgets the form. What is `secret`
     * ends with the application, and is on no disk.
     */
    keepUnsentFields(form: string, fields: UnsentFieldTexts, secret?: UnsentFieldTexts): Done;
    readUnsentFields(form: string): Done & { readonly fields: UnsentFieldTexts };
  };
  events: {
    /** What was answered in another window. */
    taskInteractionSubmit: { readonly taskId: string; readonly result: unknown };
    /** How a task stands that another window runs. */
    taskState: TaskStateMessage;
    /** A step of a task was put before the person, or decided, in whichever window. */
    proposalChanged: ProposalChange;
    /** Somebody has added to a saved conversation, perhaps this very window. */
    conversationChanged: ConversationChange;
    /** The id of the task to show. */
    openTask: string;
    /** Text waits for this window: another one was closed over it, or a page has come here with it. Take it. */
    unsentTextsLeft: null;
    /** The id of a page that has gone to another window with what was written beside it. */
    unsentTextsMoved: string;
  };
}

export interface TaskStateMessage {
  readonly taskId: string;
  readonly state?: { readonly snapshot?: Partial<TaskHistoryEntry> };
}

export interface TaskNotice {
  readonly taskId: string;
  /** Of a step that waits for approval: each is announced, also of a task that was announced before. */
  readonly approvalToken?: string;
  /** The window shows the task: nobody who looks at it needs to be told. */
  readonly isOnScreen?: boolean;
  readonly title?: string;
  readonly body?: string;
}

export type TaskNoticeResult = Done & { readonly placement?: 'native'; readonly duplicate?: true };
