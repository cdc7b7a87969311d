/*
 * Brings saved website passwords into the host. The storage test, records, owner check and service
 * are built when the area is created, while the manager, the prompt and the website controller
 * come with connect. Until then the service answers false or does nothing where it needs the
 * prompt or controller, and in a disabled release those two stay undefined for good. Once
 * connected, tab events drive the controller, which learns from ownerOf what a page may be given.
 * A changed preference ends what is under way and has the tabs told.
 */
import { join } from 'node:path';

import { websitePasswordPolicy } from '#shared/autofill/form-assistance.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { PageView } from '#shell/types/index.ts';
import type { AreaPreferences } from '../app/preferences/preference-keys.ts';
import type { Host, HostArea } from '../area.ts';
import { createStorageTest, PASSWORD_MANAGER_UNAVAILABLE, passwordManagerRelease } from './availability.ts';
import type { Passwords } from './contract.ts';
import { createWebsitePasswordController, type WebsitePasswordController } from './controller.ts';
import { answerPasswordMethods } from './host-methods.ts';
import { connectPasswordManager } from './manager.ts';
import { type AuthorizeOwner, createPasswordAuthorization } from './owner-check/authorization.ts';
import { createLinuxOwnerCheck } from './owner-check/linux-login.ts';
import type { PasswordPageOwner } from './page-documents.ts';
import { passwordPageScript } from './pages/page-script.ts';
import type { PasswordChannel } from './pages/password-manager.in-page.ts';
import { createPasswordPrompt, type PasswordPrompt } from './prompt/password-prompt.ts';
import { createPasswordRecords, normalizePasswordOrigin } from './records.ts';
import type { PasswordVaultPage } from './vault/vault-page.ts';

export const preferences = {
  switches: {
    automaticSignInEnabled: false,
    passwordAutofillEnabled: true,
    passwordManagerIntroductionSeen: false,
  },
} satisfies AreaPreferences;

export function create(host: Host): HostArea<Passwords> {
  const { areas, shell, bridge, profile, preferences, settings, credentials } = host;
  const { platform, env } = process;
  const storage = credentials.secureStorage;
  const release = passwordManagerRelease({ platform, env, isMacAppStore: settings.isMacAppStore });
  // Asking has a side effect: storage that is enabled but not ready gets its setup deferred before
  // the answer is false.
  const passwordStorageAvailable = createStorageTest(release, storage);
  const records = createPasswordRecords(credentials.sealedTexts, passwordStorageAvailable);
  // A disabled release refuses every request, so the service can still hand out a function.
  const authorize = release.enabled ? createOwnerCheck(host) : async () => false;
  let controller: WebsitePasswordController | undefined;
  let prompt: PasswordPrompt | undefined;
  let manager: PasswordVaultPage | undefined;

  /** Whether the protected storage only waits for the person to want it: nobody has refused or lost it. */
  function awaitsFirstUse(): boolean {
    const { enabled, interrupted } = storage.setup.status();
    return !enabled && !interrupted;
  }

  // Computed afresh at each call, so a changed tab, profile or preference counts from the next
  // question on. Without a tab, a usable origin or an active local profile there is no owner at
  // all.
  function ownerOf(page: PageView): PasswordPageOwner | undefined {
    const tab = areas.tabs.forView(page);
    const origin = tab && !tab.internalDocument ? normalizePasswordOrigin(tab.currentUrl) : null;
    const profileId = profile.activeLocalProfileId;
    if (!tab || !origin || !profileId) return undefined;
    const policy = websitePasswordPolicy(preferences.readUiPreferences(), release.enabled);
    const isUnasked = policy.offerSetup && awaitsFirstUse();
    const { window, state } = page;
    // enabled and offerSetup are never both true, as isUnasked clears the one and sets the other.
    // A page is thus either served or asked whether the person wants this, which the controller's
    // introduce relies on.
    return {
      origin,
      profileId,
      incognito: tab.incognito,
      enabled: policy.enabled && !isUnasked,
      autoSignIn: policy.autoSignIn,
      offerSetup: isUnasked,
      secure: passwordStorageAvailable(),
      active: areas.tabs.selectedIn(window) === tab && window.state.visible && state.visible,
    };
  }

  function settingsChanged(): void {
    controller?.reset();
    const channel: PasswordChannel = 'orvan-browser-page:passwords-settings-changed';
    for (const { view } of areas.tabs.all()) view.send(channel);
  }

  function setWebsitePasswordPreference(
    enabled: boolean,
  ): ReturnType<Passwords['setWebsitePasswordPreference']> {
    if (!release.enabled) return PASSWORD_MANAGER_UNAVAILABLE;
    // Storage and switches change before settingsChanged, so that a page which sets itself up
    // again meets the new values in ownerOf. The result tells that the preference is written, not
    // that the storage works: wantStorage swallows a failure, and secure in ownerOf reports it.
    // Turning the preference off leaves the storage enabled.
    if (enabled) wantStorage();
    preferences.writeSwitches({ passwordAutofillEnabled: enabled, passwordManagerIntroductionSeen: true });
    settingsChanged();
    return { ok: true, enabled };
  }

  /** Turns the protected storage on. It is the person who wants it, so the system may ask them for its permission. */
  function wantStorage(): void {
    try {
      if (!storage.setup.status().enabled) storage.setup.enable();
    } catch {
      // Only a restart can help, and the status says so.
    }
  }

  function openManager(): void {
    const { workspace } = areas.windows;
    // The focused window is activated before workspace.current is read, since the document is sent
    // to whatever window is current then. With no current window nothing opens.
    if (shell.windows.focused) workspace.activateWorkspaceWindow(shell.windows.focused);
    const document = { url: 'orvanta://preferences/passwords', title: 'Password Manager' };
    if (workspace.current)
      bridge.events.pushToWindow(workspace.current, 'orvan-browser:open-internal-document', document);
  }

  const hasFileProtectionOnly = async () => (await shell.secrets.backend()) === 'key-file';

  function connect(): void {
    const { tabs, windows } = areas;
    answerPasswordMethods(bridge.mainIpc, {
      release,
      records,
      passwordStorageAvailable,
      awaitsFirstUse,
      setWebsitePasswordPreference,
      platform,
      storage,
      profile,
      preferences,
      hasFileProtectionOnly,
      openManager,
      async reviewSelected() {
        const page = tabs.selectedIn(windows.workspace.current)?.view;
        // Before there is a controller the chain yields undefined, and the comparison with true
        // makes that a plain false.
        return page !== undefined && (await controller?.reopen(page)) === true;
      },
    });
    manager = connectPasswordManager(host, service, wantStorage, hasFileProtectionOnly);
    // The host methods and the manager are connected above in any build, so callers get an answer
    // about the release. What follows touches websites and is left out where the release is
    // disabled.
    if (!release.enabled) return;

    const { authorizedIpc: ipc } = bridge;
    prompt = createPasswordPrompt({
      views: shell.views,
      ipc,
      authorize,
      hasFileProtectionOnly,
      onShow: () => areas.autofill.closeChooser(),
    });
    const passwords = createWebsitePasswordController({
      ownerOf,
      records,
      prompt,
      authorize,
      seal: storage.encryptSecureString,
      unseal: async (sealed) => (await storage.decryptSecureString(sealed)).text,
      setup: setWebsitePasswordPreference,
      // Not awaited: the password flow goes on without the sign-in that begins here.
      onAuthentication: (page, frame) =>
        void areas.privacy.signIns.begin(page, frame.url, { frame, kind: 'credentials' }),
      onWaiting(page, isWaiting) {
        const tabId = tabs.forView(page)?.id;
        // The tab may be gone or its window closed by the time the waiting state changes, and then
        // nobody is told.
        if (tabId && !page.window.state.closed)
          bridge.events.pushToWindow(page.window, 'orvan-browser:password-waiting', { tabId, isWaiting });
      },
      ipc,
    });
    controller = passwords;
    tabs.addPageScript(passwordPageScript);
    tabs.listen({
      created({ view, internalDocument }) {
        // The manager's own page is attached as soon as its tab is created, and only with an
        // active local profile.
        if (internalDocument?.kind === 'passwords' && profile.activeLocalProfileId)
          manager?.attach(view, profile.activeLocalProfileId);
        // Frames and moves within the same document are ignored. Counting them would end the
        // page's open question and treat its document as leaving, though it is still there.
        view.on('navigation-started', ({ mainFrame, inPage, arrived }) => {
          if (mainFrame && !inPage) passwords.navigating(view, arrived);
        });
        view.on('committed', ({ mainFrame, httpStatus }) => {
          if (mainFrame) passwords.committed(view, httpStatus);
        });
      },
      removed: ({ view }) => passwords.reset(view),
      // Showing the same tab again keeps its open question; only a real switch dismisses it.
      showing: (tab, previous) => tab !== previous && passwords.dismiss(),
      hidden: passwords.dismiss,
    });
  }

  const service: Passwords = Object.freeze({
    release,
    records,
    passwordStorageAvailable,
    authorizeWebsitePassword: authorize,
    isOfferingIn: (page) => prompt?.isOfferingIn(page) === true,
    isChoosingIn: (page) => prompt?.isChoosingIn(page) === true,
    passwordTyped: (page) => controller?.passwordTyped(page),
    setWebsitePasswordPreference,
    settingsChanged,
  } satisfies Passwords);

  // Without a page, reset ends every open question and forgets all documents and pending sign-ins.
  function leave(): void {
    controller?.reset();
    manager?.close();
  }

  return { service, connect, profileMembers: [{ leave }], finish: records.settled };
}

function createOwnerCheck({ shell, areas, installation }: Host): AuthorizeOwner {
  const { platform } = process;
  // An empty segment vanishes in join: a packaged build looks in native directly under the
  // resources folder, any other in .orvan-data/native.
  const helpers = join(installation.resourcesFolder, installation.packaged ? '' : '.orvan-data', 'native');
  const askLogin = createLinuxOwnerCheck(async ({ reason, check, signal }) => {
    const window = shell.windows.focused ?? areas.windows.workspace.current;
    // Without a window the check is never called, so no login password is confirmed. The window is
    // looked up at each request, with the focused one first.
    if (!window) return;
    // Within the window: one of its own would come later, and a website get what is typed until then.
    await shell.dialogs.message({
      window,
      signal,
      message: 'Confirm that it is you',
      detail: `${BRAND_NAME} wants to ${reason}. Enter the password with which you log in to this computer.`,
      fields: [{ label: 'Login password', secret: true, maxLength: 1_024 }],
      buttons: ['Confirm', 'Cancel'],
      defaultButton: 0,
      cancelButton: 1,
      check: ([password = '']) => check(password),
    });
  });

  return createPasswordAuthorization({
    helperPath:
      platform === 'win32'
        ? join(helpers, 'orvan-password-auth.exe')
        : join(helpers, `${BRAND_NAME} Passwords.app`, 'Contents', 'MacOS', BRAND_NAME),
    ...(platform === 'linux' && { run: askLogin }),
    // The diagnostic is spread last, so fields of its own would replace event or platform.
    onDiagnostic: (diagnostic) =>
      console.warn(JSON.stringify({ event: 'password_authorization', platform, ...diagnostic })),
  });
}
