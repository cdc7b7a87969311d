// biome-ignore-all lint/performance/useDomNodeTextContent: words are compared as the person sees them
/** What tells a control from others that look the same, such as the name of the product on whose card it stands. */
export interface RecordedBeside {
  /** What the control says of itself. */
  readonly look: string;
  /** The heading or the text of its card. */
  readonly words: string;
  /** Icons without a name look the same here: which one it is, and of how many. */
  readonly place: number;
  readonly among: number;
  /** No other looked the same. What has come since may have its name and its place, so only the words prove that it is it. */
  readonly alone?: true;
}

/**
 * Of a control, among `all` of its tag, gives what tells it apart; nothing where no other looks the same, or all
 * stand in the same words. What `mayBeAlone` is told by the words around it also where no other looks the same: others may
 * come. Of a switch without a name these are the nearest, of a button those of its card, if it stands in one.
 * Of what was recorded, gives a selector of the control that is meant, or null.
 */
export function tellApart(all: Element[], sought: Element, mayBeAlone?: boolean): RecordedBeside | undefined;
export function tellApart(all: Element[], sought: RecordedBeside): string | null;
export function tellApart(all: Element[], sought: Element | RecordedBeside, mayBeAlone = false) {
  const MOST_ALIKE = 200;
  const HEADING = 'h1, h2, h3, h4, h5, h6, legend, dt, [role="heading"]';
  /** The list that opened under a field, and what screen readers are told of the last key. */
  const PASSING =
    '[role="listbox"], [aria-live="polite"], [aria-live="assertive"], [role="log"], [role="status"], [role="alert"]';
  const PRICE = /\p{Sc}\s?\d+(?:[.,]\d+)*|\d+(?:[.,]\d+)*\s?\p{Sc}/gu;
  /** What some switches say beside themselves of how they stand. */
  const STATE = /(?<!\S)(on|off|enabled|disabled)(?!\S)/gi;
  /** More is a part of the page, and no card. */
  const LONGEST_CARD = 200;
  /** What people write in, and lists, which grow. */
  const HOLDS_MORE =
    'textarea, input:is([type="text"], [type="search"], :not([type])), [contenteditable], li, tr';
  const tidy = (text?: string | null) => (text ?? '').replace(/\s+/g, ' ').trim().slice(0, 240);
  const isField = (one: Element) =>
    one.matches('input, textarea, select') || (one as HTMLElement).isContentEditable;

  const OPENED = '[role="dialog"], [role="listbox"], [role="grid"]';
  /** The words of a label, without the calendar or list that a field may open in it. */
  const wordsOf = (label: Element, without: string) =>
    [...label.querySelectorAll(without)].reduce(
      (words, opened) => words.replace(opened.textContent ?? '', ''),
      label.textContent ?? '',
    );

  function lookOf(one: Element, without = `select, ${OPENED}`): string {
    const { type, placeholder, labels, value } = one as HTMLInputElement;
    const isButton = one.localName === 'input' && /^(submit|button|reset)$/.test(type);
    const named = ['aria-label', 'title'].map((name) => one.getAttribute(name));
    const text = isField(one)
      ? [...(labels ?? [])].map((label) => wordsOf(label, without))
      : [one.textContent];
    return tidy([type, placeholder, isButton && value, ...named, ...text].filter(Boolean).join(' '));
  }

  /**
   * The element whose shadow root holds this one. The cards of some sites are elements of their own, each
   * with such a root.
   */
  const hostOf = (one: Element) => (one.getRootNode() as ShadowRoot).host ?? null;
  const parentOf = (one: Element) => one.parentElement ?? hostOf(one);
  const holds = (at: Element, other: Element | null): boolean =>
    other !== null && (at.contains(other) || holds(at, hostOf(other)));

  const isElement = sought instanceof Element;
  const isAlone = !isElement && sought.alone === true;
  const look = isElement ? lookOf(sought) : sought.look;
  // Earlier recordings took the entries of a list for a part of its look.
  const alike = all.filter((one) => lookOf(one) === look || (!isElement && lookOf(one, OPENED) === look));
  const isTwin = (one: Element, other: Element) =>
    one !== other && (Boolean(one.textContent?.trim()) || one.innerHTML === other.innerHTML);

  /**
   * The text around a control, without the buttons, some of which show only under the pointer. Beside a field
   * the first line: what was typed may have changed others.
   */
  function textOf(at: Element, one: Element, onlyFirstLine = isField(one)): string {
    let { innerText } = at as HTMLElement;
    if (onlyFirstLine) {
      for (const passing of at.querySelectorAll<HTMLElement>(PASSING))
        innerText = innerText.replace(passing.innerText, '');
      return tidy(innerText.split('\n').find((line) => line.trim()));
    }
    let text = tidy(innerText);
    // Some lists keep a copy for screen readers, with only the entries next to the pointer.
    for (const list of at.querySelectorAll<HTMLElement>('[role="listbox"]'))
      if (list.clientHeight === 0 && list.checkVisibility()) text = text.replace(tidy(list.innerText), '');
    for (const button of new Set([one, ...at.querySelectorAll('button, [role="button"]')])) {
      const isShown = !isField(button) && button.checkVisibility({ visibilityProperty: true });
      if (isShown) text = text.replace(tidy((button as HTMLElement).innerText), '');
    }
    return tidy(text);
  }

  /** The nearest words around a control that says nothing itself. Others may stand in them, too. */
  function wordsAround(one: Element): string {
    if (look && look !== (one as HTMLInputElement).type) return '';
    let text = '';
    for (let at = parentOf(one); at && !text; at = parentOf(at)) text = textOf(at, one, false);
    return text;
  }

  /** What dates and times are made of, also in "yesterday" and "2 minutes ago". */
  function wordsOfDates(): Set<string> {
    const { lang } = document.documentElement;
    const language = /^[a-z]{2,3}(-[a-z]{2})?$/i.test(lang) ? lang : undefined;
    const since = new Intl.RelativeTimeFormat(language);
    const near = new Intl.RelativeTimeFormat(language, { numeric: 'auto' });
    const units = ['second', 'minute', 'hour', 'day', 'week', 'month', 'year'] as const;
    const texts = [
      ...[-1, 0, 1].map((days) => near.format(days, 'day')),
      ...units.flatMap((unit) => [since.format(-1, unit), since.format(-2, unit)]),
      ...Array.from({ length: 12 }).flatMap((_, place) =>
        (['short', 'long'] as const).flatMap((style) => [
          new Date(2026, place).toLocaleDateString(language, { month: style }),
          new Date(2026, 0, place).toLocaleDateString(language, { weekday: style }),
        ]),
      ),
    ];
    return new Set(texts.flatMap((text) => text.toLowerCase().match(/\p{L}+/gu) ?? []));
  }
  const dateWords = mayBeAlone || isAlone ? wordsOfDates() : new Set();
  /** What a card says also tomorrow: without prices, dates and counts. */
  function lastingWords(text: string): string {
    const words = tidy(text.replace(PRICE, '')).split(' ');
    const isCount = (word = '') => /^[^\p{L}]*\d[^\p{L}]*$/u.test(word);
    return words
      .map((word, place) => (isCount(words[place - 1]) ? word.replace(/s$/, '') : word))
      .filter((word) => /\p{L}/u.test(word) && !dateWords.has(word.toLowerCase().replace(/[^\p{L}]/gu, '')))
      .join(' ');
  }

  /**
   * What the card of a button says. A card stands among others that are built like it, or tells a name and its price.
   * Nothing for other places: what a page says beside its buttons may be new each day.
   */
  function cardAround(one: Element): string {
    const isLike = (at: Element, other: Element) =>
      other !== at &&
      other.localName === at.localName &&
      other.classList[0] === at.classList[0] &&
      other.firstElementChild?.localName === at.firstElementChild?.localName &&
      lastingWords(textOf(other, one)) !== '';
    let priced = '';
    for (let at = parentOf(one); at && !at.matches('body, main'); at = parentOf(at)) {
      const text = textOf(at, one);
      const words = lastingWords(text);
      if (text.length > LONGEST_CARD || at.querySelector(HOLDS_MORE)) break;
      if (words && [...(parentOf(at)?.children ?? [])].some((other) => isLike(at, other))) return text;
      if (lastingWords(text.slice(0, Math.max(text.search(PRICE), 0)))) priced ||= text;
    }
    return priced;
  }

  /** The card reaches as far as no other control of the same look stands in it. */
  function surroundings(one: Element) {
    const twins = alike.filter((other) => isTwin(one, other));
    const holdsTwin = (at: Element) => twins.some((other) => holds(at, other));
    let card = one;
    let heading = '';
    const texts: string[] = [];
    for (let at = parentOf(one); at && at !== document.body && !holdsTwin(at); at = parentOf(at)) {
      heading ||= tidy((at.shadowRoot ?? at).querySelector(HEADING)?.textContent);
      texts.push(textOf(at, one));
      card = at;
    }
    // In a flat list the words stand before the control.
    for (
      let before = card.previousElementSibling;
      !texts.some(Boolean) && !heading && before && !holdsTwin(before);
      before = before.previousElementSibling
    ) {
      if (before.matches(HEADING)) heading = tidy(before.textContent);
    }
    const isRepeated = [...(parentOf(card)?.children ?? [])].some(
      (other) =>
        other !== card &&
        other.localName === card.localName &&
        other.classList[0] === card.classList[0] &&
        holdsTwin(other),
    );
    // Prices change. They only count where nothing else tells two cards apart.
    const withAndWithoutPrice = (words = '') => [tidy(words.replace(PRICE, '')), words];
    const around = wordsAround(one);
    const lasting = tidy(around.replace(STATE, '')) || around;
    return {
      isRepeated,
      words: [heading, ...texts]
        .flatMap(withAndWithoutPrice)
        .concat(lasting, isAlone ? texts.map(lastingWords) : [])
        .filter(Boolean),
      best: [heading, texts.at(-1)].flatMap(withAndWithoutPrice),
      lasting,
    };
  }

  /** Lists go on drawing once they are open. A place among all controls would soon be that of the next entry. */
  function pathTo(one: Element): string {
    if (one.getRootNode() !== document) return `${one.localName} >> nth=${all.indexOf(one)}`;
    // Typing takes away hints that stand before a field.
    const byId = isField(one) && one.id ? `#${CSS.escape(one.id)}` : '';
    if (byId && document.querySelectorAll(byId).length === 1) return byId;
    const path: string[] = [];
    for (let at = one; at.parentElement; at = at.parentElement)
      path.unshift(`:nth-child(${[...at.parentElement.children].indexOf(at) + 1})`);
    return [':root', ...path].join(' > ');
  }

  if (alike.length > MOST_ALIKE) return isElement ? undefined : null;
  const standing = new Map(alike.map((one) => [one, surroundings(one)]));
  const within = (words: string) => alike.filter((one) => standing.get(one)?.words.includes(words));
  if (!isElement) {
    const exact = within(sought.words);
    const found = isAlone && exact.length !== 1 ? within(lastingWords(sought.words)) : exact;
    const one = found.length === sought.among ? found[sought.place] : undefined;
    return one ? pathTo(one) : null;
  }
  const own = standing.get(sought);
  for (const words of own?.isRepeated ? own.best : []) {
    const same = words ? within(words) : [];
    if (words && !same.some((other) => isTwin(sought, other)))
      return { look, words, place: same.indexOf(sought), among: same.length };
  }
  if (!mayBeAlone) return undefined;
  // A number in its name may be another one tomorrow.
  const card = alike.length === 1 && !/\d/.test(look) && !own?.lasting ? cardAround(sought) : '';
  if (card) return { look, words: card, place: 0, among: 1, alone: true };
  if (!own?.lasting) return undefined;
  const same = within(own.lasting);
  return { look, words: own.lasting, place: same.indexOf(sought), among: same.length };
}
