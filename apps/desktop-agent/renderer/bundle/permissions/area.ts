import type { PermissionsContract } from '../../contracts/permissions/contract.ts';
import type { BundleArea } from '../core/bundle-area.tsx';
import { createSiteInformation } from './site-information-popover.tsx';

export const permissionsArea: BundleArea<PermissionsContract> = {
  features: {
    browserNotifications: createSiteInformation,
  },
};
