import type { SettingsContract } from '../../contracts/settings/contract.ts';
import { type BundleArea, stub } from '../core/bundle-area.tsx';
import { ProfileMenuButton } from './profile-menu-button.tsx';

export const settingsArea: BundleArea<SettingsContract> = {
  features: {
    settings: stub,
    settingsController: stub,
    settingsAsk: stub,
    preferencesRouter: stub,
    accountRecovery: stub,
    secureStorageRecovery: stub,
    defaultBrowserRewards: stub,
    feedbackDialog: stub,
    feedbackFiles: stub,
  },
  islands: { 'profile-menu-button': ProfileMenuButton },
};
