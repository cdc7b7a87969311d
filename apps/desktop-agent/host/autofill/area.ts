import { createRequire } from 'node:module';
import { join } from 'node:path';

import { formAssistancePatch, formAssistanceSettings } from '#shared/autofill/form-assistance.ts';
import { errorCode } from '#shared/coded-error.ts';
import type { PageView } from '#shell/types/index.ts';
import type { AreaPreferences } from '../app/preferences/preference-keys.ts';
import type { Host, HostArea } from '../area.ts';
import { createSurfaceIpc } from '../bridge/surface-ipc.ts';
import { createPersonalDetailsPrompt, type PersonalDetailsPrompt } from './chooser/chooser.ts';
import type { Autofill } from './contract.ts';
import { createPersonalDetailsController, type PersonalDetailsContext } from './controller.ts';
import { createFormUrlHistory } from './details/form-url-history.ts';
import { createPersonalDetailsStore } from './details/personal-details-store.ts';
import type { Sealing } from './details/sealed-file.ts';
import { personalDetailsScript } from './pages/page-script.ts';
import type { DetailsChannel } from './pages/personal-details.in-page.ts';
import { answerPasskeyChannels, passkeyPageScript } from './passkeys/page-channels.ts';
import { createPasskeyService } from './passkeys/passkey-service.ts';

export const preferences = { switches: { formAutofillEnabled: true } } satisfies AreaPreferences;

export function create(host: Host): HostArea<Autofill> {
  const { areas, bridge, shell, profile, preferences, installation } = host;
  const storage = host.credentials.secureStorage;
  let chooser: PersonalDetailsPrompt | undefined;

  const currentSettings = () => formAssistanceSettings(preferences.readUiPreferences());

  const sealing: Sealing = {
    encrypt: storage.encryptSecureString,
    async decrypt(sealed) {
      try {
        return (await storage.decryptSecureString(sealed)).text;
      } catch (error) {
        if (errorCode(error) !== 'SECURE_STORAGE_UNAVAILABLE') throw error;
        throw new Error('Unlock secure storage and try again.', { cause: error });
      }
    },
  };
  /**
   * The protected storage as websites use it: only once it is granted, so that none makes the system ask the person.
   */
  const grantedSealing = () => (storage.setup.status().enabled ? sealing : undefined);
  /** The same for the person's own pages. Whoever opens or saves secrets there wants it, so the system may ask. */
  const wantedSealing: Sealing = {
    encrypt: (text) => afterEnabling(() => sealing.encrypt(text)),
    decrypt: (sealed) => afterEnabling(() => sealing.decrypt(sealed)),
  };
  async function afterEnabling<Result>(operation: () => Promise<Result>): Promise<Result> {
    if (!storage.setup.status().enabled) storage.setup.enable();
    return operation();
  }

  /** Works in the folder of the active profile, and fails if another one has taken over meanwhile. */
  async function forProfile<Result>(work: (root: string) => Promise<Result>): Promise<Result> {
    const id = profile.activeLocalProfileId;
    const result = await work(profile.activeProfileRoot());
    if (profile.activeLocalProfileId !== id)
      throw new Error('The active profile changed. Reopen saved details.');
    return result;
  }

  function answerMethods(): void {
    const { mainIpc } = bridge;
    mainIpc.handle('orvan-forms:preferences', currentSettings);
    mainIpc.handle('orvan-forms:update-preferences', (_caller, input) => {
      const patch = formAssistancePatch(input);
      const refusesPasswords = input.enabled === false || input.savedPasswordFilling === false;
      const refusesUploads = input.enabled === false || input.documentUploads === false;
      // Nobody is introduced to what they have just refused.
      const saved = preferences.writeSwitches({
        ...patch,
        ...(refusesPasswords && { passwordManagerIntroductionSeen: true }),
      });
      if (!saved) throw new Error('Could not save form preferences.');
      areas.passwords.settingsChanged();
      if (refusesUploads) areas.documents.cancelUpload();
      return currentSettings();
    });
    mainIpc.handle('orvan-forms:personal-details', () =>
      forProfile((root) => createPersonalDetailsStore(root, wantedSealing).read()),
    );
    mainIpc.handle('orvan-forms:save-personal-details', (_caller, details) =>
      forProfile(async (root) => {
        const saved = await createPersonalDetailsStore(root, wantedSealing).write(details);
        if (Object.values(saved).every((value) => value === '')) await createFormUrlHistory(root, {}).clear();
        return saved;
      }),
    );
  }

  function contextOf(page: PageView): PersonalDetailsContext | undefined {
    const tab = areas.tabs.forView(page);
    const topOrigin = tab && !tab.internalDocument && URL.parse(tab.currentUrl)?.origin;
    const profileId = profile.activeLocalProfileId;
    if (!topOrigin || !profileId) return undefined;
    const { enabled, formFilling } = currentSettings();
    const { window, state } = page;
    return {
      topOrigin,
      profileId,
      root: profile.activeProfileRoot(),
      enabled: enabled && formFilling,
      incognito: tab.incognito,
      active: areas.tabs.selectedIn(window) === tab && window.state.visible && state.visible,
    };
  }

  function manage({ window }: PageView): void {
    areas.windows.workspace.activateWorkspaceWindow(window);
    const agents = { url: 'orvanta://preferences/agents', title: 'Agents' };
    bridge.events.pushToWindow(window, 'orvan-browser:open-internal-document', agents);
  }

  function serveWebsites(): void {
    const { tabs, passwords } = areas;
    const prompt = createPersonalDetailsPrompt({ views: shell.views, ipc: bridge.authorizedIpc, manage });
    const controller = createPersonalDetailsController({
      context: contextOf,
      store: ({ root }) => createPersonalDetailsStore(root, grantedSealing()),
      history: ({ root }) => createFormUrlHistory(root, { sealing: grantedSealing() }),
      authorize: passwords.authorizeWebsitePassword,
      // A login that is saved for the site is what the person wants there.
      choose: async (sender, ...offer) =>
        passwords.isOfferingIn(sender.view) ? null : prompt.show(sender, ...offer),
    });
    chooser = prompt;

    const nothing = { deniedResult: null, invalidResult: null };
    const ipc = createSurfaceIpc<DetailsChannel>(
      bridge.authorizedIpc,
      ({ view }) => tabs.forView(view) !== undefined,
    );
    ipc.handle(
      'orvan-browser-page:personal-details',
      (sender, request) => controller.suggest(sender, request).catch(() => null),
      nothing,
    );
    ipc.handle(
      'orvan-browser-page:remember-form-url',
      async (sender, request) => {
        await controller.remember(sender, request).catch(() => {});
        return null;
      },
      nothing,
    );
    ipc.handle('orvan-browser-page:autofill-control', prompt.control, nothing);
    tabs.addPageScript(personalDetailsScript);
    tabs.listen({ showing: (tab, previous) => tab !== previous && prompt.close(), hidden: prompt.close });
  }

  /** Lets websites use the passkeys of macOS. Elsewhere the engine reaches the system's authenticators itself. */
  function servePasskeys(): void {
    if (process.platform !== 'darwin') return;
    const { tabs, windows, permissions } = areas;
    const folder = join(installation.resourcesFolder, installation.packaged ? '' : '.orvan-data', 'native');
    const passkeys = createPasskeyService({
      loadAddon: () => createRequire(import.meta.url)(join(folder, 'orvan-browser-passkeys.node')),
      dialogs: shell.dialogs,
      getContext(page) {
        const tab = tabs.forView(page);
        const context = tab && permissions.browserPermissionContext(tab);
        if (!context) return undefined;
        const { owner, profile, presented } = context;
        const isInFront = owner === windows.workspace.current && owner.state.visible;
        return { owner, profile, presented: presented && isInFront };
      },
    });
    answerPasskeyChannels(bridge.authorizedIpc, passkeys, ({ view }) => tabs.forView(view) !== undefined);
    tabs.addPageScript(passkeyPageScript);
    tabs.listen({ surfaceChanged: passkeys.cancelInactive });
  }

  return {
    service: Object.freeze({
      closeChooser: () => chooser?.close(),
      isChoosingIn: (page: PageView) => chooser?.isChoosingIn(page) === true,
    }),
    connect() {
      answerMethods();
      serveWebsites();
      servePasskeys();
    },
  };
}
