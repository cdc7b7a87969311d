import type { BusyTime, InvitationPlan, InvitationReview } from '#shared/integrations/contract.ts';
import type { TaskInputs } from '#shared/turns/plan.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import type { InviteContext } from '../hosted/ai/operations/calendar.ts';
import type { ApiPreparationResult } from './google/oauth-config.ts';

/** What a workflow needs to show the exact invitation that it will send. Nothing here writes to the calendar. */
export interface CalendarInvites {
  googleWorkspaceApisDisabled(): boolean | Promise<boolean>;
  /** Null unless the task has a title, a guest, a start and a duration. */
  calendarInviteDraftFields(task: TaskInputs): object | null;
  prepareGoogleCalendarInvite(invitation: TaskInputs): Promise<ApiPreparationResult>;
  checkGoogleCalendarInviteAvailability(
    plan: InvitationPlan,
    options: InviteOptions,
  ): Promise<InviteAvailability>;
  /** Null for a plan without valid fields. */
  googleCalendarInvitationReview(plan: InvitationPlan): InvitationReview | null;
  /** Makes the inputs of an invitation of a `request` in the user's own words; passes other inputs through. */
  extractCalendarInviteWorkflowInputs(
    inputs: TaskInputs,
    options: { readonly context: Pick<InviteContext, 'originalRequest' | 'conversationMessages'> },
  ): Promise<PreparedInputs>;
}

export interface InviteOptions {
  /** Tries Google's tool server before its API. */
  readonly preferMcp?: boolean;
}

export interface InviteAvailability {
  readonly ok: boolean;
  readonly conflicts?: readonly BusyTime[];
  readonly warning?: string;
  readonly reason?: Reason | null;
  readonly message?: string;
  readonly needsLogin?: boolean;
}

export type PreparedInputs =
  | { readonly ok: true; readonly inputs: TaskInputs }
  | {
      readonly ok: false;
      readonly message: string;
      readonly reason?: Reason;
      readonly partialInputs?: object;
      readonly needsUserInput?: boolean;
      readonly clarification?: { readonly message: string; readonly fields: readonly string[] };
      readonly retryable?: boolean;
    };
