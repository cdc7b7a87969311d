import type {
  ConnectionSetupHost,
  ConnectionsPageFeature,
  McpConnectionFlowFeature,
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
    domainMcp: SiteConnectionsFeature;
    integrationStatusController: { refreshIntegrationStatus(): Promise<void> };
  };
  surfaces: {
    integrations: string;
  };
}
