import { createRequire } from 'node:module';
import { join } from 'node:path';

import type { Decision } from '#shared/permissions/decisions.ts';
import type { PageView } from '#shell/types/index.ts';
import type { Host, HostArea } from '../area.ts';
import type { Tab } from '../tabs/contract.ts';
import { UI_PARTITION } from '../windows/contract.ts';
import type { Permissions } from './contract.ts';
import { createNotificationPermissionStore, type DecisionStore } from './decision-store.ts';
import { createBrowserDevicePermissions } from './devices.ts';
import { createExternalAppPermissionController, externalAppTarget } from './external-apps.ts';
import { answerPermissionMethods } from './host-methods.ts';
import { createLocationPermissions, createNotificationPermissions } from './origin-permissions.ts';
import {
  answerPageChannels,
  createBrowserPageNotificationController,
  PAGE_CHANNELS,
  permissionPageScript,
} from './page-channels.ts';
import { browserPermissionContext, pageOriginOf } from './page-context.ts';
import {
  configureFrontendMediaPermissions,
  configureRemoteMediaSession,
  requestDisplayCapture,
} from './partition-hooks.ts';
import { createSitePermissionPrompt } from './prompts.ts';
import { browserPermissionOrigin } from './registry.ts';
import { createBrowserSitePermissions } from './site-permissions.ts';
import { createSiteSignIn } from './site-sign-in.ts';
import { createBrowserNativeMedia, createNativeLocationPermission } from './system-consent.ts';

export function create({
  areas,
  shell,
  bridge,
  profile,
  installation,
  processes,
  nativeClipboard,
}: Host): HostArea<Permissions> {
  const { dialogs, menus, system } = shell;
  let stores: Readonly<Record<'site' | 'location' | 'notification', DecisionStore>> | undefined;

  const tabOf = (view: PageView) => areas.tabs.forView(view);
  const getContext = (tab: Tab) => browserPermissionContext(tab, areas.tabs, profile.activeLocalProfileId);
  const prompts = createSitePermissionPrompt({ getContext, events: bridge.events });
  const prompt = prompts.request;

  const systemParts = { platform: process.platform, dialogs, openUrl: system.openUrl, getContext };
  const nativeMedia = createBrowserNativeMedia(systemParts);
  const requestSystemLocation = createNativeLocationPermission({
    ...systemParts,
    loadBinding() {
      const folder = join(installation.resourcesFolder, installation.packaged ? '' : '.orvan-data', 'native');
      return createRequire(import.meta.url)(join(folder, 'orvan-location-permission.node'));
    },
  });

  function publishState(channel: string, origin: string, permission: Decision, only?: Tab): void {
    for (const tab of only ? [only] : areas.tabs.all())
      if (!tab.incognito && pageOriginOf(tab) === origin) tab.view.send(channel, { permission });
  }

  const site = createBrowserSitePermissions({
    getStore: () => stores?.site,
    getLocationStore: () => stores?.location,
    getContext,
    prompt,
    nativeMedia,
    changed({ partition }) {
      for (const tab of areas.tabs.all())
        if (tab.partition === partition) tab.view.send(PAGE_CHANNELS.siteChanged);
    },
  });
  const notifications = createNotificationPermissions({
    getStore: () => stores?.notification,
    getContext,
    prompt,
    onChange(origin, decision) {
      publishState(PAGE_CHANNELS.notificationChanged, origin, decision);
      const { permissions } = shell.partitions.get(profile.activeBrowserPartition());
      if (decision !== 'granted') permissions.revokeNotifications(origin).catch(() => {});
    },
  });
  const location = createLocationPermissions({
    getStore: () => stores?.location,
    getContext,
    prompt,
    requestSystem: requestSystemLocation,
    onChange: (...change) => publishState(PAGE_CHANNELS.locationChanged, ...change),
  });
  const services = { site, notifications, location, tabOf, getContext };

  function bringForward(tab: Tab): void {
    const window = getContext(tab)?.owner;
    if (!window) return;
    areas.windows.workspace.activateWorkspaceWindow(window);
    bridge.events.pushToWindow(window, 'orvan-browser:activate-page', tab.id);
    if (window.state.minimized) window.restore().catch(() => {});
    window.show({ focus: true }).catch(() => {});
  }

  function connect(): void {
    const { tabs, windows } = areas;
    const pageNotifications = createBrowserPageNotificationController(
      () => shell.notifications,
      bringForward,
    );
    const externalApps = createExternalAppPermissionController({ getContext, system, dialogs });
    const devices = createBrowserDevicePermissions({
      tabOf: ({ view }) => tabOf(view),
      getContext,
      permissions: site,
      menus,
      dialogs,
    });

    const signIn = createSiteSignIn({ tabOf, getContext, dialogs, reload: tabs.reloadBrowserPage });

    tabs.addPageScript(permissionPageScript);
    tabs.listen({
      partitionUsed(partition) {
        if (partition.name === UI_PARTITION) return;
        const { returnToTab } = tabs;
        configureRemoteMediaSession(partition, { ...services, devices, returnToTab, requestSystemLocation });
        partition.permissions.answerSignIn(signIn.answer);
      },
      shown: signIn.shown,
      privatePartitionCleared: site.forgetPrivateSession,
      removed: pageNotifications.closeAll,
      outsideLink: (tab, { url, frame }) => void (frame.parent || externalApps.request(tab, url)),
      answerWindowOpen(tab, { url }) {
        if (!externalAppTarget(url)) return undefined;
        void externalApps.requestForPopup(tab, url);
        return { action: 'deny' };
      },
    });
    configureFrontendMediaPermissions(shell.partitions.get(UI_PARTITION), {
      nativeMedia,
      isTrusted: (view, origin) =>
        (bridge.checks.isTrustedFrontendContents(view) || areas.writing.isDictating(view)) &&
        origin === browserPermissionOrigin(processes.frontend.frontendUrl),
    });
    answerPageChannels(bridge.authorizedIpc, { ...services, clipboard: nativeClipboard, pageNotifications });
    answerPermissionMethods(bridge.mainIpc, {
      ...services,
      shell,
      respond: prompts.respond,
      offerSignIn: signIn.offer,
      selectedTab: () => tabs.selectedIn(windows.workspace.current),
    });
  }

  return {
    service: Object.freeze({
      browserPermissionContext: getContext,
      requestDisplayCapture: (tab, frame, consent) => requestDisplayCapture(site, tab, frame, consent),
    } satisfies Permissions),
    connect,
    profileMembers: [
      {
        enter({ data }) {
          const open = (name: string) =>
            createNotificationPermissionStore(join(data, `${name}-permissions.json`));
          stores = { site: open('site'), location: open('location'), notification: open('notification') };
        },
      },
    ],
  };
}
