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
  /**
   * Without any field the form is forgotten. What another page has typed into it meanwhile stays: only the fields that it
   * has changed, or, for null, the whole form.
   */
  keep(page: object, form: string, fields: unknown): Promise<void>;
  read(page: object, form: string): Promise<UnsentFieldTexts>;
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
  /** The forms as each page has read or written them last. */
  let seen = new WeakMap<object, Forms>();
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

  function see(page: object, form: string, fields: UnsentFieldTexts): void {
    const forms = seen.get(page) ?? new Map();
    seen.set(page, forms.set(form, fields));
  }

  return Object.freeze({
    async keep(page, form, fields) {
      const forms = await all();
      const stored = forms.get(form) ?? {};
      const own = textsFrom(fields);
      const merged = mergeFields(seen.get(page)?.get(form) ?? stored, own, stored);
      const isOthers = fields === null && Object.keys(merged).length > 0;
      const texts = isOthers ? stored : merged;
      see(page, form, own);
      forms.delete(form);
      if (Object.keys(texts).length > 0) forms.set(form, texts);
      for (const oldest of [...forms.keys()].slice(0, -MOST_FORMS)) forms.delete(oldest);
      saves.soon();
    },
    async read(page, form) {
      const fields = (await all()).get(form) ?? {};
      see(page, form, fields);
      return fields;
    },
    saved: saves.finish,
    profileMember: {
      leave: () => void saves.finish(),
      enter({ data }) {
        file = join(data, 'unsent-fields.json');
        opened = undefined;
        seen = new WeakMap();
      },
    },
  } satisfies UnsentFields);
}

function textsFrom(fields: unknown): UnsentFieldTexts {
  const texts = Object.entries(membersOf(fields)).filter(
    (entry): entry is [string, string] => typeof entry[1] === 'string',
  );
  return Object.fromEntries(texts);
}

/** One page has made its own fields of those `before`, while another one may have stored something else. */
function mergeFields(
  before: UnsentFieldTexts,
  own: UnsentFieldTexts,
  stored: UnsentFieldTexts,
): UnsentFieldTexts {
  const others = Object.entries(stored).filter(([name, text]) => !(name in own) && text !== before[name]);
  const changed = Object.entries(own).map(([name, text]) => [
    name,
    text === before[name] ? (stored[name] ?? text) : text,
  ]);
  return Object.fromEntries([...others, ...changed]);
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
