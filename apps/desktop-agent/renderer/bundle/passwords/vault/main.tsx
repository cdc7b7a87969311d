// The script of the Password Manager's page, which shares nothing with the main window's but components.
import { render } from 'preact';
import type { PasswordVaultApi } from '#shared/passwords/vault.ts';
import { createVaultController } from './vault-controller.ts';
import { VaultPage } from './vault-page.tsx';
import './vault.css';

const { passwordVault } = window as unknown as { readonly passwordVault: PasswordVaultApi };
const vault = createVaultController(passwordVault);
vault.follow(window);
render(<VaultPage vault={vault} />, document.body);
// The host waits for this before it shows the tab. Without the typeface there would be no text yet.
void document.fonts.load('1em Inter').finally(() => {
  document.documentElement.dataset.orvantaRouteReady = 'true';
});
void vault.refresh();
