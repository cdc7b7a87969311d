import type { PendingFeature } from '../pending.ts';
import type { ConnectionWorkflowFeature } from './connection-workflow.ts';

/** Connecting apps, sites and servers. */
export interface IntegrationsContract {
  features: {
    connectedApps: PendingFeature;
    connectionSetup: PendingFeature;
    connectionWorkflow: ConnectionWorkflowFeature;
    mcpConnectionFlow: PendingFeature;
    mcpConnectionTask: PendingFeature;
    domainMcp: PendingFeature;
    workspaceAsk: PendingFeature;
    integrationStatusController: PendingFeature;
  };
  surfaces: {
    integrations: string;
    connectionWorkflow: string;
  };
}
