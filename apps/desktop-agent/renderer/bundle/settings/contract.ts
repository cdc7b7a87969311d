export { useAccountRecoveryNeeded } from './account/account-recovery.tsx';
export { PreferencesPageHeader, SettingCard } from './cards/setting-card.tsx';
