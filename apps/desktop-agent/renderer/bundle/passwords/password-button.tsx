import { KeyRound } from 'lucide-preact';
import type { PasswordButtonFeature } from '../../contracts/passwords/contract.ts';
import { mountStore } from '../core/mount.tsx';
import './password-button.css';

/**
 * The key in the address box: asks again whether to save the last sign-in, or else opens the saved passwords. It is
 * marked while there is a sign-in to save, for many sites never show that one has worked.
 */
export function createPasswordButton(): PasswordButtonFeature {
  const host = window.orvanBrowser;
  const nothing = { hasManager: false, isSite: false, tabId: '', waitingIn: [] as readonly string[] };
  const button = mountStore('browser-passwords-root', nothing, (state) => {
    const isWaiting = state.waitingIn.includes(state.tabId);
    const name = isWaiting ? 'Save password?' : 'Passwords';
    return (
      <button
        type="button"
        id="browser-passwords"
        className={`ui-icon-button ${isWaiting ? 'is-waiting' : ''}`}
        hidden={!state.hasManager || !state.isSite}
        title={name}
        aria-label={name}
        onClick={() => void host?.reviewPendingPassword?.().catch(() => {})}
      >
        <KeyRound size={16} aria-hidden="true" />
      </button>
    );
  });
  host?.onPasswordWaiting?.(({ tabId, isWaiting }) => {
    const others = button.snapshot().waitingIn.filter((id) => id !== tabId);
    button.patch({ waitingIn: isWaiting ? [...others, tabId] : others });
  });
  host?.getPasswordManagerStatus?.().then(
    ({ enabled = false }) => button.patch({ hasManager: enabled }),
    () => {},
  );
  return Object.freeze<PasswordButtonFeature>({
    setPage: ({ tabId, url, incognito, websiteDocument }) =>
      void button.patch({ tabId, isSite: websiteDocument && !incognito && url.startsWith('https:') }),
  });
}
