import type { ConnectionPresentationFeature } from '../tasks/answers/result-features.ts';
import type {
  ConnectionSetupHost,
  ConnectionsPageFeature,
  McpConnectionFlowFeature,
  SignInTarget,
  SiteConnectionsFeature,
} from './connecting.ts';
import type { ConnectionWorkflowFeature } from './connection-workflow.ts';

/** Connecting apps, sites and servers. */
export interface IntegrationsContract {
  features: {
    connectionsPage: ConnectionsPageFeature;
    connectionSetup: { configure(host: ConnectionSetupHost): void };
    connectionWorkflow: ConnectionWorkflowFeature;
    mcpConnectionFlow: McpConnectionFlowFeature;
    /** All ways to connect a site: MCP servers, and APIs with a token. */
    domainMcp: SiteConnectionsFeature;
    integrationStatusController: { refreshIntegrationStatus(): Promise<void> };
  };
  surfaces: {
    integrations: ConnectionStatusLine | `connection-action-${SignInTarget | BrowserService}`;
  };
}

/** What the Connections page says of a service. */
export type ConnectionStatusLine =
  | 'jira-mcp-status'
  | `${'jira' | 'atlassian' | 'calendar' | 'gmail' | 'drive' | 'stripe' | 'spotify' | 'youtube-music'}-connection-status`;

/** Used through its website. */
type BrowserService = Parameters<ConnectionPresentationFeature['setReadiness']>[0];
