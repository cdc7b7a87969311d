import type { isByAutomation } from '#shared/browser/automation-input.ts';
import type { ContextMenuRequest } from '../types/index.ts';
import type { IsolatedEnd } from './isolated-end.in-page.ts';

export type PageReport =
  | { readonly kind: 'focus' }
  | { readonly kind: 'blur' }
  /** The person or automation pressed a button over the page, which brings it the keyboard. */
  | { readonly kind: 'touched'; readonly pressedAt: number; readonly isPersons: boolean }
  | { readonly kind: 'released' }
  /** Text was dropped into a field. The engine leaves the keyboard to the page that it came from. */
  | { readonly kind: 'dropped' }
  | { readonly kind: 'head'; readonly title: string; readonly icons: readonly string[] }
  | { readonly kind: 'link'; readonly url: string }
  | { readonly kind: 'outside-link'; readonly url: string }
  | { readonly kind: 'zoom'; readonly direction: 'in' | 'out' }
  | { readonly kind: 'step'; readonly direction: 'back' | 'forward' }
  | { readonly kind: 'menu'; readonly menu: Omit<ContextMenuRequest, 'frame'> };

/** Where the page last saw the pointer. It keeps that until the host asks: the pointer moves too often to be told. */
export interface SeenPointer {
  readonly x: number;
  readonly y: number;
  readonly at: number;
}

/** Tells the host what the engine tells nobody: title and icons, the link under the pointer, focus, wishes for a menu. */
export function observePage(
  end: IsolatedEnd,
  channel: string,
  pointerName: string,
  keepKeys: (isForEmbedded?: boolean) => void,
  isWindowPage: boolean,
  isAutomations: typeof isByAutomation,
): void {
  /** How far a pinch has to go for one step of the zoom: what one by a tenth adds up to. */
  const ZOOM_STEP = 10;
  const report = (message: PageReport) => end.send(channel, message);
  /** The keyboard went from this document to one that it embeds. */
  let wasInFrame = false;
  /** The keyboard came to this page, and nothing has been pressed in it since. */
  let hasJustCome = false;

  function move(event: FocusEvent): void {
    if (!event.isTrusted || event.target !== window) return;
    const { activeElement } = document;
    const kind = event.type as 'focus' | 'blur';
    // From outside the page its own document gets it first, and the host then gives it back to the embedded one.
    if (kind === 'focus' && wasInFrame && activeElement === document.body) keepKeys(true);
    hasJustCome = kind === 'focus';
    wasInFrame = kind === 'blur' && activeElement?.matches('iframe, frame, object, embed') === true;
    report({ kind });
  }

  for (const kind of ['focus', 'blur'] as const) end.listen(kind, move, true);
  if (!end.mainFrame) {
    end.onRewritten(() => document.hasFocus() && report({ kind: 'focus' }));
    keepCaret();
  }
  // A page that is being automated believes that it has the keyboard all the time.
  end.listen(
    'pointerdown',
    (event) => {
      const { isTrusted, timeStamp, target } = event;
      if (!isTrusted) return;
      // The host has yet to hear of letters that went astray on the way here.
      const isField = target instanceof Element && target.matches(':read-write');
      if (isWindowPage && hasJustCome && isField) keepKeys();
      hasJustCome = false;
      const pressedAt = timeStamp - performance.now() + Date.now();
      report({ kind: 'touched', pressedAt, isPersons: !isAutomations(event) });
    },
    true,
  );
  end.listen('pointerup', (event) => event.isTrusted && report({ kind: 'released' }), true);

  // In a document without the keyboard the engine leaves the focus where it was. Given only after the text is there, the
  // field would have its old caret again.
  end.listen('drop', (event) => {
    if (!event.isTrusted || event.defaultPrevented || document.hasFocus()) return;
    const isField = (node: EventTarget) => node instanceof HTMLElement && node.matches(':read-write');
    const field = event.composedPath().findLast(isField) as HTMLElement | undefined;
    field?.focus({ preventScroll: true });
  });
  end.listen(
    'input',
    (event) => {
      if (!event.isTrusted || (event as InputEvent).inputType !== 'insertFromDrop') return;
      // The engine selects it, and whoever goes on writing would lose it.
      getSelection()?.modify('move', 'forward', 'character');
      report({ kind: 'dropped' });
    },
    true,
  );

  const scope = window as unknown as Record<string, SeenPointer>;
  end.listen(
    'pointermove',
    ({ screenX: x, screenY: y }) => {
      scope[pointerName] = { x, y, at: Date.now() };
    },
    { capture: true, passive: true },
  );

  let shownLink = '';
  function showLink(event: Event): void {
    const link = event
      .composedPath()
      .find((node) => node instanceof HTMLAnchorElement || node instanceof SVGAElement);
    const href = (link as HTMLAnchorElement | SVGAElement | undefined)?.href ?? '';
    const url = typeof href === 'string' ? href : href.baseVal;
    if (url !== shownLink) report({ kind: 'link', url });
    shownLink = url;
  }
  end.listen('mouseover', showLink, { capture: true, passive: true });
  end.listen('focusin', showLink, { capture: true, passive: true });
  document.documentElement?.addEventListener('mouseleave', showLink, { passive: true });

  let pinched = 0;
  const holdBack = () => {};
  end.listen(
    'wheel',
    (event) => {
      if (!event.ctrlKey || event.defaultPrevented || !event.isTrusted) return;
      // Left to the engine, two fingers on a touchpad would act on the whole window, and not on the page.
      event.preventDefault();
      // They come as a wheel in many small steps, where one notch of a wheel is more than a step of the zoom.
      pinched += event.deltaY;
      if (Math.abs(pinched) < ZOOM_STEP) return;
      report({ kind: 'zoom', direction: pinched < 0 ? 'in' : 'out' });
      pinched = 0;
    },
    { passive: false },
  );

  // Where a document has taken over the globals of the blank one before it, the engine overlooks the window's listener, and
  // zooms the whole window. One of the root is enough for both to count.
  end.onRewritten(() => document.documentElement?.addEventListener('wheel', holdBack, { passive: false }));

  /** How far apart two fingers on a touch screen were when the zoom last changed. */
  let spread = 0;
  end.listen(
    'touchmove',
    (event) => {
      const [one, other, third] = event.touches;
      if (!one || !other || third || event.defaultPrevented || !event.isTrusted) {
        spread = 0;
        return;
      }
      // On the screen, for the page's own measure changes with its zoom.
      const now = Math.hypot(one.screenX - other.screenX, one.screenY - other.screenY);
      spread ||= now;
      if (now < spread * 1.1 && now > spread / 1.1) return;
      if (leavesPinching(event)) report({ kind: 'zoom', direction: now > spread ? 'in' : 'out' });
      spread = now;
    },
    { passive: true },
  );
  end.listen('touchstart', () => (spread = 0), { passive: true });

  /** Maps and drawing boards say in their styles that they follow the fingers themselves. */
  function leavesPinching(event: Event): boolean {
    return event.composedPath().every((node) => {
      if (!(node instanceof Element)) return true;
      const { touchAction } = getComputedStyle(node);
      // What the window's own page has put there.
      const isOurs = touchAction === 'pan-x pan-y' && node.matches('html, body');
      return isOurs || /auto|manipulation|pinch-zoom/.test(touchAction);
    });
  }

  // The buttons at the side of a mouse. The engine acts on them only in windows of its own.
  end.listen('mouseup', (event) => {
    const direction = ({ 3: 'back', 4: 'forward' } as const)[event.button];
    if (!direction || event.defaultPrevented || !event.isTrusted) return;
    event.preventDefault();
    report({ kind: 'step', direction });
  });

  // The engine would put its error page in the place of the document that has a `mailto:` link.
  (window as { navigation?: EventTarget }).navigation?.addEventListener('navigate', (event) => {
    const { url } = (event as Event & { destination: { url: string } }).destination;
    if (!event.isTrusted || /^(https?|about|blob|data|javascript|chrome-[a-z]+):/.test(url)) return;
    event.preventDefault();
    report({ kind: 'outside-link', url });
  });

  end.listen('contextmenu', (event) => {
    if (event.defaultPrevented || !event.isTrusted) return;
    event.preventDefault();
    report({ kind: 'menu', menu: describeMenu(event) });
  });

  function describeMenu(event: MouseEvent): Omit<ContextMenuRequest, 'frame'> {
    const path = event.composedPath();
    const target = path.find((node) => node instanceof Element);
    const link = path.find((node) => node instanceof HTMLAnchorElement);
    const media = path.find((node) => node instanceof HTMLMediaElement);
    const image = path.find((node) => node instanceof HTMLImageElement);
    const field = path.find(
      (node) => node instanceof HTMLInputElement || node instanceof HTMLTextAreaElement,
    );
    const rich = target instanceof HTMLElement && target.isContentEditable;
    const editable = rich || (field !== undefined && !field.readOnly && !field.disabled);
    const hidden = field instanceof HTMLInputElement && field.type === 'password';
    const selected = field
      ? field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0)
      : String(getSelection() ?? '');
    const selectionText = hidden ? '' : selected;
    return {
      x: event.clientX,
      y: event.clientY,
      byKey: event.button === -1,
      linkUrl: link?.href ?? '',
      selectionText,
      editable,
      editFlags: {
        canUndo: editable && document.queryCommandEnabled('undo'),
        canRedo: editable && document.queryCommandEnabled('redo'),
        canCut: editable && selectionText !== '',
        canCopy: selectionText !== '',
        canPaste: editable,
        canEditRichly: rich,
        canDelete: editable && selected !== '',
        canSelectAll: true,
      },
      misspelledWord: '',
      dictionarySuggestions: [],
      mediaType: media ? (media instanceof HTMLVideoElement ? 'video' : 'audio') : image ? 'image' : 'none',
      sourceUrl: media?.currentSrc ?? image?.currentSrc ?? '',
      suggestedFilename: link?.download ?? '',
      mediaFlags: {
        isPaused: media?.paused ?? false,
        hasAudio: media !== undefined,
        isMuted: media?.muted ?? false,
        canLoop: media !== undefined,
        isLooping: media?.loop ?? false,
        canShowPictureInPicture: media instanceof HTMLVideoElement && !media.disablePictureInPicture,
        isShowingPictureInPicture: media !== undefined && document.pictureInPictureElement === media,
        canSave: media !== undefined && /^https?:/.test(media.currentSrc),
      },
    };
  }

  /**
   * Keeps the caret in its field while the keyboard goes through the page's own document. What gets the
   * keyboard from outside the page is the page's own document, whoever had it before. This one forgets its
   * field then, and is told to take the keyboard back.
   */
  function keepCaret(): void {
    let lost: HTMLElement | null = null;
    end.listen(
      'focusout',
      ({ target }) => {
        const left = target as HTMLElement;
        lost = left;
        // The page itself has taken the keyboard from it, and has that still.
        setTimeout(() => {
          if (lost === left && document.hasFocus()) lost = null;
        });
      },
      true,
    );
    end.listen('blur', ({ target }) => {
      // Who goes on to another place in the page leaves no field behind.
      if (target === window && !isPageActive()) lost ??= document.activeElement as HTMLElement | null;
    });
    const goOn = ({ isTrusted }: Event) => {
      if (isTrusted) lost = null;
    };
    for (const act of ['keydown', 'pointerdown'] as const) end.listen(act, goOn, true);
    end.on(channel, () => {
      if (!lost) return;
      keepKeys();
      window.focus();
      lost.focus({ preventScroll: true });
    });
  }

  /** Whether the page around has the keyboard, as far as this document may know. */
  function isPageActive(): boolean {
    try {
      return parent.document.hasFocus();
    } catch {
      return true;
    }
  }

  if (!end.mainFrame) return;
  // One that has never had the keyboard doesn't notice when a click brings it into an embedded document.
  end.on(channel, () => (wasInFrame = true));
  let told = '';
  function tellHead(): void {
    const links = document.querySelectorAll<HTMLLinkElement>('link[rel~="icon"]');
    const icons = [...links].map((link) => link.href).filter(Boolean);
    if (icons.length === 0 && /^https?:$/.test(location.protocol))
      icons.push(`${location.origin}/favicon.ico`);
    const head = JSON.stringify([document.title, icons]);
    if (head === told) return;
    told = head;
    report({ kind: 'head', title: document.title, icons });
  }
  let watched: HTMLHeadElement | undefined;
  function watchHead(): void {
    tellHead();
    const { head } = document;
    if (!head || head === watched) return;
    watched = head;
    new MutationObserver(tellHead).observe(head, {
      childList: true,
      subtree: true,
      characterData: true,
      attributes: true,
      attributeFilter: ['href', 'rel'],
    });
  }
  // One that is written into a new window at once is there before anybody watches it.
  if (document.head) watchHead();
  end.listen('DOMContentLoaded', watchHead);
  // A report that a page writes into its window has a head of its own, and often never says that it is complete.
  end.onRewritten(() => watched && watchHead());
}
