// Spelling suggestions for the context menu. The engine gives none, so they come from an English dictionary of ours.
import { join } from 'node:path';

import { readVersionedStore, updateVersionedStore } from '#common/storage/versioned-store.ts';
import { listOf } from '#shared/checks.ts';
import type { ContextMenuRequest } from '#shell/types/index.ts';
import type { ProfileMember } from '../../profile/local-profile.ts';

/** Longer runs of letters are no words, and finding their neighbours would hold up the host. */
const CHECKED_WORD = /^[a-z'’]{2,24}$/i;
const STORE = { version: 1, createDefault: (): { words: unknown } => ({ words: [] }) };

export interface Spelling {
  readonly profileMember: ProfileMember;
  /** Undefined for a word that is right. */
  check(
    word: string,
  ): Promise<Pick<ContextMenuRequest, 'misspelledWord' | 'dictionarySuggestions'> | undefined>;
  addToDictionary(word: string): Promise<unknown>;
}

export function createSpelling(): Spelling {
  let ownWordsFile = '';
  let dictionary: ReturnType<typeof loadDictionary> | undefined;

  return Object.freeze({
    profileMember: {
      enter({ data }) {
        ownWordsFile = join(data, 'spelling-words.json');
      },
    },
    async check(word) {
      if (!CHECKED_WORD.test(word)) return undefined;
      dictionary ??= loadDictionary();
      const [english, { words }] = await Promise.all([dictionary, readVersionedStore(ownWordsFile, STORE)]);
      if (english.correct(word) || listOf(words).includes(word.toLowerCase())) return undefined;
      return { misspelledWord: word, dictionarySuggestions: english.suggest(word) };
    },
    addToDictionary: (word) =>
      updateVersionedStore(ownWordsFile, STORE, ({ words }) => ({
        words: [...listOf(words), word.toLowerCase()],
      })),
  } satisfies Spelling);
}

async function loadDictionary() {
  const [{ default: createChecker }, { default: english }] = await Promise.all([
    import('nspell'),
    import('dictionary-en'),
  ]);
  return createChecker(Buffer.from(english.aff), Buffer.from(english.dic));
}
