import { mkdir, readFile, rename, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';

import { isRecord, type JsonRecord } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import { createSequence } from '#shared/sequence.ts';

/** What the service remembers: each of its areas has a section, which it changes in place. */
export interface State {
  section<Section extends object>(name: string, initial: () => Section): Section;
  /** Settles when everything that changed so far is on the disk. */
  save(): Promise<void>;
}

/** Opens the service's memory. Without a file it forgets everything when it ends. */
export async function openState(file: string | undefined): Promise<State> {
  const sections = file ? await readSections(file) : {};
  let saved = '';
  const inTurn = createSequence();

  return Object.freeze({
    section<Section extends object>(name: string, initial: () => Section): Section {
      sections[name] ??= initial();
      return sections[name] as Section;
    },
    save: () => inTurn(() => (file ? write(file) : undefined)),
  });

  async function write(path: string): Promise<void> {
    const text = JSON.stringify(sections);
    if (text === saved) return;
    await mkdir(dirname(path), { recursive: true });
    await writeFile(`${path}.new`, text, { mode: 0o600, flush: true });
    await rename(`${path}.new`, path);
    saved = text;
  }
}

async function readSections(file: string): Promise<JsonRecord> {
  const sections = parseJson(await readFile(file, 'utf8').catch(() => ''));
  return isRecord(sections) ? sections : {};
}
