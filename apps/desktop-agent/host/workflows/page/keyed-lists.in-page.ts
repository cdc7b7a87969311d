// biome-ignore-all lint/performance/useDomNodeTextContent: a step is about the text as the person sees it
import type { RecordedStep } from '#shared/workflows/recording.ts';
import type { Elements } from './elements.in-page.ts';
import type { TypedText } from './written-fields.in-page.ts';

/**
 * Records what arrow keys choose in lists: the entry that is taken in the end, and not how many keys led there. Another
 * one may be there tomorrow. Runs in websites as source text.
 */
export function createKeyedLists(parts: {
  readonly elements: Elements;
  readonly emit: (step: RecordedStep) => void;
  readonly typedInto: () => TypedText | null;
}) {
  const { emit } = parts;
  const { describe, fieldOf, textIn } = parts.elements;
  const ENTRIES = 'li, [role="option"], [role^="menuitem"], [role="tab"], [role="radio"], [role="treeitem"]';
  /** The last arrow key, with the entries of lists that were shown before it, and how each was marked. */
  let arrow: {
    readonly step: RecordedStep;
    readonly at: Element;
    readonly shown: ReadonlyMap<string, string>;
  } | null = null;
  /** The entry to which the arrow keys have led, with the step that it is where that has chosen it already. */
  let marked: { readonly entry: HTMLElement; readonly step?: RecordedStep | undefined } | null = null;

  /** The entries of lists that are shown, and how each is marked: by the focus, by a class, or for screen readers. */
  function entriesShown(at: Element): Map<HTMLElement, string> {
    const root = at.getRootNode() as Document | ShadowRoot;
    const active = at.getAttribute('aria-activedescendant');
    const entries = [...root.querySelectorAll<HTMLElement>(ENTRIES)].filter((one) =>
      one.checkVisibility({ visibilityProperty: true }),
    );
    return new Map(
      entries.map((one) => {
        const isChosen = one.matches('[aria-selected="true"], [aria-checked="true"]');
        const marks = [one.className, isChosen, one.id === active, one === root.activeElement];
        return [one, marks.filter(Boolean).join(' ')];
      }),
    );
  }

  /**
   * Notes that an arrow key has only led to the next entry of a list. Another one may be there tomorrow, so the entry
   * counts that is taken in the end. Some lists choose each on the way.
   */
  function noteLed(): void {
    const { step, at, shown } = arrow ?? {};
    arrow = null;
    if (!step || !at?.isConnected || !shown) return;
    const led = [...entriesShown(at)].flatMap(([one, mark]) =>
      mark.length > (shown.get(one.innerText) ?? mark).length ? one : [],
    );
    const [entry, other] = led.filter((one) => !led.some((inner) => inner !== one && one.contains(inner)));
    if (!entry || other) return;
    emit({ ...step, refused: true });
    if (marked?.step) emit({ ...marked.step, refused: true });
    const isChosen =
      !fieldOf(at) &&
      !at.matches('[role="combobox"]') &&
      entry.matches('[aria-selected="true"], [aria-checked="true"]');
    const chosen: RecordedStep | undefined = isChosen
      ? { action: 'click', ...describe(entry), recordedAt: Date.now() }
      : undefined;
    if (chosen) emit(chosen);
    marked = { entry, step: chosen };
  }

  /**
   * What Enter takes from the suggestions under a field, or from a list that a page draws itself. It is recorded by its
   * words: by the number of arrow keys a replay would take another one, as soon as the list is late or has changed.
   */
  function suggestionFor(field: HTMLElement): HTMLElement | undefined {
    if (marked && !marked.step && marked.entry.checkVisibility() && !marked.entry.contains(field))
      return marked.entry;
    const root = field.getRootNode() as Document | ShadowRoot;
    const active = root.getElementById(field.getAttribute('aria-activedescendant') ?? '');
    const text = textIn(field).trim();
    const { field: written, text: typed } = parts.typedInto() ?? {};
    // Some lists only write it into the field.
    const isFromList = written === field && typed !== undefined && typed.trim() !== text;
    const entries = !active && isFromList ? root.querySelectorAll<HTMLElement>('li, [role="option"]') : [];
    const all = active ? [active] : [...entries].filter((one) => one.innerText.trim() === text);
    return all.find((one) => one.checkVisibility() && one.innerText.trim());
  }

  return {
    noteLed,
    suggestionFor,
    /** Notes an arrow key before the page answers to it. */
    press(step: RecordedStep, at: Element) {
      const shown = new Map([...entriesShown(at)].map(([one, mark]) => [one.innerText, mark]));
      arrow = { step, at, shown };
    },
    forgetMarked() {
      marked = null;
    },
  };
}
