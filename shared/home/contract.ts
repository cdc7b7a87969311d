import type { AreaContract, Ok } from '../contracts/area-contract.ts';

/** A quick action of Home. */
export interface HomeCard {
  readonly id?: string;
  readonly label?: string;
  readonly icon?: string;
  readonly title: string;
  readonly detail?: string;
  /** "browser", "mcp", "workflow", "music", "url_context" or "agent_create"; any other card is a prompt. */
  readonly interaction?: string;
  readonly workflowId?: string | null;
  readonly command?: string;
  readonly defaultValue?: string;
  readonly effect?: string | null;
  readonly launchContext?: { readonly id?: string } | null;
}

export interface HomeShortcut {
  readonly url: string;
  readonly label?: string;
  readonly title?: string;
}

/** How the hosted configuration stands, from which the cards come. */
export interface HomeConfiguration {
  readonly state: 'ready' | 'loading' | 'deferred' | 'unavailable';
  readonly reason?: string;
  readonly secureStorageRecoveryAction?: 'restart' | 'retry';
}

export type HomeSuggestions = Ok<{
  cards?: readonly HomeCard[];
  shortcuts?: readonly HomeShortcut[];
  configuration?: HomeConfiguration;
}>;

export interface HomeContract extends AreaContract {}
