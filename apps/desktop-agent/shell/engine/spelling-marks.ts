import { existsSync } from 'node:fs';
import { mkdir, rename, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { ENGINE_FOLDER } from './launch.ts';

/** Lets the engine underline misspelled English words, which it does once it finds a dictionary under this name. */
export async function provideDictionary(folder: string): Promise<void> {
  const file = join(folder, ENGINE_FOLDER, 'Dictionaries', 'en-US-10-2.bdic');
  if (existsSync(file)) return;
  const [{ default: english }, { dictionaryFile }] = await Promise.all([
    import('dictionary-en'),
    import('./dictionary-file.ts'),
  ]);
  const text = new TextDecoder();
  await mkdir(dirname(file), { recursive: true, mode: 0o700 });
  await writeFile(`${file}.new`, dictionaryFile(text.decode(english.aff), text.decode(english.dic)));
  await rename(`${file}.new`, file);
}
