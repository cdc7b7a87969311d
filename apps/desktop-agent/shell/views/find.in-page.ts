/** What a frame finds; called in the isolated world, where it keeps the matches between calls. */
export interface FrameFind {
  /**
   * Marks every match in the part of the page that the selector names, or in all. Answers how many there are, and which
   * of them is the next from where the person reads.
   */
  search(text: string, within: string): { readonly matches: number; readonly next: number };
  /** Shows one match as the current one and brings it into view; -1 for none. */
  activate(index: number): void;
  clear(): void;
}

export function createFrameFind(): void {
  const scope = window as unknown as { shellFind?: FrameFind };
  if (scope.shellFind) return;

  type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;
  /** A run of text on the page, and where it begins in what is searched. */
  interface Piece {
    readonly source: Text | Field;
    readonly start: number;
    /** Its first space, which follows another one and so isn't seen. */
    readonly dropped: number;
  }
  /** One range for each node that a match runs through, or the field that shows it. */
  type Match = readonly Range[] | Field;

  const ALL = 'orvanta-find';
  const ACTIVE = 'orvanta-find-active';
  const COLORS = { all: '#ffe26b', active: '#ff9632' };
  const style = new CSSStyleSheet();
  style.replaceSync(`::highlight(${ALL}) { background: ${COLORS.all}; color: #000 }
    ::highlight(${ACTIVE}) { background: ${COLORS.active}; color: #000 }`);
  let matches: readonly Match[] = [];
  let shown: Match | undefined;
  /**
   * The frames drawn around fields with a match. No highlight reaches into a field; an animation leaves no
   * trace in the document.
   */
  let frames: Animation[] = [];
  let activeFrame: Animation | undefined;

  /** Fields that show their value as it is. */
  const READABLE = /^(text|search|email|url|tel|number|submit|button|reset)$/;
  /** Elements that never show what is in them. */
  const UNSEEN = /^(script|style|noscript|title|desc|defs|metadata|canvas|video|audio|object|iframe)$/i;
  /** All that may look different from how it is typed: spaces of any width, and every letter outside of ASCII. */
  const UNEVEN = /\s+|[^\0-\x7f]/gu;
  const EVERY = /\s+|\S/gu;
  const folds = new Map<string, string>();

  /** The form in which letters are compared, the same for all ways to write what looks the same. */
  function fold(letter: string): string {
    const known = folds.get(letter);
    if (known !== undefined) return known;
    const folded = /^\s/.test(letter)
      ? ' '
      : letter
          .replace(/\p{Default_Ignorable_Code_Point}/u, '')
          .replace(/[‘’‚‛′]/, "'")
          .replace(/[“”„‟″]/, '"')
          .replace(/[\p{Pd}−]/u, '-')
          .toUpperCase()
          .toLowerCase()
          .normalize('NFKD')
          // й is a letter of its own, and no и.
          .replace(/(?<!и)[\u0300-\u036f]+/g, '')
          .normalize('NFC');
    folds.set(letter, folded);
    return folded;
  }

  const foldText = (text: string) => text.replace(UNEVEN, fold).toLowerCase();

  /** Where each letter of a folded text stands in the text itself. */
  function placesIn(text: string): number[] {
    const places: number[] = [];
    for (const { 0: letter, index } of text.matchAll(EVERY))
      for (let count = fold(letter).length; count > 0; count--) places.push(index);
    return places;
  }

  function textOf(source: Text | Field): string {
    if (source instanceof Text) return source.data;
    if (source instanceof HTMLSelectElement) return source.selectedOptions[0]?.label ?? '';
    return source.value || source.placeholder;
  }

  /** The text as it is read: pieces of one line belong together, blocks are apart. */
  function readText(within: string): { text: string; pieces: Piece[]; roots: Set<Document | ShadowRoot> } {
    const pieces: Piece[] = [];
    const roots = new Set<Document | ShadowRoot>([document]);
    const parts: string[] = [];
    let length = 0;
    let ending = '\n';

    function append(part: string): void {
      parts.push(part);
      length += part.length;
      ending = part.slice(-1);
    }

    function add(source: Text | Field): void {
      const own = foldText(textOf(source));
      const dropped = own.startsWith(' ') && /\s/.test(ending) ? 1 : 0;
      if (own.length === dropped) return;
      pieces.push({ source, start: length, dropped });
      append(own.slice(dropped));
    }

    function separate(by: '\n' | ' '): void {
      if (ending !== '\n' && ending !== by) append(by);
    }

    function read(element: Element): void {
      if (UNSEEN.test(element.tagName)) return;
      if (element.tagName === 'BR') separate(' ');
      const { display, visibility, contentVisibility } = getComputedStyle(element);
      if (display === 'none') return;
      const isApart = !/^(inline|contents|ruby)/.test(display) || isField(element);
      if (isApart) separate('\n');
      if (contentVisibility !== 'hidden' || opensWhenFound(element))
        readInside(element, visibility === 'visible');
      if (isApart) separate('\n');
    }

    function readInside(element: Element, isVisible: boolean): void {
      if (isField(element)) {
        if (isVisible) add(element);
        return;
      }
      if (element.shadowRoot) roots.add(element.shadowRoot);
      for (const child of shownChildren(element))
        if (child instanceof Element) read(child);
        else if (child instanceof Text && isVisible) add(child);
    }

    const part = within ? document.querySelector(within) : (document.body ?? document.documentElement);
    if (part) read(part);
    return { text: parts.join(''), pieces, roots };
  }

  function shownChildren(element: Element): Iterable<Node> {
    const slotted = element instanceof HTMLSlotElement ? element.assignedNodes() : [];
    return slotted.length > 0 ? slotted : (element.shadowRoot ?? element).childNodes;
  }

  const opensWhenFound = (element: Element) => /^until-found$/i.test(element.getAttribute('hidden') ?? '');

  function isField(element: Element): element is Field {
    if (element instanceof HTMLSelectElement) return element.size <= 1 && !element.multiple;
    if (element instanceof HTMLInputElement) return READABLE.test(element.type);
    return element instanceof HTMLTextAreaElement;
  }

  function search(wanted: string, within: string): ReturnType<FrameFind['search']> {
    // What is written on goes on from the match that it had so far.
    const { top = 0 } = (shown && placeOf(shown)) ?? {};
    const from = top > 0 && top < innerHeight ? top : 0;
    clear();
    const query = foldText(wanted);
    if (query === '') return { matches: 0, next: 0 };
    const { text, pieces, roots } = readText(within);
    const places = new Map<Text, number[]>();
    const found: Match[] = [];
    let index = 0;

    function matchAt(at: number): Match {
      const end = at + query.length;
      while ((pieces[index + 1]?.start ?? Infinity) <= at) index++;
      const ranges: Range[] = [];
      for (let next = index; next < pieces.length; next++) {
        const { source, start, dropped } = pieces[next] as Piece;
        if (start >= end) break;
        if (!(source instanceof Text)) return source;
        const own = places.get(source) ?? placesIn(source.data);
        places.set(source, own);
        const first = Math.max(at - start, 0) + dropped;
        let last = end - start + dropped;
        // One letter may be found as several, such as the ligature of "fi".
        while (own[last] === own[last - 1] && last < own.length) last++;
        const range = document.createRange();
        range.setStart(source, own[first] ?? 0);
        range.setEnd(source, own[last] ?? source.length);
        ranges.push(range);
      }
      return ranges;
    }

    for (let at = text.indexOf(query); at !== -1; at = text.indexOf(query, at + query.length))
      found.push(matchAt(at));
    matches = found;
    for (const root of roots)
      if (!root.adoptedStyleSheets.includes(style)) root.adoptedStyleSheets.push(style);
    // One by one: a long page has more than a call takes arguments.
    const all = new Highlight();
    for (const match of new Set(found))
      if (isRanges(match)) for (const range of match) all.add(range);
      else frames.push(frame(match, COLORS.all));
    CSS.highlights.set(ALL, all);
    const next = found.findIndex((match) => {
      const place = placeOf(match);
      return place !== undefined && place.height > 0 && place.top >= from;
    });
    return { matches: found.length, next: Math.max(0, next) };
  }

  const placeOf = (match: Match) => (isRanges(match) ? match[0] : match)?.getBoundingClientRect();

  function isRanges(match: Match): match is readonly Range[] {
    return Array.isArray(match);
  }

  function frame(field: Field, color: string): Animation {
    const outline = `3px solid ${color}`;
    const animation = field.animate({ outline: [outline, outline] }, { fill: 'forwards' });
    // Otherwise it ends for good once another one covers it.
    animation.persist();
    return animation;
  }

  function activate(index: number): void {
    CSS.highlights.delete(ACTIVE);
    activeFrame?.cancel();
    const match = matches[index];
    shown = match;
    if (!match) return;
    if (!isRanges(match)) {
      openAround(match);
      activeFrame = frame(match, COLORS.active);
      match.scrollIntoView({ block: 'center', inline: 'nearest', behavior: 'instant' });
      return;
    }
    const active = new Highlight(...match);
    active.priority = 1;
    CSS.highlights.set(ACTIVE, active);
    if (!match[0]) return;
    openAround(match[0].startContainer);
    bringIntoView(match[0]);
  }

  /** Opens closed sections around a match: they are searched, too. */
  function openAround(node: Node): void {
    for (let inner = node, box = outerOf(node); box; inner = box, box = outerOf(box)) {
      const isInTitle = inner === box.querySelector(':scope > summary');
      if (box instanceof HTMLDetailsElement && !isInTitle) box.open = true;
      if (!opensWhenFound(box)) continue;
      box.dispatchEvent(new Event('beforematch', { bubbles: true }));
      box.removeAttribute('hidden');
    }
  }

  /**
   * Scrolls to a match. Its element may be far longer than the screen, so every box that scrolls is moved to the match
   * itself.
   */
  function bringIntoView(range: Range): void {
    const parent = outerOf(range.startContainer);
    parent?.scrollIntoView({ block: 'center', inline: 'nearest', behavior: 'instant' });
    for (let box = parent; box; box = outerOf(box)) {
      const isPage = box === document.scrollingElement;
      if (!isPage && !/auto|scroll/.test(getComputedStyle(box).overflow)) continue;
      const { top, bottom } = range.getBoundingClientRect();
      const edge = isPage ? { top: 0, bottom: innerHeight } : box.getBoundingClientRect();
      if (top >= edge.top && bottom <= edge.bottom) continue;
      box.scrollBy({ top: (top + bottom - edge.top - edge.bottom) / 2, behavior: 'instant' });
    }
  }

  function outerOf(node: Node): Element | null {
    const { parentNode } = node;
    const slot = node instanceof Element || node instanceof Text ? node.assignedSlot : null;
    if (slot) return slot;
    if (parentNode instanceof ShadowRoot) return parentNode.host;
    return parentNode instanceof Element ? parentNode : null;
  }

  function clear(): void {
    matches = [];
    shown = undefined;
    CSS.highlights.delete(ALL);
    CSS.highlights.delete(ACTIVE);
    for (const animation of [...frames, activeFrame]) animation?.cancel();
    frames = [];
  }

  scope.shellFind = { search, activate, clear };
}
