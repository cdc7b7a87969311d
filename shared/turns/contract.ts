import type { AreaContract, Ok } from '../contracts/area-contract.ts';
import type { ApiFailure } from '../contracts/routes.ts';
import type { TaskExecution } from './execution.ts';
import type { TaskHistoryEntry, TaskHistorySummary } from './history.ts';
import type { PermissionGrant, PermissionSettings } from './permissions.ts';
import type { ProposalDraft, ProposalStanding } from './proposal.ts';
import type { AgentTurnRequest } from './request.ts';
import type { AgentTurnResult, AgentTurnServerState, ThreadServerState } from './result.ts';
import type { AgentExecutionSnapshot, AgentTurnProgressEvent, AgentTurnStream } from './running.ts';
import type { TabAssistantState } from './tab-assistant.ts';

/** The routes of agent turns and of what they leave behind: history, approvals, the thread of a tab. */
export interface TurnsContract extends AreaContract {
  routes: {
    'POST /api/agent-turn': {
      body: AgentTurnRequest;
      progress: AgentTurnProgressEvent;
      /** A turn that is already running is refused, and told how it stands. */
      result: AgentTurnResult | (ApiFailure & Snapshot);
    };
    /** Gets the browser ready: somebody is writing a message whose turn will need it. */
    'POST /api/agent-turn/expect': { result: { ok: true } };
    /** Whether a page still asks the person for a password or a code, whatever its address is called. */
    'POST /api/agent-turn/signing-in': {
      body: { activeBrowserPageId: string };
      result: Ok<{ isSigningIn: boolean }>;
    };
    'GET /api/agent-turn-stream/*': { query: 'streamTurnId'; result: Ok<Partial<AgentTurnStream>> };
    'GET /api/agent-executions/:threadId': { query: 'turnId'; result: Ok<Snapshot> };
    'POST /api/agent-executions/:threadId/cancel': {
      body: { turnId: string };
      result: Ok<Snapshot & { cancelled: true }> | (ApiFailure & Snapshot & { cancelled: false });
    };
    /** Keeps a turn alive that a page works out itself. Without this call every few seconds it counts as lost. */
    'POST /api/agent-executions/:threadId/hold': { body: { turnId: string }; result: { ok: true } };
    'POST /api/reset-session': {
      body: { threadId: string; privateSession?: boolean; closePrivateBrowser?: boolean };
      result: Ok<{ serverState: ThreadServerState }>;
    };

    'GET /api/task-history?': { query: 'siteKey'; result: Ok<{ tasks: TaskHistorySummary[] }> };
    'GET /api/task-history/*': { result: Ok<{ task: TaskHistoryEntry }> };
    'POST /api/task-history': { body: { task: object }; result: Ok<{ task: TaskHistoryEntry }> };
    'DELETE /api/task-history': { result: { ok: true } };

    'GET /api/tab-assistant-state/:tabId': { result: Ok<{ state: TabAssistantState | null }> };
    'POST /api/tab-assistant-state/:tabId': {
      body: { conversationId: string };
      result: Ok<{ state: TabAssistantState | null }>;
    };
    'DELETE /api/tab-assistant-state/:tabId': {
      body: { expectedConversationId?: string };
      result: Ok<{ removed: boolean }>;
    };

    'GET /api/permissions': { result: Ok<{ grants: PermissionGrant[]; settings: PermissionSettings }> };
    'POST /api/permissions/settings': {
      body: Partial<PermissionSettings>;
      result: Ok<{ settings: PermissionSettings }>;
    };
    /** Approves a step. What was decided already, or has become void, is refused and told how it stands. */
    'POST /api/permissions/grant': {
      body: ApprovalDecision;
      result: Ok<GrantedApproval> | (ApiFailure & Decided);
    };
    'POST /api/permissions/refuse': {
      body: { approvalToken: string };
      result: Ok<{ proposal: ProposalStanding }> | (ApiFailure & Decided);
    };
    /**
     * The steps that were put before the person: those of the task that `threadId` names, or all that wait but those of
     * private windows.
     */
    'GET /api/proposals?': { query: 'threadId'; result: Ok<{ proposals: ProposalStanding[] }> };
    /** Tells how many messages for the task are still kept back in a window, or on their way from it. */
    'POST /api/permissions/expect-words': {
      body: { threadId: string; windowId: string; count: number };
      result: { ok: true };
    };
    /**
     * Waits until it is understood what was said in the task, and tells whether an approval given before that still
     * counts.
     */
    'POST /api/permissions/hear-words': {
      body: { threadId: string; windowId: string };
      result: Ok<{ isHeard: boolean }>;
    };
    /** Keeps what is being changed in a proposal, for the next message, other windows and the next start. */
    'POST /api/permissions/draft': {
      body: { approvalToken: string; draft: ProposalDraft };
      result: { ok: true };
    };
    'POST /api/permissions/revise-calendar': {
      body: { approvalToken: string; inputs: object };
      result: Ok<{ command: string; execution: TaskExecution }>;
    };
  };
}

interface Decided {
  /** Absent when nothing is known of the token. */
  readonly proposal?: ProposalStanding;
}

interface Snapshot {
  execution: AgentExecutionSnapshot | null;
}

export interface GrantedApproval {
  readonly grant: PermissionGrant | null;
  readonly command: string;
  readonly execution: TaskExecution | null;
  readonly serverState: AgentTurnServerState;
  /** The revision of the saved conversation that has the outcome. Absent where the outcome did not raise it. */
  readonly revision?: number | undefined;
}

export interface ApprovalDecision {
  readonly approvalToken: string;
  /** The same step needs no leave next time. */
  readonly remember: boolean;
}
