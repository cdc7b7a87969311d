// Casting as the UI and the menu see it: receivers, what can be cast to them, and one cast at a time.
import { setImmediate as nextTurn } from 'node:timers/promises';

import type {
  CastChoice,
  CastDevice,
  CastPanelData,
  CastSources,
  CastStart,
  CastState,
  DeviceCastRequest,
} from '#shared/casting/contract.ts';
import { isOneOf, membersOf } from '#shared/checks.ts';
import type { Dialogs, Menus, System } from '#shell/types/index.ts';
import { type ControllerParts, createCastController } from './cast-controller.ts';
import { buildCastMenuTemplate } from './cast-menu.ts';
import { createDeviceConnector } from './connect-device.ts';
import type { CastDiscovery } from './receivers/cast-discovery.ts';

const MAC_PRIVACY = 'x-apple.systempreferences:com.apple.preference.security?Privacy_';
const MAC_SCREEN_RECORDING_SETTINGS = `${MAC_PRIVACY}ScreenCapture`;
const MAC_LOCAL_NETWORK_SETTINGS = `${MAC_PRIVACY}LocalNetwork`;
const DISCOVERY_FIRST_SCAN_MS = 1_200;
const NO_SOURCES: CastSources = Object.freeze({ screens: [], windows: [] });
const NO_DEVICE = 'That device is no longer available.';

export interface CastServiceParts extends Omit<ControllerParts, 'connectDevice' | 'onEnded'> {
  readonly discovery: CastDiscovery;
  readonly connectDevice?: ControllerParts['connectDevice'];
  readonly dialogs: Pick<Dialogs, 'message'>;
  readonly menus: Pick<Menus, 'popup'>;
  readonly system: Pick<System, 'openUrl'>;
  readonly platform: NodeJS.Platform;
  /** What macOS says of screen recording. This engine can't tell, and asks the person by itself. */
  readonly getScreenAccess?: () => string;
  readonly publish: (state: CastState) => void;
  readonly restart: () => Promise<unknown>;
}

export type CastService = ReturnType<typeof createBrowserCastService>;

export function createBrowserCastService(parts: CastServiceParts) {
  const { discovery, dialogs, system, platform, getWindow } = parts;
  const isMac = platform === 'darwin';
  const controller = createCastController({
    ...parts,
    connectDevice: parts.connectDevice ?? createDeviceConnector({ discovery }),
    onEnded: (detail) => tell('Casting has ended', detail),
  });
  const unsubscribe = controller.subscribe(parts.publish);
  let selected: CastChoice = { kind: 'tab' };
  let activeDeviceId: string | null = null;
  let connecting: object | undefined;
  let hasOpenedMenu = false;
  let disposed = false;

  const reportError = (detail: string) => tell('Casting could not start', detail);

  function tell(message: string, detail: string): void {
    const window = getWindow();
    if (!window || window.state.closed) return;
    dialogs.message({ window, kind: 'warning', message, detail, buttons: ['OK'] }).catch(() => {});
  }

  function screenAccess(): string {
    try {
      return (isMac && parts.getScreenAccess?.()) || 'granted';
    } catch {
      return 'granted';
    }
  }

  const findDevice = (id: unknown) => discovery.getDevices().find((device) => device.id === id);
  const listSources = async (access: string) => (access === 'denied' ? NO_SOURCES : controller.listSources());

  async function getPanelData({ includeSources = false } = {}): Promise<CastPanelData> {
    const devices = await discovery.scan(DISCOVERY_FIRST_SCAN_MS);
    const access = screenAccess();
    const sources = includeSources ? await listSources(access) : undefined;
    const state = controller.getState();
    return {
      devices: devices.map(({ id, name }) => ({ id, name })),
      discoveryFailed: discovery.getLastError() !== null,
      state,
      activeDeviceId: state.casting ? activeDeviceId : null,
      connecting: connecting !== undefined,
      tabAvailable: parts.resolveTab() !== undefined,
      screenAccess: access,
      ...(sources && { sources }),
    };
  }

  async function select(choice: CastChoice & { readonly device: CastDevice }): Promise<CastStart> {
    if (!findDevice(choice.device.id)) return { ok: false, error: NO_DEVICE };
    const attempt = {};
    const previous = activeDeviceId;
    connecting = attempt;
    activeDeviceId = choice.device.id;
    try {
      const result = await controller.start(choice);
      if (!result.ok && connecting === attempt)
        activeDeviceId = controller.getState().casting ? previous : null;
      return result;
    } finally {
      if (connecting === attempt) connecting = undefined;
    }
  }

  /** Starts a cast for the panel, which shows a failure by itself. */
  async function startDeviceCast(request: DeviceCastRequest | undefined): Promise<CastStart> {
    const { kind, deviceId, sourceId } = membersOf(request);
    const isValid =
      isOneOf(kind, ['tab', 'screen', 'window'] as const) &&
      typeof deviceId === 'string' &&
      (kind === 'tab' || typeof sourceId === 'string');
    if (disposed || !isValid) return { ok: false, error: 'Choose a device and an available source.' };
    const device = findDevice(deviceId);
    if (!device) return { ok: false, error: `${NO_DEVICE} Refresh the device list and try again.` };
    const { id, name } = device;
    return select({ kind, ...(typeof sourceId === 'string' && { sourceId }), device: { id, name } });
  }

  async function selectInMenu(choice: CastChoice & { readonly device: CastDevice }): Promise<void> {
    const result = await select(choice);
    if (!result.ok && !result.cancelled) reportError(result.error);
  }

  async function offerScreenRecordingSettings(): Promise<void> {
    const window = getWindow();
    if (!window || window.state.closed) return;
    const { button } = await dialogs.message({
      window,
      kind: 'info',
      message: 'Screen recording is turned off for this app',
      detail:
        'To cast your screen or a window, turn it on in System Settings → Privacy & Security → Screen & System Audio Recording, then choose Relaunch so macOS applies it. Your tabs come back. Casting a tab works without it.',
      buttons: ['Open System Settings', 'Relaunch Orvanta', 'Cancel'],
      defaultButton: 0,
      cancelButton: 2,
    });
    if (button === 1) {
      controller.stop();
      await nextTurn();
      await parts.restart();
    }
    if (button === 0 && !(await system.openUrl(MAC_SCREEN_RECORDING_SETTINGS)).ok)
      reportError(
        'System Settings could not be opened. Open Privacy & Security → Screen Recording yourself.',
      );
  }

  function findReceivers() {
    const search = discovery.scan(DISCOVERY_FIRST_SCAN_MS);
    const isFirst = !hasOpenedMenu;
    hasOpenedMenu = true;
    return isFirst ? search : discovery.getDevices();
  }

  function deviceHint(): string | undefined {
    if (discovery.getLastError() === null) return undefined;
    return isMac
      ? "Can't search for devices — allow Local Network access…"
      : "Can't search for devices on this network";
  }

  async function showMenu(): Promise<void> {
    const window = getWindow();
    if (disposed || !window || window.state.closed) return;
    const access = screenAccess();
    const devices = await findReceivers();
    const sources = await listSources(access);
    if (disposed || window.state.closed) return;
    const reopening = Promise.withResolvers<boolean>();
    const items = buildCastMenuTemplate({
      state: controller.getState(),
      tabAvailable: parts.resolveTab() !== undefined,
      sources,
      devices,
      deviceHint: deviceHint(),
      screenAccess: access,
      selected,
      onSourceSelect(choice) {
        selected = choice;
        reopening.resolve(true);
      },
      onSelect: (choice) => void selectInMenu(choice),
      onStop: controller.stop,
      onScreenAccessHelp: () => void offerScreenRecordingSettings(),
      onDeviceHelp: () => void (isMac && system.openUrl(MAC_LOCAL_NETWORK_SETTINGS)),
    });
    await parts.menus.popup(items, { window });
    reopening.resolve(false);
    // Choosing a source is half the way: the receivers are in the same menu.
    if (await reopening.promise) await showMenu();
  }

  return Object.freeze({
    getState: controller.getState,
    getPanelData,
    startDeviceCast,
    offerScreenRecordingSettings,
    showMenu,
    stop: controller.stop,
    dispose() {
      disposed = true;
      controller.stop();
      unsubscribe();
    },
  });
}
