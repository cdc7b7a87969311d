import { KeyRound } from 'lucide-preact';
import type { PasswordButtonFeature } from '../../contracts/passwords/contract.ts';
import { mountStore } from '../core/mount.tsx';

/** The key in the address box: asks again whether to save the last sign-in, or else opens the saved passwords. */
export function createPasswordButton(): PasswordButtonFeature {
  const host = window.orvanBrowser;
  const button = mountStore('browser-passwords-root', { hasManager: false, isSite: false }, (state) => (
    <button
      type="button"
      id="browser-passwords"
      className="ui-icon-button"
      hidden={!state.hasManager || !state.isSite}
      title="Passwords"
      aria-label="Passwords"
      onClick={() => void host?.reviewPendingPassword?.().catch(() => {})}
    >
      <KeyRound size={16} aria-hidden="true" />
    </button>
  ));
  host?.getPasswordManagerStatus?.().then(
    ({ enabled = false }) => button.patch({ hasManager: enabled }),
    () => {},
  );
  return Object.freeze<PasswordButtonFeature>({
    setPage: ({ url, incognito, websiteDocument }) =>
      void button.patch({ isSite: websiteDocument && !incognito && url.startsWith('https:') }),
  });
}
