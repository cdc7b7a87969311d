import type { ConnectionOperations } from '../../contracts/integrations/connecting.ts';
import { feature } from '../feature.ts';
import type { ControllerArea } from '../page-parts.ts';
import { configureAuthorization } from './authorization.ts';
import {
  createConnections,
  followSiteOfConversation,
  offerConnectionActions,
  wireConnectionsPage,
} from './connections.ts';

export interface IntegrationsParts {
  readonly connections: ConnectionOperations;
}

export const integrationsArea: ControllerArea<IntegrationsParts> = {
  parts: { connections: createConnections },
  overlays: () => ({ closeIntegrations: () => feature('connectionWorkflow').renderPending(null) }),
  start(page) {
    configureAuthorization(page);
    if (page.document.isInternal) return wireConnectionsPage(page);
    offerConnectionActions(page);
    followSiteOfConversation(page);
    page.homeCardLaunch.offer({ mcp: () => void page.connections.beginMcpConnectionTask() });
  },
};
