import type { PendingFeature } from '../pending.ts';
import type { AutocompleteItem } from '../tasks/composer/composer-autocomplete.ts';
import type { ConnectionWorkflowFeature } from './connection-workflow.ts';

/** Connecting apps, sites and servers. */
export interface IntegrationsContract {
  features: {
    connectedApps: PendingFeature;
    connectionSetup: PendingFeature;
    connectionWorkflow: ConnectionWorkflowFeature;
    mcpConnectionFlow: PendingFeature;
    mcpConnectionTask: PendingFeature;
    domainMcp: {
      /** Changes with the site on screen and its connections. */
      contextKey(): string | undefined;
      /** "browser" where the user prefers the website to its connection. */
      routeChoiceFor(url: string): 'browser' | undefined;
      openSetup(url: string, method: 'mcp' | 'api'): void;
      /** The connected servers of that site and their tools, for a composer. */
      autocompleteItems(field: HTMLElement): readonly AutocompleteItem[] | undefined;
    };
    integrationStatusController: PendingFeature;
  };
  surfaces: {
    integrations: string;
    connectionWorkflow: string;
  };
}
