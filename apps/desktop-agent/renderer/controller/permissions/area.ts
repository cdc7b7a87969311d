import { feature } from '../feature.ts';
import type { ControllerArea } from '../page-parts.ts';

export const permissionsArea: ControllerArea = {
  start(page) {
    const siteInformation = feature('browserNotifications');
    page.browserEvents.on('pageShown', siteInformation.setPage);
    page.lifetime.add(siteInformation.dispose);
  },
};
