// What macOS lets the application do, without asking the person. Node.js has no access to it, so a script looks.
import { execFile } from 'node:child_process';

export type AccessStatus = 'not-determined' | 'restricted' | 'denied' | 'granted' | 'unknown';

export interface MacAccess {
  /** Whether the application may watch keys and control others. */
  isTrustedForAccessibility(): Promise<boolean>;
  microphoneStatus(): Promise<AccessStatus>;
  screenStatus(): Promise<AccessStatus>;
}

const LIMIT_MS = 5_000;
const TRUSTED = 'ObjC.import("ApplicationServices"); $.AXIsProcessTrusted()';
const SCREEN = 'ObjC.import("CoreGraphics"); $.CGPreflightScreenCaptureAccess()';
const MICROPHONE =
  'ObjC.import("AVFoundation"); $.AVCaptureDevice.authorizationStatusForMediaType($.AVMediaTypeAudio)';
/** In the system's own order. */
const STATUSES: readonly AccessStatus[] = ['not-determined', 'restricted', 'denied', 'granted'];

export function createMacAccess(platform: NodeJS.Platform, look = runScript): MacAccess {
  const isMac = platform === 'darwin';
  return Object.freeze<MacAccess>({
    isTrustedForAccessibility: async () => isMac && isYes(await look(TRUSTED)),
    microphoneStatus: async () =>
      isMac ? (STATUSES[Number(await look(MICROPHONE))] ?? 'unknown') : 'unknown',
    // The system tells only a yes; that it was never asked shows when a picture is taken.
    screenStatus: async () => (isMac && isYes(await look(SCREEN)) ? 'granted' : 'unknown'),
  });
}

function isYes(answer: string): boolean {
  return answer === 'true' || answer === '1';
}

/** Runs a script and gives what it printed. Empty when it could not run. */
function runScript(script: string): Promise<string> {
  return new Promise((resolve) => {
    const args = ['-l', 'JavaScript', '-e', script];
    execFile('/usr/bin/osascript', args, { timeout: LIMIT_MS }, (error, output) =>
      resolve(error ? '' : output.trim()),
    );
  });
}
