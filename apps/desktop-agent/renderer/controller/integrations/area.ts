import type { None } from '../../contracts/pending.ts';
import type { ControllerArea } from '../page-parts.ts';

export type IntegrationsParts = None;

export const integrationsArea: ControllerArea<IntegrationsParts> = {
  parts: {},
  overlays: () => ({ closeIntegrations: () => undefined }),
};
