// The window in which the person signs in to Google for the runtime. It closes by itself once they have.
import type { PageView, Shell, ShellWindow, WindowOptions } from '#shell/types/index.ts';

const GOOGLE_SIGN_IN_WINDOW_TITLE = 'Sign in with Google';
const POPUP_PATHS = ['/gsi/', '/o/oauth2/', '/signin/oauth'];
const LOGIN_SIZES = { bounds: { width: 1080, height: 760 }, minSize: { width: 720, height: 560 } };
const POPUP_SIZES = { bounds: { width: 520, height: 720 }, minSize: { width: 420, height: 560 } };

function secureUrl(value: string): URL | undefined {
  const url = URL.parse(value);
  return url?.protocol === 'https:' ? url : undefined;
}

/** The address, if it is one of Google's; else the empty text. */
export function providerLoginUrl(value: string): string {
  const url = secureUrl(value);
  return url && `.${url.hostname}`.endsWith('.google.com') ? url.href : '';
}

export function isAuthenticationPopupUrl(value: string): boolean {
  const url = secureUrl(value);
  return url?.hostname === 'accounts.google.com' && POPUP_PATHS.some((path) => url.pathname.startsWith(path));
}

export function isAuthenticatedGoogleCalendarUrl(value: string): boolean {
  const url = secureUrl(value);
  return url?.hostname === 'calendar.google.com' && /^\/calendar\/u\/\d+(\/|$)/i.test(url.pathname);
}

export function createProviderLogin(parts: {
  readonly windows: Pick<Shell['windows'], 'open'>;
  /** Fails without an active profile. */
  readonly partition: () => string;
  readonly currentWindow: () => ShellWindow | undefined;
  /** Brings the application's window forward, unless it is quitting. */
  readonly returnToApplication: () => void;
}) {
  let opening: Promise<ShellWindow> | undefined;
  const popups = new Set<ShellWindow>();

  function optionsFor(sizes: typeof LOGIN_SIZES, parent: ShellWindow | undefined): WindowOptions {
    const page = { partition: parts.partition() };
    return {
      ...sizes,
      title: GOOGLE_SIGN_IN_WINDOW_TITLE,
      background: '#ffffff',
      show: 'focused',
      page,
      ...(parent && { parent }),
    };
  }

  async function showProviderLoginWindow(request: { readonly url: string }): Promise<void> {
    const url = providerLoginUrl(request.url);
    if (!url) throw new Error('The provider sign-in URL is invalid.');
    opening ??= open();
    const opened = opening;
    const window = await opened;
    const isWanted = () => opening === opened && !window.state.closed;
    if (!/^https?:/.test(window.page.state.url)) {
      const load = await window.page.load(url);
      if (!load.ok && isWanted()) throw new Error(load.description);
    }
    if (isWanted()) await ([...popups].at(-1) ?? window).show({ focus: true });
  }

  function open(): Promise<ShellWindow> {
    const forget = () => {
      if (opening === opened) opening = undefined;
    };
    const opened = parts.windows.open(optionsFor(LOGIN_SIZES, parts.currentWindow())).then((window) => {
      watchProviderLoginNavigation(window.page);
      window.on('closed', () => {
        forget();
        parts.returnToApplication();
      });
      return window;
    });
    opened.catch(forget);
    return opened;
  }

  function watchProviderLoginNavigation(view: PageView): void {
    for (const step of ['navigation-started', 'redirected', 'committed'] as const)
      view.on(step, ({ url, mainFrame }) => {
        if (mainFrame && isAuthenticatedGoogleCalendarUrl(url)) void closeProviderLoginWindow();
      });
    view.answerWindowOpen(({ url }) => {
      if (!isAuthenticationPopupUrl(url)) return { action: 'deny' };
      const options = optionsFor(POPUP_SIZES, view.window);
      return { action: 'window', options, created: registerProviderLoginPopup };
    });
  }

  function registerProviderLoginPopup(view: PageView): void {
    const { window } = view;
    popups.add(window);
    watchProviderLoginNavigation(view);
    view.on('close-requested', () => void window.destroy().catch(() => {}));
    window.on('closed', () => popups.delete(window));
  }

  async function closeProviderLoginWindow(): Promise<void> {
    const closed = [...popups, opening];
    opening = undefined;
    popups.clear();
    await Promise.allSettled(closed.map(async (window) => (await window)?.destroy()));
  }

  return Object.freeze({ showProviderLoginWindow, closeProviderLoginWindow });
}
