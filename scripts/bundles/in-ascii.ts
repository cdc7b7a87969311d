import type { OutputFile } from 'esbuild';

/**
 * One character beyond ASCII, and Node and the engine keep the whole script twice as wide. The bundler escapes them in
 * texts; what is left stands in regular expressions and comments, and in raw texts, which would change.
 */
export function inAscii(file: OutputFile): OutputFile {
  if (!file.path.endsWith('.js')) return file;
  const text = file.text.replace(/String\.raw`[^`]*`|[\x80-\uffff]/g, (found) =>
    found.length > 1 ? found : `\\u${found.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );
  return { ...file, text, contents: Buffer.from(text) };
}
