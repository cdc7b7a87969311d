import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect } from 'vitest';

import { localProfileId } from '#common/local-profile.ts';
import type { UiPreferenceKey } from '#shared/app/ui-preferences.ts';
import { BRIDGE_EVENT_CHANNEL_NAMES, type HostEventChannel } from '#shared/bridge/host-events.ts';
import { BRIDGE_ORVAN_BROWSER_METHOD_CHANNELS } from '#shared/bridge/host-methods.ts';
import type { EventArguments, PageMethods, TypedEvent } from '#shared/contracts/host.ts';
import { insideOf } from '#shell/shell.ts';
import { type ShellForTest, shellsOnOneEngine } from '#shell/testing/shells-on-one-engine.ts';
import type { PageView, Shell, ShellWindow } from '#shell/types/index.ts';
import { readInstallation } from '../../app/installation.ts';
import type { Host } from '../../area.ts';
import { createAuthorizedIpcRegistrar } from '../../bridge/authorized-ipc.ts';
import { createFakeSecrets } from '../../profile/credentials/fake-secrets.ts';
import { createSecureStorage } from '../../profile/credentials/secure-storage.ts';
import { createLocalProfile, type LocalProfile } from '../../profile/local-profile.ts';
import type { WorkspaceWindows } from '../../windows/contract.ts';
import { createWorkspaceWindows } from '../../windows/workspace-windows.ts';
import { create } from '../area.ts';
import type { Tab, Tabs } from '../contract.ts';

const KEYS_LIMIT_MS = 10_000;

export const TAB_AREA = Object.freeze({ x: 10, y: 80, width: 800, height: 500 });

/** The real tabs on a real engine, with the test in the place of the UI. */
export interface TestTabs extends AsyncDisposable {
  readonly shell: Shell;
  readonly tabs: Tabs;
  readonly workspace: WorkspaceWindows;
  /** One is active. Its tabs are not saved until the test has restored them. */
  readonly profile: LocalProfile;
  /** As when the runtime opens another one, or the application starts. */
  openProfile(profileId: string): Promise<void>;
  readonly preferences: Map<UiPreferenceKey, string>;
  /** The host's methods, as the current window's page calls them. */
  readonly host: Required<PageMethods>;
  /** Becomes the current one. */
  openWindow(): Promise<ShellWindow>;
  /** The payloads of an event that a window was sent so far. */
  pushed<Event extends TypedEvent>(window: ShellWindow, event: Event): EventArguments<Event>[0][];
  /** What is kept sealed of the pages that may come back, as text. */
  leftPages(): Promise<string>;
  /** A new tab, in the window's place for one. */
  open(url: string): Promise<Tab>;
  /** The tab, as soon as it has finished loading a document at this address. */
  loaded(url: string): Promise<Tab>;
}

interface TestTabsOptions {
  /** Where the windows' own pages may go. */
  readonly uiOrigin?: string;
}

/** Opens tabs for the tests of one file, which share an engine. Each test has a profile and windows of its own. */
export function tabsOnOneEngine(): (options?: TestTabsOptions) => Promise<TestTabs> {
  const startShell = shellsOnOneEngine();
  return async (options) => openTabs(await startShell(), options);
}

async function openTabs(started: ShellForTest, { uiOrigin = '' }: TestTabsOptions = {}): Promise<TestTabs> {
  const { shell, application, messages } = started;
  const runtimeFolder = join(started.folder, 'runtime');
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  const preferences = new Map<UiPreferenceKey, string>();
  const pushes: { window: ShellWindow; event: string; payload: unknown }[] = [];
  const workspace = createWorkspaceWindows();
  const profile = createLocalProfile(runtimeFolder, () => area.profileMembers ?? []);
  let quitting = false;
  const ignore = () => {};
  const secureStorage = createSecureStorage({
    secrets: createFakeSecrets(),
    readEnabled: () => undefined,
    writeEnabled: ignore,
  });
  secureStorage.setup.initialize({ hasCredentials: false });

  const area = create({
    // Whether this machine has a network must not matter.
    shell: { ...shell, application, system: { ...shell.system, online: true } },
    profile,
    runtimeFolder,
    installation: readInstallation(),
    settings: { orvanProductName: 'Orvanta' },
    areas: { windows: { workspace, listen: ignore } },
    processes: {
      frontend: {
        frontendUrl: uiOrigin,
        onNavigationReady: (ready: () => void) => ready(),
        isNavigationReady: ({ page }: ShellWindow) => !page.state.crashed,
      },
    },
    diagnostics: {
      captureBrowserLifecycleFailure: ignore,
      logBrowserConsoleError: ignore,
      logLinkedBrowserPage: ignore,
    },
    credentials: { secureStorage },
    theme: { blankBrowserBackground: () => '#ffffff' },
    preferences: {
      getUiPreference: (key: UiPreferenceKey) => preferences.get(key) ?? null,
      writeUiPreference: preferences.set.bind(preferences),
    },
    quitting: () => quitting,
    bridge: {
      authorizedIpc: createAuthorizedIpcRegistrar(messages),
      pageScript: () => ({ source: '() => {}', frames: 'main', world: 'isolated' }),
      mainIpc: { handle: handlers.set.bind(handlers) },
      events: {
        pushToPage: (page: PageView, event: string, payload: unknown) =>
          pushes.push({ window: page.window, event, payload }),
        pushToWindow: (window: ShellWindow, channel: HostEventChannel, payload: unknown) =>
          pushes.push({ window, event: BRIDGE_EVENT_CHANNEL_NAMES[channel], payload }),
      },
    },
  } as unknown as Host);
  const tabs: Tabs = area.service;
  area.connect?.();
  async function openProfile(profileId: string): Promise<void> {
    profile.activateLocalProfile(profileId);
    await area.profileActivated?.({ changed: true });
  }
  await openProfile(localProfileId(started.folder));

  const methods = Object.entries(BRIDGE_ORVAN_BROWSER_METHOD_CHANNELS).map(([method, channel]) => [
    method,
    async (...args: unknown[]) => handlers.get(channel)?.({ view: workspace.current?.page }, ...args),
  ]);

  const stage: TestTabs = Object.freeze({
    shell,
    tabs,
    workspace,
    profile,
    openProfile,
    preferences,
    host: Object.fromEntries(methods),
    async openWindow() {
      const bounds = { width: 1000, height: 700 };
      const window = await started.openWindow({ bounds });
      workspace.registry.register(window);
      workspace.activateWorkspaceWindow(window);
      tabs.attachWindow(window);
      window.on('closed', () => tabs.pagesClosed(workspace.windowClosed(window), window));
      return window;
    },
    async leftPages() {
      const file = join(profile.activeProfileRoot(), 'data', 'left-pages.json');
      const { sealed = '' } = JSON.parse(await readFile(file, 'utf8').catch(() => '{}'));
      const opened = await secureStorage.unasked.open(Buffer.from(sealed, 'base64')).catch(() => null);
      return opened ? JSON.stringify(JSON.parse(opened.text), null, 2) : '';
    },
    pushed: <Event extends TypedEvent>(window: ShellWindow, event: Event) =>
      pushes.flatMap((push) =>
        push.window === window && push.event === event ? [push.payload as never] : [],
      ),
    async open(url: string) {
      await stage.host.create({ url, bounds: TAB_AREA });
      return stage.loaded(url);
    },
    async loaded(url: string) {
      const find = () =>
        tabs
          .all()
          .find(
            (tab) =>
              tab.currentUrl === url && !tab.view.state.loading && tab.loadState.snapshot().phase === 'ready',
          );
      await expect.poll(find, { message: `A tab at ${url}` }).toBeDefined();
      const tab = find() as Tab;
      const { view } = tab;
      // A page gets the keyboard a moment after it has come, and what is typed until then waits for that.
      const waitsForKeys = () =>
        tabs.selectedIn(view.window) === tab && view.state.visible && view.window.page.state.focused;
      await expect.poll(waitsForKeys, { message: `The keyboard for ${url}` }).toBe(false);
      await insideOf(shell).sessions.untilTyped(view, KEYS_LIMIT_MS);
      return tab;
    },
    async [Symbol.asyncDispose]() {
      quitting = true;
      area.stop?.();
      await started[Symbol.asyncDispose]();
    },
  });
  return stage;
}

/** The page sends a form to its own address, and what it shows then is the answer. */
export async function sendForm(tab: Tab): Promise<void> {
  const form = 'document.body.appendChild(document.createElement("form"))';
  await tab.view.evaluate(`Object.assign(${form}, { method: "post" }).submit()`);
  await expect.poll(() => tab.answersForm && tab.loadState.snapshot().phase).toBe('ready');
}

/** The process of its page dies. */
export async function crash({ shell }: Pick<TestTabs, 'shell'>, { view }: Tab): Promise<void> {
  insideOf(shell)
    .sessions.session(view)
    .send('Page.crash')
    .catch(() => {});
  await expect.poll(() => view.state.crashed).toBe(true);
}
