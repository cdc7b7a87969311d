import { isFilledText, membersOf } from '#shared/checks.ts';
import { isValidCodexHandoff } from '../../../../page/results/recovery-actions.ts';

const LONGEST_FOLDER = 4096;
const WINDOWS_FOLDER = /^(?:[a-z]:[\\/]|\\\\[^\\/]+[\\/][^\\/]+)/i;
/** The signs that end a single-quoted text in PowerShell, the typographic ones as well. */
const POWERSHELL_QUOTES = /['\u2018-\u201B]/g;

/** What the user pastes into a terminal to go on with a coding task. Empty when the hand-off can't be trusted. */
export function codexResumeCommand(handoff: unknown, platform = 'darwin'): string {
  const { cwd, threadId } = membersOf(handoff);
  if (!isValidCodexHandoff(handoff) || !isFilledText(cwd, LONGEST_FOLDER) || /\p{Cc}/u.test(cwd)) return '';
  const resume = `codex resume ${threadId}`;
  if (platform !== 'win32')
    return cwd.startsWith('/') ? `cd '${cwd.replaceAll("'", "'\\''")}' && ${resume}` : '';
  if (!WINDOWS_FOLDER.test(cwd)) return '';
  return `Set-Location -LiteralPath '${cwd.replace(POWERSHELL_QUOTES, '$&$&')}'; if ($?) { ${resume} }`;
}
