// The operating system's own consent to camera, microphone and location, which follows a site's permission.
import type { Decision } from '#shared/permissions/decisions.ts';
import type { Dialogs, MediaType, ShellWindow } from '#shell/types/index.ts';
import type { Tab } from '../tabs/contract.ts';
import { type GetContext, isSamePlace } from './page-context.ts';
import { deviceKindsOf } from './registry.ts';

const MAC_PRIVACY = 'x-apple.systempreferences:com.apple.preference.security?Privacy_';
const DEVICE_SETTINGS = {
  darwin: { microphone: `${MAC_PRIVACY}Microphone`, camera: `${MAC_PRIVACY}Camera` },
  win32: { microphone: 'ms-settings:privacy-microphone', camera: 'ms-settings:privacy-webcam' },
};

type DeviceKind = 'microphone' | 'camera';
type SystemState = 'not-determined' | 'granted' | 'denied' | 'disabled' | 'restricted';

export interface MediaAccess {
  getStatus(kind: DeviceKind): SystemState;
  ask(kind: DeviceKind): Promise<boolean>;
}

export interface LocationBinding {
  getState(): SystemState;
  requestAuthorization(): Promise<SystemState>;
}

export interface NativeMedia {
  /** `default` while macOS has not been asked. */
  state(types: readonly MediaType[]): Decision;
  /** With a tab, a block of the system's is explained to the person. */
  request(types: readonly MediaType[], tab?: Tab): Promise<boolean>;
}

interface SystemParts {
  readonly platform: NodeJS.Platform;
  readonly dialogs: Pick<Dialogs, 'message'>;
  readonly openUrl: (url: string) => Promise<unknown>;
  readonly getContext: GetContext;
}

/**
 * Asks the system for the microphone and the camera. Without `access` the engine deals with it by itself, when it opens
 * a device.
 */
export function createBrowserNativeMedia(
  parts: SystemParts & { readonly access?: MediaAccess },
): NativeMedia {
  const { platform, getContext } = parts;
  const settings = platform === 'darwin' || platform === 'win32' ? DEVICE_SETTINGS[platform] : undefined;
  const access = settings && parts.access;

  function statusOf(kind: DeviceKind): SystemState | 'unknown' {
    try {
      return access ? access.getStatus(kind) : 'granted';
    } catch {
      return 'unknown';
    }
  }

  function state(types: readonly MediaType[]): Decision {
    const open = deviceKindsOf(types)
      .map(statusOf)
      .filter((status) => status !== 'granted');
    if (open.length === 0) return types.length > 0 ? 'granted' : 'denied';
    return platform === 'darwin' && open.every((status) => status === 'not-determined')
      ? 'default'
      : 'denied';
  }

  async function recover(blocked: readonly DeviceKind[], tab: Tab): Promise<void> {
    const context = getContext(tab);
    if (!settings || !context?.active || blocked.length === 0) return;
    const kind = blocked.includes('microphone') ? 'microphone' : 'camera';
    const wantsSettings = await offerSettings(parts, context.owner, 'Open Settings', {
      title: 'Device access',
      message: `Allow ${kind} access in system settings`,
      detail: `Your site permission is separate from your computer's privacy settings. Allow this app to use your ${kind}, then try the website again.`,
    });
    if (wantsSettings && isSamePlace(context, getContext(tab))) await parts.openUrl(settings[kind]);
  }

  async function request(types: readonly MediaType[], tab?: Tab): Promise<boolean> {
    const kinds = deviceKindsOf(types);
    if (state(types) === 'denied') {
      if (tab)
        await recover(
          kinds.filter((kind) => ['denied', 'restricted'].includes(statusOf(kind))),
          tab,
        );
      return false;
    }
    for (const kind of kinds)
      if (statusOf(kind) !== 'granted' && !(await access?.ask(kind).catch(() => false))) return false;
    return state(types) === 'granted';
  }

  return Object.freeze({ state, request });
}

/** Asks the system for the location, which only macOS wants. Requests that come meanwhile share the answer. */
export function createNativeLocationPermission(
  parts: SystemParts & { readonly loadBinding: () => LocationBinding },
): (tab: Tab) => Promise<boolean> {
  let running: Promise<boolean> | undefined;

  async function ask(tab: Tab): Promise<boolean> {
    const binding = parts.loadBinding();
    const state = binding.getState();
    // A refusal given just now needs no second dialog.
    if (state === 'not-determined') return (await binding.requestAuthorization()) === 'granted';
    const window = parts.getContext(tab)?.owner;
    if (!window || !['denied', 'disabled', 'restricted'].includes(state)) return state === 'granted';
    const wantsSettings = await offerSettings(parts, window, 'Open Location Settings', {
      title: 'Location access',
      message:
        state === 'restricted'
          ? 'macOS is restricting location access.'
          : 'macOS location access is turned off.',
      detail:
        'Allow location for this app in System Settings → Privacy & Security → Location Services, then try the website again.',
    });
    if (wantsSettings) await parts.openUrl(`${MAC_PRIVACY}LocationServices`);
    return false;
  }

  return async (tab) => {
    if (parts.platform !== 'darwin') return true;
    running ??= ask(tab)
      .catch(() => {
        console.error('[Orvanta] The native location permission helper is unavailable.');
        return false;
      })
      .finally(() => {
        running = undefined;
      });
    return running;
  };
}

async function offerSettings(
  { dialogs }: SystemParts,
  window: ShellWindow,
  button: string,
  words: { readonly title: string; readonly message: string; readonly detail: string },
): Promise<boolean> {
  const buttons = [button, 'Cancel'];
  const answer = await dialogs.message({
    ...words,
    window,
    kind: 'info',
    buttons,
    defaultButton: 1,
    cancelButton: 1,
  });
  return answer.button === 0;
}
