import type { ConnectedApp } from '#shared/ai/facts/told.ts';
import type { ProviderPlan } from '#shared/providers/plan.ts';
import type { GenericApiConnection, ServiceAccessGuide } from '#shared/providers/site-access.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import type { ProviderTurn, ProviderTurnContext } from './tasks/types.ts';

export type { ProviderTurn };

/** An app that the signed policy knows, connected or not. */
export interface ReviewedApp {
  readonly label: string;
  readonly websiteUrl?: string | null;
  /** Why this build can't connect it. */
  readonly configurationError?: string | null;
}

/** What a turn needs of the apps that the user connected. */
export interface ConnectedProviders {
  /** Null when no connected app is meant, or none can do it. */
  resolveConnectedProviderTurn(turn: ProviderTurn): Promise<AgentTurnResult | null>;
  runApprovedProviderPlan(plan: ProviderPlan, context: ProviderTurnContext): Promise<TaskExecution>;
  listGenericApiConnections(): Promise<readonly GenericApiConnection[]>;
  /** The apps whose own tools can be used now. */
  listConnectedApps(): Promise<readonly ConnectedApp[]>;
  /** The reviewed providers that a service may mean, the likeliest first. */
  bundledProviderConnectionsForSearch(service: string): readonly ReviewedApp[];
  /** How to get to the service's website, where the hosted service knows. */
  lookupServiceAccessGuidance(service: string): Promise<ServiceAccessGuide | null>;
}
