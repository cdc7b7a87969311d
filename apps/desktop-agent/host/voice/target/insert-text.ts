// Puts dictated text into the field that the person was typing in, and sends it when they say so.
import { BRAND_NAME } from '#shared/brand-config.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { Insertion } from '#shared/voice/overlay.ts';
import type { PageView } from '#shell/types/index.ts';
import type { VoiceSessions } from '../overlay/sessions.ts';
import { lacksAccessibility, type RunAppleScript } from './apple-script.ts';
import type { VoiceDictationTarget } from './dictation-target.ts';

/**
 * What both scripts begin with: the other application comes to the front, and the field gets the keyboard by
 * a click.
 */
const BRING_TO_FRONT = `
    tell application "System Events"
      set frontmost of (first application process whose unix id is targetPid) to true
      delay 0.2
      if refocus then
        click at {pointX, pointY}
        delay 0.12
      end if`;

const PASTE = `
on run argv
  set dictatedText to item 1 of argv
  set targetPid to (item 2 of argv) as integer
  set pointX to (item 3 of argv) as integer
  set pointY to (item 4 of argv) as integer
  set refocus to (item 5 of argv) is "true"
  set savedClipboard to (the clipboard as record)
  try
    set the clipboard to dictatedText${BRING_TO_FRONT}
      keystroke "v" using command down
    end tell
    delay 0.35
  on error failureText number failureNumber
    set the clipboard to savedClipboard
    error failureText number failureNumber
  end try
  set the clipboard to savedClipboard
  return "ok"
end run`;

const PRESS_RETURN = `
on run argv
  set targetPid to (item 1 of argv) as integer
  set pointX to (item 2 of argv) as integer
  set pointY to (item 3 of argv) as integer
  set refocus to (item 4 of argv) is "true"${BRING_TO_FRONT}
      key code 36
    end tell
  return "ok"
end run`;

export interface InsertParts {
  readonly sessions: Pick<VoiceSessions, 'target' | 'stepAside'>;
  readonly runAppleScript: RunAppleScript;
  readonly dictationAvailable: () => boolean;
  /** The page is the one shown in the window that owns it. */
  readonly isSelected: (page: PageView) => boolean;
  readonly appName: string;
}

export function createTextInsertion(parts: InsertParts) {
  const { sessions, dictationAvailable } = parts;
  const failed = (error: string): Insertion => ({ ok: false, error });

  async function insertVoiceText(dictated: string): Promise<Insertion> {
    const text = dictated.trim();
    if (!text) return failed('There is no dictated text to insert.');
    const { target } = sessions;
    if (target?.fieldTarget) {
      const { page, insert } = target.fieldTarget;
      if (!parts.isSelected(page))
        return failed('The original editor is no longer selected. Select it and record again.');
      const { ok } = await insert(text).catch(() => ({ ok: false }));
      if (ok) return { ok: true, targetName: BRAND_NAME };
      return failed(
        'The original field changed or could not accept the text. Your transcript is available here; select the field and try again.',
      );
    }
    if (!dictationAvailable()) return failed('Cross-app dictation is disabled or unavailable.');
    if (!target) return failed('Select a text field in another app, then reopen Dictate here.');
    return act(target, PASTE, [text], 'Select its text field and reopen Dictate here.');
  }

  async function submitVoiceText(): Promise<Insertion> {
    const { target } = sessions;
    if (target?.fieldTarget)
      return failed('Review the dictated text and use the website’s Send control when ready.');
    if (!dictationAvailable()) return failed('Cross-app dictation is disabled or unavailable.');
    if (!target) return failed('Select a message field in another app, then reopen Dictate here.');
    return act(target, PRESS_RETURN, [], 'Select its message field and reopen Dictate here.');
  }

  async function act(
    { pid, name, refocusPoint }: VoiceDictationTarget,
    script: string,
    texts: readonly string[],
    advice: string,
  ): Promise<Insertion> {
    await sessions.stepAside();
    const { x, y } = refocusPoint ?? { x: 0, y: 0 };
    try {
      await parts.runAppleScript(script, [...texts, ...[pid, x, y, refocusPoint !== undefined].map(String)]);
      return { ok: true, targetName: name };
    } catch (error) {
      if (lacksAccessibility(errorMessage(error)))
        return failed(
          `Allow ${parts.appName} in System Settings → Privacy & Security → Accessibility, then try again.`,
        );
      return failed(`${name || 'The previous app'} is no longer available. ${advice}`);
    }
  }

  return Object.freeze({ insertVoiceText, submitVoiceText });
}

export type TextInsertion = ReturnType<typeof createTextInsertion>;
