// What the site information tells of the page in front of the person, and the clearing of its data.

import { isOneOf } from '#shared/checks.ts';
import type {
  PrivacyInspection,
  SiteDataClearing,
  SitePrivacyDetail,
  SitePrivacyReport,
} from '#shared/privacy/contract.ts';
import { siteOf } from '#shared/web/site-hosts.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import type { Tab } from '../../tabs/contract.ts';
import type { CookieAgentRecords } from '../consent/memory/records.ts';
import type { CookieControls } from '../cookies/cookie-controls.ts';
import type { PrivacyInspector } from './inspector.ts';

const DETAILS: readonly SitePrivacyDetail[] = ['summary', 'cookies', 'trackers'];
const REFUSED = Object.freeze({ ok: false });
const CANCELLED = Object.freeze({ ok: false, cancelled: true });

export interface SitePrivacy {
  read(origin: string, detail?: unknown): Promise<SitePrivacyReport | { readonly ok: false }>;
  clear(origin: string): Promise<SiteDataClearing>;
}

export function createSitePrivacy(parts: {
  /** The website in front of the person. */
  readonly websiteTab: () => Tab | undefined;
  readonly inspector: PrivacyInspector;
  readonly controls: () =>
    | Pick<CookieControls, 'getSettings' | 'cookieStateFor' | 'protectionLevel'>
    | undefined;
  /** What the consent agent remembers of the sites in a partition. */
  readonly memoryOf: (
    partition: string,
  ) => Pick<CookieAgentRecords, 'list' | 'forget' | 'invalidateDiscovery'>;
}): SitePrivacy {
  const { inspector } = parts;
  const originOf = (address: string) => parseWebUrl(address)?.origin;

  /** The tab, as long as it shows the origin that was asked about. */
  function tabAt(address: string): Tab | undefined {
    const tab = parts.websiteTab();
    const origin = originOf(address);
    return tab && origin && originOf(tab.currentUrl) === origin ? tab : undefined;
  }

  function describe(tab: Tab, inspection: PrivacyInspection): SitePrivacyReport {
    const host = siteOf(tab.currentUrl);
    const controls = parts.controls();
    const answered = parts.memoryOf(tab.partition).list();
    return {
      ...inspection,
      agentEnabled: controls?.getSettings().enabled ?? false,
      protection: controls?.cookieStateFor(host) ?? 'off',
      level: controls?.protectionLevel() ?? 'standard',
      consent: tab.incognito ? null : (answered.find((activity) => activity.host === host) ?? null),
    };
  }

  async function read(
    address: string,
    detail?: unknown,
  ): Promise<SitePrivacyReport | { readonly ok: false }> {
    const tab = tabAt(address);
    if (!tab) return REFUSED as { readonly ok: false };
    const inspection = await inspector.inspect(tab.view, isOneOf(detail, DETAILS) ? detail : 'summary');
    return inspection.ok ? describe(tab, inspection) : inspection;
  }

  async function clear(address: string): Promise<SiteDataClearing> {
    const tab = tabAt(address);
    const origin = originOf(address) ?? '';
    if (!tab) return REFUSED as SiteDataClearing;
    const isShowing = () => !tab.view.state.closed && originOf(tab.currentUrl) === origin;
    const before = await inspector.inspect(tab.view);
    if (!before.ok) return (isShowing() ? REFUSED : CANCELLED) as SiteDataClearing;
    const cleared = await inspector.clearSiteData(tab.view, origin);
    if (!cleared.ok) return cleared;
    // The site has lost its record of the answer, and asks again.
    const memory = parts.memoryOf(tab.partition);
    memory.forget(siteOf(address));
    memory.invalidateDiscovery();
    const after = await inspector.inspect(tab.view);
    if (!isShowing()) return CANCELLED as SiteDataClearing;
    if (!after.ok) return after;
    return {
      ok: true,
      before: { cookies: before.cookies.count, storage: before.storage },
      privacy: describe(tab, after),
    };
  }

  return Object.freeze({ read, clear });
}
