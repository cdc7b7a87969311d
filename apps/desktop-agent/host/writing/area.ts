import { randomUUID } from 'node:crypto';
import { join } from 'node:path';

import { membersOf, textOf } from '#shared/checks.ts';
import type { Frame, PageView } from '#shell/types/index.ts';
import type { AreaPreferences } from '../app/preferences/preference-keys.ts';
import type { Host, HostArea } from '../area.ts';
import { WRITING_PAGE_CHANNELS, type Writing } from './contract.ts';
import { createDocsAdapter } from './docs/docs-adapter.ts';
import { createComposerAdapter } from './editors/composer-adapter.ts';
import { createPageAdapter, frameChannel } from './editors/page-adapter.ts';
import { createFieldToolsDictation } from './page/field-dictation.ts';
import { provideWritingProgram, writingPageScript } from './page/page-program.ts';
import type { Transcribe } from './panel/dictation.ts';
import { followTabs, followWindows } from './panel/follow-host.ts';
import { type ActiveWriting, answerComposers, answerPages, answerPanel } from './panel/messages.ts';
import { createWritingPanelHost } from './panel/panel-host.ts';
import { createWritingPanel, type StoppedAt } from './panel/writing-panel.ts';
import { createInputGate } from './policy/input-gate.ts';
import { createWritingRewrite, type WritingRewrite } from './policy/rewrite-service.ts';
import { createWritingSelectionEducation, createWritingSenderContext } from './policy/senders.ts';
import { createWritingControls } from './policy/writing-controls.ts';
import { createWritingPolicy } from './policy/writing-policy.ts';
import {
  createSettingsFile,
  createWritingSettings,
  type WritingSettings,
} from './policy/writing-settings.ts';

const TRANSCRIPTION_TIMEOUT_MS = 40_000;
const STOPPED: Readonly<Record<StoppedAt, string>> = {
  before: 'AI Write stopped before it was done. Open it there again to go on.',
  after: 'AI Write was done before it could stop. Undo there brings the old text back.',
  midway:
    "AI Write stopped midway and may have changed your text. Check it, and use Undo there if it isn't right.",
};

export const preferences = { switches: { formAssistanceEnabled: true } } satisfies AreaPreferences;

/** The writing assistant of one profile. */
export interface ProfileWriting extends ActiveWriting {
  readonly settings: WritingSettings;
  readonly rewrite: WritingRewrite;
}

export function create({ areas, shell, bridge, profile, processes }: Host): HostArea<Writing> {
  let active: ProfileWriting | undefined;
  const inputGate = createInputGate();
  const channel = frameChannel(WRITING_PAGE_CHANNELS);
  const nextId = () => randomUUID();
  const pages = createPageAdapter({ kind: 'page', paragraph: true, limits: '', channel, nextId });
  const composers = createComposerAdapter({ events: bridge.events, nextId });
  const documents = createDocsAdapter({
    clipboard: shell.clipboard,
    fetchExport: (view, url, signal) => shell.partitions.get(view.partition).fetch(url, { signal }),
  });
  const panelHost = createWritingPanelHost({
    views: shell.views,
    frontendUrl: () => processes.frontend.frontendUrl,
    currentWindow: () => areas.windows.workspace.current,
    selectedIn: (window) => areas.tabs.selectedIn(window),
    created(view) {
      inputGate.observe(view);
      areas.windows.watchKeys(view);
    },
  });
  const context = createWritingSenderContext({
    tabOf: (view) => areas.tabs.forView(view),
    profileId: () => profile.activeLocalProfileId,
    isShellPage: (view) => view === view.window.page && bridge.checks.isTrustedFrontendContents(view),
    protectsDocument: (...document) => areas.privacy.signIns.protectsDocument(...document),
  });

  const transcribe: Transcribe = ({ audio, ...recording }) =>
    bridge.posts.dispatchRuntimePost(
      'writing',
      '/api/voice/transcribe',
      { ...recording, audio: Buffer.from(audio, 'base64'), meetingId: '' },
      TRANSCRIPTION_TIMEOUT_MS,
      ({ status }, reply) => ({ status, ok: reply?.ok === true, text: textOf(membersOf(reply).text) }),
    );

  function enterProfile(folder: string): void {
    active?.policy.dispose();
    active?.panel.dispose();
    active?.rewrite.dispose();
    const settings = createWritingSettings(createSettingsFile(join(folder, 'writing-agent.json')));
    const policy = createWritingPolicy({ settings, context });
    const rewrite = createWritingRewrite({
      policy,
      settings,
      inputGate,
      // A slow model writes a page for more than a minute. Closing the panel stops it.
      request: (facts, signal) => bridge.posts.callRuntimeResponse('/api/writing/rewrite', facts, signal),
    });
    const shared = { policy, settings, inputGate, rewrite, pages, composers, documents };
    /**
     * Counts the opening of the panel as typing in the page. Otherwise an introduction may hide the page, and the panel
     * with it.
     */
    function onOpened(view: PageView): void {
      const tab = areas.tabs.forView(view);
      const opened = { pageId: tab?.id ?? '', opened: 'writing' } as const;
      if (tab) bridge.events.pushToWindow(view.window, 'orvan-browser:interaction', opened);
    }
    const onStopped = ({ window }: PageView, at: StoppedAt) =>
      bridge.events.pushToWindow(window, 'orvan-window:notice', STOPPED[at]);
    const panel = createWritingPanel({
      ...shared,
      host: panelHost,
      transcribe,
      nextId,
      onOpened,
      onStopped,
    });
    const onOpportunity = createWritingSelectionEducation({
      context,
      settings,
      tabs: areas.tabs,
      publish: (tab) =>
        bridge.events.pushToWindow(tab.view.window, 'orvan-browser:interaction', {
          pageId: tab.id,
          feature: 'writing',
        }),
    });
    active = { settings, policy, rewrite, panel, onOpportunity };
    settings.subscribe(() => {
      panel.syncLauncher();
      areas.windows.refreshKeys();
      for (const frame of areas.tabs.all().flatMap(({ view }): readonly Frame[] => view.frames))
        if (!frame.detached) frame.send(WRITING_PAGE_CHANNELS.settingsChanged);
    });
  }

  function connect(): void {
    const { tabs, windows } = areas;
    const { mainIpc, authorizedIpc } = bridge;
    const current = () => active;
    const controls = createWritingControls(() => {
      if (!active) throw new Error('The writing preferences are not available yet.');
      return active.settings;
    });
    mainIpc.handle('orvan-writing:settings', () => controls.get());
    mainIpc.handle('orvan-writing:update-settings', (_, patch) => controls.update(patch));
    mainIpc.handle('orvan-writing:set-site', (_, change) => controls.setSite(change));

    const dictation = createFieldToolsDictation({ context, inputGate, voice: () => areas.voice });
    const messages = { active: current, pages, composers, dictation };
    answerComposers(mainIpc, messages);
    const isTab = (view: PageView) => tabs.forView(view) !== undefined;
    tabs.addPageScript(writingPageScript);
    const untilPageIsReady = provideWritingProgram(authorizedIpc, { isTab });
    answerPages(authorizedIpc, { ...messages, isTab });
    answerPanel(authorizedIpc, { active: current, isPanelSender: panelHost.isPanelSender });
    followTabs(tabs, windows, {
      active: current,
      inputGate,
      isPanel: panelHost.isPanel,
      // On macOS these keys write a letter, also in fields that AI Write leaves alone.
      takesKeys: () => process.platform !== 'darwin' && active?.settings.get().aiWriteEnabled === true,
      untilPageIsReady,
    });
    followWindows(windows, { active: current, inputGate });
  }

  return {
    service: Object.freeze({
      isDictating: (view) => view?.id === panelHost.panelViewId() && active?.panel.isDictating() === true,
    } satisfies Writing),
    connect,
    profileMembers: [{ enter: ({ data }) => enterProfile(data) }],
  };
}
