import { useEffect, useRef, useState } from 'preact/hooks';
import { errorMessage } from '#shared/coded-error.ts';
import { createEpoch } from '#shared/epoch.ts';
import type { AnswerButton } from '../../../contracts/tasks/conversation/answer-buttons.ts';
import { formatClockTime } from '../../../page/utilities/format-utils.ts';
import { onPageEvent, sendPageEvent } from '../../../page/utilities/page-events.ts';
import { ActionButtons } from '../../core/controls/action-buttons.tsx';
import { Button } from '../../core/controls/button.tsx';
import { createObservableStore, useObservableStore } from '../../core/observable-store.ts';
import { failed, pending, type Status, StatusLine, succeeded } from '../cards/setting-card.tsx';
import { Modal } from '../modal.tsx';
import { accountIdentity } from './account-identity.ts';

const UNAVAILABLE = 'Recovery is unavailable. Try again.';
const ALREADY_RESTORED =
  'Account access is already restored on this device. Close this dialog and retry your request. No recovery code is needed.';

const dialog = createObservableStore({ open: false });
const close = () => void dialog.patch({ open: false });

export const accountRecovery = { open: () => void dialog.patch({ open: true }) };

/** Brings the device's session back with a code that is sent to the account's address. */
export function AccountRecoveryDialog() {
  return useObservableStore(dialog).open ? (
    <Modal label="Restore account access" onClose={close}>
      <RecoveryForm />
    </Modal>
  ) : null;
}

function RecoveryForm() {
  const [email, setEmail] = useState('');
  const [code, setCode] = useState('');
  const [challengeId, setChallengeId] = useState('');
  const [status, setStatus] = useState<Status | null>(pending('Checking account access…'));
  const [step, setStep] = useState<'checking' | 'asking' | 'restored'>('checking');
  const emailField = useRef<HTMLInputElement>(null);
  const codeField = useRef<HTMLInputElement>(null);
  const busy = status?.tone === 'pending';

  function restored(text: string): void {
    setStep('restored');
    setStatus(succeeded(text));
    sendPageEvent('account-access-restored');
    void accountIdentity.load();
  }

  async function requestCode(): Promise<void> {
    const body = { email: email.trim() };
    const { result } = await window.OrvanApi.json('/api/account/recovery/request', { method: 'POST', body });
    if ('connected' in result) return restored(ALREADY_RESTORED);
    if (!result.challengeId) throw new Error(UNAVAILABLE);
    setChallengeId(String(result.challengeId));
    setStatus({
      text: `If this email matches the verified account, a code has been sent. Paste it here.${deadline(result.expiresAt)}`,
    });
  }

  async function redeemCode(): Promise<void> {
    const body = { challengeId, code: code.trim() };
    await window.OrvanApi.json('/api/account/recovery/complete', { method: 'POST', body });
    restored('Account access restored. Close this dialog and retry your request.');
  }

  function submit(event: Event): void {
    event.preventDefault();
    if (busy || step !== 'asking') return;
    setStatus(pending(challengeId ? 'Verifying…' : 'Sending…'));
    (challengeId ? redeemCode() : requestCode()).catch((error) =>
      setStatus(failed(errorMessage(error) || UNAVAILABLE)),
    );
  }

  function startOver(): void {
    setChallengeId('');
    setCode('');
    setStatus(null);
  }

  useEffect(() => {
    void isConnected().then((connected) => {
      if (connected) return restored(ALREADY_RESTORED);
      setStep('asking');
      setStatus(null);
    });
  }, []);
  useEffect(() => (codeField.current ?? emailField.current)?.focus(), [step, challengeId]);

  if (step === 'restored') {
    return (
      <div className="settings-form">
        <h2>Restore account access</h2>
        <p>Your account and saved work are kept on this device.</p>
        <StatusLine status={status} />
        <ActionButtons className="ui-actions" primary={{ label: 'Done', onClick: close }} />
      </div>
    );
  }
  return (
    <form className="settings-form" onSubmit={submit}>
      <h2>Restore account access</h2>
      <p>
        Restore this device’s session using a code sent to your verified account email. Your account and saved
        work will stay on this device.
      </p>
      <label>
        Verified account email
        <input
          ref={emailField}
          className="ui-field"
          type="email"
          autoComplete="email"
          required
          disabled={step === 'checking'}
          readOnly={challengeId !== ''}
          value={email}
          onInput={(event) => setEmail(event.currentTarget.value)}
        />
      </label>
      {challengeId && (
        <label>
          Recovery code
          <input
            ref={codeField}
            className="ui-field"
            autoComplete="one-time-code"
            spellcheck={false}
            required
            value={code}
            onInput={(event) => setCode(event.currentTarget.value)}
          />
        </label>
      )}
      <StatusLine status={status} />
      <ActionButtons
        className="ui-actions"
        secondary={{ label: 'Cancel', onClick: close }}
        primary={{
          type: 'submit',
          label: challengeId ? 'Restore access' : 'Send recovery code',
          disabled: busy,
        }}
      >
        {challengeId && (
          <Button type="button" variant="quiet" disabled={busy} onClick={startOver}>
            Request a new code
          </Button>
        )}
      </ActionButtons>
    </form>
  );
}

function deadline(expiresAt: unknown): string {
  const time = formatClockTime(String(expiresAt));
  return time && ` Use it before ${time}.`;
}

function isConnected(): Promise<boolean> {
  return window.OrvanApi.json('/api/account').then(
    ({ account }) => account.connected,
    () => false,
  );
}

/** Whether an answer's button is worth showing: one that restores access is only while access is lost. */
export function useAccountRecoveryNeeded(action: AnswerButton | undefined): boolean {
  const isRecovery = action === 'recover_hosted_access' || action === 'reset_hosted_access';
  const [needed, setNeeded] = useState(false);
  useEffect(() => {
    if (!isRecovery) return;
    const checks = createEpoch();
    const listening = new AbortController();
    async function check(): Promise<void> {
      const isLatest = checks.begin();
      const connected = await isConnected();
      if (isLatest()) setNeeded(!connected);
    }
    function settle(): void {
      checks.begin();
      setNeeded(false);
    }
    window.addEventListener('focus', check, listening);
    onPageEvent('account-access-restored', settle, listening);
    void check();
    return () => {
      checks.begin();
      listening.abort();
    };
  }, [isRecovery]);
  return !isRecovery || needed;
}
