export { accountIdentity } from './account/account-identity.ts';
export { useAccountRecoveryNeeded } from './account/account-recovery.tsx';
export { askPerson } from './ask-person.ts';
export { askLayout, readAskLayout, showAskLayout } from './cards/ask-layout.ts';
export { PreferencesPageHeader, SettingCard } from './cards/setting-card.tsx';
export { Modal } from './modal.tsx';
export { PasswordManagerNavigation } from './preferences-navigation.tsx';
