import type { PermissionsContract } from '../../contracts/permissions/contract.ts';
import { type BundleArea, stub } from '../core/bundle-area.tsx';

export const permissionsArea: BundleArea<PermissionsContract> = {
  features: {
    browserNotifications: stub,
  },
};
