import type { PrivacyContract } from '../../contracts/privacy/contract.ts';
import type { BundleArea } from '../core/bundle-area.tsx';
import { cookieControlsTask } from './cookie-controls-task.ts';

export const privacyArea: BundleArea<PrivacyContract> = {
  features: {
    cookieControlsTask: () => cookieControlsTask,
  },
};
