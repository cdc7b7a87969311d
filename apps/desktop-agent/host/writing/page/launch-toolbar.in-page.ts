import type { FieldHandle, Fields } from './fields.in-page.ts';

export interface LaunchOffer {
  readonly aiWrite: boolean;
  readonly dictation: boolean;
}

export interface LaunchActions {
  /** The person pressed AI Write. */
  readonly open: () => void;
  /** Ends when the host has answered. */
  readonly dictate: () => Promise<unknown>;
  readonly dismiss: () => void;
}

/**
 * The small toolbar over the field that somebody writes in. It only asks: whatever a page does with it permits
 * nothing. The page can neither read it nor change how it looks.
 *
 * Runs in websites as source text.
 */
export function createLaunchToolbar({ hasBox }: Pick<Fields, 'hasBox'>, actions: LaunchActions) {
  const [HEIGHT, EDGE, GAP, INSET] = [36, 8, 8, 12];
  const [ONE_BUTTON, TWO_BUTTONS] = [36, 76];
  const DIALOG = 'dialog, [role="dialog"], [aria-modal="true"]';
  const BUTTON = 'button, [role="button"]';
  const CONTROLS = `${BUTTON}, input, textarea, select, a`;
  const EDITABLE = '[contenteditable="true"]';
  const COVERED = `${CONTROLS}, img, video, canvas, svg, ${EDITABLE}`;
  const BARS = `${CONTROLS}, [role="toolbar"], header, footer, h1, h2, h3`;
  const SVG = 'http://www.w3.org/2000/svg';

  const STYLE = `
    :host { all: initial }
    .tools, .hint { position: fixed; display: flex; align-items: center; box-sizing: border-box }
    [hidden] { display: none !important }
    .tools { height: ${HEIGHT}px; padding: 1px; gap: 8px; justify-content: center;
      border: 1px solid #e4e2ec; border-radius: 18px; background: #fff; color: #6d35d4;
      box-shadow: 0 2px 10px rgb(24 16 48 / 14%); pointer-events: auto }
    button { all: unset; box-sizing: border-box; cursor: pointer }
    .tools button { display: grid; place-items: center; width: 32px; height: 32px; border-radius: 50% }
    .tools button:hover { background: #f1ecfd }
    .tools button:disabled { opacity: .45; cursor: default }
    button:focus-visible { outline: 2px solid #7c4dff; outline-offset: -2px }
    :host([data-surface="dark"]) .tools { background: #2b2a33; border-color: #45434f; color: #c4a9ff; box-shadow: none }
    :host([data-surface="dark"]) .tools button:hover { background: #3b3946 }
    :host([data-surface="dark"]) stop { stop-color: #b79bff }
    :host([data-surface="dark"]) stop + stop { stop-color: #7ea6ff }
    svg { width: 20px; height: 20px; fill: none; stroke: currentColor; stroke-width: 1.9;
      stroke-linecap: round; stroke-linejoin: round }
    .hint { gap: 8px; padding: 6px 10px; border-radius: 8px; background: #24222c; color: #fff; white-space: nowrap;
      font: 12px/16px system-ui, sans-serif; visibility: hidden; pointer-events: none }
    .tools:not([hidden]):is(:hover, :focus-within) + .hint, .tools:not([hidden]) + .hint:is(:hover, :focus-within) {
      visibility: visible }
    .hint button { padding-left: 8px; border-left: 1px solid #6b6876; pointer-events: auto }
    .hint button:hover { text-decoration: underline }`;

  interface Launch {
    readonly host: HTMLElement;
    readonly root: ShadowRoot;
    readonly tools: HTMLElement;
    readonly dictate: HTMLButtonElement;
    readonly write: HTMLButtonElement;
    readonly hint: HTMLElement;
    /** What the hint says before its button. */
    readonly offered: Text;
  }
  let launch: Launch | undefined;
  let width = TWO_BUTTONS;
  let palette: CanvasRenderingContext2D | null = null;

  function make(): Launch {
    const host = document.createElement('orvanta-writing');
    host.spellcheck = false;
    const own = {
      all: 'initial',
      position: 'fixed',
      inset: '0',
      display: 'block',
      'z-index': '2147483647',
      'pointer-events': 'none',
    };
    for (const [name, value] of Object.entries(own)) host.style.setProperty(name, value, 'important');
    const root = host.attachShadow({ mode: 'closed' });
    // The page's own policy may forbid styles that stand in the markup.
    const style = new CSSStyleSheet();
    style.replaceSync(STYLE);
    root.adoptedStyleSheets = [style];

    const tools = document.createElement('div');
    tools.className = 'tools';
    tools.role = 'toolbar';
    tools.ariaLabel = 'Writing tools';
    tools.hidden = true;
    const dictate = button('Dictate into this field', () => {
      if (dictate.disabled) return;
      dictate.disabled = true;
      const enable = () => {
        dictate.disabled = false;
      };
      actions.dictate().then(enable, enable);
    });
    dictate.title = dictate.ariaLabel ?? '';
    dictate.append(
      drawing('M12 3a3 3 0 0 0-3 3v5a3 3 0 0 0 6 0V6a3 3 0 0 0-3-3Z M5.5 11a6.5 6.5 0 0 0 13 0 M12 17.5V21'),
    );
    const write = button('Open Orvanta AI Write. Alt+Shift+A', actions.open);
    write.append(pencil());
    tools.append(dictate, write);

    const hint = document.createElement('div');
    hint.className = 'hint';
    hint.role = 'tooltip';
    const hide = button('', actions.dismiss);
    hide.ariaLabel = null;
    hide.textContent = 'Hide for this field';
    const offered = document.createTextNode('');
    hint.append(offered, hide);
    root.append(tools, hint);
    return { host, root, tools, dictate, write, hint, offered };
  }

  /** A button that acts for a person only, and leaves the keyboard where it is. */
  function button(label: string, act: () => void): HTMLButtonElement {
    const made = document.createElement('button');
    made.type = 'button';
    made.ariaLabel = label;
    made.addEventListener('mousedown', (event) => event.preventDefault());
    made.addEventListener('click', (event) => {
      if (event.isTrusted) act();
    });
    return made;
  }

  function svgElement(name: string, attributes: Record<string, string>): Element {
    const element = document.createElementNS(SVG, name);
    for (const [key, value] of Object.entries(attributes)) element.setAttribute(key, value);
    return element;
  }

  function drawing(path: string): Element {
    const svg = svgElement('svg', { viewBox: '0 0 24 24', 'aria-hidden': 'true' });
    svg.append(svgElement('path', { d: path }));
    return svg;
  }

  /** AI Write's mark, drawn here: a website cannot load it from the panel. */
  function pencil(): Element {
    const svg = drawing('M3 21l1.4-5.6L16.2 3.6a2.4 2.4 0 0 1 3.4 0l.8.8a2.4 2.4 0 0 1 0 3.4L8.6 19.6Z');
    const place = { x1: '3', y1: '21', x2: '20', y2: '4', gradientUnits: 'userSpaceOnUse' };
    const gradient = svgElement('linearGradient', { id: 'ink', ...place });
    gradient.append(
      svgElement('stop', { 'stop-color': '#8B3DFF' }),
      svgElement('stop', { offset: '1', 'stop-color': '#2563EB' }),
    );
    svg.firstElementChild?.setAttribute('stroke', 'url(#ink)');
    svg.prepend(gradient);
    return svg;
  }

  function show({ kind, element }: FieldHandle, offer: LaunchOffer): void {
    launch ??= make();
    const { host, tools, dictate, write, offered } = launch;
    dictate.hidden = !offer.dictation;
    write.hidden = !offer.aiWrite;
    width = offer.dictation && offer.aiWrite ? TWO_BUTTONS : ONE_BUTTON;
    tools.style.width = `${width}px`;
    offered.data = [offer.dictation && 'Dictate', offer.aiWrite && 'AI Write · Alt+Shift+A']
      .filter(Boolean)
      .join(' or ');
    matchSurface(element, host);
    // What lies in the top layer leaves everything outside of it without effect.
    const layer = element.closest('dialog:modal, :popover-open') ?? document.documentElement;
    if (host.parentNode !== layer) layer.append(host);
    const place = placeFor(element, kind === 'contenteditable');
    tools.hidden = !place;
    if (place) put(place);
  }

  function put({ left, top }: { readonly left: number; readonly top: number }): void {
    if (!launch) return;
    const { tools, hint } = launch;
    tools.style.left = `${Math.round(left)}px`;
    tools.style.top = `${Math.round(top)}px`;
    const size = hint.getBoundingClientRect();
    const right = Math.max(EDGE, Math.min(left + width - size.width, innerWidth - EDGE - size.width));
    // They touch, so that the pointer gets from one to the other.
    const isAbove = top >= size.height + 2 * EDGE;
    hint.style.left = `${Math.round(right)}px`;
    hint.style.top = `${Math.round(isAbove ? top - size.height : top + HEIGHT)}px`;
  }

  /** Always above the field, clear of the page's own controls and text, or nowhere. */
  function placeFor(element: HTMLElement, isRich: boolean) {
    const field = element.getBoundingClientRect();
    const box = surroundings(element, field, isRich);
    const owner = element.closest(`${DIALOG}, form`)?.getBoundingClientRect();
    const right = Math.min(box.right, owner ? owner.right - INSET : box.right);
    const places = [{ left: right - width, top: box.top - GAP - HEIGHT }];
    if (owner) {
      const inner = owner.right - INSET - width;
      places.push({ left: inner, top: owner.top - GAP - HEIGHT });
      if (owner.top + INSET + HEIGHT <= field.top - GAP)
        for (const step of [0, 1, 2])
          places.push({ left: inner - step * (width + GAP), top: owner.top + INSET });
    }
    return places.find(
      ({ left, top }) =>
        left >= EDGE &&
        top >= EDGE &&
        left + width <= innerWidth - EDGE &&
        top + HEIGHT <= innerHeight - EDGE &&
        top + HEIGHT <= field.top - GAP &&
        isClear(left, top),
    );
  }

  /** The whole area that an editor keeps for its text, or the bar that a short message box stands in. */
  function surroundings(element: HTMLElement, field: DOMRect, isRich: boolean): DOMRect {
    let box = field;
    if (isRich)
      for (const [around, rect] of ancestors(element, 6)) {
        const isOther =
          around.matches(DIALOG) ||
          around.querySelector(BARS) ||
          around.querySelectorAll(EDITABLE).length !== 1 ||
          rect.width > field.width + 96 ||
          rect.height > innerHeight;
        if (isOther) break;
        if (rect.height >= Math.max(100, field.height) && rect.width >= field.width) box = rect;
      }
    if (box.height >= 100) return box;
    for (const [around, rect] of ancestors(element, 4)) {
      if (rect.height > 160 || rect.width > field.width + 320) break;
      const isBar =
        around.querySelector(BUTTON) && around.querySelectorAll(`${EDITABLE}, textarea`).length === 1;
      if (isBar) box = rect;
    }
    return box;
  }

  function* ancestors(element: HTMLElement, most: number): Generator<[HTMLElement, DOMRect]> {
    let around = element.parentElement;
    for (let count = 0; around && around !== document.body && count < most; count++) {
      yield [around, around.getBoundingClientRect()];
      around = around.parentElement;
    }
  }

  function isClear(left: number, top: number): boolean {
    const [right, bottom] = [left + width, top + HEIGHT];
    const near = { left: left - 4, top: top - 4, right: right + 4, bottom: bottom + 4 };
    const below = new Set<Element>();
    for (const x of [left, left + width / 2, right])
      for (const y of [top, top + HEIGHT / 2, bottom]) {
        const found = document.elementsFromPoint(x, y).find((element) => element !== launch?.host);
        if (found) below.add(found);
      }
    return ![...below].some((element) => element.closest(COVERED) || hasTextIn(element, near));
  }

  function hasTextIn(element: Element, near: Pick<DOMRect, 'left' | 'top' | 'right' | 'bottom'>): boolean {
    const range = document.createRange();
    return [...element.childNodes].some((node) => {
      if (!(node instanceof Text) || !node.data.trim()) return false;
      range.selectNodeContents(node);
      return [...range.getClientRects()].some(
        (line) =>
          line.left < near.right &&
          line.right > near.left &&
          line.top < near.bottom &&
          line.bottom > near.top,
      );
    });
  }

  /** Makes the toolbar light or dark as the editor really is: a light one can stand in a dark page. */
  function matchSurface(element: HTMLElement, host: HTMLElement): void {
    const scheme = getComputedStyle(element).colorScheme.split(' ');
    const isDarkCanvas =
      scheme.includes('dark') &&
      (!scheme.includes('light') || matchMedia('(prefers-color-scheme: dark)').matches);
    let colour: readonly number[] = isDarkCanvas ? [0, 0, 0] : [255, 255, 255];
    const layers: string[] = [];
    for (let around: Element | null = element; around; around = parentOf(around))
      layers.unshift(getComputedStyle(around).backgroundColor);
    for (const layer of layers) {
      const [red = 0, green = 0, blue = 0, alpha = 0] = pixelOf(layer);
      const share = alpha / 255;
      colour = [red, green, blue].map(
        (channel, index) => channel * share + (colour[index] ?? 0) * (1 - share),
      );
    }
    const [red = 0, green = 0, blue = 0] = colour.map((channel) => {
      const value = channel / 255;
      return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
    });
    const surface = 0.2126 * red + 0.7152 * green + 0.0722 * blue < 0.179 ? 'dark' : 'light';
    if (host.dataset.surface !== surface) host.dataset.surface = surface;
  }

  function parentOf(element: Element): Element | null {
    const root = element.getRootNode();
    return element.parentElement ?? (root instanceof ShadowRoot ? root.host : null);
  }

  function pixelOf(colour: string): ArrayLike<number> & Iterable<number> {
    if (!palette) {
      const canvas = document.createElement('canvas');
      canvas.width = canvas.height = 1;
      palette = canvas.getContext('2d', { willReadFrequently: true });
    }
    if (!palette) return [0, 0, 0, 0];
    palette.clearRect(0, 0, 1, 1);
    palette.fillStyle = colour;
    palette.fillRect(0, 0, 1, 1);
    return palette.getImageData(0, 0, 1, 1).data;
  }

  return {
    /** For the field that somebody writes in; hides itself where nothing is offered or no place is free. */
    render(field: FieldHandle | undefined, offer: LaunchOffer): void {
      const isOffered = offer.aiWrite || offer.dictation;
      if (field?.element.isConnected && isOffered && hasBox(field.element)) show(field, offer);
      else if (launch) launch.tools.hidden = true;
    },
    isOwn: (element: Element | null) => element !== null && element === launch?.host,
  };
}
