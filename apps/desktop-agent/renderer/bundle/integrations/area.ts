import type { IntegrationsContract } from '../../contracts/integrations/contract.ts';
import { type BundleArea, stub } from '../core/bundle-area.tsx';

export const integrationsArea: BundleArea<IntegrationsContract> = {
  features: {
    connectedApps: stub,
    connectionSetup: stub,
    connectionWorkflow: stub,
    mcpConnectionFlow: stub,
    mcpConnectionTask: stub,
    domainMcp: stub,
    integrationStatusController: stub,
  },
};
