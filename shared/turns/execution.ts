import type { JsonRecord } from '../checks.ts';
import type { Declared } from '../contracts/contracts.ts';
import type { TaskPlan } from '../tasks/task-plan.ts';
import type { ActionId, ApprovableId } from './action-definitions.ts';
import type { ActionName } from './action-names.ts';
import type { PlannedTask, TaskInputs } from './plan.ts';
import type { ApprovalPreview, ProposalSubject } from './proposal.ts';
import type { Reason } from './reasons.ts';

/** What an executor did for a turn. An area adds its own members under `execution` in its contract. */
export interface TaskExecution extends Declared<'execution'> {
  ok: boolean;
  /** Id of the action that ran. */
  action?: ActionName;
  /** Why it ended this way, as a snake_case code. */
  reason?: Reason | null;
  message?: string;
  /** The outcome was checked, and `message` tells it. */
  verified?: boolean;
  /** `conversation` for an answer shown as part of the talk. */
  presentation?: string;
  /** How the work stands while it is shown as running, or that it was stopped. */
  state?: string;
  /** Who opened the conversation, where it wasn't the user. */
  initialMessageRole?: 'assistant';
  route?: unknown;
  source?: string;
  risk?: string;
  timings?: Record<string, number>;

  url?: string | null;
  title?: string | null;
  /** What later steps may refer to; each action has its own shape. */
  output?: unknown;
  outputText?: string;
  sources?: unknown[];
  evidenceCache?: EvidenceCache | null;
  followUpSuggestions?: string[];
  nextActions?: NextAction[];
  nextActionsSource?: string;

  needsUserInput?: boolean;
  missingFields?: unknown[];
  /** What is to wait for the user, where it isn't the task as planned. */
  pendingTask?: PlannedTask | null;
  needsLogin?: boolean;
  loginService?: string | null;

  retryable?: boolean;
  outcomeUnknown?: boolean;
  /** What the user can send to try again. */
  executableCommand?: string | null;
  /** It was approved, and failed. The task waits as it was approved, and can be tried again without any words. */
  waitsAsApproved?: boolean;
  command?: string;
  attachmentsRequired?: boolean;
  authRequired?: boolean;
  secureStorageRecoveryAction?: string | null;
  code?: string;
  supportCode?: string;
  /** By which support finds the failure. */
  reference?: string;
  /** What went wrong, for logs and for telling failures apart; never shown. */
  technicalError?: string;
  detail?: string;

  /** Present with the reason `permission_required`. */
  permission?: PermissionRequest | ApprovalChallenge;
  /** What the step that needs leave does, where and to whom. Without it that follows from the permission. */
  subject?: ProposalSubject;
  /** Steps of the same work that were approved before it have run. */
  hasEarlierSteps?: boolean;
  /** What is wrong with the text that it puts somewhere, such as that it breaks off. */
  textRemark?: string;
  approvalPreview?: ApprovalPreview;
  /** What runs after the approval, where no plan does: the action that asked, with the inputs that were shown. */
  approvedStep?: { readonly action: ActionId; readonly parameters: TaskInputs };

  /** Of a task of several steps: its plan, what the steps gave, and how to go on after an approval. */
  taskPlan?: TaskPlan;
  outputs?: JsonRecord;
  taskPlanContinuation?: PlannedTask | null;
  /** The user also asked for a PDF: of this answer, or of the one before. */
  pdfSource?: 'self' | 'previous';
}

/** The task and turn that a set-up or hand-off belongs to. */
export interface TurnOwner {
  taskId: string;
  turnId: string;
}

export interface AgentBrief {
  agentName: string;
  brief: {
    title: string;
    description: string;
    capabilities: readonly string[];
    facts?: readonly string[];
    boundary?: string;
  };
  /** Of an agent that manages settings, with the one panel that stands beside its conversation. */
  presentation?: 'settings';
  cookieControls?: true;
  formAssistance?: true;
  writingAgent?: true;
}

/** What a finished task saw, kept so that follow-up questions can be answered from it. */
export interface EvidenceCache {
  action?: ActionName;
  /** The engine that gathered it. */
  source?: string;
  kind?: string;
  url?: string;
  title?: string;
  /** A local folder the task worked in. */
  path?: string;
  summary?: string;
  visibleText?: string;
  /** Of an open page: its structure, and a picture where it shows one instead of text. */
  sections?: readonly unknown[];
  imageDataUrl?: string;
  extractedData?: unknown;
  /** Some of the gathered context was cut. */
  contextPartial?: boolean;
  /** Its text was. */
  textPartial?: boolean;
  capturedAt?: string;
  workflowId?: string;
  originalCommand?: string;
  cachedAt?: string;
}

/** The task that waits for the user. Which members it carries depends on what it waits for. */
export type PendingTask = PlannedTask & { action: ActionName };

export const PERMISSION_RISKS = ['read_only', 'state_change', 'sensitive_state_change', 'financial'] as const;
export type PermissionRisk = (typeof PERMISSION_RISKS)[number];

/** The exact step an executor asks leave for. */
export interface PermissionRequest {
  action: ApprovableId;
  risk: PermissionRisk;
  /** Host name the step acts on, or `local`. */
  domain: string;
  /** Digest of what is approved, so that leave for one thing never covers another. */
  scope: string;
  label: string;
}

/** The same request as the UI receives it, with the token that approves it once. */
export interface ApprovalChallenge extends PermissionRequest {
  rememberAllowed: boolean;
  approvalToken: string;
  /** ISO time, or null when waiting for the user never invalidates it. */
  expiresAt: string | null;
  /** Stands above whatever a model says of the step. Results saved by earlier versions have neither. */
  subject?: ProposalSubject;
  hasEarlierSteps?: boolean;
  /** Nobody knows whether the same was done before, in this conversation. */
  mayHaveRun?: boolean;
  /** Stands beside the button: above a long card it would have scrolled away. */
  textRemark?: string;
}

/** A button under an answer that sends `command` as the next request. */
export type NextAction = {
  label: string;
  command: string;
  risk: 'read_only' | 'navigation' | 'draft';
  reason?: string;
  /** The way on after a failure, under which mere suggestions are left out. */
  primary?: true;
  /** It goes on with what waits, and nobody reads `command` to find out what that is. */
  continuation?: 'login_complete';
};
