// What a window's page may do to its own window, and what it is told about it.
import type { MethodResult } from '#shared/contracts/host.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import type { WindowStateMessage } from '#shared/windows/contract.ts';
import type { Sender, ShellWindow, System } from '#shell/types/index.ts';
import type { HostEvents } from '../bridge/host-events.ts';
import type { MainIpc } from '../bridge/main-ipc.ts';
import type { OnboardingWindowPresentation } from './onboarding-window.ts';

const REFUSED = Object.freeze({ ok: false });
/** How long to wait before a window counts as left. The keyboard is back by then, also on a busy machine. */
const LENT_MS = 300;

export function answerWindowMethods(
  ipc: MainIpc,
  parts: {
    readonly platform: NodeJS.Platform;
    readonly onboarding: OnboardingWindowPresentation;
    readonly system: Pick<System, 'openUrl'>;
  },
): void {
  const { platform, onboarding, system } = parts;

  ipc.handleForCaller('orvan-window:close', async (sender) => ({
    ok: (await ownWindowOf(sender)?.close()) ?? false,
  }));
  ipc.handleForCaller('orvan-window:minimize', (sender) => minimizeMainWindow(ownWindowOf(sender), platform));
  ipc.handleForCaller('orvan-window:toggle-maximize', (sender) =>
    toggleMainWindowExpansion(ownWindowOf(sender), platform),
  );
  ipc.handleForCaller('orvan-window:get-state', (sender) => windowStateOf(ownWindowOf(sender)));
  ipc.handleForCaller('orvan-window:onboarding', (sender, enabled) =>
    typeof enabled === 'boolean' ? onboarding.setEnabled(ownWindowOf(sender), enabled) : REFUSED,
  );
  ipc.handle('orvan-app:open-external-url', async (_, address) => {
    const url = parseWebUrl(address);
    if (!url) return { ok: false, error: 'The external URL is invalid.' };
    const opened = await system.openUrl(url.href);
    return opened.ok ? opened : { ok: false, error: opened.message };
  });
}

/**
 * The window of the page that asks, and not the current one: a task window never becomes that, and would close another
 * one.
 */
function ownWindowOf({ view }: Sender): ShellWindow | undefined {
  return view.window.page === view && !view.window.state.closed ? view.window : undefined;
}

/**
 * Does what the window's own control for its size does. On macOS it stands in for the system's, which gives full
 * screen.
 */
export async function toggleMainWindowExpansion(
  window: ShellWindow | undefined,
  platform: NodeJS.Platform,
): Promise<MethodResult<'toggleMaximizeWindow'>> {
  if (!window || window.state.closed) return REFUSED;
  if (platform === 'darwin') {
    const fullScreen = !window.state.fullScreen;
    return window.setFullScreen(fullScreen).then(() => ({ ok: true, fullScreen }), refuse);
  }
  const maximized = !window.state.maximized;
  return (maximized ? window.maximize() : window.restore()).then(() => ({ ok: true, maximized }), refuse);
}

export async function minimizeMainWindow(
  window: ShellWindow | undefined,
  platform: NodeJS.Platform,
): Promise<MethodResult<'minimizeWindow'>> {
  if (!window || window.state.closed) return REFUSED;
  if (platform === 'darwin' && window.state.fullScreen) return { ok: false, reason: 'full_screen' };
  return window.minimize().then(() => ({ ok: true }), refuse);
}

const refuse = () => REFUSED;

/**
 * Tells the window's page from now on when the window enters or leaves full screen, and where the keyboard is. While an
 * agent types in another tab it is away for an instant with each key: told of that, the page would end the typing in
 * its address box.
 */
export function publishWindowState(window: ShellWindow, events: Pick<HostEvents, 'pushToPage'>): void {
  let leaving: NodeJS.Timeout | undefined;
  const publish = () => {
    clearTimeout(leaving);
    events.pushToPage(window.page, 'windowState', windowStateOf(window));
  };
  for (const change of ['full-screen', 'focus', 'blur'] as const) window.on(change, publish);
  window.page.on('focus', publish);
  window.page.on('blur', leave);

  function leave(): void {
    clearTimeout(leaving);
    leaving = setTimeout(() => (isWithNobody() ? leave() : publish()), LENT_MS);
  }

  /**
   * Whether none of the window's views has the keyboard, as while a question is open. The page may get it
   * back then, and whoever writes there goes on.
   */
  function isWithNobody(): boolean {
    return window.state.focused && !window.views.some(({ state }) => state.focused);
  }
}

function windowStateOf(window: ShellWindow | undefined): WindowStateMessage {
  const { fullScreen = false, focused = false } = window?.state ?? {};
  return { fullScreen, focused, shellFocused: window?.page.state.focused ?? false };
}
