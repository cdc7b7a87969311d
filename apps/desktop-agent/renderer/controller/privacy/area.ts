import type { None } from '../../contracts/pending.ts';
import { feature } from '../feature.ts';
import type { ControllerArea } from '../page-parts.ts';

export type PrivacyParts = None;

export const privacyArea: ControllerArea<PrivacyParts> = {
  parts: {},
  localAgents: () => ({
    cookieControls: feature('cookieControlsTask').createTurn({
      bridge: window.orvanBrowser,
      apiRequest: window.OrvanApi.request,
    }),
  }),
};
