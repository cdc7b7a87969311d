import { join } from 'node:path';

import { isProtectedAuthenticationUrl } from '#shared/web/sign-in-hosts.ts';
import type { PageView, Partition, ShellWindow } from '#shell/types/index.ts';
import { hostLog } from '../app/host-log.ts';
import type { Host, HostArea } from '../area.ts';
import { createSurfaceIpc } from '../bridge/surface-ipc.ts';
import type { Tab } from '../tabs/contract.ts';
import { createCookieToast } from './card/cookie-toast.ts';
import { createConsent } from './consent/consent.ts';
import { createCookieAgentRecords } from './consent/memory/records.ts';
import type { Privacy } from './contract.ts';
import {
  type CookieControls,
  createCookieControls,
  createCookieControlsView,
} from './cookies/cookie-controls.ts';
import { answerPrivacyMethods } from './host-methods.ts';
import { createSiteInsightWindow, type SiteInsightWindow } from './insight/insight-window.ts';
import { createPrivacyInspector } from './insight/inspector.ts';
import { createPrivacyInsight } from './insight/privacy-insight.ts';
import { createProtectionNotice } from './insight/protection-notice.ts';
import { createSitePrivacy } from './insight/site-privacy.ts';
import { createTrackerCounts, hostOf } from './insight/tracker-counts.ts';
import { createProfileFiles } from './profile-file.ts';
import { CREDENTIAL_INTERACTION, credentialInteractionScript } from './sign-in/credential-interaction.ts';
import { createAuthenticationSessions } from './sign-in/journeys.ts';
import { attachCookieBlocking, type CookieBlocking } from './trackers/attach-blocking.ts';

export function create({ areas, shell, bridge }: Host): HostArea<Privacy> {
  let controls: CookieControls | undefined;
  let insightWindow: SiteInsightWindow | undefined;
  let consentRecords = createCookieAgentRecords();
  const files = createProfileFiles();
  /** The cookie blocking of each partition. */
  const blockings = new Map<string, CookieBlocking>();
  const { view: cookies, adopt } = createCookieControlsView(() => controls);
  const signIns = createAuthenticationSessions((partition) => shell.partitions.get(partition).cookies);

  const tabOf = (view: PageView) => areas.tabs.forView(view);
  const currentWindow = () => areas.windows.workspace.current;
  const settings = () => controls?.getSettings();

  /** The tab in front of the person, unless it shows a page of our own. */
  function frontTab(): Tab | undefined {
    const tab = areas.tabs.selectedIn(currentWindow());
    return tab && !tab.internalDocument ? tab : undefined;
  }
  const publicFrontTab = () => (frontTab()?.incognito ? undefined : frontTab());

  const trackers = createTrackerCounts({
    isBrowsablePage: (view) => tabOf(view)?.internalDocument === null,
  });
  const inspector = createPrivacyInspector({
    trackers,
    partitionOf: (view) => shell.partitions.get(view.partition),
    isProtectedDocument: signIns.protectsDocument,
  });
  const notice = createProtectionNotice({
    settings,
    blockedCount: (tab) => trackers.blockedCount(tab.view),
    isEligible: (tab) => frontTab() === tab,
    publish: (tab, site, done) =>
      toWindowOf(tab, (window) =>
        bridge.events.pushToWindow(window, 'orvan-browser:protection-notice', {
          tabId: tab.id,
          site,
          ...done,
        }),
      ),
  });
  const sitePrivacy = createSitePrivacy({
    websiteTab: frontTab,
    inspector,
    controls: () => controls,
    memoryOf: (partition) => consent.memoryOf(partition),
  });
  const consent = createConsent({
    controls: cookies,
    signIns,
    notice,
    partitions: shell.partitions,
    chooseControl: (question) => bridge.posts.callRuntimeJson('/api/cookies/consent-control', question),
    profileRecords: () => consentRecords,
  });

  function toWindowOf(tab: Tab, send: (window: ShellWindow) => void): void {
    const window = areas.tabs.windowOf(tab);
    if (window) send(window);
  }

  function pageHosts({ name }: Partition): readonly string[] {
    return areas.tabs
      .all()
      .filter((tab) => tab.partition === name && !tab.internalDocument)
      .map((tab) => hostOf(tab.currentUrl))
      .filter(Boolean);
  }

  function followSettings(): void {
    for (const { follow } of blockings.values()) follow();
  }

  /**
   * Has windows that show a site's state read it again: it may keep its cookies from now on, or no longer.
   */
  const tellSiteStates = () => bridge.events.pushToAll('orvan-browser:cookie-states-changed');

  function connect(): void {
    const { tabs } = areas;
    cookies.onChange(followSettings);
    cookies.onChange(tellSiteStates);
    tabs.addPageScript(credentialInteractionScript);
    createSurfaceIpc(bridge.authorizedIpc, ({ view }) => Boolean(tabOf(view))).handle(
      CREDENTIAL_INTERACTION,
      ({ view, frame }, isPasswordTyped) => {
        if (isPasswordTyped === true) areas.passwords.passwordTyped(view);
        return signIns.credentialInteraction(view, frame);
      },
    );
    tabs.listen({
      partitionUsed(partition, { incognito }) {
        const blocking = attachCookieBlocking(partition, {
          controls: cookies,
          journeys: signIns,
          trackers,
          isBrowsablePage: (view) => tabOf(view)?.internalDocument === null,
          pageHosts: () => pageHosts(partition),
          keepsConsentCookie: (...cookie) => consent.memoryOf(partition.name).keepsConsentCookie(...cookie),
          onSuspectedBreakage(view, site, reason) {
            const tab = frontTab();
            const window = currentWindow();
            if (window && tab?.view === view)
              bridge.events.pushToWindow(window, 'orvan-browser:cookie-breakage', {
                tabId: tab.id,
                site,
                reason,
              });
          },
          onRemoved: () => hostLog.detail('Removed a tracking cookie that a page had written.'),
        });
        blockings.set(partition.name, blocking);
        if (!incognito) return;
        notice.watch(tabs.tabEvents(partition.name));
        consent.watch(tabs.tabEvents(partition.name), partition.name);
      },
      created({ view, partition }) {
        signIns.observe(view);
        view.on('loaded', ({ mainFrame, frame }) => {
          if (mainFrame) blockings.get(partition)?.pageLoaded(frame.url);
        });
      },
      privatePartitionCleared(partition) {
        blockings.get(partition)?.detach();
        blockings.delete(partition);
        consent.forget(partition);
      },
      navigationBegun(tab, { url, signIn }) {
        if (signIn) signIns.begin(tab.view, url);
        else signIns.end(tab.view);
      },
      isAuthenticating: (tab, url) =>
        isProtectedAuthenticationUrl(url) || signIns.protectsDocument(tab.view, url),
    });
    notice.watch(tabs.tabEvents());
    consent.watch(tabs.tabEvents());
    createPrivacyInsight({
      tabEvents: tabs.tabEvents(),
      settings,
      inspect: (tab) => inspector.inspect(tab.view, 'glance'),
      isEligible: (tab) => publicFrontTab() === tab,
      publish(tab, site, insight) {
        const insightExpiresAt = insightWindow?.expiresAt(site) ?? 0;
        toWindowOf(tab, (window) => {
          bridge.events.pushToWindow(window, 'orvan-browser:interaction', {
            pageId: tab.id,
            feature: 'cookies',
          });
          if (insightExpiresAt > 0)
            bridge.events.pushToWindow(window, 'orvan-browser:site-insight', {
              tabId: tab.id,
              site,
              ...insight,
              insightExpiresAt,
            });
        });
      },
    });
    const toast = createCookieToast({
      views: shell.views,
      watchKeys: areas.windows.watchKeys,
      ipc: bridge.authorizedIpc,
      tabById: tabs.get,
      selectedIn: tabs.selectedIn,
      reload: tabs.reloadBrowserPage,
      tell: (window, action) =>
        bridge.events.pushToWindow(window, 'orvan-browser:cookie-toast-action', action),
    });
    tabs.listen(toast.tabListener);
    answerPrivacyMethods(bridge.mainIpc, {
      toast,
      currentWindow,
      controls: activeControls,
      selectedTab: frontTab,
      activeWebsiteTab: publicFrontTab,
      insightWindow: () => insightWindow,
      consentRecords: () => consentRecords,
      sitePrivacy,
      reload: (tab) => tabs.reloadBrowserPage(tab),
    });
  }

  function activeControls(): CookieControls {
    if (!controls) throw new Error('The cookie settings are not open yet.');
    return controls;
  }

  return {
    service: Object.freeze({ cookies, signIns, notice }),
    connect,
    finish: files.written,
    profileMembers: [
      {
        enter({ data }) {
          controls = createCookieControls({
            ...files.open(join(data, 'cookie-controls.json'), 'cookies'),
            classifySites: (question) =>
              bridge.posts.callRuntimeJson('/api/cookies/classify-sites', question),
            onVerdict: tellSiteStates,
          });
          adopt(controls);
          consentRecords = createCookieAgentRecords(
            files.open(join(data, 'cookie-agent-records.json'), null),
          );
          insightWindow = createSiteInsightWindow(files.open(join(data, 'site-insight-window.json'), null));
          followSettings();
        },
      },
    ],
  };
}
