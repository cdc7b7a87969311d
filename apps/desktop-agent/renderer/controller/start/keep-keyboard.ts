import type { PageLifetime } from '../../contracts/core/page-lifetime.ts';
import { ignoreSecondEnter } from '../../page/utilities/ignore-second-enter.ts';
import { isFocusLost } from '../../page/utilities/is-focus-lost.ts';

/** The message field of each place that has one. */
const COMPOSERS = [
  ['.start-screen', 'start-command'],
  ['.task-chat', 'command'],
  ['[data-island="browser-assistant-panel"]', 'browser-assistant-command'],
  ['.assistant-preview, .assistant-dock', 'assistant-dock-command'],
] as const;

/** What does nothing with a letter: a button, a text that scrolls, or what was pressed where there is neither. */
const DEAF = `body, summary, button:not([role]), a:not([role]), [role="region"],
  [tabindex]:not([role], input, textarea, select, [contenteditable])`;

/**
 * Gives the message field the keyboard when the control that has it goes away or is disabled, as the buttons of a card are
 * once one of them was pressed. What is typed next would be lost. Cards need not see to it themselves.
 *
 * Gives what ends that until something here has the keyboard again, for when the next words are meant for a web page.
 */
export function keepKeyboard(page: Document, lifetime: PageLifetime): () => void {
  let control: Element | null = null;
  let composer: HTMLElement | null = null;
  let list: Element | null = null;
  let isPressedByEnter = false;
  /** Whether the mouse was used last, and not a key. */
  let isPointing = false;

  /** Notes where the keyboard was. What is gone no longer tells that. */
  function note({ target }: FocusEvent): void {
    // In a floating page it may be an element of that window, which is none of this window's classes.
    control = target as Element;
    const [, id = ''] = COMPOSERS.find(([place]) => control?.closest(place)) ?? [];
    composer = page.getElementById(id);
    list = control.closest('.ui-popover');
    isPressedByEnter = false;
  }

  function goOn(): void {
    if (!control || !composer || isUsable(control) || !page.hasFocus()) return;
    const isFree = page.activeElement === control || isFocusLost(page);
    // An open list would close with the focus elsewhere.
    if (!isFree || list?.matches(':popover-open')) return;
    if (isPressedByEnter) ignoreSecondEnter(composer);
    composer.focus({ preventScroll: true });
  }

  function forget(): void {
    control = composer = list = null;
  }

  /**
   * Goes on in the composer when a key is pressed. Some are quicker than the next frame. An Enter that began
   * elsewhere would write a line.
   */
  function noteKey({ key }: KeyboardEvent): void {
    if (key !== ' ') isPointing = false;
    if (key !== 'Enter') goOn();
    else isPressedByEnter = true;
  }

  /**
   * Gives a letter to the message field. "Copy" and a closed dialog's button keep the keyboard, but the next words are
   * a message.
   */
  function takeLetter(event: KeyboardEvent): void {
    const { key, target, ctrlKey, metaKey, altKey, defaultPrevented } = event;
    const isLetter = key.length === 1 && !ctrlKey && !metaKey && !altKey;
    if (
      !isLetter ||
      (key === ' ' && !isBlankOfText()) ||
      defaultPrevented ||
      !(target as Element).matches(DEAF)
    )
      return;
    if (composer && isUsable(composer) && !list?.matches(':popover-open'))
      composer.focus({ preventScroll: true });
  }

  /**
   * Whether a blank belongs to the text. It presses the button that has the keyboard, unless the mouse gave
   * it that in the middle of one.
   */
  function isBlankOfText(): boolean {
    return isPointing && Boolean((composer as HTMLTextAreaElement | null)?.value);
  }

  lifetime.listen(page, 'focusin', note);
  lifetime.listen(page, 'keydown', takeLetter);
  // Whoever has a better place for the keyboard gives it back at once.
  lifetime.listen(page, 'focusout', () => page.defaultView?.requestAnimationFrame(goOn));
  lifetime.listen(page, 'keydown', noteKey, { capture: true });
  lifetime.listen(page, 'pointerdown', () => (isPointing = true), { capture: true });
  return forget;
}

function isUsable(control: Element): boolean {
  const isTaken = control.matches(':disabled') || control.closest('[inert]');
  return control.isConnected && !isTaken && control.checkVisibility({ visibilityProperty: true });
}
