import type { shortcutKey } from '#shared/windows/shortcut-key.ts';
import type { againMark } from '../pages/keys.in-page.ts';
import type { KeyStroke } from '../types/index.ts';

/** What the frame page tells the host. `view` is the key that the host gave the view. */
export type FrameReport =
  | { readonly kind: 'ready' }
  | { readonly kind: 'system-dark'; readonly dark: boolean }
  | { readonly kind: 'screens'; readonly screens: readonly ReportedScreen[] }
  | { readonly kind: 'window'; readonly change: string }
  | {
      readonly kind: 'new-window';
      readonly view: string;
      readonly question: number;
      readonly request: ReportedNewWindow;
    }
  | {
      readonly kind: 'permission';
      readonly view: string;
      readonly question: number;
      readonly permission: string;
      readonly url: string;
    }
  | {
      readonly kind: 'load-aborted';
      readonly view: string;
      readonly url: string;
      readonly code: number;
      readonly reason: string;
      readonly mainFrame: boolean;
    }
  | { readonly kind: 'audible'; readonly view: string; readonly audible: boolean }
  | { readonly kind: 'zoom'; readonly view: string; readonly direction: 'in' | 'out' }
  /** On its way from one view to the next, the keyboard is the frame page's for an instant. */
  | {
      readonly kind: 'stray-key';
      readonly view: string;
      readonly stroke: KeyStroke;
      readonly pressedAt: number;
      /** The host has pressed it, for a view that it believed to have the keyboard. */
      readonly again: boolean;
    }
  | { readonly kind: 'close'; readonly view: string };

export interface ReportedWindow {
  readonly bounds: {
    readonly x: number;
    readonly y: number;
    readonly width: number;
    readonly height: number;
  };
  readonly contentBounds: {
    readonly x: number;
    readonly y: number;
    readonly width: number;
    readonly height: number;
  };
  /** The display's own pixels for each of these. */
  readonly scale: number;
}

export interface ReportedScreen {
  readonly bounds: ReportedWindow['bounds'];
  readonly workArea: ReportedWindow['bounds'];
  readonly scale: number;
  readonly primary: boolean;
}

export interface ReportedNewWindow {
  readonly url: string;
  readonly name: string;
  readonly disposition: string;
  readonly width: number;
  readonly height: number;
}

export interface FrameViewSettings {
  readonly partition: string;
  /** More views of its partition are to be expected. */
  readonly isTab: boolean;
  readonly transparent: boolean;
  readonly background: string;
}

export interface FrameViewPlace {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
  /** Fills the window whatever its size. */
  readonly fill: boolean;
  /** `unseen` paints without being seen, and lets every click through. */
  readonly show: 'visible' | 'hidden' | 'unseen';
  /** A style, empty for a view that is seen whole. */
  readonly clipPath: string;
}

export interface FrameCommands {
  /** Puts up a view and loads the address that tells the host which target it became. */
  add(view: string, settings: FrameViewSettings, place: FrameViewPlace, url: string): void;
  /** Like `add`, for a page that another page opened. */
  adopt(question: number, view: string, settings: FrameViewSettings, place: FrameViewPlace): void;
  /** Answers a permission with yes or no, and a new window that is not wanted with no. */
  answer(question: number, allow: boolean): void;
  remove(view: string): void;
  place(view: string, place: FrameViewPlace): void;
  /** The lowest first. */
  order(views: readonly string[]): void;
  /** `hasKeyboard`: as far as the host knows, the view has it already. */
  focus(view: string, hasKeyboard: boolean): void;
  /** The view has got the keyboard, perhaps by a click, of which this document hears nothing. */
  gotKeyboard(view: string): void;
  /** The view that had the keyboard last. */
  heir(): string;
  /** Until a dialog has what was typed for it before it was there, what is typed into it waits. */
  keepKeys(keep: boolean): void;
  /** Gives the keyboard to the view that had it last. */
  returnKeyboard(): void;
  reload(view: string): void;
  /** Opens the system's print dialog. */
  print(view: string): void;
  setZoom(view: string, factor: number): void;
  setMuted(view: string, muted: boolean): void;
  /** `titled`: with a bar by which the person moves the window. */
  dress(title: string, shown: string, titled: boolean): void;
  setBackground(color: string): void;
  /** While a dialog dims the page. */
  setDimmed(dimmed: boolean): void;
  state(): ReportedWindow;
}

/** Runs in the document that holds a window's views. It only does what the host says and reports what happens. */
export function framePage(keyOf: typeof shortcutKey, markOf: typeof againMark): void {
  type Held = {
    allow?: () => void;
    deny?: () => void;
    attach?: (view: HTMLElement) => void;
    discard?: () => void;
  };
  type ViewElement = HTMLElement & {
    partition: string;
    src: string;
    reload(): void;
    print(): void;
    setZoom(factor: number): void;
    setZoomMode(mode: string): void;
    insertCSS(details: { code: string }): Promise<void>;
    setAudioMuted(muted: boolean): void;
  };
  /** Fields of all the events of a view; each event has some of them. */
  type ViewEvent = Event & {
    targetUrl: string;
    name: string;
    windowOpenDisposition: string;
    initialWidth?: number;
    initialHeight?: number;
    window: Held;
    permission: string;
    request: Held;
    dialog: unknown;
    url: string;
    code: number;
    reason: string;
    isTopLevel: boolean;
    audible: boolean;
  };
  const scope = window as unknown as {
    shellFrame: FrameCommands;
    shellReport?: (report: string) => void;
  };

  /** How much of the light the panels' backdrop takes. */
  const DIMMING = 0.27;
  const HAND_OVER_MS = 100;
  /** About how long the process for blank pages stays after the last view of its partition. */
  const BLANK_STAYS_MS = 10_000;
  /** How far a pinch has to go for one step of the zoom: what one by a tenth adds up to, as in the pages. */
  const ZOOM_STEP = 10;
  const [header, main] = ['header', 'main'].map((name) => document.querySelector(name)) as [
    HTMLElement,
    HTMLElement,
  ];
  const views = new Map<string, ViewElement>();
  const zooms = new Map<string, number>();
  const blanks = new Map<string, ViewElement>();
  const questions = new Map<number, Held>();
  // The engine answers a dialog itself as soon as nobody holds it any more.
  const dialogs = new Map<string, unknown>();
  let lastQuestion = 0;
  let lastFocused = '';
  /** Whoever has had the keyboard, the latest at the end. */
  const holders = new Set<string>();
  let isDimmed = false;
  let keepsKeys = false;
  let lastStrayAt = 0;

  const tell = (report: FrameReport) => scope.shellReport?.(JSON.stringify(report));
  /**
   * When this page's clock began, in milliseconds since 1970. A pause between the two readings would make it
   * earlier than it is.
   */
  const clockStart = () => Math.max(...[1, 2, 3, 4].map(() => Date.now() - performance.now()));

  const hold = (question: Held) => {
    questions.set(++lastQuestion, question);
    return lastQuestion;
  };

  const viewEvents: Record<string, (view: string, event: ViewEvent) => void> = {
    newwindow(view, event) {
      event.preventDefault();
      const { targetUrl: url, name, windowOpenDisposition: disposition, initialWidth, initialHeight } = event;
      tell({
        kind: 'new-window',
        view,
        question: hold(event.window),
        request: { url, name, disposition, width: initialWidth ?? 0, height: initialHeight ?? 0 },
      });
    },
    permissionrequest(view, event) {
      event.preventDefault();
      const { permission, url } = event;
      const question = hold(event.request);
      tell({ kind: 'permission', view, question, permission, url: url ?? '' });
    },
    dialog(view, event) {
      event.preventDefault();
      dialogs.set(view, event.dialog);
    },
    loadabort: (view, { url, code, reason, isTopLevel }) =>
      tell({ kind: 'load-aborted', view, url, code, reason, mainFrame: isTopLevel }),
    loadcommit(view, event) {
      if (!event.isTopLevel) return;
      const element = views.get(view);
      zoomAlone(view);
      // Left to the engine, two fingers on a touch screen would act on the whole window, and not on the page.
      element?.insertCSS({ code: 'html, body { touch-action: pan-x pan-y }' }).catch(() => {});
    },
    audiostatechanged: (view, { audible }) => tell({ kind: 'audible', view, audible }),
    close: (view) => tell({ kind: 'close', view }),
  };

  function create(view: string, settings: FrameViewSettings, place: FrameViewPlace): ViewElement {
    const element = document.createElement('controlledframe') as ViewElement;
    element.partition = settings.partition;
    if (settings.transparent) element.setAttribute('allowtransparency', '');
    else element.style.background = settings.background;
    for (const [name, handle] of Object.entries(viewEvents))
      element.addEventListener(name, (event) => handle(view, event as ViewEvent));
    views.set(view, element);
    applyPlace(element, place);
    element.style.setProperty('--height', String(views.size));
    return element;
  }

  /**
   * Keeps the process in which the views of a partition begin. Blank pages share one, which the engine ends when the
   * last of them goes on to a website, in a process of that page's own. The next view would have to wait for another.
   */
  function keepBlank(partition: string): void {
    if (blanks.has(partition)) return;
    const blank = document.createElement('controlledframe') as ViewElement;
    blank.partition = partition;
    blank.style.display = 'none';
    blank.src = 'about:blank';
    blanks.set(partition, blank);
    main.append(blank);
  }

  function dropBlank(partition: string): void {
    if ([...views.values()].some((view) => view.partition === partition)) return;
    blanks.get(partition)?.remove();
    blanks.delete(partition);
  }

  /**
   * Gives a view a zoom of its own. For each new document, too: left to itself the engine takes what the site
   * was last enlarged to anywhere, and keeps it for all its pages.
   */
  function zoomAlone(view: string): void {
    const element = views.get(view);
    element?.setZoomMode('per-view');
    element?.setZoom(zooms.get(view) ?? 1);
  }

  function applyPlace({ style }: HTMLElement, place: FrameViewPlace): void {
    style.left = place.fill ? '0' : `${place.x}px`;
    style.top = place.fill ? '0' : `${place.y}px`;
    style.width = place.fill ? '100%' : `${place.width}px`;
    style.height = place.fill ? '100%' : `${place.height}px`;
    style.display = place.show === 'hidden' ? 'none' : 'block';
    // The engine does not paint what is wholly transparent; nobody can see this much.
    style.opacity = place.show === 'unseen' ? '0.01' : '';
    // Under everything, where the person's clicks don't get. Deaf to the pointer, its frames would miss automation's, too.
    style.zIndex = place.show === 'unseen' ? '-1' : 'var(--height)';
    style.clipPath = place.clipPath;
  }

  /**
   * Gives the frame around the page the page's colour. The engine draws a thin frame around the page; it
   * shall not stand out, also while the page is dimmed.
   */
  function colorFrame(): void {
    const light = isDimmed ? 1 - DIMMING : 1;
    const { backgroundColor } = getComputedStyle(document.documentElement);
    const color = backgroundColor.replace(/\d+/g, (part) => String(Math.round(Number(part) * light)));
    document.querySelector('meta[name=theme-color]')?.setAttribute('content', color);
  }

  /** Whether a key is for the shell's own dialogs and menus. They need typing and editing, and no more than that. */
  function isForPanel(event: KeyboardEvent): boolean {
    const { target, key, ctrlKey, metaKey } = event;
    if (!(target instanceof Element && target.shadowRoot) || /^F\d/.test(key)) return false;
    return !(ctrlKey || metaKey) || /^[acvxz]$/i.test(keyOf(event));
  }

  /** Tells an open question of a key, which it may give way to. */
  function tellPanel(stroke: KeyStroke): void {
    const panels = document.activeElement?.shadowRoot?.querySelectorAll('dialog[open]');
    panels?.item(panels.length - 1)?.dispatchEvent(new CustomEvent('browser-key', { detail: stroke }));
  }

  function windowState(): ReportedWindow {
    const { screenX: x, screenY: y, outerWidth, outerHeight, innerWidth, innerHeight } = window;
    const side = (outerWidth - innerWidth) / 2;
    const top = outerHeight - innerHeight - side;
    const content = main.getBoundingClientRect();
    return {
      bounds: { x, y, width: outerWidth, height: outerHeight },
      contentBounds: { x: x + side, y: y + top + content.y, width: content.width, height: content.height },
      scale: devicePixelRatio,
    };
  }

  /** Gives the keyboard to a view. Without a dialog there is nothing to type here. */
  function returnKeyboard(): void {
    if (!document.activeElement?.shadowRoot) heir()?.focus();
  }

  /** The view that has the keyboard, or had it before. What lay over a page leaves it to that page. */
  function heir(): ViewElement | undefined {
    const former = [...holders]
      .reverse()
      .map((view) => views.get(view))
      .filter((view) => view?.style.opacity === '');
    return [views.get(lastFocused), ...former, ...views.values()].find(
      (view) => view && view.style.display !== 'none',
    );
  }

  function noteHolder(view: string): void {
    lastFocused = view;
    holders.delete(view);
    holders.add(view);
  }

  /** The view that a key was meant for that came here: nobody while a dialog is open. */
  function addressee(): string {
    const { activeElement } = document;
    if (activeElement?.shadowRoot) return '';
    const active = [...views].find(([, view]) => view === activeElement && view.style.display !== 'none');
    return active?.[0] ?? lastFocused;
  }

  /**
   * Gives the keyboard to another view when the one that had it is gone. A view that is hidden or removed
   * leaves the keyboard to nobody, unless the host hands it on.
   */
  function rescueKeyboard(view: string): void {
    if (view !== lastFocused) return;
    setTimeout(() => {
      const { display = 'none' } = views.get(lastFocused)?.style ?? {};
      if (display !== 'none') return;
      // It may still count as the active element, and would not be focused again.
      if (document.activeElement === heir()) heir()?.blur();
      returnKeyboard();
    }, HAND_OVER_MS);
  }

  scope.shellFrame = {
    add(view, settings, place, url) {
      const element = create(view, settings, place);
      element.src = url;
      main.append(element);
      if (settings.isTab) keepBlank(settings.partition);
    },
    adopt(question, view, settings, place) {
      const element = create(view, settings, place);
      main.append(element);
      questions.get(question)?.attach?.(element);
      questions.delete(question);
    },
    answer(question, allow) {
      const held = questions.get(question);
      questions.delete(question);
      if (held?.discard) held.discard();
      else if (allow) held?.allow?.();
      else held?.deny?.();
    },
    remove(view) {
      const element = views.get(view);
      // Before it goes: that very moment the keyboard is given to another one.
      for (const known of [views, zooms, dialogs, holders]) known.delete(view);
      element?.remove();
      if (element) setTimeout(dropBlank, BLANK_STAYS_MS, element.partition);
      rescueKeyboard(view);
    },
    place(view, place) {
      const element = views.get(view);
      if (element) applyPlace(element, place);
      rescueKeyboard(view);
    },
    order(order) {
      for (const [index, view] of order.entries()) {
        const element = views.get(view);
        element?.style.setProperty('--height', String(index + 1));
      }
    },
    focus(view, hasKeyboard) {
      noteHolder(view);
      const element = views.get(view);
      // After a click into this view the one before still counts as the active element. To make up for that would bring the
      // keyboard here for an instant, in the middle of what is being typed.
      const isInAnother = [...views.values()].some(
        (other) => other === document.activeElement && other !== element,
      );
      if (hasKeyboard && isInAnother && element?.style.display !== 'none') return;
      // After a click into another view this one still counts as the active element, and would not be focused again.
      if (!hasKeyboard && document.activeElement === element) element.blur();
      element?.focus();
      rescueKeyboard(view);
    },
    gotKeyboard(view) {
      noteHolder(view);
      // After a click into the window's own page the former view still counts as the active element. Hidden so, it would
      // bring the keyboard here for an instant, in the middle of what is being typed.
      const [own] = views.values();
      if (own === views.get(view) && !document.activeElement?.shadowRoot) own?.focus();
      // A document that arrives in a view takes the keyboard, also when that has been hidden meanwhile.
      rescueKeyboard(view);
    },
    heir: () => lastFocused,
    keepKeys(keep) {
      keepsKeys = keep;
    },
    returnKeyboard,
    reload: (view) => views.get(view)?.reload(),
    print: (view) => views.get(view)?.print(),
    setZoom(view, factor) {
      zooms.set(view, factor);
      zoomAlone(view);
    },
    setMuted: (view, muted) => views.get(view)?.setAudioMuted(muted),
    dress(title, shown, titled) {
      document.title = title;
      header.textContent = shown;
      document.body.classList.toggle('titled', titled);
    },
    setBackground(color) {
      document.documentElement.style.setProperty('--background', color);
      colorFrame();
    },
    setDimmed(dimmed) {
      isDimmed = dimmed;
      colorFrame();
    },
    state: windowState,
  };

  for (const change of ['resize', 'move', 'focus', 'blur'])
    addEventListener(change, () => tell({ kind: 'window', change }));
  document.addEventListener('visibilitychange', () => tell({ kind: 'window', change: 'visibility' }));
  addEventListener('focus', returnKeyboard);
  addEventListener(
    'keydown',
    (event) => {
      const again = markOf(event) !== 0;
      const isKept = keepsKeys && !again;
      if (isForPanel(event) && !isKept) return;
      event.preventDefault();
      if (isKept) event.stopImmediatePropagation();
      const { ctrlKey: control, altKey: alt, shiftKey: shift, metaKey: meta } = event;
      const stroke = { key: keyOf(event), control, alt, shift, meta, isAutoRepeat: event.repeat };
      if (!isKept) tellPanel(stroke);
      // Keys are heard in order, also those that are closer to each other than the clock can tell.
      lastStrayAt = Math.max(lastStrayAt, clockStart() + event.timeStamp);
      tell({
        kind: 'stray-key',
        view: isKept ? lastFocused : addressee(),
        stroke,
        pressedAt: lastStrayAt,
        again,
      });
    },
    true,
  );
  let pinched = 0;
  addEventListener(
    'wheel',
    (event) => {
      if (!event.ctrlKey) return;
      // Two fingers on a touchpad reach this document first, and not the view below them: the whole window would grow.
      event.preventDefault();
      pinched += event.deltaY;
      if (Math.abs(pinched) < ZOOM_STEP) return;
      const [view] = [...views].find(([, element]) => element === event.target) ?? [];
      if (view) tell({ kind: 'zoom', view, direction: pinched < 0 ? 'in' : 'out' });
      pinched = 0;
    },
    { passive: false },
  );
  // The engine's own menu is for this document, of which nobody knows. In a field of a question it pastes.
  addEventListener('contextmenu', (event) => {
    if (!(event.composedPath()[0] instanceof HTMLInputElement)) event.preventDefault();
  });
  // The engine drops nothing into a view that this document, which holds the view, would not take itself.
  for (const type of ['dragover', 'drop']) addEventListener(type, (event) => event.preventDefault());
  // No key may reload or close the window; the host hears of the attempt and decides.
  addEventListener('beforeunload', (event) => event.preventDefault());
  colorFrame();
  tell({ kind: 'ready' });
}

/** Runs in the frame page too, once it is there: what the desktop looks like, now and whenever it changes. */
export function watchDesktop(): void {
  type Details = EventTarget & { screens: readonly ScreenDetail[] };
  type ScreenDetail = EventTarget &
    Screen &
    Record<'left' | 'top' | 'availLeft' | 'availTop' | 'devicePixelRatio', number> & { isPrimary: boolean };
  const scope = window as unknown as {
    shellReport: (report: string) => void;
    getScreenDetails(): Promise<Details>;
  };
  const tell = (report: FrameReport) => scope.shellReport(JSON.stringify(report));

  const scheme = matchMedia('(prefers-color-scheme: dark)');
  const tellScheme = () => tell({ kind: 'system-dark', dark: scheme.matches });
  scheme.addEventListener('change', tellScheme);
  tellScheme();

  void scope.getScreenDetails().then((details) => {
    const tellScreens = () => tell({ kind: 'screens', screens: details.screens.map(describe) });
    details.addEventListener('screenschange', tellScreens);
    for (const one of details.screens) one.addEventListener('change', tellScreens);
    tellScreens();
  });

  const describe = (one: ScreenDetail): ReportedScreen => ({
    bounds: { x: one.left, y: one.top, width: one.width, height: one.height },
    workArea: { x: one.availLeft, y: one.availTop, width: one.availWidth, height: one.availHeight },
    scale: one.devicePixelRatio,
    primary: one.isPrimary,
  });
}
