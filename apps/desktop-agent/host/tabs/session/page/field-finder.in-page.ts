/** How a field is found again when its page has loaded anew. */
export interface FieldPlace {
  readonly kind: string;
  /** Its place among the fields of this kind. */
  readonly place: number;
  /** In a list, whose order may be another one by then: what tells its entry from the others. */
  readonly around?: FieldSurroundings | undefined;
  /** The words that tell whose it is, where a page shows one of several at the same address, such as chats. */
  readonly title?: readonly string[] | undefined;
  /** What its headings, and what was chosen in the list before it, are called as a whole. */
  readonly names?: readonly string[] | undefined;
}

export interface FieldSurroundings {
  /** From the field outwards: `up` is how many elements further out the words stand. */
  readonly words: readonly { readonly up: number; readonly words: readonly string[] }[];
  /** Its place among the fields with the same words around them. */
  readonly place: number;
  /** There was no other field of its kind. */
  readonly alone: boolean;
}

export type FindableField = HTMLElement & { readonly type?: string; readonly name?: string };

export interface FieldFinder<Field extends FindableField> {
  /** By what they are. Those of web components are counted by themselves. */
  byKind(): Map<string, Field[]>;
  /** To be asked before the page has answered to what the person does there. */
  surroundingsOf(field: Field): FieldSurroundings | undefined;
  /** What the headings over a field say, and what it is called itself. */
  titleOf(field: Field): readonly string[];
  namesOver(field: Field): readonly string[];
  /** The field itself, and all that it stands in. */
  partsAround(field: Field): readonly Element[];
  /** Finds fields as the page is now. `asSent`: its scripts, which may hide one by its type, have yet to run. */
  search(asSent?: boolean): (place: FieldPlace) => Field | undefined;
  /** A title without a text that stands there as a whole. */
  withoutEcho(title: readonly string[], text: string): readonly string[];
  /** Whether all words of its title are there, and its names aren't another's now. */
  hasTitle(field: Field, place: Pick<FieldPlace, 'title' | 'names'>): boolean;
}

/** `isTheirs` tells the fields that the person has changed: what they hold says nothing about the page. */
export function createFieldFinder<Field extends FindableField>(
  isTheirs: (field: Element) => boolean,
): FieldFinder<Field> {
  const MOST_WORDS = 30;
  const MOST_COMPARED = 50;
  const ENTRIES = 'li, tr, article, [role=row], [role=listitem], [role=article]';
  const TITLES = 'h1, h2, h3, h4, h5, h6, [role=heading]';
  const HEADINGS = `${TITLES}, header:not(:has(${TITLES}))`;
  const SECTIONS = 'section, aside, nav, form';
  /**
   * What was chosen in a list. Many pages name somebody only there. Buttons that are on may be an editor's.
   */
  const CHOSEN =
    '[aria-selected=true], [aria-current]:not([aria-current=false]), :is(li, tr, a, article, div):is(.active, .selected, .current)';
  const WRITTEN_IN = 'select, textarea, script, style, [contenteditable]';
  /** What says nothing about an entry, as it shows that only while somebody writes there. */
  const BESIDE_FIELDS = `${WRITTEN_IN}, button, label`;
  /**
   * Texts that tell one entry from another. Other short numbers only count something or tell the time, and
   * change by themselves.
   */
  const TELLS = /\p{L}|#\d|\d{4}|^\d+[.)]$/u;
  /** Words with a number, such as "Ticket 1" or "Step 2 of 3", but not "You have 3 messages". */
  const NUMBERED = /\p{L}\S* \d+(?![\d%]|[.,:]\d| \p{L}(?!\p{L}* \d))/gu;
  const CHANGING = /\(\d{1,3}\)|\b[ap]\.?m\b/gi;
  /** A greeting. Many pages greet the person otherwise each time. */
  const GREETS =
    /^\P{L}*(?:good (?:morning|afternoon|evening|night|day)|hello|hey|hi|welcome|gut(?:en|e) (?:morgen|tag|abend|nacht)|hallo|willkommen|bonjour|bonsoir|salut|bienvenue|buen[oa]s|hola|bienvenid[oa]s?|buon ?(?:giorno|pomeriggio|a ?sera)|ciao|benvenut[oaie]|bom dia|boa (?:tarde|noite)|olá|bem-vind[oa]s?|goede(?:morgen|middag|navond)|welkom)(?!\p{L})/iu;
  /** An id that was made up. Some editors name their blocks anew each time. */
  const MADE_UP = /[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}/gi;

  let textsNow: readonly { readonly text: string; readonly element: Element }[] | undefined;

  function fieldsIn(root: Document | ShadowRoot): Field[] {
    const fields = [...root.querySelectorAll<Field>('input, textarea, select, [contenteditable]')];
    const components = [...root.querySelectorAll('*')].flatMap(({ shadowRoot }) => shadowRoot ?? []);
    return [...fields, ...components.flatMap(fieldsIn)];
  }

  function kindOf(field: Field): string {
    const kind = [field.localName, field.type, (field.name || field.id).replace(MADE_UP, '')];
    return [...kind, ...(field.getRootNode() === document ? [] : ['in a component'])].join(' ');
  }

  /** Lists often number the names of their fields. */
  const withoutNumbers = (kind: string) => kind.replace(/\d+/g, '#');
  const byRoughKind = () => Map.groupBy(fieldsIn(document), (field) => withoutNumbers(kindOf(field)));
  const byKind = () => Map.groupBy(fieldsIn(document), kindOf);

  function partsAround(field: Field): Element[] {
    const parts: Element[] = [];
    let part: Element | null = field;
    while (part) {
      parts.push(part);
      const root = part.getRootNode();
      part = part.parentElement ?? (root instanceof ShadowRoot ? root.host : null);
    }
    return parts;
  }

  function wordsOf(element: Element, except = WRITTEN_IN): ReadonlySet<string> {
    const texts: (string | null)[] = [];
    for (const field of [element, ...element.querySelectorAll('input')]) {
      if (!(field instanceof HTMLInputElement)) continue;
      const tells = field.type === 'text' && field !== element && !isTheirs(field);
      // Of several to choose from, each has a value of its own.
      if (tells || field.type === 'radio') texts.push(field.value);
      if (field === element) for (const label of field.labels ?? []) texts.push(...wordsOf(label));
    }
    const nodes = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
    while (nodes.nextNode())
      if (!nodes.currentNode.parentElement?.closest(except)) texts.push(nodes.currentNode.nodeValue);
    return new Set(texts.join(' ').split(/\s+/).filter(Boolean));
  }

  function entriesBeside(part: Element): readonly Element[] {
    const others = [...(part.parentElement?.children ?? [])].filter((other) => other !== part);
    if (part.matches(ENTRIES)) return others.filter((other) => other.matches(ENTRIES));
    const alike = others.filter(
      ({ localName, classList }) =>
        localName === part.localName && [...part.classList].some((name) => classList.contains(name)),
    );
    // Two may be the columns of a page.
    return alike.length > 1 ? alike : [];
  }

  const isEntry = (part: Element) => part.matches(ENTRIES) || entriesBeside(part).length > 0;

  /**
   * The words that only this entry of its list has. Many lists show fields only in the one that somebody is changing.
   */
  function wordsOfOnly(entry: Element): readonly string[] {
    const others = entriesBeside(entry);
    if (others.length === 0) return [...wordsOf(entry)];
    const known = others.slice(0, MOST_COMPARED).map((other) => wordsOf(other));
    return [...wordsOf(entry, BESIDE_FIELDS)].filter((word) => !known.some((all) => all.has(word)));
  }

  function surroundingsOf(field: Field): FieldSurroundings | undefined {
    const fields = byRoughKind().get(withoutNumbers(kindOf(field))) ?? [];
    const own = partsAround(field);
    const others = fields.filter((other) => other !== field).map(partsAround);
    const pathTo = (parts: readonly Element[], up: number) =>
      parts
        .slice(0, up + 1)
        .map(({ localName }) => localName)
        .join();
    const words = own.flatMap((part, up) => {
      // Entries of one list are built alike.
      const beside = others
        .filter((parts) => parts[up] !== part && parts[up]?.parentNode === part.parentNode)
        .filter((parts) => pathTo(parts, up) === pathTo(own, up))
        .map((parts) => parts[up] as Element);
      if (beside.length === 0 && !(others.length === 0 && isEntry(part))) return [];
      const compared = [...new Set(beside)].slice(0, MOST_COMPARED).map((other) => wordsOf(other));
      const telling =
        compared.length === 0
          ? wordsOfOnly(part)
          : [...wordsOf(part)].filter((word) => !compared.every((all) => all.has(word)));
      return telling.length > 0 ? [{ up, words: telling.slice(0, MOST_WORDS) }] : [];
    });
    if (words.length === 0) return undefined;
    return { words, place: amongThese(fields, words).indexOf(field), alone: others.length === 0 };
  }

  /**
   * Whether a field stands in another entry now. Its own is still there, and isn't the one that this field stands in.
   */
  function isOfAnother(field: Field, words: FieldSurroundings['words']): boolean {
    const parts = partsAround(field);
    return words.some(({ up, words }) => {
      const part = parts[up];
      const countIn = (entry: Element) => {
        const there = wordsOf(entry);
        return words.filter((word) => there.has(word)).length;
      };
      const least = part ? Math.max(countIn(part) + 1, words.length / 2) : 0;
      return part !== undefined && entriesBeside(part).some((entry) => countIn(entry) >= least);
    });
  }

  /** All that stands before a field, from the closest outwards. */
  function* standingOver(field: Field, selector: string): Generator<Element> {
    for (const part of partsAround(field))
      for (let beside = part.previousElementSibling; beside; beside = beside.previousElementSibling)
        for (const one of [beside, ...beside.querySelectorAll(selector)].toReversed())
          if (one.matches(selector)) yield one;
  }

  /**
   * The headings over a field, from the closest outwards: "Reply" may stand below "Ticket 1". What was chosen in a list
   * is one of the lowest level.
   */
  function headingsOver(field: Field): readonly Element[] {
    const headings: Element[] = [];
    let level = Infinity;
    for (const one of standingOver(field, `${HEADINGS}, ${CHOSEN}`)) {
      if (levelOf(one) >= level) continue;
      const around =
        one.matches(HEADINGS) && one.closest(headings.length > 0 ? `${ENTRIES}, ${SECTIONS}` : ENTRIES);
      if ((around && !around.contains(field)) || tellingIn(one).length === 0) continue;
      headings.push(one);
      level = levelOf(one);
      if (level === 1) break;
    }
    return headings;
  }

  function levelOf(heading: Element): number {
    if (!heading.matches(HEADINGS)) return 7;
    return Number(heading.ariaLevel ?? heading.localName.slice(1)) || 1;
  }

  /** What stands in each element itself, as one text. */
  const textsIn = (element: Element) =>
    [element, ...element.querySelectorAll('*')]
      .filter((one) => !one.closest(WRITTEN_IN))
      .map((one) => [...one.childNodes].map((node) => (node instanceof Text ? node.data : ' ')).join(''));

  /** Whether a text can be a name. Initials may stand before it. */
  const isName = (text: string) => /\p{L}{3}|\p{Lo}{2}/u.test(text);
  const plainly = (text: string) => text.replace(CHANGING, ' ').replace(/\s+/g, ' ').trim();

  function tellingIn(element: Element): readonly string[] {
    const texts = textsIn(element);
    if (GREETS.test(texts.join(' '))) return [];
    // Beside a name there, it often says when somebody was there last.
    const name = texts.find(isName);
    return (name && !element.matches(TITLES) ? [name] : texts).flatMap(tellingWords);
  }

  function tellingWords(text: string): readonly string[] {
    const plain = plainly(text);
    if (GREETS.test(plain)) return [];
    return [...plain.split(' ').filter((word) => TELLS.test(word)), ...(plain.match(NUMBERED) ?? [])];
  }

  function titleOf(field: Field): readonly string[] {
    const [label] = 'labels' in field ? ((field.labels as NodeListOf<Element> | null) ?? []) : [];
    const own = ['aria-label', 'aria-placeholder', 'placeholder'].map(
      (name) => field.getAttribute(name) ?? '',
    );
    const around = [...headingsOver(field), ...(label ? [label] : [])].flatMap(tellingIn);
    return [...new Set([...around, ...own.flatMap(tellingWords)])].slice(0, MOST_WORDS);
  }

  /** What the page says, each with the element that it stands in. Read once for all that is asked in one go. */
  function textsOfPage() {
    if (textsNow) return textsNow;
    const texts: { text: string; element: Element }[] = [];
    const nodes = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
    while (nodes.nextNode()) {
      const { nodeValue, parentElement } = nodes.currentNode;
      const text = plainly(nodeValue ?? '');
      if (text && parentElement) texts.push({ text, element: parentElement });
    }
    textsNow = texts;
    queueMicrotask(() => (textsNow = undefined));
    return texts;
  }

  /** Finds an answer only once for each. */
  function once<Key, Answer>(find: (key: Key) => Answer): (key: Key) => Answer {
    const known = new Map<Key, { readonly answer: Answer }>();
    return (key) => {
      const { answer } = known.get(key) ?? { answer: find(key) };
      known.set(key, { answer });
      return answer;
    };
  }

  /**
   * The closest line over a field that stands in no list, and says what an entry of one is called. Many pages tell only so
   * whose the field is.
   */
  function listedNameOver(field: Field): Element | undefined {
    const around = new Set<Element>(partsAround(field));
    // Comparing each with all others would take too long in a list of thousands.
    const kindsOf = (part: Element) =>
      part.matches(`${ENTRIES}, a, button`)
        ? [part.localName]
        : [...part.classList].map((name) => `${part.localName}.${name}`);
    const kindsIn = once((parent: Element) => {
      const counts = new Map<string, number>();
      for (const part of parent.children)
        for (const kind of kindsOf(part))
          counts.set(kind, (counts.get(kind) ?? 0) + (around.has(part) ? -Infinity : 1));
      return counts;
    });
    const isInList = once((part: Element) =>
      kindsOf(part).some((kind) => {
        const count = (part.parentElement && kindsIn(part.parentElement).get(kind)) ?? 0;
        // Two may be the columns of a page.
        return count > (kind.includes('.') ? 2 : 1);
      }),
    );
    const entryOf = once((element: Element) =>
      partsAround(element as Field).findLast((part) => !around.has(part) && isInList(part)),
    );
    const texts = textsOfPage();
    const alike = Map.groupBy(texts, ({ text }) => text);
    // Beside its name, an entry often says when somebody was there last.
    const nameOf = once((entry: Element) => textsIn(entry).map(plainly).find(isName));
    const isListed = once((name: string) =>
      alike
        .get(name)
        ?.slice(0, MOST_COMPARED)
        .some(({ element }) => {
          const entry = entryOf(element);
          return entry && nameOf(entry) === name;
        }),
    );
    const last = texts.findLastIndex(
      ({ element }) => element.compareDocumentPosition(field) & Node.DOCUMENT_POSITION_FOLLOWING,
    );
    return texts.slice(0, last + 1).findLast(({ text, element }) => {
      if (alike.get(text)?.length === 1 || !isName(text) || around.has(element)) return false;
      return isListed(text) && !entryOf(element) && element.checkVisibility();
    })?.element;
  }

  function namesOver(field: Field): readonly string[] {
    const elements = [...headingsOver(field)];
    for (const chosen of standingOver(field, CHOSEN)) {
      if (tellingIn(chosen).length === 0) continue;
      elements.push(chosen);
      break;
    }
    const listed = listedNameOver(field);
    if (listed) elements.push(listed);
    return elements.flatMap((one) => textsIn(one).filter(isName).slice(0, 1).map(plainly));
  }

  /**
   * Whether a field stands under another name of those that the page lists: "Team Blue" in place of "Team", or another
   * chat is chosen. What a page adds to a name is no name of its own.
   */
  function isUnderAnother(field: Field, names: readonly string[]): boolean {
    const now = namesOver(field);
    const former = names.filter((name) => !now.includes(name));
    const fresh = now.filter((name) => !names.includes(name));
    if (former.length === 0 || fresh.length === 0) return false;
    const headings = headingsOver(field).filter((one) => one.matches(HEADINGS));
    const listed = textsOfPage().filter(({ element }) => !headings.some((one) => one.contains(element)));
    const isListed = (name: string) =>
      listed.some(({ text, element }) => text === name && element.checkVisibility());
    return [former, fresh].every((some) => some.some(isListed));
  }

  function hasTitle(field: Field, { title = [], names = [] }: Pick<FieldPlace, 'title' | 'names'>): boolean {
    const now = new Set(titleOf(field));
    return title.every((word) => now.has(word)) && !isUnderAnother(field, names);
  }

  /** The fields around which most of the words stand, and at least half of those of each part. */
  function amongThese(fields: readonly Field[], words: FieldSurroundings['words']): readonly Field[] {
    const known = new Map<Element, ReadonlySet<string>>();
    const shares = fields.map((field) => {
      const parts = partsAround(field);
      const found = words.map(({ up, words }) => {
        const part = parts[up];
        const there = part && (known.get(part) ?? wordsOf(part));
        if (!part || !there) return 0;
        known.set(part, there);
        return words.filter((word) => there.has(word)).length / words.length;
      });
      return found.every((share) => share >= 0.5) ? found.reduce((sum, share) => sum + share, 0) : 0;
    });
    const best = Math.max(...shares);
    return best > 0 ? fields.filter((_, place) => shares[place] === best) : [];
  }

  return {
    byKind,
    surroundingsOf,
    titleOf,
    namesOver,
    partsAround,
    withoutEcho(title, text) {
      const words = tellingWords(text);
      return words.every((word) => title.includes(word))
        ? title.filter((word) => !words.includes(word))
        : title;
    },
    hasTitle,
    search(asSent = false) {
      const nameOf = (kind: string) =>
        asSent ? kind.replace(/^input (?!checkbox|radio)\S+/, 'input') : kind;
      const fields = fieldsIn(document);
      const exactly = Map.groupBy(fields, (field) => nameOf(kindOf(field)));
      const roughly = Map.groupBy(fields, (field) => withoutNumbers(nameOf(kindOf(field))));
      return (sought) => {
        const { place, around } = sought;
        const kind = nameOf(sought.kind);
        const alike = roughly.get(withoutNumbers(kind)) ?? [];
        const [only] = alike;
        if (around?.alone && only && alike.length === 1 && isOfAnother(only, around.words)) return undefined;
        if (!around || (around.alone && alike.length === 1)) return exactly.get(kind)?.[place];
        return amongThese(alike, around.words)[around.place];
      };
    },
  };
}
