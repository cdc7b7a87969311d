// Answers the engine's questions about permissions: each goes to the service that decides it.
import { isSecureWebOrigin } from '#shared/web/web-url.ts';
import type { Frame, PageView, Partition, PermissionRequest } from '#shell/types/index.ts';
import { browserPageAllowsHtmlFullscreen, type Tab } from '../tabs/contract.ts';
import type { DevicePermissions } from './devices.ts';
import type { LocationPermissions, NotificationPermissions } from './origin-permissions.ts';
import { createVisitMemory, pageOriginOf, watchDocument } from './page-context.ts';
import type { DisplayConsent } from './prompts.ts';
import { browserPermissionOrigin } from './registry.ts';
import type { SitePermissions } from './site-permissions.ts';
import type { NativeMedia } from './system-consent.ts';

export interface PermissionServices {
  readonly site: SitePermissions;
  readonly notifications: NotificationPermissions;
  readonly location: LocationPermissions;
}

interface HookParts extends PermissionServices {
  readonly tabOf: (view: PageView) => Tab | undefined;
  readonly devices: DevicePermissions;
  readonly returnToTab: (tab: Tab) => Promise<void>;
  readonly requestSystemLocation: (tab: Tab) => Promise<boolean>;
}

/** Decides what the websites of a partition may use. */
export function configureRemoteMediaSession({ permissions }: Partition, parts: HookParts): void {
  const { tabOf, site, notifications, location, devices } = parts;
  const refusedLocations = createVisitMemory<true>({ anyFrame: true });

  function check(asked: PermissionRequest): boolean {
    const { permission, origin } = asked;
    const tab = asked.view && tabOf(asked.view);
    if (!tab) return !asked.view && site.check(undefined, permission, origin);
    switch (permission) {
      case 'clipboard-sanitized-write':
        return browserClipboardWriteAllowed(tab, origin);
      case 'fullscreen':
        return browserPageAllowsHtmlFullscreen(tab) && isSecureWebOrigin(origin);
      case 'notifications':
        return notifications.state(tab, origin) === 'granted';
      case 'geolocation':
        return locationStateOf(parts, tab, origin) === 'granted';
      case 'display-capture':
        // Its consent is asked at each request.
        return isSecureWebOrigin(pageOriginOf(tab));
      default:
        return site.check(tab, permission, origin, detailsOf(asked));
    }
  }

  /**
   * Asks for the location. The engine repeats the request each time the page is shown again, also when our own question
   * had hidden it. A no therefore holds until the person does something in the page.
   */
  async function requestLocation(tab: Tab, asked: PermissionRequest): Promise<boolean> {
    const refused = refusedLocations(tab);
    const { origin } = asked;
    if (refused.has(origin)) return false;
    const isGranted = await askForLocation(tab, asked);
    if (!isGranted) {
      refused.set(origin, true);
      const off = tab.view.on('pressed', () => {
        refused.delete(origin);
        off();
      });
    }
    return isGranted;
  }

  async function askForLocation(tab: Tab, asked: PermissionRequest): Promise<boolean> {
    const { permission, origin } = asked;
    const details = detailsOf(asked);
    if (!tab.incognito) return location.request(tab, origin, details.isMainFrame);
    if (!(await site.request(tab, permission, origin, details))) return false;
    return (await parts.requestSystemLocation(tab)) && site.state(tab, permission, origin) !== 'denied';
  }

  async function request(asked: PermissionRequest): Promise<boolean> {
    const { permission, origin } = asked;
    const tab = asked.view && tabOf(asked.view);
    if (!tab || permission === 'clipboard-sanitized-write' || permission === 'fullscreen')
      return check(asked);
    // Pages ask for it by another way, which brings the picker.
    if (permission === 'display-capture') return false;
    const details = detailsOf(asked);
    if (!(await hasArrived(tab, details.isMainFrame))) return false;
    if (permission === 'notifications') return (await notifications.request(tab, origin)) === 'granted';
    if (permission === 'geolocation') return requestLocation(tab, asked);

    const isKnown = check(asked);
    if (!(await site.request(tab, permission, origin, details))) return false;
    if (permission === 'media') tab.resourceCaptureRequested = true;
    // The press on "Allow" has taken the keyboard. The engine frees the pointer when the page gets it back later, and lets
    // only a page that has it read the clipboard.
    if (!isKnown && (permission === 'pointer-lock' || permission === 'clipboard-read'))
      await parts.returnToTab(tab);
    return true;
  }

  permissions.answerCheck((asked) => orElse(false, () => check(asked)));
  permissions.answerRequest((asked) => request(asked).catch(() => false));
  permissions.answerDeviceChoice(devices.choose);
  if (process.platform !== 'darwin') permissions.answerBluetoothPairing(devices.pair);
}

export async function requestDisplayCapture(
  site: SitePermissions,
  tab: Tab,
  frame: Frame,
  consent: DisplayConsent,
): Promise<boolean> {
  const isGranted = await site.requestDisplayCapture(tab, frame.origin, !frame.parent, consent);
  if (isGranted) tab.resourceCaptureRequested = true;
  const stage = isGranted ? 'permission_granted' : 'permission_declined';
  console.info(JSON.stringify({ event: 'browser_display_capture', stage }));
  return isGranted;
}

/** Decides what the application's own pages may use: the microphone, and nothing else. */
export function configureFrontendMediaPermissions(
  { permissions }: Partition,
  parts: {
    readonly isTrusted: (view: PageView | undefined, origin: string) => boolean;
    readonly nativeMedia: NativeMedia;
  },
): void {
  const isTrustedAudioRequest = ({ permission, mediaTypes, view, origin }: PermissionRequest) =>
    permission === 'media' && mediaTypes.join() === 'audio' && parts.isTrusted(view, origin);
  permissions.answerCheck(isTrustedAudioRequest);
  permissions.answerRequest(
    (asked) => isTrustedAudioRequest(asked) && parts.nativeMedia.request(asked.mediaTypes),
  );
}

export function browserClipboardWriteAllowed(tab: Tab, origin: string): boolean {
  return (
    !tab.view.state.closed && [browserPermissionOrigin(origin), pageOriginOf(tab)].every(isSecureWebOrigin)
  );
}

export function locationStateOf({ site, location }: PermissionServices, tab: Tab, origin: string) {
  return tab.incognito ? site.state(tab, 'geolocation', origin) : location.state(tab, origin);
}

/**
 * Gives an answer that somebody waits for, or the refusal when a file of decisions can't be read or written.
 */
export function orElse<Answer>(refusal: Answer, answer: () => Answer): Answer {
  try {
    return answer();
  } catch (error) {
    console.warn('[Orvanta] The site permissions could not be read or saved.', error);
    return refusal;
  }
}

/**
 * Waits until the page is in front, for only then it may ask, and a new one may be quicker than its window. False when
 * the document has gone.
 */
async function hasArrived(tab: Tab, isMainFrame: boolean): Promise<boolean> {
  if (!tab.arrival) return true;
  using document = watchDocument(tab, isMainFrame);
  await tab.arrival.promise;
  return !document.signal.aborted;
}

function detailsOf({ frame, mediaTypes }: PermissionRequest) {
  return { isMainFrame: frame !== undefined && !frame.parent, mediaTypes };
}
