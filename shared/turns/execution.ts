/** What an executor did for a turn. Executors add fields of their own beside the ones every reader knows. */
export interface TaskExecution {
  ok: boolean;
  /** Id of the action that ran. */
  action?: string;
  /** Why it ended this way, as a snake_case code. */
  reason?: string | null;
  message?: string;
  needsUserInput?: boolean;
  needsLogin?: boolean;
  retryable?: boolean;
  outcomeUnknown?: boolean;
  /** `conversation` for an answer shown as part of the talk. */
  presentation?: string;
  route?: unknown;
  source?: string;
  url?: string | null;
  title?: string | null;
  supportCode?: string;
  evidenceCache?: EvidenceCache | null;
  followUpSuggestions?: string[];
  nextActions?: NextAction[];
  nextActionsSource?: string;

  /** Present with the reason `permission_required`. */
  permission?: PermissionRequest | ApprovalChallenge;
  approvalPreview?: { kind?: string; [extra: string]: unknown };

  codexHandoff?: { taskId?: string; threadId?: string; [extra: string]: unknown };
  codexRepository?: { owner?: TurnOwner; [extra: string]: unknown };
  connectionSetup?: { owner?: TurnOwner; [extra: string]: unknown };
  nativeSetup?: { owner?: TurnOwner; [extra: string]: unknown };

  /** Set when a personal agent answered. */
  agentName?: string;
  personalAgentId?: string | null;
  personalAgentDraftId?: string | null;
  personalAgentRevision?: number;
  agentBrief?: AgentBrief;

  [extra: string]: unknown;
}

/** The task and turn that a set-up or hand-off belongs to. */
export interface TurnOwner {
  taskId: string;
  turnId: string;
}

export interface AgentBrief {
  agentName: string;
  brief: { title: string; description: string; capabilities: string[]; boundary: string };
}

/** What a finished task saw, kept so that follow-up questions can be answered from it. */
export interface EvidenceCache {
  action?: string;
  /** The engine that gathered it. */
  source?: string;
  kind?: string;
  url?: string;
  title?: string;
  /** A local folder the task worked in. */
  path?: string;
  summary?: string;
  visibleText?: string;
  extractedData?: unknown;
  /** Some of the gathered context was cut. */
  contextPartial?: boolean;
  capturedAt?: string;
  workflowId?: string;
  originalCommand?: string;
  cachedAt?: string;
  [extra: string]: unknown;
}

/** The task that waits for the user. Which fields it carries depends on what it waits for. */
export interface PendingTask {
  action: string;
  originalCommand?: string;
  description?: string;
  service?: string | null;
  url_or_query?: string | null;
  awaitingWebsite?: boolean;
  [extra: string]: unknown;
}

export const PERMISSION_RISKS = ['read_only', 'state_change', 'sensitive_state_change', 'financial'] as const;
export type PermissionRisk = (typeof PERMISSION_RISKS)[number];

/** The exact step an executor asks leave for. */
export interface PermissionRequest {
  action: string;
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
}

/** A button under an answer that sends `command` as the next request. */
export interface NextAction {
  label: string;
  command: string;
  risk: 'read_only' | 'navigation' | 'draft';
  reason?: string;
}
