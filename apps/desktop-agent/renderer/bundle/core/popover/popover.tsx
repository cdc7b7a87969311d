import { autoUpdate, computePosition, flip, offset, type Placement, shift, size } from '@floating-ui/dom';
import type { ComponentProps, RefObject } from 'preact';
import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { ignoreEarlyPresses } from '#shared/questions/early-presses.in-page.ts';
import { classNames } from '../controls/class-names.ts';
import { menuItemByKey } from '../controls/menu-items.ts';
import { focusWhenUsable } from '../keep-focus.ts';
import { type DismissReason, type OpenPopover, openPopovers, pageCover } from './page-cover.ts';
import './popover.css';

/** What a screen reader says when it opens. `presentation` is for one whose only content has a role and a name. */
type Named =
  | ({ readonly role: 'dialog' | 'menu' | 'listbox' | 'region' } & (
      | { readonly 'aria-label': string }
      | { readonly 'aria-labelledby': string }
    ))
  | { readonly role: 'tooltip' | 'status' | 'presentation' };

export type PopoverProps = Named & PopoverOptions;

interface PopoverOptions
  extends Omit<ComponentProps<'div'>, 'ref' | 'popover' | 'hidden' | 'className' | 'role'> {
  readonly open: boolean;
  /** What it stands beside: a ref, an element or its id. A press there is no press outside. */
  readonly anchor: RefObject<HTMLElement | null> | HTMLElement | string | null;
  readonly placement?: Placement;
  /** Pixels between the anchor and the popover. */
  readonly gap?: number;
  readonly matchAnchorWidth?: boolean;
  /** False for one that never reaches the place of the web page. */
  readonly coversPage?: boolean;
  /**
   * For what the person has not opened. The web page around it goes on, with the keyboard, and hears the presses beside
   * it; nothing else that is open closes. What comes `unasked`, such as news or a question, may come to lie under a
   * press that was meant for the page, and doesn't take that.
   */
  readonly opensItself?: 'by-pointer' | 'unasked' | false | undefined;
  /**
   * For what the person leaves open while they work. It takes the keyboard, but the web page stays, too: a press there
   * counts there, and closes this.
   */
  readonly besidePage?: boolean;
  /** Asked to close by Escape, a press or the focus outside, or another popover. Without it, it stays. */
  readonly onDismiss?: ((reason: DismissReason) => void) | undefined;
  /** It can be seen now. */
  readonly onShown?: () => void;
  readonly className?: string;
}

/** How near a popover may come to the window's edges. */
const EDGE = 8;

/**
 * Whatever floats beside a control: a menu, a list, a card. It lies above everything, stays within the window, and
 * has the web page hidden behind a still picture first. Meanwhile it is transparent, but takes the focus already. One
 * that opens by itself, or stays open beside the page, is seen through an opening in the page instead.
 * With the role "menu" the arrow keys, Home and End move through its items.
 */
export function Popover({
  open,
  anchor,
  placement = 'bottom-start',
  gap = 6,
  matchAnchorWidth = false,
  coversPage = true,
  opensItself = false,
  besidePage = false,
  onDismiss,
  onShown,
  className,
  onKeyDown,
  ...rest
}: PopoverProps) {
  const own = useRef<HTMLDivElement>(null);
  const [isUncovered, setUncovered] = useState(false);
  const isBesidePage = besidePage && !opensItself;
  /** Whether the page is seen through the popover, as it was when that opened. */
  const isSeenThroughPage = useRef(false);
  const latest = useRef({ anchor, onDismiss, onShown });
  latest.current = { anchor, onDismiss, onShown };

  function findAnchor(): HTMLElement | null {
    const given = latest.current.anchor;
    if (typeof given === 'string') return own.current?.ownerDocument.getElementById(given) ?? null;
    return given && 'current' in given ? given.current : given;
  }

  useLayoutEffect(() => {
    const element = own.current;
    if (!open || !element) return;
    isSeenThroughPage.current = isBesidePage || Boolean(opensItself);
    const acceptPresses = opensItself === 'unasked' ? ignoreEarlyPresses(element) : undefined;
    const listening = new AbortController();
    element.showPopover?.();
    if (onDismiss) {
      const dismiss = (reason: DismissReason) => latest.current.onDismiss?.(reason);
      listenForDismissal(
        { element, dismiss, isBesidePage },
        findAnchor,
        listening.signal,
        Boolean(opensItself),
      );
    }
    const claim = coversPage && !isSeenThroughPage.current ? pageCover.claim() : undefined;
    if (!claim) pageCover.noteKeyboard();
    if (isBesidePage) element.focus();
    function reveal(): void {
      if (listening.signal.aborted) return;
      setUncovered(true);
      latest.current.onShown?.();
    }
    void Promise.resolve(claim?.ready).then(reveal, reveal);
    return () => {
      listening.abort();
      acceptPresses?.();
      if (element.isConnected) element.hidePopover?.();
      setUncovered(false);
      claim?.release();
      pageCover.closeAt(element);
    };
  }, [open]);

  useLayoutEffect(() => {
    const [element, beside] = [own.current, findAnchor()];
    if (!open || !element || !beside) return;
    const watching = new AbortController();
    async function lay(anchor: HTMLElement, popover: HTMLElement): Promise<void> {
      await place(anchor, popover, { placement, gap, matchAnchorWidth });
      if (isSeenThroughPage.current && !watching.signal.aborted) pageCover.openAt(popover);
    }
    const stop = autoUpdate(beside, element, () => void lay(beside, element));
    return () => {
      watching.abort();
      stop();
    };
  }, [open, anchor, placement]);

  const handleKey: PopoverProps['onKeyDown'] = (event) => {
    onKeyDown?.(event);
    const isMenuKey = rest.role === 'menu' && !event.defaultPrevented;
    const item = isMenuKey ? menuItemByKey(event.currentTarget, event.key) : undefined;
    if (!item) return;
    event.preventDefault();
    item.focus();
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: whoever uses it gives it its role.
    <div
      {...rest}
      ref={own}
      popover="manual"
      tabIndex={isBesidePage ? -1 : undefined}
      hidden={!open}
      className={classNames('ui-popover', !isUncovered && 'is-pending', className)}
      onKeyDown={handleKey}
    />
  );
}

async function place(
  anchor: HTMLElement,
  element: HTMLElement,
  {
    placement,
    gap,
    matchAnchorWidth,
  }: Required<Pick<PopoverProps, 'placement' | 'gap' | 'matchAnchorWidth'>>,
): Promise<void> {
  const { x, y } = await computePosition(anchor, element, {
    strategy: 'fixed',
    placement,
    middleware: [
      offset(gap),
      flip({ padding: EDGE, crossAxis: false }),
      shift({ padding: EDGE }),
      size({
        padding: EDGE,
        apply({ availableHeight, rects }) {
          element.style.setProperty('--popover-room', `${availableHeight}px`);
          if (matchAnchorWidth) element.style.inlineSize = `${rects.reference.width}px`;
        },
      }),
    ],
  });
  Object.assign(element.style, { left: `${Math.round(x)}px`, top: `${Math.round(y)}px` });
}

/** Whether something tells of a popover, as a card of the guided tour does that stands beside a menu. */
const explainsPopovers = (target: EventTarget) =>
  target instanceof HTMLElement && target.dataset.explainsPopovers !== undefined;

/** The text field that the person has left by pressing the mouse. After Escape they go on there, and not on a button. */
let fieldBeforePress: HTMLElement | null = null;
addEventListener(
  'mousedown',
  () => {
    const { activeElement } = document;
    const isField = activeElement instanceof HTMLElement && activeElement.matches(':read-write');
    fieldBeforePress = isField ? activeElement : null;
  },
  { capture: true },
);
addEventListener('keydown', () => (fieldBeforePress = null), { capture: true });

/** Closes popovers. One is open at a time, with those inside it. Escape closes the topmost and does nothing else. */
function listenForDismissal(
  popover: OpenPopover,
  anchor: () => HTMLElement | null,
  signal: AbortSignal,
  opensItself: boolean,
): void {
  const { element, dismiss } = popover;
  if (!opensItself)
    for (const other of [...openPopovers]) if (!other.element.contains(element)) other.dismiss('replaced');
  openPopovers.add(popover);
  signal.addEventListener('abort', () => openPopovers.delete(popover));

  function dismissOutside(event: Event): void {
    const isWithin = event
      .composedPath()
      .some((target) => target === element || target === anchor() || explainsPopovers(target));
    if (!isWithin) dismiss(event.type === 'focusin' ? 'focus' : 'outside');
  }

  function dismissOnEscape(event: KeyboardEvent): void {
    if (event.key !== 'Escape' || event.defaultPrevented || [...openPopovers].at(-1) !== popover) return;
    const isBeside = opensItself && !element.contains(page.activeElement);
    // The list of the field in which they write lies above it, and closes first.
    if (isBeside && page.activeElement?.hasAttribute('aria-activedescendant')) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    const opener = anchor();
    const isWithinAnother = Boolean(opener?.closest('.ui-popover'));
    // Whoever writes elsewhere meanwhile goes on there.
    const isWriting = writtenIn?.isConnected && writtenIn.checkVisibility();
    if (!isBeside && (isWithinAnother || !pageCover.leaveToPage()))
      focusWhenUsable(isWriting && !isWithinAnother ? writtenIn : opener);
    dismiss('escape');
  }

  const page = element.ownerDocument;
  const writtenIn = fieldBeforePress;
  const focusedBefore = page.activeElement;
  /**
   * Closes the popover when something outside gets the keyboard. Hiding the web page gives it to this one,
   * and with it what had the focus here before.
   */
  function dismissOnFocus(event: FocusEvent): void {
    const isReturning = event.target === focusedBefore && !event.relatedTarget;
    if (!isReturning) dismissOutside(event);
  }
  page.addEventListener('pointerdown', dismissOutside, { capture: true, signal });
  page.addEventListener('focusin', dismissOnFocus, { signal });
  page.addEventListener('keydown', dismissOnEscape, { capture: true, signal });
}
