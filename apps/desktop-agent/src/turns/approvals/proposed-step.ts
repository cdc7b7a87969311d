import type { SandboxBrowserPlan } from '#shared/browser/plan.ts';
import type { InvitationPlan, MailPlan } from '#shared/integrations/contract.ts';
import type { DynamicApiPlan, SuppliedApi } from '#shared/programs/contract.ts';
import type { ProviderPlan } from '#shared/providers/plan.ts';
import type { WordpressPlan } from '#shared/publishing/contract.ts';
import type { ActionId } from '#shared/turns/action-definitions.ts';
import type { PreparedChatAttachment } from '#shared/turns/attachments.ts';
import type { PendingTask, PermissionRequest } from '#shared/turns/execution.ts';
import type { SaidMessage } from '#shared/turns/history.ts';
import type { PlannedTask, TaskInputs } from '#shared/turns/plan.ts';
import type { ProposalDraft, ProposalSubject } from '#shared/turns/proposal.ts';
import type { CodexPlan } from '#shared/workspace/contract.ts';
import type { PersonalAgent } from '../../skills/contract.ts';
import type { AgentTurnOptions } from '../core/types.ts';

/** Members of an execution that stay on the device: the user approves them by their token alone. */
export const HIDDEN_PLANS = [
  'providerPlan',
  'codexPlan',
  'wordpressPlan',
  'calendarApiPlan',
  'gmailApiPlan',
  'approvedStep',
  'inlineApiApprovalContext',
  'taskPlanContinuation',
] as const;

/** What runs once the user has approved it. A step has one plan, and perhaps more steps after it. */
export interface StepPlans {
  readonly providerPlan: ProviderPlan | null;
  readonly codexPlan: CodexPlan | null;
  readonly wordpressPlan: WordpressPlan | null;
  readonly calendarApiPlan: InvitationPlan | null;
  readonly gmailApiPlan: MailPlan | null;
  readonly dynamicApiPlan: DynamicApiPlan | null;
  readonly sandboxPlan: SandboxBrowserPlan | null;
  /** The action that asked for leave, for a step without a plan of its own. */
  readonly approvedStep: ApprovedStep | null;
  readonly inlineApiApprovalContext: SuppliedApi | null;
  readonly taskPlanContinuation: PlannedTask | null;
}

/** An action with its inputs as they were shown. */
export interface ApprovedStep {
  readonly action: ActionId;
  readonly parameters: TaskInputs;
}

/** Secrets that the user typed into the message. They serve its step and lie nowhere but in memory. */
export type TypedCredentials = Partial<
  Pick<AgentTurnOptions, 'inlineJiraCredential' | 'inlineExecutionContext'>
>;

/** A step that waits for the user's leave, with all it takes to run exactly that and then the rest of its task. */
export interface ProposedStep {
  readonly threadId: string;
  /** Empty for a step that no turn came to. */
  readonly turnId: string;
  /** Which of the person's messages the turn answered, the first being 1. */
  readonly question?: number;
  readonly command: string;
  readonly privateSession: boolean;
  readonly permission: PermissionRequest;
  readonly subject: ProposalSubject;
  /** The beginning of what is sent, by which the step is told from another like it. */
  readonly about?: string;
  /** What its card says of secrets, without them. */
  readonly secretsShown?: readonly string[];
  /** What a spoken reply is compared with. */
  readonly voiceProposal: string;
  readonly activeBrowserUrl: string | null;
  readonly activePageContext: boolean;
  readonly plans: StepPlans;
  readonly credentials?: TypedCredentials;
  /** The task that waits with it, which a later message may change. */
  readonly pendingTask: PendingTask | null;
  /** The files that the task works with. The conversation may have others since. */
  readonly attachments?: readonly PreparedChatAttachment[];
  /** What had been said before the message that asked for it. What comes after the step may need it. */
  readonly conversation?: readonly SaidMessage[];
  readonly hasEarlierSteps: boolean;
  /** Nobody knows whether the same was done before, in this conversation. */
  readonly mayHaveRun?: boolean;
  readonly draft?: ProposalDraft;
  /** The user's own agent that proposed it, and goes on with the task. */
  readonly personalAgent?: PersonalAgent;
}
