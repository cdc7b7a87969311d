import { feature } from '../feature.ts';
import type { ControllerArea } from '../page-parts.ts';

export const privacyArea: ControllerArea = {
  localAgents: () => ({
    cookieControls: feature('cookieControlsTask').createTurn({
      bridge: window.orvanBrowser,
      apiRequest: window.OrvanApi.request,
    }),
  }),
};
