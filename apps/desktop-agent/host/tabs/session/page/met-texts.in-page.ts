import type { PageConnection } from '#shell/types/index.ts';
import type { Changes } from './changes.in-page.ts';
import type { FieldFinder } from './field-finder.in-page.ts';
import type { Field, FieldReader } from './field-reader.in-page.ts';
import type { LeftField, LeftPageChannel } from './left-document.ts';
import type { TextComparison } from './text-comparison.in-page.ts';

/**
 * Judges what stands in a field by now, in which a text of the person's is to be put back. Runs in websites as source
 * text.
 */
export function createMetTexts(parts: {
  readonly host: PageConnection<LeftPageChannel>;
  readonly fields: FieldReader;
  readonly changes: Changes;
  readonly finder: FieldFinder<Field>;
  readonly texts: TextComparison;
  /** Texts that were put back on screen without the page's knowledge, with what the page has there. */
  readonly shown: ReadonlyMap<Field, string>;
}) {
  const { host, finder, shown } = parts;
  const { isChoice, isEditor, isKept, stateOf, hasSendButton } = parts.fields;
  const { isChanged } = parts.changes;
  const { changesFrom, moveTo, addLines, isWithin, differsInTime } = parts.texts;
  /** The longest text that is compared again and again. More would slow the page down. */
  const LONGEST_COMPARED = 20_000;
  /** The person knows what became of their text there. */
  const toldOf = new WeakSet<Field>();

  /**
   * Whether the site has got a text, or some of it. The page may send that again as soon as it hears of it, and over what
   * somebody else has written since.
   */
  const isOnSite = ({ quiet, saved, later }: LeftField) => quiet || saved || Boolean(later);

  /**
   * Whether a field belongs to something else than what was left. The page may show another chat, ticket or
   * the like now. What was left waits for its own. With just the person's own text, as the site had got it,
   * it is the same one, whatever that is called by now.
   */
  function isForAnother(field: Field, left: LeftField): boolean {
    if (finder.hasTitle(field, left)) return false;
    const own = left.later?.before?.trim();
    return !own || stateOf(field).trim() !== own;
  }

  /** Whether a field is as it was: the page has not filled it in by itself, and nobody else has written there. */
  function isAsBefore(field: Field, left: LeftField): boolean {
    const { value, before } = left;
    if (isChanged(field) || !isKept(field) || field.matches(':disabled')) return false;
    if (isEditor(field)) return stateOf(field).trimEnd() === before?.trimEnd();
    const now = stateOf(field).trim();
    if (before !== undefined) {
      if (now === before.trim() || (shown.has(field) && now === value.trim())) return true;
      // What a page saves by itself may have been changed elsewhere. Some save a long text only after a while.
      const isSaved = isOnSite(left) || (field instanceof HTMLTextAreaElement && !hasSendButton(field));
      return !isSaved && differsInTime(before.trim(), now);
    }
    if (!(field instanceof HTMLSelectElement))
      return (field as HTMLInputElement).checked === (field as HTMLInputElement).defaultChecked;
    const named = [...field.options].filter(({ defaultSelected }) => defaultSelected);
    return named.length === 0 || named.every(({ selected }) => selected);
  }

  /**
   * Whether the engine has brought a field back. With Back and Forward it chooses the same again, without any event.
   */
  function isBroughtBack(field: Field, left: LeftField): boolean {
    const [navigation] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
    const isBack = navigation?.type === 'back_forward';
    return isBack && isAsBefore(field, { ...left, before: left.value });
  }

  /**
   * Adds what the person had written in a long text to what somebody else has made of that since. Where both have changed
   * the same words, the person's lines follow at the end, once that `isSettled`.
   */
  function withOthers(field: Field, left: LeftField, isSettled: boolean): LeftField | undefined {
    const before = left.later?.before ?? left.before;
    const isOwed = !left.saved && !left.sent;
    if (!(field instanceof HTMLTextAreaElement) || !isOwed || !before?.trim()) return undefined;
    // Some of the text may still be on its way.
    const isLater = document.readyState === 'loading' || (before.length > LONGEST_COMPARED && !isSettled);
    if (isLater || isChanged(field)) return undefined;
    const now = shown.get(field) ?? field.value;
    const [own, others] = [changesFrom(before, left.value), changesFrom(before, now)];
    const gone = others.reduce((sum, { start, end }) => sum + end - start, 0);
    // It may be another text altogether, or have all of it from another device.
    if (gone > before.length / 3 || isWithin(left.value, now)) return undefined;
    const hasBlank = (start: number, end: number) => /\s/.test(before.slice(start, end));
    const isApart = own.every((one) =>
      others.every((other) => hasBlank(one.end, other.start) || hasBlank(other.end, one.start)),
    );
    const isDraft = isWithin(before, now) && isWithin(now, left.value);
    if (!isApart && !isDraft && !isSettled) return undefined;
    const added = isApart ? moveTo(now, own, others) : addLines(now, before, left.value);
    const value = isDraft ? left.value : added;
    const both = { ...left, before: now, value, later: undefined };
    return value !== now && isAsBefore(field, both) ? both : undefined;
  }

  /** Tells of a message that the site has not got, and in whose place another text stands. */
  function tellOfLost(field: Field, left: LeftField): void {
    const { value, before = '', changes, later, saved, sent, quiet } = left;
    if (isChoice(field) || isChanged(field) || saved || sent || quiet) return;
    const now = stateOf(field).trim();
    const isDraft = now !== '' && isWithin(now, value);
    if (isDraft && !isEditor(field)) return;
    // A mail program brings back a draft of its own, which may lack the last words.
    const own = later?.changes ?? changes ?? changesFrom(isDraft ? now : (later?.before ?? before), value);
    const bare = (text: string) => text.replace(/\s+/g, '');
    const lost = own.filter(({ text }) => !bare(now).includes(bare(text)));
    const words = lost.map(({ text }) => text.trim()).join(' … ');
    if (/\S\s+\S/.test(words)) tellOfOthers(field, words);
  }

  /** Tells the host that other words stand in a field. `lost`: what could not be put back. */
  function tellOfOthers(field: Field, lost = ''): void {
    if (!toldOf.has(field)) host.send('orvan-browser-page:met-other-text', lost);
    toldOf.add(field);
  }

  return { isOnSite, isForAnother, isAsBefore, isBroughtBack, withOthers, tellOfLost, tellOfOthers };
}

export type MetTexts = ReturnType<typeof createMetTexts>;
