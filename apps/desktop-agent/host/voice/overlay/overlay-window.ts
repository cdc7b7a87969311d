import { VOICE_OVERLAY_PAGE } from '#shared/voice/overlay.ts';
import type { PageScript, ShellWindow, Windows } from '#shell/types/index.ts';
import type { Theme } from '../../app/theme.ts';
import { frontendSurfaceMatches, frontendSurfaceUrl } from '../../bridge/frontend-origin.ts';
import { createLazyWindowLoader, UI_PARTITION } from '../../windows/contract.ts';
import type { VoicePlacement } from './placement.ts';

const CORNER_RADIUS = 16;

export interface OverlayWindow {
  /** The window with its page loaded. */
  ensure(): Promise<ShellWindow>;
  readonly current: ShellWindow | undefined;
  /** The overlay's own page is there and can be told things. */
  readonly ready: boolean;
}

export interface OverlayWindowParts {
  readonly windows: Pick<Windows, 'open'>;
  readonly theme: Pick<Theme, 'appWindowBackground'>;
  readonly placement: VoicePlacement;
  readonly title: string;
  readonly frontendUrl: () => string;
  readonly pageScript: () => PageScript;
  readonly loaded: () => void;
  readonly lostFocus: () => void;
  readonly closed: () => void;
}

/** The small window in which the voice overlay's page lives. It is made when it is first needed, and then only hidden. */
export function createOverlayWindow(parts: OverlayWindowParts): OverlayWindow {
  let current: ShellWindow | undefined;
  let ready = false;

  async function createWindow(): Promise<ShellWindow> {
    if (current && !current.state.closed) return current;
    const window = await parts.windows.open({
      title: parts.title,
      bounds: await parts.placement.voiceOverlayBounds(false, 'ready', undefined),
      floating: { cornerRadius: CORNER_RADIUS },
      resizable: false,
      background: parts.theme.appWindowBackground(),
      page: { partition: UI_PARTITION, scripts: [parts.pageScript()], background: 'transparent' },
    });
    current = window;
    follow(window);
    return window;
  }

  function follow(window: ShellWindow): void {
    const { page } = window;
    const isOwnAddress = (url: string) =>
      frontendSurfaceMatches(url, parts.frontendUrl(), VOICE_OVERLAY_PAGE);
    page.guardNavigation(({ url, frame }) =>
      frame === page.mainFrame && isOwnAddress(url) ? 'allow' : 'block',
    );
    page.answerWindowOpen(() => ({ action: 'deny' }));
    page.on('committed', ({ mainFrame, url }) => {
      if (!mainFrame) return;
      ready = false;
      // Only something that went past the guard got there.
      if (!isOwnAddress(url)) load(window).catch(() => {});
    });
    page.on('loaded', ({ mainFrame }) => {
      if (!mainFrame || !isOwnAddress(page.state.url)) return;
      ready = true;
      // A page may speak only after a press in it, and the one that opened this was a key or another page's button.
      page.call(() => {}, [], { userGesture: true }).catch(() => {});
      parts.loaded();
    });
    page.on('crashed', () => void window.destroy());
    window.on('blur', parts.lostFocus);
    window.on('closed', () => {
      ready = false;
      current = undefined;
      parts.closed();
    });
  }

  async function load({ page }: ShellWindow): Promise<void> {
    const result = await page.load(frontendSurfaceUrl(parts.frontendUrl(), VOICE_OVERLAY_PAGE));
    if (!result.ok) throw new Error(`The voice overlay did not load: ${result.description}.`);
  }

  const { ensure } = createLazyWindowLoader({ createWindow, loadWindow: load });
  return Object.freeze({
    ensure,
    get current() {
      return current;
    },
    get ready() {
      return ready;
    },
  });
}
