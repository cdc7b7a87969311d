const FILES = /\n\nAttached: (.+)$/;
const BETWEEN = ' · ';

/** A question as its conversation shows it: with the names of the files that came along. */
export function askedText(text: string, files: readonly { filename: string }[] = []): string {
  if (files.length === 0) return text;
  const names = files.map(({ filename }) => filename).join(BETWEEN);
  return `${text || 'Review these attached files.'}\n\nAttached: ${names}`;
}

/** What was typed of such a question, and the names of its files. */
export function typedText(asked: string): { text: string; names: readonly string[] } {
  return { text: asked.replace(FILES, ''), names: FILES.exec(asked)?.[1]?.split(BETWEEN) ?? [] };
}

/** Whether this question of a conversation is what was typed, with files or without. */
export const isAskedAs = (asked: string, typed: string | undefined): boolean =>
  asked === typed || typedText(asked).text === typed;
