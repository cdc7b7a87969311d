// biome-ignore-all lint/performance/useDomNodeTextContent: a control is called what the person sees
interface Sources {
  /** A field's label elements count, too. */
  readonly labels: boolean;
  /** So does what was typed into an editor or a text area, where nothing else names it. */
  readonly typed: boolean;
}

/** What a control is called; the empty text for one without a name. */
export function elementLabel(element: Element, { labels, typed }: Sources): string {
  const textOf = (one: Element) => (one as HTMLElement).innerText || one.textContent || '';
  const tidy = (text?: string | null) => (text ?? '').replace(/\s+/g, ' ').trim();
  // Some fields stand in their label, and so do the entries of their list, or the calendar that they open.
  const wordsOf = (label: Element) =>
    [...label.querySelectorAll('select, [role="dialog"], [role="listbox"], [role="grid"]')].reduce(
      (words, opened) => words.replace(tidy(textOf(opened)), ''),
      tidy(textOf(label)),
    );
  const named = (element.getAttribute('aria-labelledby') ?? '').split(/\s+/).filter(Boolean);
  const holdsTyped = element.matches('textarea') || (element as HTMLElement).isContentEditable;
  const sources = [
    element.getAttribute('aria-label'),
    named.map((id) => document.getElementById(id)?.textContent ?? '').join(' '),
    labels ? [...((element as HTMLInputElement).labels ?? [])].map(wordsOf).join(' ') : '',
    element.matches('input:is([type="submit" i], [type="button" i], [type="reset" i])')
      ? element.getAttribute('value')
      : '',
    element.getAttribute('title'),
    // The text of a list changes with its entries.
    element.matches('select') || (holdsTyped && !typed) ? '' : textOf(element),
  ];
  return sources.map(tidy).find(Boolean) ?? '';
}
