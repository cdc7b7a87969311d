import type { JsonRecord } from '#shared/checks.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import type { ConnectedApp } from '../planner/connections/match-connection.ts';
import type { BrowserPage } from '../runtime/browser-runtimes.ts';
import type { SaidMessage } from '../turns/conversation/sanitize-conversation.ts';

/** What a turn needs of the apps that the user connected. */
export interface ConnectedProviders {
  /** Null when no connected app is meant, or none can do it. */
  resolveConnectedProviderTurn(turn: ProviderTurn): Promise<AgentTurnResult | null>;
  runApprovedProviderPlan(
    plan: JsonRecord,
    options: { readonly privateSession: boolean; readonly redirectUrl: string },
  ): Promise<TaskExecution>;
  listGenericApiConnections(): Promise<readonly JsonRecord[]>;
  /** The apps whose own tools can be used now. */
  listConnectedApps(): Promise<readonly ConnectedApp[]>;
  /** The reviewed providers that a service may mean, the likeliest first. */
  bundledProviderConnectionsForSearch(service: string): readonly { readonly websiteUrl?: string | null }[];
  /** How to get to the service's website, where the hosted service knows. */
  lookupServiceAccessGuidance(service: string): Promise<JsonRecord | null>;
}

export interface ProviderTurn {
  readonly planned: PlannedTurn;
  readonly message: string;
  /** Where the provider sends the user back to after a sign-in. */
  readonly redirectUrl: string;
  readonly activeUrl: string | null;
  readonly activeBrowserPage?: BrowserPage | null;
  readonly conversationMessages?: readonly SaidMessage[];
  readonly userRequest: string;
  readonly completedOperations?: readonly unknown[];
  readonly privateSession: boolean;
  /** Where the app cannot be reached, its website may serve. */
  readonly allowUnavailableFallback: true;
}

/** For as long as no app can be connected. */
export const noConnectedProviders: ConnectedProviders = Object.freeze({
  resolveConnectedProviderTurn: async () => null,
  async runApprovedProviderPlan() {
    throw new Error('Connected apps are not available.');
  },
  listGenericApiConnections: async () => [],
  listConnectedApps: async () => [],
  bundledProviderConnectionsForSearch: () => [],
  lookupServiceAccessGuidance: async () => null,
} satisfies ConnectedProviders);
