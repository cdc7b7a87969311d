// Puts the voice assistant's parts together. They need each other: a question pauses the wake phrase, and its end
// brings it back.
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { PageView } from '#shell/types/index.ts';
import { applicationIcon } from '../app/application-icon.ts';
import { hostLog } from '../app/host-log.ts';
import type { Host } from '../area.ts';
import type { FieldArea } from './contract.ts';
import { createFnDictation } from './native/fn-dictation.ts';
import { createMacAccess } from './native/mac-access.ts';
import { createWakeWord, type WakeWord } from './native/wake-word.ts';
import { ACCESSIBILITY_SETTINGS, answerOverlayPage } from './overlay/channels.ts';
import { createVoiceOrigin } from './overlay/origin.ts';
import { createOverlayWindow, type OverlayWindow } from './overlay/overlay-window.ts';
import { voiceOverlayScript } from './overlay/page-script.ts';
import { createVoicePlacement, type VoiceAnchor } from './overlay/placement.ts';
import { createVoiceSessions, type VoiceTrigger } from './overlay/sessions.ts';
import { runAppleScript } from './target/apple-script.ts';
import { createTargetCapture, type PageField } from './target/dictation-target.ts';
import { createTextInsertion } from './target/insert-text.ts';
import { createScreenCapture } from './target/screen-capture.ts';
import { createVoiceTray, type VoiceTray } from './tray.ts';

const { platform } = process;
export const VOICE_ASK_SHORTCUT = platform === 'darwin' ? 'Alt+Space' : 'Control+Alt+Space';

export function createVoice(host: Host) {
  const { areas, shell, bridge, settings, installation, preferences, quitting, processes } = host;
  const appName = settings.orvanProductName;
  const workspace = () => areas.windows.workspace;
  const frontendUrl = () => processes.frontend.frontendUrl;
  const onMacOutsideStore = platform === 'darwin' && !settings.isMacAppStore;
  const native = join(installation.resourcesFolder, installation.packaged ? '' : '.orvan-data', 'native');
  const macAccess = createMacAccess(platform);
  const placement = createVoicePlacement(shell.screens);
  const origin = createVoiceOrigin({ windows: shell.windows, workspace, tabs: () => areas.tabs });
  const preference = (key: 'dictationEnabled' | 'wakeWordEnabled') => ({
    read: () => preferences.isEnabled(key),
    write: (enabled: unknown) => preferences.writeSwitch(key, enabled === true),
  });
  const toMainWindow = (push: (window: NonNullable<ReturnType<typeof currentWindow>>) => void) => {
    const window = currentWindow();
    if (window && !window.state.closed) push(window);
  };
  const currentWindow = () => workspace().current;
  let tray: VoiceTray | undefined;
  const refreshTray = () => tray?.refreshVoiceAssistantTray();

  const dictation = createFnDictation({
    crossAppDictationAvailable: onMacOutsideStore,
    program: join(native, 'orvan-fn-shortcut-monitor'),
    macAccess,
    preference: preference('dictationEnabled'),
    quitting,
    pressed: (anchor) => void triggerVoiceDictationShortcut(anchor),
    publish: (state) =>
      toMainWindow((window) => bridge.events.pushToWindow(window, 'orvan-dictation:status', state)),
    changed(available) {
      if (!available) sessions.cancelDictation();
      refreshTray();
    },
  });
  const { dictationAvailable } = dictation;

  const captureVoiceOverlayTarget = createTargetCapture({
    crossAppDictationAvailable: onMacOutsideStore,
    runAppleScript,
    isWorkspaceFocused() {
      const { focused } = shell.windows;
      return focused !== undefined && workspace().registry.has(focused);
    },
  });
  const sessions = createVoiceSessions({
    overlay: () => overlay,
    placement,
    origin,
    wakeWord: () => wakeWord,
    dictationAvailable,
    captureVoiceOverlayTarget,
    refreshTray,
    quitting,
  });
  const overlay: OverlayWindow = createOverlayWindow({
    windows: shell.windows,
    theme: host.theme,
    placement,
    title: `${appName} Voice Assistant`,
    frontendUrl,
    pageScript: voiceOverlayScript,
    loaded() {
      sessions.pushState();
      wakeWord.reconcileWakeWordAvailability();
    },
    lostFocus: sessions.overlayLostFocus,
    closed: sessions.overlayClosed,
  });
  const wakeWord: WakeWord = createWakeWord({
    wakeWordPlatformAvailable: onMacOutsideStore,
    bundle: join(native, `${BRAND_NAME} Wake Listener.app`),
    folder: join(host.runtimeFolder, 'wake-word'),
    locale: Intl.DateTimeFormat().resolvedOptions().locale,
    preference: preference('wakeWordEnabled'),
    overlay: {
      ready: () => overlay.ready,
      busy: () => sessions.isExpanded || sessions.isActive || sessions.isStarting,
      load: overlay.ensure,
    },
    quitting,
    heard: (command) => sessions.triggerVoiceAskShortcut({ command }),
    publish(state) {
      toMainWindow((window) => {
        if (!window.page.state.loading) bridge.events.pushToWindow(window, 'orvan-wake-word:status', state);
      });
      if (overlay.ready) sessions.pushState();
      refreshTray();
    },
  });

  async function triggerVoiceDictationShortcut(
    anchor?: VoiceAnchor,
    trigger: Omit<VoiceTrigger, 'anchor'> = {},
  ): Promise<void> {
    const available = dictationAvailable();
    hostLog.detail(`Fn Space event received (dictationAvailable=${available})`);
    if (available) await sessions.triggerVoiceShortcut('dictate', { ...trigger, anchor });
    else await sessions.setVoiceOverlayExpanded(true);
  }

  async function startFieldDictation(page: PageView, area: FieldArea, field: Pick<PageField, 'insert'>) {
    const pageId = areas.tabs.pageIdOf(page);
    const { window } = page;
    const isShown = pageId !== undefined && workspace().isSelectedInOwningWindow(pageId);
    if (sessions.isActive || sessions.isStarting || !isShown || !window.state.focused) return { ok: false };
    const { contentBounds } = window.state;
    const { bounds, zoom } = page.state;
    const inputFrame = {
      x: contentBounds.x + bounds.x + area.left * zoom,
      y: contentBounds.y + bounds.y + area.top * zoom,
      width: area.width * zoom,
      height: area.height * zoom,
    };
    const fieldTarget = { page, insert: field.insert };
    await triggerVoiceDictationShortcut({ inputFrame }, { restoreFocus: false, fieldTarget });
    return { ok: true };
  }

  async function openTask(taskId: string): Promise<boolean> {
    const window = currentWindow();
    if (!window || window.state.closed) return false;
    await areas.windows.focusOrvanWindow();
    bridge.events.pushToWindow(window, 'orvan-task:open', taskId);
    return true;
  }

  async function openVoiceSettings(): Promise<void> {
    const window = await areas.windows.ensureOrvanWindow();
    if (window) bridge.events.pushToWindow(window, 'orvan-settings:open-voice');
  }

  function connect(): void {
    answerOverlayPage({
      bridge,
      overlay,
      frontendUrl,
      sessions,
      insertion: createTextInsertion({
        sessions,
        runAppleScript,
        dictationAvailable,
        isSelected: (page) => workspace().isSelectedInOwningWindow(areas.tabs.pageIdOf(page) ?? ''),
        appName,
      }),
      captureVoiceScreen: createScreenCapture({
        overlayWindow: () => overlay.current,
        overlayIsInUse: () => sessions.isActive || sessions.isExpanded,
        origin,
        screens: shell.screens,
        targetName: () => sessions.target?.name,
        platform,
        macAccess,
        screenName: installation.packaged ? appName : `Node (${BRAND_NAME} Dev)`,
        pause,
      }),
      media: () => areas.integrations,
      openTask,
      system: shell.system,
      platform,
    });

    const { mainIpc } = bridge;
    mainIpc.handle('orvan-voice-assistant:open', async () => {
      await sessions.triggerVoiceAskShortcut();
      return { ok: true };
    });
    mainIpc.handle('orvan-dictation:settings', dictation.readDictationSettings);
    mainIpc.handle('orvan-dictation:set-enabled', (_, enabled) => dictation.writeDictationEnabled(enabled));
    mainIpc.handle('orvan-dictation:open-accessibility-settings', () => {
      void shell.system.openUrl(ACCESSIBILITY_SETTINGS);
      return { ok: true };
    });
    mainIpc.handle('orvan-dictation:restart', () => {
      setImmediate(async () => (await areas.windows.mayQuit()) && host.restart());
      return { ok: true };
    });
    mainIpc.handle('orvan-wake-word:settings', wakeWord.wakeWordSettings);
    mainIpc.handle('orvan-wake-word:set-enabled', (_, enabled) => wakeWord.writeWakeWordEnabled(enabled));
  }

  /**
   * Starts what voice needs of this desktop. Nobody waits for any of it, and the application does without what isn't
   * there.
   */
  async function start(): Promise<void> {
    wakeWord.reconcileWakeWordAvailability();
    areas.windows.listen({ opened: () => void wakeWord.reconcileWakeWordAvailability() });
    const registered = await shell.system.shortcuts.register(VOICE_ASK_SHORTCUT, () => {
      void sessions.triggerVoiceAskShortcut();
    });
    hostLog.detail(`Voice ask shortcut ${VOICE_ASK_SHORTCUT}: ${registered.ok ? 'ready' : 'unavailable'}`);
    // Windows has no place for it that the person would look at.
    if (platform !== 'win32') {
      tray = createVoiceTray({
        tray: shell.system.tray,
        icon: applicationIcon,
        appName,
        askShortcut: VOICE_ASK_SHORTCUT,
        sessions,
        wakeWord,
        dictation,
        triggerDictation: () => triggerVoiceDictationShortcut(),
        openVoiceSettings,
        showWindow: () => areas.windows.focusOrvanWindow(),
        quit: async () => (await areas.windows.mayQuit()) && shell.application.quit(),
      });
      await tray.createVoiceAssistantTray();
    }
    await dictation.reconcileDictationAvailability();
  }

  function stop(): void {
    tray?.remove();
    dictation.stopFnShortcutMonitor();
    wakeWord.stopWakeWordMonitor();
    void shell.system.shortcuts.clear();
  }

  return {
    service: Object.freeze({
      get overlayWindow() {
        return overlay.current;
      },
      dictationAvailable,
      startFieldDictation,
    }),
    connect,
    start,
    stop,
  };
}
