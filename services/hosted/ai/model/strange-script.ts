import { type JsonRecord, textOf } from '#shared/checks.ts';
import { UnfitReply } from '../guides/guide.ts';

/** Languages of other letters than Latin ones, which people may want to be answered in. */
const LANGUAGES = 'ar bg bn el fa he hi hy ja ka ko mk ru sr ta th uk ur zh'.split(' ');
const NAMES = ['en', 'de', 'fr', 'es', 'it', 'pt', 'nl'].flatMap((locale) => {
  const names = new Intl.DisplayNames(locale, { type: 'language' });
  return LANGUAGES.map((language) => names.of(language)?.toLowerCase() ?? '');
});

const OTHER_LETTERS = /(?!\p{Script=Latin})\p{L}/gu;
const count = (text: string, letters: RegExp) => text.match(letters)?.length ?? 0;

/**
 * Fails when a reply is in a script that nobody has used. Small models fall into Chinese or Russian. That is
 * meant only where somebody writes so, or names a language: `known` is all that the model was told.
 */
export function checkScript(written: JsonRecord, known: unknown): void {
  const { answer, question, cannot } = written;
  const said = [answer, question, cannot].map(textOf).join(' ');
  if (count(said, OTHER_LETTERS) <= count(said, /\p{L}/gu) / 2) return;
  const told = JSON.stringify(known).toLowerCase();
  if (count(told, OTHER_LETTERS) > 0 || NAMES.some((name) => told.includes(name))) return;
  throw new UnfitReply(
    'The person does not write in this language. Write it in theirs. If they want it in this one, give the same again.',
    written,
  );
}
