import { errorMessage } from '#shared/coded-error.ts';
import type { PageView, Point } from '#shell/types/index.ts';
import { hostLog } from '../../app/host-log.ts';
import type { RunAppleScript } from './apple-script.ts';

/** A field of a web page in one of our own tabs, as the writing assistant hands it over. */
export interface PageField {
  readonly page: PageView;
  /** Puts the text where the caret was. */
  insert(text: string): Promise<{ readonly ok: boolean }>;
}

/** The application that gets dictated text. */
export interface VoiceDictationTarget {
  readonly pid: number;
  /** As the person knows it. */
  readonly name: string;
  readonly fieldTarget?: PageField;
  /** Clicked before the text is inserted. */
  readonly refocusPoint?: Point | undefined;
}

const FRONTMOST_APPLICATION = `
on run
  tell application "System Events"
    set frontProcess to first application process whose frontmost is true
    return ((unix id of frontProcess) as text) & linefeed & (name of frontProcess)
  end tell
end run`;

export function createTargetCapture(parts: {
  readonly crossAppDictationAvailable: boolean;
  readonly runAppleScript: RunAppleScript;
  /** One of our windows with tabs has the keyboard. */
  readonly isWorkspaceFocused: () => boolean;
}): () => Promise<VoiceDictationTarget | undefined> {
  return async function captureVoiceOverlayTarget() {
    if (!parts.crossAppDictationAvailable) return undefined;
    const allowCurrentApp = parts.isWorkspaceFocused();
    const answer = await parts.runAppleScript(FRONTMOST_APPLICATION).catch((error: unknown) => {
      hostLog.warn(`Could not identify the dictation target app: ${errorMessage(error)}`);
      return '';
    });
    const [pid, ...name] = answer.split(/\r?\n/);
    const target = resolveDictationTarget({
      pid: Number(pid),
      name: name.join(' ').trim(),
      currentPid: process.pid,
      allowCurrentApp,
    });
    if (!target) hostLog.info('No eligible dictation target app was focused when Fn Space was pressed.');
    return target;
  };
}

export function resolveDictationTarget(found: {
  readonly pid: number;
  readonly name: string;
  readonly currentPid: number;
  readonly allowCurrentApp?: boolean;
}): VoiceDictationTarget | undefined {
  const { pid, name, currentPid, allowCurrentApp = false } = found;
  if (!Number.isInteger(pid) || pid <= 0 || (pid === currentPid && !allowCurrentApp)) return undefined;
  return { pid, name: name || 'the previous app' };
}
