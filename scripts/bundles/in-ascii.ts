import type { OutputFile } from 'esbuild';

/**
 * A script in ASCII alone. With one other character in it, Node and the engine keep the whole script twice as wide. The
 * bundler escapes them in texts; what is left stands in regular expressions and comments, and in raw texts, which
 * become ordinary ones. A raw text with values in it is the source of a regular expression, where the escape means the
 * character, too.
 */
export function inAscii(file: OutputFile): OutputFile {
  if (!file.path.endsWith('.js')) return file;
  const text = file.text.replace(/String\.raw`((?:[^`\\]|\\.)*)`|[\x80-\uffff]/gs, (found, raw?: string) => {
    if (raw === undefined) return escaped(found);
    if (raw.includes('${')) return escaped(found);
    return /[\x80-\uffff]/.test(raw) ? escaped(JSON.stringify(raw)) : found;
  });
  return { ...file, text, contents: Buffer.from(text) };
}

function escaped(text: string): string {
  return text.replace(/[\x80-\uffff]/g, (sign) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`);
}
