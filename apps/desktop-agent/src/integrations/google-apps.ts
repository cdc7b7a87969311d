import type { InvitationPlan, MailPlan } from '#shared/integrations/contract.ts';
import type { PendingTask, TaskExecution } from '#shared/turns/execution.ts';
import type { PlannedTurn, TaskInputs } from '#shared/turns/plan.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import type { CapturePage, ReadBrowserPageSource, RunPlanStep } from '../browser/contract.ts';
import type { PlannerPageEvidence } from '../planner/conversation/planner-page-source.ts';
import type { BrowserRuntime } from '../runtime/browser-runtimes.ts';
import type { AgentTurnOptions } from '../turns/core/types.ts';
import type { CalendarInvites, InviteOptions } from './calendar-invites.ts';

/** What a turn needs of the user's calendar and mail. */
export interface GoogleApps {
  readonly calendarService: {
    run(
      browserRuntime: BrowserRuntime | null,
      action: 'get_calendar_meetings',
      parameters: TaskInputs,
      options: { readonly forceRefresh: boolean; readonly allowSemanticExtraction: boolean },
    ): Promise<TaskExecution>;
    markUsed(): void;
  };
  readonly calendarInvites: CalendarInvites;
  /** Reads the open document as its source holds it. */
  readonly readGoogleDocSource: ReadBrowserPageSource;
  /** Reads a Gmail conversation, a document or a sheet as what it is. Any other address is read like any page. */
  pageCaptureFor(url: string): CapturePage | undefined;
  /** Reads what is no part of a page's own text, because the app draws it. */
  drawnPageCapture(url: string): CapturePage | undefined;
  /** The steps of browser plans that only Google's pages need, by their operation. */
  readonly planSteps: Readonly<Record<string, RunPlanStep>>;
  /** A waiting task with what the person has changed in Calendar's own form, if it is an invitation that stands there. */
  takeUpInvitation(task: PendingTask): Promise<PendingTask>;
  /** Completes a freshly planned invitation. Any other plan is given back as it came. */
  prepareCalendarInviteSourcePlan(planned: PlannedTurn, turn: InviteSourceTurn): Promise<SourcedPlan>;
  runGoogleCalendarInvitePlan(plan: InvitationPlan, options?: InviteOptions): Promise<TaskExecution>;
  /** Sends an invitation for a conversation, where it is reviewed anew when its time has been taken since. */
  sendReviewedInvitation(plan: InvitationPlan): Promise<TaskExecution>;
  sendReviewedMail(plan: MailPlan): Promise<TaskExecution>;
  /** The account from which mail goes out now. Null while none is connected, or the browser sends it. */
  mailSender(): Promise<string | null>;
  /** Prepares a waiting invitation anew with the user's changes, under a token of its own. */
  reviseCalendarApproval(revision: {
    readonly approvalToken: string;
    readonly inputs: unknown;
  }): Promise<
    | { readonly ok: true; readonly command: string; readonly execution: TaskExecution }
    | { readonly ok: false; readonly reason: Reason; readonly message: string }
  >;
}

/** What of a turn an invitation may take its details from. */
export interface InviteSourceTurn
  extends Pick<
    AgentTurnOptions,
    | 'message'
    | 'conversationMessages'
    | 'conversationAttachments'
    | 'pendingTask'
    | 'activeBrowserUrl'
    | 'activeBrowserPage'
    | 'activePageContext'
  > {
  /** The open mail, where the planner was shown it. */
  readonly planningSource?: PlannerPageEvidence | null;
}

export interface SourcedPlan {
  readonly planned: PlannedTurn;
  /** What the user is told or asked in place of running the task. */
  readonly error?: {
    readonly message: string;
    readonly clarification?: { readonly fields: readonly string[] };
  };
}
