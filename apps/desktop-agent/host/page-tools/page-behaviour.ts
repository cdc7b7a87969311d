// What a page may ask of its tab: to fill the screen, and not to be left without a question.
import type { Dialogs, Off, PageScript } from '#shell/types/index.ts';
import type { AuthorizedIpcRegistrar } from '../bridge/authorized-ipc.ts';
import {
  afterStaying,
  browserPageAllowsHtmlFullscreen,
  browserPageTitle,
  letGoOfButtons,
  type Tab,
  type Tabs,
} from '../tabs/contract.ts';
import { type AppWindows, leaveFullscreen } from '../windows/contract.ts';

const FULLSCREEN_CHANNEL = 'orvan-browser-page:html-fullscreen';
const LONGEST_TITLE = 120;

const REPORT_FULLSCREEN: PageScript = {
  world: 'isolated',
  frames: 'main',
  source: `(host) => addEventListener('fullscreenchange',
    () => host.send('${FULLSCREEN_CHANNEL}', document.fullscreenElement !== null), true)`,
};

/**
 * Has the tab, its keys and its overlays follow a page into full screen and back. The engine itself takes the window
 * there.
 */
export function connectHtmlFullscreen(
  ipc: AuthorizedIpcRegistrar,
  tabs: Pick<Tabs, 'listen' | 'addPageScript' | 'forView' | 'layOut' | 'isLive'>,
  windows: Pick<AppWindows, 'refreshKeys'>,
): void {
  const listening = new Map<Tab, readonly Off[]>();

  function enter(tab: Tab): void {
    if (listening.has(tab)) return;
    const { window } = tab.view;
    listening.set(tab, [
      window.on('resized', () => tabs.layOut(tab, undefined)),
      window.on('full-screen', (isFull) => isFull || sendOut(tab)),
      tab.view.on('committed', ({ mainFrame }) => mainFrame && leave(tab)),
      tab.view.on('crashed', () => leave(tab)),
    ]);
    tab.htmlFullscreenWindow = window;
    follow(tab);
  }

  function leave(tab: Tab): void {
    if (!listening.has(tab)) return;
    for (const off of listening.get(tab) ?? []) off();
    listening.delete(tab);
    tab.htmlFullscreenWindow = null;
    follow(tab);
  }

  function follow(tab: Tab): void {
    if (tabs.isLive(tab)) tabs.layOut(tab, undefined);
    windows.refreshKeys();
  }

  function sendOut(tab: Tab): void {
    tab.view.call(leaveFullscreen, []).catch(() => {});
    leave(tab);
  }

  tabs.addPageScript(REPORT_FULLSCREEN);
  ipc.on(
    FULLSCREEN_CHANNEL,
    ({ view }) => tabs.forView(view) !== undefined,
    ({ view }, isFull) => {
      const tab = tabs.forView(view);
      if (!tab) return;
      if (isFull !== true) leave(tab);
      else if (browserPageAllowsHtmlFullscreen(tab)) enter(tab);
      else sendOut(tab);
    },
  );
  tabs.listen({
    showing: (tab, previous) => previous !== tab && previous?.htmlFullscreenWindow && sendOut(previous),
    removed: leave,
  });
}

/** Asks the person for a page that objects to being left. */
export async function confirmBrowserPageUnload(
  tab: Tab,
  { dialogs, quitting }: { readonly dialogs: Pick<Dialogs, 'message'>; readonly quitting: () => boolean },
): Promise<'leave' | 'stay'> {
  const { view, discarding, minimizing, userVisible } = tab;
  if (discarding || minimizing) return 'stay';
  // A page that an agent opened for itself holds nothing of the person's.
  if (quitting() || !userVisible) return 'leave';
  const asker = browserPageTitle(tab).trim().slice(0, LONGEST_TITLE) || 'This site';
  const gone = new AbortController();
  const off = view.on('closed', () => gone.abort());
  // The page hears of it only once it is to stay.
  letGoOfButtons(view);
  if (!view.window.state.focused) view.window.show({ focus: true }).catch(() => {});
  const { button } = await dialogs
    .message({
      window: view.window,
      signal: gone.signal,
      kind: 'question',
      title: 'Leave this page?',
      message: 'Leave this page?',
      detail: `${asker} is asking you to confirm before leaving. Playback or unsaved changes may stop.`,
      buttons: ['Leave page', 'Stay'],
      defaultButton: 1,
      cancelButton: 1,
      ...(view.state.visible && { goesOnIn: afterStaying(view) }),
    })
    .finally(off);
  return button === 0 ? 'leave' : 'stay';
}
