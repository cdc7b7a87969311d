import type { IntegrationsContract } from '../../contracts/integrations/contract.ts';
import type { BundleArea } from '../core/bundle-area.tsx';
import { createMcpConnectionFlow } from './authorization-coordinator.ts';
import { shareConnectionChanges } from './connection-events.ts';
import { ConnectionsPanel } from './page/connections-page.tsx';
import { refreshIntegrationStatus } from './page/integration-status.ts';
import { connectionsPage, connectionWorkflow } from './page/page-state.ts';
import { connectionSetup } from './setup-card.tsx';
import { createSiteConnections } from './site/site-connections.tsx';
import './connections.css';

export const integrationsArea: BundleArea<IntegrationsContract> = {
  features: {
    connectionsPage: () => connectionsPage,
    connectionSetup: () => connectionSetup,
    connectionWorkflow: () => connectionWorkflow,
    mcpConnectionFlow: createMcpConnectionFlow,
    domainMcp: createSiteConnections,
    integrationStatusController: () => ({ refreshIntegrationStatus }),
  },
  islands: { 'integrations-panel': ConnectionsPanel },
  start: (lifetime) => lifetime.add(shareConnectionChanges()),
};
