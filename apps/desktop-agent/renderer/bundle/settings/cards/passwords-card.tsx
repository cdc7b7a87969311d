import { KeyRound } from 'lucide-preact';
import { useState } from 'preact/hooks';
import { FILE_PROTECTION_ONLY } from '#shared/passwords/contract.ts';
import { Button } from '../../core/controls/button.tsx';
import { failed, SettingCard, type Status, useReadOnFocus } from './setting-card.tsx';

export function PasswordsCard() {
  const host = window.orvanBrowser;
  /** Null while there is no Password Manager. */
  const [status, setStatus] = useState<Status | null>(null);
  const [protection, setProtection] = useState('');

  useReadOnFocus(() =>
    host?.getPasswordManagerStatus?.().then(
      ({ enabled, available, savedCount, fileProtectionOnly }) => {
        setProtection(
          fileProtectionOnly
            ? FILE_PROTECTION_ONLY
            : 'Passwords stay encrypted on this device, in this profile',
        );
        if (!enabled) setStatus(null);
        else
          setStatus(
            available ? { text: countText(savedCount) } : failed('OS-protected storage is unavailable'),
          );
      },
      () => setStatus(failed('Could not load password settings')),
    ),
  );

  async function openManager(): Promise<void> {
    const answer = await host?.openPasswordManager?.().catch(() => null);
    if (!answer?.ok) setStatus(failed('Could not open Password Manager. Try again.'));
  }

  if (!status) return null;
  return (
    <SettingCard
      icon={KeyRound}
      category="Passwords · this profile only"
      title="Saved passwords"
      text={`Search and manage saved sign-ins, check reused passwords, and choose how passwords are saved and filled. ${protection}.`}
      status={status}
    >
      <Button onClick={openManager}>Open Password Manager</Button>
    </SettingCard>
  );
}

function countText(count: number): string {
  return count === 0
    ? 'No passwords saved'
    : `${count} saved password${count === 1 ? '' : 's'} in this profile`;
}
