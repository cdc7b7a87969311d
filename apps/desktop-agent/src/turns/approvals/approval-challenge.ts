import type { SandboxBrowserPlan } from '#shared/browser/plan.ts';
import { isOneOf, type JsonRecord, textOf } from '#shared/checks.ts';
import type { ApprovalChallenge, PermissionRequest, TaskExecution } from '#shared/turns/execution.ts';
import { withoutHandoffCredential } from '#shared/web/handoff-fragment.ts';
import type { ApprovalRequest, ApprovalStore } from '../../execution/approval-store.ts';
import { permissionCanBeRemembered } from '../permissions/rememberable.ts';

/** Plans that stay on the device: the user approves them by their token alone. */
const HIDDEN_PLANS = [
  'providerPlan',
  'codexPlan',
  'wordpressPlan',
  'calendarApiPlan',
  'gmailApiPlan',
  'inlineApiApprovalContext',
  'taskPlanContinuation',
] as const;

/** What runs once the user has approved it. A step has one plan, and perhaps more steps after it. */
type Plans = { readonly [Name in (typeof HIDDEN_PLANS)[number] | 'dynamicApiPlan']: JsonRecord | null };

/** A step that waits for the user's leave, with the plan that then runs. */
export interface StepApproval extends ApprovalRequest, Plans {
  readonly threadId: string;
  readonly turnId: string;
  readonly command: string;
  readonly privateSession: boolean;
  readonly permission: PermissionRequest;
  /** What a spoken reply is compared with. */
  readonly voiceProposal: string;
  readonly activeBrowserUrl: string | null;
  readonly activePageContext: boolean;
  readonly sandboxPlan: SandboxBrowserPlan | null;
}

/** The turn that came to the step. */
export interface ApprovalOrigin
  extends Pick<
    StepApproval,
    'threadId' | 'turnId' | 'command' | 'privateSession' | 'activeBrowserUrl' | 'activePageContext'
  > {
  /** What the conversation says of the step. */
  readonly assistantMessage?: string;
}

/**
 * Keeps the plan of a step that needs leave, and gives the user a token in its place. Any other execution is returned
 * as it came.
 */
export function attachApprovalChallenge(
  execution: TaskExecution,
  origin: ApprovalOrigin,
  approvals: Pick<ApprovalStore, 'issue'>,
): TaskExecution {
  const { permission, reason } = execution;
  if (reason !== 'permission_required' || !permission) return execution;
  const { threadId, turnId, command, privateSession, activePageContext } = origin;
  const { approvalToken, expiresAt } = approvals.issue({
    threadId,
    turnId,
    command,
    privateSession,
    activePageContext,
    activeBrowserUrl: withoutHandoffCredential(textOf(origin.activeBrowserUrl).trim()) || null,
    voiceProposal: (origin.assistantMessage || execution.message || command).slice(0, 6000),
    permission,
    ...plansOf(execution),
  } satisfies StepApproval);

  const challenge: ApprovalChallenge = {
    ...permission,
    rememberAllowed: !privateSession && permissionCanBeRemembered(permission),
    approvalToken,
    expiresAt,
  };
  const shown = Object.entries(execution).filter(([name]) => !isOneOf(name, HIDDEN_PLANS));
  return { ...(Object.fromEntries(shown) as TaskExecution), permission: challenge };
}

function plansOf(execution: TaskExecution): Plans & Pick<StepApproval, 'sandboxPlan'> {
  const plans = [...HIDDEN_PLANS, 'dynamicApiPlan' as const].map((name) => [name, execution[name] ?? null]);
  return { ...(Object.fromEntries(plans) as Plans), sandboxPlan: execution.sandboxPlan?.data ?? null };
}
