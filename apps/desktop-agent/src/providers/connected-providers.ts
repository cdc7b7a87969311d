import type { ConnectedApp } from '#shared/ai/facts/told.ts';
import type { JsonRecord } from '#shared/checks.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import type { ProviderTurn } from './tasks/types.ts';

export type { ProviderTurn };

/** What a turn needs of the apps that the user connected. */
export interface ConnectedProviders {
  /** Null when no connected app is meant, or none can do it. */
  resolveConnectedProviderTurn(turn: ProviderTurn): Promise<AgentTurnResult | null>;
  runApprovedProviderPlan(
    plan: JsonRecord,
    options: { readonly redirectUrl: string },
  ): Promise<TaskExecution>;
  listGenericApiConnections(): Promise<readonly JsonRecord[]>;
  /** The apps whose own tools can be used now. */
  listConnectedApps(): Promise<readonly ConnectedApp[]>;
  /** The reviewed providers that a service may mean, the likeliest first. */
  bundledProviderConnectionsForSearch(service: string): readonly { readonly websiteUrl?: string | null }[];
  /** How to get to the service's website, where the hosted service knows. */
  lookupServiceAccessGuidance(service: string): Promise<JsonRecord | null>;
}
