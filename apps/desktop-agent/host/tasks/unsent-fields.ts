// What people have typed into the forms of our own pages and not sent outlives its page and the application.
import { join } from 'node:path';

import {
  readVersionedStore,
  type VersionedStoreOptions,
  writeVersionedStore,
} from '#common/storage/versioned-store.ts';
import { membersOf } from '#shared/checks.ts';
import { maskTypedSecrets } from '#shared/secrets/typed-secrets.ts';
import type { UnsentFieldTexts } from '#shared/tasks/unsent-text.ts';
import type { ProfileMember } from '../profile/local-profile.ts';
import { createTypedTextSaves } from '../profile/typed-text-saves.ts';
import { type OpenStorage, originalOf, withSealedOriginal } from './sealed-original.ts';

/** What was typed longest ago goes first. */
const MOST_FORMS = 100;
const STORE: VersionedStoreOptions<{ forms: unknown; sealed?: unknown }> = {
  version: 1,
  holds: 'unsent',
  keepsCopy: true,
  createDefault: () => ({ forms: {} }),
};

type Forms = Map<string, UnsentFieldTexts>;

export interface UnsentFields {
  /** Without any text the form is forgotten. */
  keep(form: string, fields: unknown): Promise<void>;
  read(form: string): Promise<UnsentFieldTexts>;
  /** Settles when everything is on the disk. */
  saved(): Promise<void>;
  readonly profileMember: ProfileMember;
}

export function createUnsentFields(parts: {
  readonly tellPerson: (notice: string) => void;
  readonly storage: OpenStorage;
}): UnsentFields {
  let file = '';
  /** From the file once somebody needs it. */
  let opened: Promise<Forms> | undefined;
  const saves = createTypedTextSaves({
    write: () => write(file, all(), parts.storage),
    tellPerson: parts.tellPerson,
  });

  function all(): Promise<Forms> {
    if (!opened) {
      opened = readVersionedStore(file, STORE)
        .then((stored) => originalOf(stored, parts.storage))
        .then(
          ({ forms }) =>
            new Map(Object.entries(membersOf(forms)).map(([form, fields]) => [form, textsFrom(fields)])),
        );
      // It may be readable the next time, and until then nothing is written over it.
      opened.catch(() => (opened = undefined));
    }
    return opened;
  }

  return Object.freeze({
    async keep(form, fields) {
      const forms = await all();
      const texts = textsFrom(fields);
      forms.delete(form);
      if (Object.keys(texts).length > 0) forms.set(form, texts);
      for (const oldest of [...forms.keys()].slice(0, -MOST_FORMS)) forms.delete(oldest);
      saves.soon();
    },
    read: async (form) => (await all()).get(form) ?? {},
    saved: saves.finish,
    profileMember: {
      leave: () => void saves.finish(),
      enter({ data }) {
        file = join(data, 'unsent-fields.json');
        opened = undefined;
      },
    },
  } satisfies UnsentFields);
}

function textsFrom(fields: unknown): UnsentFieldTexts {
  const texts = Object.entries(membersOf(fields)).filter(
    (entry): entry is [string, string] => typeof entry[1] === 'string' && entry[1] !== '',
  );
  return Object.fromEntries(texts);
}

async function write(file: string, all: Promise<Forms>, storage: OpenStorage): Promise<void> {
  const forms = Object.fromEntries(await all);
  const masked = Object.entries(forms).map(([form, fields]) => {
    const texts = Object.entries(fields).map(([name, text]) => [name, maskTypedSecrets(text)]);
    return [form, Object.fromEntries(texts)];
  });
  const stored = await withSealedOriginal({ forms: Object.fromEntries(masked) }, { forms }, storage);
  await writeVersionedStore(file, stored, STORE);
}
