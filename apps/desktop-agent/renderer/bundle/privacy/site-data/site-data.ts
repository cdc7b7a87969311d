// What the site information shows of a site's data and trackers, and what the person can do about them there.
import type { PageMethods } from '#shared/contracts/host.ts';
import { createEpoch } from '#shared/epoch.ts';
import type { SitePrivacyDetail, SitePrivacyReport } from '#shared/privacy/contract.ts';
import type { CookieNotices } from './cookie-notices.ts';
import {
  type AgentSite,
  cookieAgentAnnouncement,
  cookieAgentStatus,
  siteDataClearResultMessage,
} from './site-data-texts.ts';

export type SiteDataView = 'data' | 'cookies' | 'storage' | 'trackers';

export interface SiteDataState {
  readonly view: 'settings' | SiteDataView;
  /** The host's last answer; the views go on showing it while a newer one is read. */
  readonly privacy: SitePrivacyReport | undefined;
  readonly privacyLoading: boolean;
  readonly clearStep: 'idle' | 'confirm' | 'working';
  /** What became of the last clearing. */
  readonly clearNotice: string;
  readonly agentStep: 'idle' | 'working' | 'failed' | 'enabled';
  readonly agentSite: AgentSite;
}

/** The state of a menu that has just been opened or closed. */
export const CLOSED_SITE_DATA = Object.freeze({
  view: 'settings',
  privacyLoading: false,
  clearStep: 'idle',
  clearNotice: '',
  agentStep: 'idle',
  agentSite: 'unknown',
} satisfies Partial<SiteDataState>);

export const NO_SITE_DATA: SiteDataState = Object.freeze({ ...CLOSED_SITE_DATA, privacy: undefined });

const DETAILS: Partial<Record<SiteDataView, SitePrivacyDetail>> = {
  cookies: 'cookies',
  trackers: 'trackers',
};

export interface SiteDataActions {
  showView(view: SiteDataState['view']): void;
  requestClear(): void;
  cancelClear(): void;
  confirmClear(): Promise<void>;
  enableAgent(): Promise<void>;
  reloadPage(): void;
  done(): void;
}

export function createSiteData(parts: {
  readonly host: PageMethods;
  readonly state: () => SiteDataState;
  readonly patch: (change: Partial<SiteDataState> & { readonly announcement?: string }) => void;
  /** `isOpen` while the menu shows the site's settings or data. */
  readonly site: () => { readonly tabId: string; readonly origin: string; readonly isOpen: boolean };
  readonly cookies: CookieNotices;
  readonly closeMenu: () => void;
}) {
  const { host, state, patch, site, cookies, closeMenu } = parts;
  const views = createEpoch();
  const menus = createEpoch();

  async function read(detail: SitePrivacyDetail): Promise<SitePrivacyReport | undefined> {
    const report = await host.getSitePrivacy?.(site().origin, detail).catch(() => undefined);
    return report?.ok ? report : undefined;
  }

  async function showView(view: SiteDataState['view']): Promise<void> {
    if (!site().isOpen) return;
    const isCurrent = views.begin();
    patch({ view, privacyLoading: view !== 'settings', clearStep: 'idle', clearNotice: '' });
    if (view === 'settings') return;
    const privacy = await read(DETAILS[view] ?? 'summary');
    if (isCurrent()) patch({ privacy, privacyLoading: false });
  }

  /** Reads the site's data for the settings, which lead to the rest only when there is something to see. */
  async function opened(): Promise<void> {
    const isCurrent = views.begin();
    const privacy = await read('summary');
    if (isCurrent()) patch({ privacy });
  }

  /** Resets the view when the menu closes, or another page came. Whatever is under way gives up. */
  function reset(): void {
    views.begin();
    menus.begin();
  }

  async function confirmClear(): Promise<void> {
    if (!site().isOpen || state().clearStep !== 'confirm') return;
    const isCurrent = views.begin();
    patch({ clearStep: 'working', clearNotice: '' });
    const cleared = await host.clearSiteData?.(site().origin).catch(() => undefined);
    if (!isCurrent()) return;
    patch({
      clearStep: 'idle',
      clearNotice: siteDataClearResultMessage(cleared),
      ...(cleared?.ok && { privacy: cleared.privacy }),
    });
  }

  /**
   * Lets the agent ask a model. It answers banners with one, which a new profile may not ask before the
   * person wants it to.
   */
  const askForAccess = () =>
    window.OrvanApi.json('/api/cookies/ai-access', { method: 'POST' }).then(
      ({ enabled }) => enabled,
      () => false,
    );

  /**
   * Turns the agent on. Undefined when that failed, or when the page is no longer the one that the person
   * saw.
   */
  async function turnAgentOn(isCurrent: () => boolean): Promise<AgentSite | undefined> {
    const settings = await host.updateCookieControls?.({ enabled: true }).catch(() => undefined);
    if (!settings?.consent || !isCurrent()) return undefined;
    const [mayAnswer, known] = await Promise.all([askForAccess(), cookies.read()]);
    if (!isCurrent()) return undefined;
    return mayAnswer ? (known?.state ?? 'unknown') : 'unanswered';
  }

  async function enableAgent(): Promise<void> {
    if (!site().isOpen || !['idle', 'failed'].includes(state().agentStep)) return;
    const isCurrent = menus.watch();
    patch({ agentStep: 'working' });
    const agentSite = await turnAgentOn(isCurrent);
    if (!isCurrent()) return;
    if (!agentSite) {
      patch({ agentStep: 'failed', announcement: 'Cookie Agent couldn’t be turned on.' });
      return;
    }
    const isSameView = views.watch();
    const privacy = await read('summary');
    if (!isCurrent()) return;
    patch({
      agentStep: 'enabled',
      agentSite,
      announcement: cookieAgentAnnouncement(agentSite),
      ...(privacy && isSameView() && { privacy }),
    });
  }

  /** Turns the agent on from the button of a card, while the menu is closed. */
  async function enableFromCard(): Promise<void> {
    const agentSite = await turnAgentOn(menus.watch());
    if (agentSite) await cookies.showCard(cookieAgentStatus(agentSite), cookieAgentAnnouncement(agentSite));
  }

  function reloadPage(): void {
    if (!site().isOpen || state().agentStep !== 'enabled') return;
    const { tabId } = site();
    closeMenu();
    host.navigate?.({ id: tabId, action: 'reload' }).catch(() => undefined);
  }

  return Object.freeze({
    opened,
    reset,
    enableFromCard,
    showView,
    requestClear() {
      const { view, clearStep, privacy } = state();
      if (site().isOpen && view === 'data' && clearStep === 'idle' && privacy)
        patch({ clearStep: 'confirm', clearNotice: '' });
    },
    cancelClear() {
      if (state().clearStep === 'confirm') patch({ clearStep: 'idle' });
    },
    confirmClear,
    enableAgent,
    reloadPage,
    done: closeMenu,
  });
}
