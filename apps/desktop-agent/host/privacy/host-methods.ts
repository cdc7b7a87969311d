import { membersOf, pick } from '#shared/checks.ts';
import type { CookieControlsPatch } from '#shared/privacy/cookie-settings.ts';
import { siteOf } from '#shared/web/site-hosts.ts';
import type { ShellWindow } from '#shell/types/index.ts';
import type { MainIpc } from '../bridge/main-ipc.ts';
import type { Tab } from '../tabs/contract.ts';
import type { CookieToast } from './card/cookie-toast.ts';
import type { CookieAgentRecords } from './consent/memory/records.ts';
import type { CookieControls } from './cookies/cookie-controls.ts';
import type { SiteInsightWindow } from './insight/insight-window.ts';
import type { SitePrivacy } from './insight/site-privacy.ts';

/** Answers the Cookie Agent's settings and the site information popover. */
export function answerPrivacyMethods(
  mainIpc: MainIpc,
  parts: {
    readonly toast: CookieToast;
    readonly currentWindow: () => ShellWindow | undefined;
    readonly controls: () => CookieControls;
    /** In front of the person. */
    readonly selectedTab: () => Tab | undefined;
    /** The selected tab, when it shows a website and isn't private. */
    readonly activeWebsiteTab: () => Tab | undefined;
    readonly insightWindow: () => SiteInsightWindow | undefined;
    readonly consentRecords: () => CookieAgentRecords;
    readonly sitePrivacy: SitePrivacy;
    readonly reload: (tab: Tab) => Promise<unknown>;
  },
): void {
  const { controls, sitePrivacy } = parts;

  mainIpc.handle('orvan-browser:cookie-controls-get', () => controls().getSettings());
  mainIpc.handle('orvan-browser:cookie-controls-update', (_, patch) => controls().update(readPatch(patch)));

  mainIpc.handle('orvan-browser:cookie-allow-site', (_, site, allowed) => {
    const tab = parts.selectedTab();
    const host = siteOf(tab?.currentUrl);
    // A menu that is out of date must change no other site.
    if (!tab || !host || host !== siteOf(site)) return { ok: false };
    if (!controls().setCookiesAllowed(host, allowed !== false).ok) return { ok: false };
    if (allowed !== false) parts.reload(tab).catch(() => {});
    return { ok: true, site: host, state: controls().cookieStateFor(host) };
  });

  mainIpc.handle('orvan-browser:cookie-site-state', (_, site) => {
    const host = siteOf(site);
    const { enabled, insights } = controls().getSettings();
    const isShown = host !== '' && siteOf(parts.activeWebsiteTab()?.currentUrl) === host;
    return {
      state: controls().cookieStateFor(host),
      insightExpiresAt: isShown && !enabled && insights ? (parts.insightWindow()?.expiresAt(host) ?? 0) : 0,
    };
  });

  mainIpc.handle('orvan-browser:site-privacy-get', (_, origin, detail) => sitePrivacy.read(origin, detail));
  mainIpc.handle('orvan-browser:cookie-toast-show', async (_, card) => {
    const window = parts.currentWindow();
    return { ok: window !== undefined && (await parts.toast.show(window, card)) };
  });
  mainIpc.handle('orvan-browser:cookie-toast-hide', (_, options) => {
    const window = parts.currentWindow();
    if (window) parts.toast.hide(window, { immediate: membersOf(options).immediate === true });
    return { ok: true };
  });
  mainIpc.handle('orvan-browser:cookie-agent-history', () => parts.consentRecords().list());
  mainIpc.handle('orvan-browser:cookie-agent-history-clear', () => {
    parts.consentRecords().clear();
    return [];
  });
  mainIpc.handle('orvan-browser:site-data-clear', (_, origin) => sitePrivacy.clear(origin));
}

const SWITCHES = ['enabled', 'notify', 'insights'] satisfies (keyof CookieControlsPatch)[];
const CHOICES = ['consent', 'blockCookies'] satisfies (keyof CookieControlsPatch)[];

/** Types are no check: what isn't of the right kind stays as it was. */
function readPatch(patch: CookieControlsPatch): CookieControlsPatch {
  const ofKind = (kind: string) => (entry: [string, unknown]) =>
    entry[1] !== null && typeof entry[1] === kind;
  return Object.fromEntries([
    ...Object.entries(pick(patch, SWITCHES)).filter(ofKind('boolean')),
    ...Object.entries(pick(patch, CHOICES)).filter(ofKind('object')),
  ]);
}
