import { CircleUser, ShieldAlert } from 'lucide-preact';
import { useEffect } from 'preact/hooks';
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { AccountStatus } from '#shared/settings/account.ts';
import { Button } from '../../core/controls/button.tsx';
import { useObservableStore } from '../../core/observable-store.ts';
import {
  accountIdentity,
  accountState,
  checkVerification,
  verifiedEmail,
} from '../account/account-identity.ts';
import { accountRecovery } from '../account/account-recovery.tsx';
import { failed, SettingCard, type Status, succeeded } from './setting-card.tsx';

export function AccountCard() {
  const { account, status, busy, isLocal } = useObservableStore(accountState);
  const email = verifiedEmail(account);
  const inRecovery = account?.recoveryRequired === true;
  useEffect(() => {
    // The link in the mail is opened in another tab.
    const look = () => {
      if (!document.hidden && !verifiedEmail(accountState.snapshot().account)) void accountIdentity.load();
    };
    document.addEventListener('visibilitychange', look);
    return () => document.removeEventListener('visibilitychange', look);
  }, []);
  const action = inRecovery ? 'Restore account access' : email ? 'Change email' : 'Verify by email';
  return (
    <SettingCard
      icon={CircleUser}
      title={isLocal ? `Your ${BRAND_NAME} account` : `Use ${BRAND_NAME} across devices`}
      text={inRecovery ? 'Access interrupted' : email || 'Not linked'}
      status={status ?? standing(account, isLocal)}
    >
      {!email && !inRecovery && <Button onClick={checkVerification}>Check verification</Button>}
      <Button variant="primary" disabled={busy} onClick={() => accountIdentity.beginChange()}>
        {action}
      </Button>
    </SettingCard>
  );
}

function standing(account: AccountStatus | null, isLocal: boolean): Status {
  if (account?.recoveryRequired) {
    return failed(
      'This device’s session could not be restored. Use your verified account email to request a recovery code.',
    );
  }
  if (verifiedEmail(account))
    return succeeded(isLocal ? 'Verified by email' : 'Verified by email · account available across devices');
  if (account?.candidateAvailable) {
    const parts = [
      `${account.candidateEmail} is ready to verify`,
      account.benefits?.candidateVerificationSummary,
    ];
    return { text: parts.filter(Boolean).join(' · ') };
  }
  return { text: account?.benefits?.verificationSummary || 'Verify your email to unlock account benefits.' };
}

export function SessionRecoveryCard() {
  const { account } = useObservableStore(accountState);
  if (!account?.recoveryRequired) return null;
  return (
    <SettingCard
      icon={ShieldAlert}
      title="Restore access on this device"
      text="Your email may already be verified. Restore this device’s session with a code sent to your account email."
    >
      <Button variant="primary" onClick={accountRecovery.open}>
        Restore account access
      </Button>
    </SettingCard>
  );
}
