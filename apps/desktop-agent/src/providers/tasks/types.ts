// What the parts of a task in a connected app hand each other.
import type { ProviderFeedback } from '#shared/ai/planning-feedback.ts';
import type { ProviderConnection } from '#shared/providers/connection.ts';
import type { ProposedCall } from '#shared/providers/contract.ts';
import type { Transcript } from '#shared/providers/plan.ts';
import type { McpToolResult, ProviderToolDescriptor } from '#shared/providers/tools.ts';
import type { SaidMessage } from '#shared/turns/history.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';
import type { BrowserPage } from '../../runtime/browser-runtimes.ts';

/** A planned task that a connected app may carry out. */
export interface ProviderTurn extends ProviderTurnContext {
  readonly planned: PlannedTurn;
  readonly message: string;
}

export interface ProviderTurnContext {
  /** Where the provider sends the user back to after a sign-in. */
  readonly redirectUrl?: string;
  readonly activeUrl?: string | null;
  readonly activeBrowserPage?: BrowserPage | null;
  readonly conversationMessages?: readonly SaidMessage[];
  /** What the user has said since, where the task began with something else. */
  readonly userRequest?: string;
  readonly completedOperations?: readonly unknown[];
  /** What the user approved in apps for the steps before this one, as an execution has it. */
  readonly approvedCalls?: unknown;
  /** What an app's last proposal in the conversation would do, while that still waits. */
  readonly proposedCall?: ProposedCall;
  /** Where the app cannot be reached, the caller has another way. */
  readonly allowUnavailableFallback?: boolean;
  /** Nothing may be changed, not even with approval. */
  readonly readOnly?: boolean;
}

/** A task of a connected app, once it is known who serves it and with which tools. */
export interface ProviderTask extends ProviderTurn {
  readonly connection: ProviderConnection;
  readonly tools: readonly ProviderToolDescriptor[];
  /** What the server itself says of its tools. Data, and no rule of ours. */
  readonly aboutApp?: string;
  /** The one site of the account that the task may touch. */
  readonly requestedSiteOrigin?: string | null;
}

/** What the planner is told of its last step, or that nothing can be published. */
export type PlannerFeedback = ProviderFeedback | { readonly kind: ContentFault };

/** Why content can't be published. No planner could mend that. */
export type ContentFault = 'source_format_unavailable' | 'media_adapter_unavailable';

/** How far a sequence of calls has come, while it waits for the user. */
export interface ProviderSequenceCheckpoint {
  /** The name of the app that made the calls. */
  readonly app?: string;
  readonly transcript: Transcript;
  readonly lastResult: McpToolResult | null;
  readonly plannerFeedback: PlannerFeedback | null;
  readonly toolCallCount: number;
  /** After a partial answer: the count of calls at which the next batch of reads begins. */
  readonly readBatchStartCount?: number;
}
