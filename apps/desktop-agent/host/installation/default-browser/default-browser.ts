import { release } from 'node:os';
import type { DefaultBrowserChange } from '#shared/installation/contract.ts';
import type { DefaultBrowserStatus } from '#shared/processes/messages.ts';
import type { RegistrationScope } from './windows-default-browser.ts';

/** The kinds of links of the web. The application is the default browser when both open in it. */
export const WEB_PROTOCOLS = ['http', 'https'] as const;

export type WebProtocol = (typeof WEB_PROTOCOLS)[number];

/** Whether links of a kind open in the application. Null when it cannot be told. */
export type IsProtocolDefault = (protocol: WebProtocol) => Promise<boolean | null>;

export interface DefaultBrowserController {
  status(): Promise<DefaultBrowserStatus>;
  makeDefault(): Promise<DefaultBrowserChange>;
}

export interface DefaultBrowserParts {
  readonly platform: NodeJS.Platform;
  readonly packaged: boolean;
  readonly brandName: string;
  /** Under which Windows knows it. */
  readonly applicationName?: string;
  readonly osRelease?: string;
  /** True when the page of the system's settings has opened. */
  readonly openSystemSettings: (address: string) => Promise<boolean>;
  readonly isMacProtocolDefault: IsProtocolDefault;
  readonly requestMacDefault: () => Promise<MacAnswer>;
  readonly isWindowsProtocolDefault: IsProtocolDefault;
  /** True when the system accepted it. */
  readonly registerWindowsProtocol: (protocol: WebProtocol) => Promise<boolean>;
  readonly getWindowsRegistrationScope: (applicationName: string) => Promise<RegistrationScope>;
  /** Undefined where the desktop has no such setting. */
  readonly linux?: {
    readonly isProtocolDefault: IsProtocolDefault;
    readonly requestDefault: () => Promise<unknown>;
  };
}

export type MacAnswer = 'completed' | 'notChanged' | 'unavailable';

/** Whether web links open in the application, and asking the system to have it so. Never fails. */
export function createDefaultBrowserController(parts: DefaultBrowserParts): DefaultBrowserController {
  const { platform, packaged, brandName, applicationName = brandName, linux } = parts;
  const isMac = platform === 'darwin';
  const isWindows = platform === 'win32';

  async function status(): Promise<DefaultBrowserStatus> {
    if (!isMac && !isWindows && !linux)
      return unavailable('Default browser setup is not supported on this system.');
    // It could not be started by a link.
    if (isMac && !packaged) return unavailable(`Install ${brandName} to make it your default browser.`);

    const answers: (boolean | null)[] = await Promise.all(WEB_PROTOCOLS.map(isProtocolDefault)).catch(() => [
      null,
    ]);
    if (answers.includes(null))
      return available(null, 'Could not verify your default browser. We’ll check again.');
    if (!answers.includes(false)) return available(true, `Web links open in ${brandName}.`);
    if (isWindows && !packaged)
      return available(false, 'Complete setup in your system default-app settings.');
    // A Linux desktop on which nothing was chosen may open them here all the same.
    if (linux) return available(false, `Web links are not set to open in ${brandName}.`);
    return available(false, 'Web links currently open in another browser.');
  }

  async function isProtocolDefault(protocol: WebProtocol): Promise<boolean | null> {
    if (linux) return linux.isProtocolDefault(protocol);
    if (!packaged) return false;
    return isMac ? parts.isMacProtocolDefault(protocol) : parts.isWindowsProtocolDefault(protocol);
  }

  async function makeDefault(): Promise<DefaultBrowserChange> {
    const before = await status();
    if (isMac && !packaged) {
      const reason = 'The development app cannot receive web links when it is closed.';
      return { ...before, ok: false, pending: false, message: `${before.message} ${reason}` };
    }
    if (!before.available || before.isDefault) return before;
    if (isWindows) return makeWindowsDefault();
    if (linux) {
      await linux.requestDefault();
      return changed('Default apps');
    }
    const answer = await parts.requestMacDefault().catch(() => 'unavailable');
    const message = answer === 'notChanged' ? 'Your default browser wasn’t changed.' : undefined;
    const major = Number.parseInt(parts.osRelease ?? release(), 10);
    return changed(major < 22 ? 'General' : 'Desktop & Dock', message);
  }

  /** Tells how it went once the system has done or refused it by itself. */
  async function changed(
    pane: string,
    message = `Couldn’t change it. Choose ${brandName} in ${pane} settings.`,
  ): Promise<DefaultBrowserChange> {
    const after = await status();
    return after.isDefault ? after : { ...after, ok: false, pending: false, settingsOpened: false, message };
  }

  /**
   * Asks to be the default browser on Windows, which leaves the choice to the person: it only opens the place for it.
   */
  async function makeWindowsDefault(): Promise<DefaultBrowserChange> {
    const accepted = await Promise.all(WEB_PROTOCOLS.map(parts.registerWindowsProtocol)).catch(() => [false]);
    const after = await status();
    if (after.isDefault) return after;
    const settingsUrl = settingsUrlFor(
      await parts.getWindowsRegistrationScope(applicationName),
      applicationName,
    );
    const opened = await parts.openSystemSettings(settingsUrl).catch(() => false);
    return {
      ...after,
      ok: opened,
      pending: opened,
      registrationAccepted: !accepted.includes(false),
      settingsOpened: opened,
      settingsUrl,
      message: opened
        ? `In system settings, go to Default apps and choose ${brandName}. This status will update automatically.`
        : `Could not open system settings. Try again, or open Default apps and choose ${brandName}.`,
    };
  }

  return Object.freeze({ status, makeDefault });
}

/** The page of Windows' settings: the application's own when it is registered. */
export function settingsUrlFor(scope: RegistrationScope, applicationName: string): string {
  const parameter = { user: 'registeredAppUser', machine: 'registeredAppMachine', '': '' }[scope];
  const query = parameter && `?${parameter}=${encodeURIComponent(applicationName)}`;
  return `ms-settings:defaultapps${query}`;
}

function available(isDefault: boolean | null, message: string): DefaultBrowserStatus {
  return { ok: true, available: true, isDefault, message };
}

function unavailable(message: string): DefaultBrowserStatus {
  return { ok: true, available: false, isDefault: false, message };
}
