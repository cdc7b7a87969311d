// Spelling suggestions for the context menu. The engine gives none, so they come from an English dictionary of ours.
import { join } from 'node:path';

import {
  readVersionedStore,
  updateVersionedStore,
  type VersionedStoreOptions,
} from '#common/storage/versioned-store.ts';
import { listOf } from '#shared/checks.ts';
import type { ContextMenuRequest } from '#shell/types/index.ts';
import type { ProfileMember } from '../../profile/local-profile.ts';

/**
 * The words that are checked. Longer runs of letters are none, and finding their neighbours would hold up the
 * host.
 */
const CHECKED_WORD = /^[a-z'’]{2,24}$/i;
const STORE: VersionedStoreOptions<{ words: unknown }> = {
  version: 1,
  holds: 'words',
  keepsCopy: true,
  createDefault: () => ({ words: [] }),
};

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
      return { misspelledWord: word, dictionarySuggestions: suggestionsFor(word, english) };
    },
    addToDictionary: (word) =>
      updateVersionedStore(ownWordsFile, STORE, ({ words }) => ({
        words: [...listOf(words), word.toLowerCase()],
      })),
  } satisfies Spelling);
}

type Dictionary = Awaited<ReturnType<typeof loadDictionary>>;

/**
 * The words to suggest for a misspelt one, the likeliest first. The dictionary doesn't rank by likelihood.
 * Two letters in the wrong order are the commonest slip, so these go first.
 */
function suggestionsFor(word: string, english: Dictionary): readonly string[] {
  const small = word.toLowerCase();
  const swapped = Array.from(small.slice(1), (second, at) => {
    const fixed = small.slice(0, at) + second + small.charAt(at) + small.slice(at + 2);
    return word === small ? fixed : fixed.charAt(0).toUpperCase() + fixed.slice(1);
  });
  // The first letter is seldom the wrong one.
  const likely = swapped.reverse().filter((fixed) => fixed.toLowerCase() !== small && english.correct(fixed));
  return [...new Set([...likely, ...english.suggest(word)])];
}

async function loadDictionary() {
  const [{ default: createChecker }, { default: english }] = await Promise.all([
    import('nspell'),
    import('dictionary-en'),
  ]);
  return createChecker(Buffer.from(english.aff), Buffer.from(english.dic));
}
