import type { PrivacyContract } from '../../contracts/privacy/contract.ts';
import { type BundleArea, stub } from '../core/bundle-area.tsx';

export const privacyArea: BundleArea<PrivacyContract> = {
  features: {
    cookieControlsTask: stub,
  },
};
