import { errorMessage } from '#shared/coded-error.ts';
import type { TabCommand } from '#shared/windows/contract.ts';
import type { KeyStroke, ShellWindow } from '#shell/types/index.ts';
import { hostLog } from '../../app/host-log.ts';
import type { HostEvents } from '../../bridge/host-events.ts';
import { type Frontend, untilOpen } from '../../processes/frontend.ts';
import type { Tab, Tabs } from '../../tabs/contract.ts';
import type { WorkspaceWindows } from '../workspace-windows.ts';

/**
 * How soon the same key counts as a repetition. A held key, or one that arrives by two roads, acts once
 * within this time.
 */
const REPEAT_LIMIT_MS = 250;

export const HISTORY = { url: 'orvanta://history', title: 'History' };
export const DOWNLOADS = { url: 'orvanta://downloads', title: 'Downloads' };

const ADDRESS_ENTRY_KEYS = {
  'orvan-browser:new-tab': { key: 't' },
  'orvan-browser:new-incognito-tab': { key: 'N', shift: true },
} as const;

/**
 * What keys, the menu and the tray ask of the window that the person is in. That is the window given, else the
 * focused one; where neither has tabs, the one that was current before.
 */
export interface ShellCommands {
  requestNewBrowserTab(from?: ShellWindow): Promise<void>;
  requestNewIncognitoBrowserTab(from?: ShellWindow): Promise<void>;
  requestAddressBox(from?: ShellWindow): Promise<void>;
  /** Settles when the window's page has been asked, which waits until it can hear of it. */
  requestNewTask(from?: ShellWindow): Promise<void>;
  requestNewPrivateTask(from?: ShellWindow): Promise<void>;
  requestReopenBrowserTab(from?: ShellWindow): void;
  requestBrowserHistory(from?: ShellWindow): void;
  requestBrowserDownloads(from?: ShellWindow): void;
  sendTabCommand(command: TabCommand, from?: ShellWindow): void;
}

/** Commands that other areas carry out. The key and the menu item of each are there once it is offered. */
export interface OfferedCommands {
  /** In the tab, or in the task that stands in the window's own page. */
  find(place: Tab | ShellWindow): unknown;
  savePage(tab: Tab): unknown;
  print(tab: Tab): unknown;
  openDeveloperTools(tab: Tab): unknown;
  /** In any window that shows the UI. */
  toggleSidebar(window: ShellWindow): unknown;
  sendFeedback(): unknown;
}

export function createShellCommands(parts: {
  readonly platform: NodeJS.Platform;
  readonly workspace: Pick<WorkspaceWindows, 'current' | 'activateWorkspaceWindow'>;
  readonly focusedWindow: () => ShellWindow | undefined;
  readonly tabs: () => Pick<Tabs, 'getBrowserSurfaceCoordinator' | 'selectedIn' | 'returnToTab'>;
  readonly events: Pick<HostEvents, 'pushToWindow'>;
  readonly frontend: Pick<Frontend, 'isNavigationReady'>;
  readonly now?: () => number;
}): ShellCommands {
  const { workspace, now = () => performance.now() } = parts;
  const { pushToWindow } = parts.events;
  const modifier = parts.platform === 'darwin' ? { meta: true } : { control: true };

  function activateCommandWindow(from = parts.focusedWindow()): ShellWindow | undefined {
    workspace.activateWorkspaceWindow(from);
    return workspace.current?.state.closed ? undefined : workspace.current;
  }

  function command(run: (window: ShellWindow) => void) {
    return (from?: ShellWindow): void => {
      const window = activateCommandWindow(from);
      if (window) run(window);
    };
  }

  function newTask(channel: 'orvan-task:new' | 'orvan-task:new-private') {
    let acceptedAt = Number.NEGATIVE_INFINITY;
    return async (from?: ShellWindow): Promise<void> => {
      const window = activateCommandWindow(from);
      if (!window || now() - acceptedAt < REPEAT_LIMIT_MS) return;
      acceptedAt = now();
      // What was typed before it, while the window opens, comes first.
      if (!parts.frontend.isNavigationReady(window)) await untilOpen(window, parts.frontend);
      if (!window.state.closed) pushToWindow(window, channel);
    };
  }

  /** Presses a key that leads to the address box, once the window's page is there to hear it. */
  async function pressInPage(window: ShellWindow, key: KeyStroke): Promise<boolean> {
    const opening = parts.frontend.isNavigationReady(window) ? undefined : untilOpen(window, parts.frontend);
    const pressedIn = opening && parts.tabs().selectedIn(window)?.view;
    const pressed = Promise.withResolvers<void>();
    try {
      if (pressedIn?.state.focused) {
        // Until then that page keeps what is typed for the address box.
        pressedIn.receiveTyping(undefined, pressed.promise).catch(() => {});
        await opening;
      }
      return await window.page.receiveTyping({ ...key, ...modifier }, opening);
    } finally {
      pressed.resolve();
    }
  }

  /**
   * Has the window's page begin to take an address, by replaying its own key. A message could arrive after
   * what the person types next; a key cannot.
   */
  async function requestShellAddressEntry(
    from: ShellWindow | undefined,
    channel: keyof typeof ADDRESS_ENTRY_KEYS,
  ) {
    const window = activateCommandWindow(from);
    if (!window) return;
    cancelPendingPresentation(parts.tabs(), window);
    const hasKeyboard = await pressInPage(window, ADDRESS_ENTRY_KEYS[channel]);
    if (!hasKeyboard) pushToWindow(window, channel);
  }

  async function requestAddressBox(from?: ShellWindow): Promise<void> {
    const window = activateCommandWindow(from);
    if (!window) return;
    const tabs = parts.tabs();
    const surface = tabs.getBrowserSurfaceCoordinator(window);
    const { settledTransition } = surface.presentation;
    // The UI may have asked for a page with the keyboard just before it hears of this key.
    const isThere = surface.keepKeyboard();
    await pressInPage(window, { key: 'l' }).finally(isThere);
    // So the page of an address that was entered meanwhile has come without it, too.
    const hasPageCome = surface.presentation.settledTransition !== settledTransition;
    const tab = tabs.selectedIn(window);
    if (hasPageCome && tab?.view.state.visible && window.page.state.focused) await tabs.returnToTab(tab);
  }

  const internalDocument = (document: typeof HISTORY) =>
    command((window) => pushToWindow(window, 'orvan-browser:open-internal-document', document));

  return Object.freeze({
    requestNewBrowserTab: (from) => requestShellAddressEntry(from, 'orvan-browser:new-tab'),
    requestNewIncognitoBrowserTab: (from) =>
      requestShellAddressEntry(from, 'orvan-browser:new-incognito-tab'),
    requestAddressBox,
    requestNewTask: newTask('orvan-task:new'),
    requestNewPrivateTask: newTask('orvan-task:new-private'),
    requestReopenBrowserTab: command((window) =>
      pushToWindow(window, 'orvan-browser:tab-command', { action: 'reopen' }),
    ),
    requestBrowserHistory: internalDocument(HISTORY),
    requestBrowserDownloads: internalDocument(DOWNLOADS),
    sendTabCommand: (tabCommand, from) =>
      command((window) => pushToWindow(window, 'orvan-browser:tab-command', tabCommand))(from),
  } satisfies ShellCommands);
}

/** Stops the presentation of a tab, which would take what is typed into the new address entry. */
export function cancelPendingPresentation(
  tabs: Pick<Tabs, 'getBrowserSurfaceCoordinator'>,
  window: ShellWindow,
): void {
  const coordinator = tabs.getBrowserSurfaceCoordinator(window);
  const { pending } = coordinator.presentation;
  if (pending) coordinator.cancel(pending.token);
}

/** Runs a command for a key or a menu item. Nobody waits for it, and its page may go meanwhile. */
export async function runCommand(command: () => unknown): Promise<void> {
  try {
    await command();
  } catch (error) {
    hostLog.detail(`A command failed: ${errorMessage(error)}`);
  }
}
