import type { IsolatedEnd } from './isolated-end.in-page.ts';

interface Speaking {
  /** Has a screen reader say it. */
  ariaNotify(text: string): void;
}

/**
 * Shows what a page suggests for a field by a `<datalist>`, and takes the keys that are meant for it. The engine does so
 * only in pages that are not embedded, as ours are. The page can neither see the list nor hear what is done in it.
 */
export function showSuggestions(end: IsolatedEnd, closeName: string): void {
  const TYPES = /^(text|search|url|tel|email)$/;
  const MOST_ENTRIES = 500;
  const MOST_HEIGHT = 280;
  /** The width of the arrow at the end of such a field, with the edge. */
  const ARROW_WIDTH = 20;
  const STYLE = `
    .list { box-sizing: border-box; overflow: auto; overscroll-behavior: contain; padding: 4px 0; cursor: default;
      border: 1px solid light-dark(#c9c6d3, #55525f); border-radius: 6px; background: light-dark(#fff, #2b2a33);
      color: light-dark(#1d1b26, #f3f1f8); font: 13px/20px system-ui, sans-serif;
      box-shadow: 0 4px 14px rgb(0 0 0 / 22%) }
    .entry { display: flex; justify-content: space-between; gap: 24px; padding: 3px 10px; white-space: pre }
    .entry[aria-selected="true"] { background: light-dark(#e6e0f8, #4a4560) }
    .label { opacity: .7 }`;

  /** The field whose suggestions are asked for, also while there are none that fit. */
  let field: HTMLInputElement | undefined;
  /** What is on the list, with its labels. */
  let entries = new Map<string, string>();
  let chosen: string | undefined;
  let isTyping = false;
  /** The key whose press was for the list. */
  let ownKey = '';
  /** The field that was pressed, if its list opens by that. */
  let pressed: HTMLInputElement | undefined;
  let drawn:
    | { readonly host: HTMLElement; readonly root: ShadowRoot; readonly list: HTMLElement }
    | undefined;
  const changes = new MutationObserver(() => draw());

  function fieldOf(event: Event): HTMLInputElement | undefined {
    const [at] = event.composedPath();
    const isOne =
      at instanceof HTMLInputElement && TYPES.test(at.type) && at.list && at.matches(':read-write');
    return event.isTrusted && isOne ? at : undefined;
  }

  /** Whether a field takes several addresses, of which only the last one is being written. */
  const isOneOfSeveral = ({ type, multiple }: HTMLInputElement) => type === 'email' && multiple;
  const before = (at: HTMLInputElement) =>
    isOneOfSeveral(at) ? at.value.slice(0, at.value.lastIndexOf(',') + 1) : '';

  function fitting(at: HTMLInputElement): typeof entries {
    const words = at.value.slice(before(at).length).toLowerCase().split(/\s+/);
    const fits = ({ value, label, disabled }: HTMLOptionElement) =>
      value !== '' && !disabled && words.every((word) => `${value}\n${label}`.toLowerCase().includes(word));
    const options = [...(at.list?.options ?? [])].filter(fits).slice(0, MOST_ENTRIES);
    return new Map(options.map(({ value, label }) => [value, label]));
  }

  function open(at: HTMLInputElement): void {
    field = at;
    chosen = undefined;
    if (at.list)
      changes.observe(at.list, { subtree: true, childList: true, attributes: true, characterData: true });
    draw();
  }

  function close(): void {
    field = undefined;
    entries = new Map();
    changes.disconnect();
    drawn?.host.remove();
  }

  function draw(): void {
    if (!field) return;
    entries = fitting(field);
    if (entries.size === 0) {
      drawn?.host.remove();
      return;
    }
    drawn ??= make();
    drawn.list.replaceChildren(...[...entries].map(([value, label]) => entry(value, label)));
    const layer = layerOf(field);
    if (drawn.host.parentNode !== layer) layer.append(drawn.host);
    drawn.host.showPopover();
    place(field, drawn);
    choose(chosen);
  }

  function make(): NonNullable<typeof drawn> {
    const host = document.createElement('orvanta-suggestions');
    host.popover = 'manual';
    const root = host.attachShadow({ mode: 'closed' });
    // The page's own policy may forbid styles that stand in the markup.
    const style = new CSSStyleSheet();
    style.replaceSync(STYLE);
    root.adoptedStyleSheets = [style];
    const list = document.createElement('div');
    list.className = 'list';
    list.role = 'listbox';
    root.append(list);
    return { host, root, list };
  }

  function entry(value: string, label: string): HTMLElement {
    const made = document.createElement('div');
    made.className = 'entry';
    made.role = 'option';
    made.dataset.value = value;
    made.append(value);
    if (label !== value) {
      const beside = document.createElement('span');
      beside.className = 'label';
      beside.append(label);
      made.append(beside);
    }
    return made;
  }

  /**
   * The element that the list has to lie in to be used. What lies in the top layer may leave everything
   * outside of it without effect.
   */
  function layerOf(at: Element): Element {
    for (let around: Element | undefined = at; around; around = (around.getRootNode() as ShadowRoot).host) {
      const layer = around.closest('dialog:modal, :popover-open');
      if (layer) return layer;
    }
    return document.documentElement;
  }

  function place(at: HTMLInputElement, { host, list }: NonNullable<typeof drawn>): void {
    const { left, top, bottom, width } = at.getBoundingClientRect();
    const style: Record<string, string> = {
      all: 'initial',
      position: 'fixed',
      display: 'block',
      'min-width': `${width}px`,
      'max-width': '100vw',
      'color-scheme': getComputedStyle(at).colorScheme,
    };
    const set = (name: string, value: string) => host.style.setProperty(name, value, 'important');
    for (const [name, value] of Object.entries(style)) set(name, value);
    const below = innerHeight - bottom;
    const isAbove = below < Math.min(list.scrollHeight, MOST_HEIGHT) && top > below;
    list.style.maxHeight = `${Math.min(isAbove ? top : below, MOST_HEIGHT)}px`;
    set('top', `${isAbove ? top - host.offsetHeight : bottom}px`);
    set('left', `${Math.max(0, Math.min(left, innerWidth - host.offsetWidth))}px`);
  }

  function choose(value: string | undefined): void {
    chosen = value;
    for (const one of drawn?.list.children ?? []) {
      const isChosen = (one as HTMLElement).dataset.value === value;
      one.ariaSelected = String(isChosen);
      if (isChosen) one.scrollIntoView({ block: 'nearest' });
    }
  }

  function move(step: 1 | -1): void {
    const values = [...entries.keys()];
    const at = chosen === undefined ? -1 : values.indexOf(chosen);
    choose(at < 0 && step < 0 ? values.at(-1) : values[(at + step + values.length) % values.length]);
    // The field can't refer to what the page doesn't see.
    (field as Partial<Speaking> | undefined)?.ariaNotify?.(chosen ?? '');
  }

  /** Puts a suggestion into the field as if it had been typed: the page hears of it, and it can be undone. */
  function take(value: string): void {
    const at = field;
    close();
    isTyping = false;
    if (!at) return;
    const text = before(at) + value;
    at.select();
    document.execCommand('insertText', false, text);
  }

  function hide(event: Event): void {
    event.preventDefault();
    event.stopImmediatePropagation();
  }

  /** Whether the key was for the list alone. */
  function press(key: string, at: HTMLInputElement): boolean {
    if (key === 'ArrowDown' || key === 'ArrowUp') {
      if (entries.size === 0) open(at);
      else move(key === 'ArrowDown' ? 1 : -1);
      return entries.size > 0;
    }
    if (entries.size === 0 || !/^(Enter|Tab|Escape)$/.test(key)) return false;
    const isTaken = key !== 'Escape' && chosen !== undefined;
    if (isTaken) take(chosen as string);
    else close();
    return key === 'Escape' || (key === 'Enter' && isTaken);
  }

  end.listen(
    'keydown',
    (event) => {
      isTyping = event.isTrusted;
      const { key, isComposing, ctrlKey, altKey, metaKey, shiftKey } = event;
      const at = fieldOf(event);
      if (!at || isComposing || ctrlKey || altKey || metaKey || shiftKey || !press(key, at)) return;
      ownKey = key;
      hide(event);
    },
    true,
  );
  end.listen(
    'keyup',
    (event) => {
      isTyping = false;
      if (!event.isTrusted || event.key !== ownKey) return;
      ownKey = '';
      hide(event);
    },
    true,
  );
  end.listen(
    'input',
    (event) => {
      const at = fieldOf(event);
      if (at && isTyping) open(at);
    },
    true,
  );
  end.listen('focusout', close, true);
  for (const type of ['scroll', 'resize'] as const)
    end.listen(type, () => field && drawn?.host.isConnected && place(field, drawn), true);

  /** Whether the pointer is over the list. The page then hears nothing of it, and the field keeps the keyboard. */
  function point(event: MouseEvent): boolean {
    if (!event.isTrusted || !drawn || !event.composedPath().includes(drawn.host)) return false;
    // Else nothing would follow.
    if (event.type === 'pointerdown') event.stopImmediatePropagation();
    else hide(event);
    const under = drawn.root.elementFromPoint(event.clientX, event.clientY)?.closest<HTMLElement>('.entry');
    const value = under?.dataset.value;
    if (value === undefined) return true;
    if (event.type === 'pointermove') choose(value);
    if (event.type === 'click') take(value);
    return true;
  }

  function isOnArrow(at: HTMLInputElement, x: number): boolean {
    const { left, right } = at.getBoundingClientRect();
    return getComputedStyle(at).direction === 'rtl' ? x < left + ARROW_WIDTH : x > right - ARROW_WIDTH;
  }

  end.listen(
    'pointerdown',
    (event) => {
      if (point(event)) return;
      const at = event.button === 0 ? fieldOf(event) : undefined;
      const opens = entries.size === 0 && at && (at.matches(':focus') || isOnArrow(at, event.clientX));
      pressed = opens ? at : undefined;
      close();
    },
    true,
  );
  end.listen(
    'click',
    (event) => {
      if (point(event) || !pressed || fieldOf(event) !== pressed) return;
      open(pressed);
    },
    true,
  );
  end.listen(
    'mousedown',
    (event) => {
      const at = point(event) ? undefined : fieldOf(event);
      if (!at || event.button !== 0 || !isOnArrow(at, event.clientX)) return;
      // The engine would give the arrow the caret, and what is typed next would be lost.
      event.preventDefault();
      at.focus();
    },
    true,
  );
  for (const type of ['pointermove', 'mousemove', 'pointerup', 'mouseup', 'dblclick', 'contextmenu'] as const)
    end.listen(type, point, true);

  (window as unknown as Record<string, () => void>)[closeName] = close;
}
