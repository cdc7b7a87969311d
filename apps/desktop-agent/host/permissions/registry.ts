// The capabilities that a web page can ask for, apart from notifications.
import type { MediaType } from '#shell/types/index.ts';

/**
 * What holds while nothing is saved. `ask`: the person is asked. `automatic`: refused without a question.
 * `chooser`: allowed, since choosing a device is the consent. `allow`: allowed.
 */
type Mode = 'ask' | 'automatic' | 'chooser' | 'allow';

export interface BrowserPermissionDefinition {
  readonly id: string;
  readonly label: string;
  readonly mode: Mode;
  /** Completes "This site wants to". */
  readonly description: string;
}

export interface PermissionDetails {
  readonly isMainFrame?: boolean;
  readonly mediaTypes?: readonly MediaType[];
  readonly filePath?: string;
  readonly isDirectory?: boolean;
  readonly fileAccessType?: 'readable' | 'writable';
}

const ROWS: readonly (readonly [id: string, label: string, mode: Mode, description: string])[] = [
  ['microphone', 'Microphone', 'ask', 'use your microphone'],
  ['camera', 'Camera', 'ask', 'use your camera'],
  ['clipboard-read', 'Clipboard', 'ask', 'read text and images from your clipboard'],
  ['geolocation', 'Location', 'ask', 'know your location'],
  ['speaker-selection', 'Audio output', 'ask', 'select an audio output device'],
  ['file-read', 'File access', 'ask', 'read the file or folder you selected'],
  ['file-write', 'File editing', 'ask', 'save changes to the file or folder you selected'],
  ['pointerLock', 'Pointer lock', 'ask', 'capture your pointer until you press Escape'],
  ['keyboardLock', 'Keyboard lock', 'ask', 'capture keyboard shortcuts while in fullscreen'],
  ['window-management', 'Window management', 'ask', 'see your displays and arrange windows'],
  ['idle-detection', 'Device activity', 'ask', 'know when you are using your device'],
  ['midi', 'MIDI devices', 'ask', 'communicate with MIDI devices'],
  ['midiSysex', 'Advanced MIDI', 'ask', 'send system messages to MIDI devices'],
  ['storage-access', 'Embedded content', 'automatic', 'use its saved cookies and data on this site'],
  [
    'top-level-storage-access',
    'Embedded site data',
    'automatic',
    'allow embedded content to use its saved cookies and data',
  ],
  ['persistent-storage', 'Persistent storage', 'automatic', 'keep its saved data from automatic eviction'],
  ['local-fonts', 'Local fonts', 'ask', 'see the fonts installed on your device'],
  ['camera-pan-tilt-zoom', 'Camera movement', 'ask', 'move and zoom your camera'],
  ['captured-surface-control', 'Shared screen controls', 'ask', 'control the screen or tab you are sharing'],
  ['local-network-access', 'Local network', 'ask', 'connect to devices on your local network'],
  ['local-network', 'Local network devices', 'ask', 'connect to devices on your local network'],
  ['loopback-network', 'Local applications', 'ask', 'connect to applications running on your device'],
  ['ar', 'Augmented reality', 'ask', 'use augmented reality'],
  ['vr', 'Virtual reality', 'ask', 'use virtual reality'],
  ['hand-tracking', 'Hand tracking', 'ask', 'track your hand movements'],
  ['web-printing', 'Printing', 'ask', 'use a printer'],
  ['web-app-installation', 'App installation', 'ask', 'install a web app'],
  [
    'auto-picture-in-picture',
    'Automatic picture-in-picture',
    'ask',
    'open video in picture-in-picture automatically',
  ],
  ['nfc', 'NFC devices', 'ask', 'communicate with NFC devices'],
  ['smart-card', 'Smart cards', 'ask', 'use a smart card'],
  ['usb', 'USB devices', 'chooser', 'connect to a USB device you choose'],
  ['hid', 'HID devices', 'chooser', 'connect to an HID device you choose'],
  ['serial', 'Serial ports', 'chooser', 'connect to a serial port you choose'],
  ['bluetooth', 'Bluetooth devices', 'chooser', 'connect to a Bluetooth device you choose'],
  ['bluetooth-scanning', 'Bluetooth scanning', 'ask', 'scan for nearby Bluetooth devices'],
  ['mediaKeySystem', 'Protected content', 'allow', 'play protected content'],
  ['sensors', 'Motion sensors', 'allow', 'use motion sensors'],
  ['screen-wake-lock', 'Screen wake lock', 'allow', 'keep your screen awake'],
  ['background-sync', 'Background sync', 'allow', 'finish syncing data in the background'],
  ['background-fetch', 'Background downloads', 'allow', 'finish downloads in the background'],
  ['payment-handler', 'Payment handlers', 'allow', 'register a payment handler'],
];

/** What holds for each capability until the person decides, in the order of the site settings. */
export const browserPermissionDefaults: ReadonlyMap<string, BrowserPermissionDefinition> = new Map(
  ROWS.map(([id, label, mode, description]) => [id, Object.freeze({ id, label, mode, description })]),
);

/** The capabilities that one of the engine's permissions stands for. None means that it is refused. */
export function browserPermissionKeys(
  name: string,
  details: PermissionDetails,
): BrowserPermissionDefinition[] {
  return idsOf(name, details).flatMap((id) => browserPermissionDefaults.get(id) ?? []);
}

function idsOf(name: string, { mediaTypes = [], filePath, fileAccessType }: PermissionDetails): string[] {
  if (name === 'media') return deviceKindsOf(mediaTypes);
  if (name !== 'fileSystem') return [name === 'pointer-lock' ? 'pointerLock' : name];
  return filePath && fileAccessType ? [fileAccessType === 'readable' ? 'file-read' : 'file-write'] : [];
}

export function deviceKindsOf(mediaTypes: readonly MediaType[]): ('microphone' | 'camera')[] {
  return [...new Set(mediaTypes)].map((type) => (type === 'audio' ? 'microphone' : 'camera'));
}

/** The origin that a request is judged by. Empty for an opaque one: a sandboxed frame never borrows its embedder's. */
export function browserPermissionOrigin(url: string): string {
  const origin = URL.parse(url)?.origin ?? 'null';
  return origin === 'null' ? '' : origin;
}
