import type { Changes } from './changes.in-page.ts';
import type { FieldFinder } from './field-finder.in-page.ts';
import type { Field, FieldReader } from './field-reader.in-page.ts';
import type { LeftField } from './left-document.ts';
import type { MetTexts } from './met-texts.in-page.ts';

/**
 * Puts choices back as soon as the page has their fields, and before its scripts that stand behind these: what the page
 * shows in a field's place reads that only once. Runs in websites as source text.
 */
export function putBackChoices(
  left: readonly LeftField[],
  parts: {
    readonly fields: FieldReader;
    readonly finder: FieldFinder<Field>;
    readonly changes: Changes;
    readonly metTexts: MetTexts;
  },
): void {
  const { isEditor, isOutOfReach, optionsIn, setValue } = parts.fields;
  const { isAsBefore, isBroughtBack } = parts.metTexts;
  let awaited = left;
  const isParsed = () => document.readyState !== 'loading';
  const isFollowed = (node: Node | null): boolean =>
    node !== null && (node.nextSibling !== null || isFollowed(node.parentNode));

  function fillMade(): void {
    const find = parts.finder.search(true);
    awaited = awaited.filter((one) => {
      // Which entry of a list it is can be told only when all of them are there.
      const field = isParsed() || !one.around ? find(one) : undefined;
      if (!field || isEditor(field) || !(isParsed() || isFollowed(field))) return !isParsed();
      const { value, before, around } = one;
      const isOffered = !(field instanceof HTMLSelectElement) || optionsIn(field, value);
      const isMade = around && isOutOfReach(field);
      const isFree = isAsBefore(field, one) || isBroughtBack(field, one);
      if (!isOffered || isMade || !isFree) return false;
      parts.changes.chooseInNewPage(field, before, around);
      setValue(field, value);
      return false;
    });
    if (awaited.length === 0) watch.disconnect();
  }

  const watch = new MutationObserver(fillMade);
  watch.observe(document, { childList: true, subtree: true });
  document.addEventListener(
    'readystatechange',
    () => {
      fillMade();
      watch.disconnect();
    },
    { capture: true, once: true },
  );
}
