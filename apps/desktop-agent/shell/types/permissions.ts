import type { Off } from './events.ts';
import type { Frame } from './frame.ts';
import type { PageView } from './view.ts';

/** What the pages of a partition may do. One answerer for each; without one the answer is no. */
export interface Permissions {
  /** What pages are told when they only look up a permission. Answer at once. */
  answerCheck(answer: (check: PermissionRequest) => boolean): Off;
  /** A page wants to use something; it waits for the answer. */
  answerRequest(answer: (request: PermissionRequest) => boolean | Promise<boolean>): Off;
  /** Ends what a yes to `notifications` began: the engine remembers that for the origin, in every partition. */
  revokeNotifications(origin: string): Promise<void>;
  /** Ends what pages of an origin hear or see by this device, in every partition. They may ask anew. */
  endCapture(device: CaptureDevice, origin: string): Promise<void>;
  /** A page wants one device; the answer is its id, or empty. Only for an engine that leaves the choice to the host. */
  answerDeviceChoice(answer: (request: DeviceRequest) => Promise<string>): Off;
  /** A Bluetooth device wants to be paired. Only for an engine that leaves this to the host. */
  answerBluetoothPairing(answer: (request: PairingRequest) => Promise<PairingAnswer>): Off;
  /** A server or proxy asks for a name and a password. */
  answerSignIn(
    answer: (request: SignInRequest) => Credentials | undefined | Promise<Credentials | undefined>,
  ): Off;
  /** A page wants files. While nobody answers, the application's own open dialog is shown. */
  answerFileChooser(
    answer: (request: FileChooserRequest) => readonly string[] | Promise<readonly string[]>,
  ): Off;
}

/**
 * Names as web pages know them. Some engines refuse a few of them by themselves; those requests never arrive here.
 */
export type PermissionName =
  | 'clipboard-read'
  | 'clipboard-sanitized-write'
  | 'display-capture'
  | 'fullscreen'
  | 'geolocation'
  /** A yes opens the engine's own chooser, which doesn't name the site. */
  | 'hid'
  | 'idle-detection'
  | 'local-fonts'
  | 'media'
  | 'notifications'
  | 'open-external'
  | 'pointer-lock'
  | 'screen-wake-lock'
  | 'storage-access'
  | 'window-management';

export interface PermissionRequest {
  readonly permission: PermissionName;
  readonly view: PageView | undefined;
  readonly frame: Frame | undefined;
  readonly origin: string;
  /** The address that asks, or for `open-external` the one to be opened. */
  readonly url: string;
  /** For `media`. A yes opens these and no others. */
  readonly mediaTypes: readonly MediaType[];
}

export type MediaType = 'audio' | 'video';

export type CaptureDevice = 'microphone' | 'camera';

export interface DeviceRequest {
  readonly kind: 'usb' | 'hid' | 'serial' | 'bluetooth';
  readonly frame: Frame;
  /** Those that are there now. */
  devices(): readonly { readonly id: string; readonly name: string }[];
}

export interface PairingRequest {
  readonly frame: Frame;
  readonly deviceId: string;
  readonly pairingKind: 'confirm' | 'confirmPin' | 'providePin';
  /** For `confirmPin`: the one to compare. */
  readonly pin?: string;
}

export interface PairingAnswer {
  readonly confirmed: boolean;
  /** For `providePin`. */
  readonly pin?: string;
}

export interface SignInRequest {
  readonly view: PageView | undefined;
  readonly url: string;
  readonly realm: string;
  readonly scheme: string;
  readonly proxy: boolean;
}

export interface Credentials {
  readonly username: string;
  readonly password: string;
}

export interface FileChooserRequest {
  readonly view: PageView;
  readonly frame: Frame | undefined;
  readonly multiple: boolean;
  /** As in the page's `accept` attribute. */
  readonly accept: readonly string[];
}
