import type { None } from '../../contracts/pending.ts';
import { feature } from '../feature.ts';
import type { ControllerArea } from '../page-parts.ts';

export type PermissionsParts = None;

export const permissionsArea: ControllerArea<PermissionsParts> = {
  parts: {},
  start(page) {
    const siteInformation = feature('browserNotifications');
    page.browserEvents.on('pageShown', siteInformation.setPage);
    page.lifetime.add(siteInformation.dispose);
  },
};
