// The Password Manager's page in a tab: who it belongs to, and what it may ask of the host.
import { isOneOf, membersOf, textOf } from '#shared/checks.ts';
import { PASSWORD_VAULT_CHANNEL, type VaultAnswer } from '#shared/passwords/vault.ts';
import type { PreferencesRoute } from '#shared/tabs/internal-documents.ts';
import type { PageView, Sender, ShellWindow, ViewOptions } from '#shell/types/index.ts';
import type { AuthorizedIpcRegistrar } from '../../bridge/authorized-ipc.ts';
import type { PasswordVaultService } from './vault-service.ts';

/** The path of the page's file on the server of the UI's pages. */
export const PASSWORD_MANAGER_PATH = 'password-manager.html';

/**
 * Options for the view of the Password Manager's tab. It shares storage and process with no other page, and gets no
 * bridge but its one call.
 */
export const PASSWORD_MANAGER_VIEW = Object.freeze({
  partition: 'password-manager',
  local: true,
  developerTools: false,
  scripts: [
    {
      world: 'page',
      frames: 'main',
      channels: [PASSWORD_VAULT_CHANNEL],
      source: `(host) => {
        const call = (action, input = {}) => host.request(${JSON.stringify(PASSWORD_VAULT_CHANNEL)}, action, input);
        Object.defineProperty(globalThis, 'passwordVault', { value: Object.freeze({ call }) });
      }`,
    },
  ],
} satisfies Omit<ViewOptions, 'window'>);

/** Makes the service behind one page for as long as `current` holds. */
export type OpenVault = (
  profileId: string,
  current: () => boolean,
  window: ShellWindow | undefined,
) => PasswordVaultService;

export interface PasswordVaultPage {
  /** A new tab's page, for the profile that is active now. */
  attach(page: PageView, profileId: string): void;
  /** The profile changes: no open page gets an answer any more. */
  close(): void;
}

/** One page from one load to the next. */
interface VaultPageBinding {
  readonly profileId: string;
  readonly isCurrent: () => boolean;
  /** Answers what a page may ask before anybody sees it. */
  readonly metadata: PasswordVaultService;
  /** From the first action that needs a window until the page is locked. */
  unlocked: { readonly window: ShellWindow; readonly call: PasswordVaultService } | undefined;
}

/** Where the page's own navigation leads. */
const DESTINATIONS = [
  'preferences',
  'account',
  'appearance',
  'documents',
  'import',
  'agents',
  'automations',
  'connections',
  'activity',
  'help',
  'insights',
] as const satisfies readonly (PreferencesRoute | 'account')[];

type Destination = (typeof DESTINATIONS)[number];

const REFUSED: VaultAnswer = Object.freeze({ ok: false });

export function createPasswordVaultPage(parts: {
  readonly ipc: AuthorizedIpcRegistrar;
  readonly openVault: OpenVault;
  /** The person wants what is stored, also when they have refused it before. */
  readonly wantStorage: () => void;
  /** Where the page is loaded from now. */
  readonly pageUrl: () => string;
  /** The window in which the person has the page before them. */
  readonly hostWindow: (page: PageView) => ShellWindow | undefined;
  readonly openPreferences: (window: ShellWindow, destination: Destination) => void;
}): PasswordVaultPage {
  const { openVault, pageUrl, hostWindow } = parts;
  const bindings = new Map<PageView, VaultPageBinding>();

  function bind(page: PageView, profileId: string): void {
    const isCurrent = () =>
      bindings.get(page) === binding && !page.state.closed && page.state.url === pageUrl();
    const metadata = openVault(profileId, isCurrent, undefined);
    const binding: VaultPageBinding = { profileId, isCurrent, metadata, unlocked: undefined };
    bindings.set(page, binding);
  }

  function attach(page: PageView, profileId: string): void {
    bind(page, profileId);
    page.on('navigation-started', ({ url, mainFrame, inPage }) => {
      if (!mainFrame || inPage || !bindings.has(page)) return;
      // What the last document has begun must not reach this one.
      if (url === pageUrl()) bind(page, profileId);
      else if (page.state.url === pageUrl()) bindings.delete(page);
    });
    page.on('closed', () => bindings.delete(page));
  }

  function isVaultPage({ view, frame, url }: Sender): boolean {
    return frame === view.mainFrame && url === pageUrl() && bindings.get(view)?.isCurrent() === true;
  }

  async function answer({ view: page }: Sender, action: unknown, input: unknown): Promise<VaultAnswer> {
    const binding = bindings.get(page);
    if (!binding) return REFUSED;
    if (action === 'lock') {
      binding.unlocked = undefined;
      return { ok: true };
    }
    if (action === 'list') parts.wantStorage();
    if (action === 'list' || action === 'settings') return binding.metadata(action, input);

    const window = hostWindow(page);
    if (!window) return REFUSED;
    if (action === 'preferences') {
      const route = textOf(membersOf(input).route) || 'preferences';
      if (!isOneOf(route, DESTINATIONS)) return REFUSED;
      parts.openPreferences(window, route);
      return { ok: true };
    }
    if (binding.unlocked?.window !== window) binding.unlocked = unlock(page, binding, window);
    const { unlocked } = binding;
    const result = await unlocked.call(action, input);
    // The system's question may have left the keyboard elsewhere. Nobody is brought back from another tab or window.
    const isWaiting = binding.unlocked === unlocked && binding.isCurrent() && hostWindow(page) === window;
    if (action === 'reveal' && result.ok && isWaiting && window.state.focused) await page.focus();
    return result;
  }

  function unlock(page: PageView, binding: VaultPageBinding, window: ShellWindow) {
    const isUnlocked = () =>
      binding.isCurrent() && binding.unlocked === unlocked && hostWindow(page) === window;
    const unlocked = { window, call: openVault(binding.profileId, isUnlocked, window) };
    return unlocked;
  }

  parts.ipc.handle(PASSWORD_VAULT_CHANNEL, isVaultPage, answer, { deniedResult: REFUSED });

  return Object.freeze({ attach, close: () => bindings.clear() } satisfies PasswordVaultPage);
}
