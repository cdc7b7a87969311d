import type { JsonRecord } from '../checks.ts';
import type { PendingTask, TaskExecution } from './execution.ts';
import type { PlannedTurn } from './plan.ts';

export type TurnStatus = 'completed' | 'needs_input' | 'blocked' | 'cancelled';

/** How a turn ended: sent to the UI, kept in task history and in the execution registry. */
export interface AgentTurnResult {
  /** True also for a result that waits on the user. */
  ok: boolean;
  /** `chat` for a plain answer; results that end a turn early carry none. */
  mode?: 'agent_turn' | 'chat';
  status: TurnStatus;
  assistantMessage?: string;
  message?: string;
  startedAt?: string;
  finishedAt?: string;
  pendingTask?: PendingTask | null;
  planSteps?: PlanStep[];
  /** The command that the user can run again. */
  executableCommand?: string | null;
  missingFields?: string[];
  retryable?: boolean;
  outcomeUnknown?: boolean;
  reason?: string;
  evidence?: unknown;
  /** Whether the account asked to buy credits has a verified e-mail address; null when unknown. */
  creditAccountVerified?: boolean | null;
  spokenLanguage?: string;
  execution?: TaskExecution | null;
  details?: TurnDetails;
  /** Only on the reply of a completed turn. */
  serverState?: AgentTurnServerState;
}

export interface PlanStep {
  title: string;
  detail: string;
  status: 'done' | 'in_progress' | 'pending' | 'blocked';
  /** It was begun, and nobody knows whether it was done. */
  isUnconfirmed?: true;
}

export interface TurnDetails {
  /** The executor that answered. */
  source?: string;
  /** The turn as planned. */
  data?: PlannedTurn;
  requestTimings?: RequestTimings;
  /** The connected app's name. */
  provider?: string;
  /** Without its files. */
  retryRequest?: JsonRecord;

  // Of a plan for a website, and of an automation.
  intent?: string;
  domain?: string;
  model?: unknown;
  workflowId?: string | null;
  workflowVersion?: number | null;
  failedExecution?: TaskExecution;
  partialExecution?: boolean;
  loginHandoff?: boolean;
  previousResult?: unknown;
  composedWorkflow?: boolean;
  workflowRun?: unknown;
}

export const TURN_PHASES = [
  'Authorization',
  'Request parsing',
  'Thread state',
  'Browser runtime startup',
  'Workflow matching',
  'Recorded workflow replay',
  'Context preparation',
  'Local orchestration',
  'Backend workflow',
  'Response preparation',
] as const;
export type TurnPhase = (typeof TURN_PHASES)[number];

/** Where a turn's time went, in milliseconds. */
export interface RequestTimings {
  authorization: { name: string; durationMs: number }[];
  /** Every phase, in the order of `TURN_PHASES`. */
  phases: { name: TurnPhase; durationMs: number }[];
  runtimeMs: number;
  workflowMatchMs: number;
  replayMs: number;
  localExecutionMs: number;
  backendMs: number;
  aiCapabilities: CapabilityTiming[];
  totalMs: number;
}

/** One call of the hosted AI. */
export interface CapabilityTiming {
  capability: string;
  durationMs: number;
  status: 'ok' | 'error';
  requestId: string | null;
  usage?: Record<string, number>;
}

/** What the runtime holds for the thread after the turn. */
export interface AgentTurnServerState {
  threadId: string;
  turnId: string;
  privateSession: boolean;
  executionState: 'terminal';
  historyPersisted: boolean;
  hasPendingTask: boolean;
  hasEvidenceCache: boolean;
  /** The turns whose requests still wait for a sign-in. */
  signIns?: readonly string[];
}

/** The part of it that resets answer. */
export type ThreadServerState = Pick<
  AgentTurnServerState,
  'threadId' | 'privateSession' | 'hasPendingTask' | 'hasEvidenceCache'
>;
