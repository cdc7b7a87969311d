import type { SettingsContract } from '../../contracts/settings/contract.ts';
import type { BundleArea } from '../core/bundle-area.tsx';
import { accountIdentity, findOutIfLocal } from './account/account-identity.ts';
import { AccountRecoveryDialog, accountRecovery } from './account/account-recovery.tsx';
import { secureStorageRecovery } from './account/secure-storage-recovery.ts';
import { followAskLayout } from './cards/ask-layout.ts';
import { FeedbackDialog } from './feedback/feedback-dialog.tsx';
import { feedbackDialog } from './feedback/feedback-form.ts';
import { PreferencesNavigation, ProfileMenu } from './preferences-navigation.tsx';
import { ProfileMenuButton } from './profile-menu-button.tsx';
import { HelpPage, SettingsPanel } from './settings-panel.tsx';
import { settings } from './settings-state.ts';
import './settings.css';

export const settingsArea: BundleArea<SettingsContract> = {
  features: {
    settings: () => settings,
    accountIdentity: () => accountIdentity,
    accountRecovery: () => accountRecovery,
    secureStorageRecovery: () => secureStorageRecovery,
    feedbackDialog: () => feedbackDialog,
  },
  islands: {
    'settings-panel': SettingsPanel,
    'help-page': HelpPage,
    'preferences-navigation': PreferencesNavigation,
    'profile-menu': ProfileMenu,
    'profile-menu-button': ProfileMenuButton,
    'feedback-dialog': FeedbackDialog,
    'account-recovery': AccountRecoveryDialog,
  },
  start(lifetime) {
    lifetime.add(followAskLayout());
    void findOutIfLocal();
  },
};
