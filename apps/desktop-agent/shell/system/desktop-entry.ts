/** What Linux desktops know a program by: it starts the application the way it was started now. */
export function desktopEntry(
  name: string,
  more: Readonly<Record<string, string>> = {},
  /** What the desktop puts after the command, such as `%U` for the addresses to open. */
  opened = '',
): string {
  // Some desktops take the first word as it stands, so it must never be a quoted one.
  const command = ['env', ...launchCommand().map(quote), ...(opened ? [opened] : [])].join(' ');
  // Once the program is gone, the desktop passes over the entry.
  const TryExec = process.execPath;
  const fields = { Type: 'Application', Name: name, Exec: command, TryExec, Terminal: 'false', ...more };
  const lines = Object.entries(fields).map(([key, value]) => `${key}=${value}\n`);
  return `[Desktop Entry]\n${lines.join('')}`;
}

/** The name of its file, in whichever folder it lies. */
export function desktopEntryName(name: string): string {
  return `${name.toLowerCase().replaceAll(/[^a-z0-9]+/g, '-')}.desktop`;
}

/** Starts the application anew, without what this launch was asked to open. */
export function launchCommand(): string[] {
  return [process.execPath, ...process.execArgv, ...process.argv.slice(1, 2)];
}

/** Whether a word needs no quotes. The simplest of the desktops' openers takes them for part of the word. */
export function isPlainWord(word: string): boolean {
  return /^[\p{L}\p{M}\p{N}_/.,:=@+-]+$/u.test(word);
}

/** A word as a shell reads it. */
export function shellWord(word: string): string {
  return isPlainWord(word) ? word : `'${word.replaceAll("'", "'\\''")}'`;
}

function quote(word: string): string {
  if (isPlainWord(word)) return word;
  return `"${word.replaceAll(/["`$\\]/g, '\\\\$&').replaceAll('%', '%%')}"`;
}
