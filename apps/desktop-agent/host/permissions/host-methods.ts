import { isOneOf } from '#shared/checks.ts';
import type { MethodResult } from '#shared/contracts/host.ts';
import type { OriginPermission, PermissionChange } from '#shared/permissions/contract.ts';
import { isSecureWebOrigin } from '#shared/web/web-url.ts';
import type { Credentials, Shell } from '#shell/types/index.ts';
import type { MainIpc } from '../bridge/main-ipc.ts';
import type { Tab } from '../tabs/contract.ts';
import { type GetContext, pageOriginOf } from './page-context.ts';
import { locationStateOf, orElse, type PermissionServices } from './partition-hooks.ts';

const NOTIFICATION_SETTINGS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'x-apple.systempreferences:com.apple.Notifications-Settings.extension',
  win32: 'ms-settings:notifications',
};

const DENIED: OriginPermission = Object.freeze({ ok: false, permission: 'denied' });
const REFUSED: PermissionChange = Object.freeze({ ok: false });

/** Answers the site information popover. */
export function answerPermissionMethods(
  mainIpc: MainIpc,
  parts: PermissionServices & {
    readonly selectedTab: () => Tab | undefined;
    readonly getContext: GetContext;
    readonly offerSignIn: (origin: string, credentials: Credentials) => void;
    readonly respond: (requestId: unknown, decision: string) => boolean;
    readonly shell: Pick<Shell, 'system' | 'notifications' | 'partitions'>;
  },
): void {
  const { site, notifications, location, selectedTab, shell } = parts;

  /**
   * Answers a menu of site permissions, as long as its site is on screen. One that is out of date must
   * neither read nor change another site.
   */
  function forSite<Answer>(origin: string, refusal: Answer, answer: (tab: Tab) => Answer): Answer {
    const tab = selectedTab();
    return tab && origin && parts.getContext(tab)?.top === origin
      ? orElse(refusal, () => answer(tab))
      : refusal;
  }

  /**
   * Ends a site's use of camera or microphone. What is embedded in the site hears and sees no more either.
   */
  function endCapture({ view, partition }: Tab, permission: string): void {
    if (!isOneOf(permission, ['microphone', 'camera'])) return;
    const { permissions } = shell.partitions.get(partition);
    for (const origin of new Set(view.frames.map((frame) => frame.origin)))
      permissions.endCapture(permission, origin).catch(() => {});
  }

  mainIpc.handle('orvan-browser:notification-permission-response', (_, { requestId, decision }) => ({
    ok: parts.respond(requestId, decision),
  }));
  mainIpc.handle('orvan-browser:notification-permission-get', (_, named) => {
    const selected = selectedTab();
    const origin = named || (selected ? pageOriginOf(selected) : '');
    const answer = forSite(origin, DENIED, (tab) =>
      tab.incognito || !isSecureWebOrigin(origin)
        ? DENIED
        : { ok: true, origin, permission: notifications.state(tab, origin) },
    );
    return { ...answer, supported: shell.notifications.supported };
  });
  mainIpc.handle('orvan-browser:notification-permission-set', (_, { origin, decision }) =>
    forSite(origin, REFUSED, (tab) => notifications.set(tab, origin, decision)),
  );
  mainIpc.handle('orvan-browser:location-permission-get', (_, origin) =>
    forSite(origin, DENIED, (tab) =>
      isSecureWebOrigin(origin)
        ? { ok: true, origin, permission: locationStateOf(parts, tab, origin) }
        : DENIED,
    ),
  );
  mainIpc.handle('orvan-browser:location-permission-set', (_, { origin, decision }) =>
    forSite(origin, REFUSED, (tab) =>
      tab.incognito ? site.set(tab, 'geolocation', decision) : location.set(tab, origin, decision),
    ),
  );
  mainIpc.handle('orvan-browser:site-permissions-get', (_, origin) =>
    forSite<MethodResult<'getBrowserSitePermissions'>>(origin, REFUSED, (tab) => ({
      ok: true,
      permissions: site.settings(tab),
      incognito: tab.incognito,
    })),
  );
  mainIpc.handle('orvan-browser:site-permission-set', (_, { origin, permission, decision }) =>
    forSite(origin, REFUSED, (tab) => {
      const change = site.set(tab, permission, decision);
      if (change.ok && decision !== 'granted') endCapture(tab, permission);
      return change;
    }),
  );
  mainIpc.handle('orvan-browser:typed-sign-in', (_, { origin, ...credentials }) => {
    parts.offerSignIn(origin, credentials);
    return { ok: true };
  });
  mainIpc.handle('orvan-browser:notification-settings-open', () => {
    const address = NOTIFICATION_SETTINGS[process.platform];
    if (address) void shell.system.openUrl(address);
    return { ok: Boolean(address), supported: Boolean(address) };
  });
}
