import { Pencil } from 'lucide-preact';
import { h, render } from 'preact';
import './launcher.css';

const PLACE_EVERY_MS = 300;
const EDGE = 6;
const UNMEASURED = 32;
const TARGET_CLASS = 'composer-writing-target';

/** The small button in the composer that somebody writes in. */
export function createComposerWritingLauncher(parts: {
  readonly eligible: (element: Element | null) => HTMLTextAreaElement | undefined;
  readonly isOpen: () => boolean;
  readonly open: (composer: HTMLTextAreaElement) => void;
}) {
  const listening = new AbortController();
  const { signal } = listening;
  let button: HTMLButtonElement | undefined;
  let target: HTMLTextAreaElement | undefined;
  let timer: ReturnType<typeof setInterval> | undefined;

  function make(): HTMLButtonElement {
    const made = document.createElement('button');
    made.type = 'button';
    made.className = 'ui-icon-button composer-writing-launch';
    made.ariaLabel = 'AI Write';
    made.title = 'AI Write (Alt+Shift+A)';
    render(h(Pencil, { size: 16, 'aria-hidden': 'true' }), made);
    made.addEventListener('mousedown', (event) => event.preventDefault());
    made.addEventListener('click', () => target && parts.open(target));
    document.body.append(made);
    return made;
  }

  function update(): void {
    const focused = signal.aborted || parts.isOpen() ? undefined : parts.eligible(document.activeElement);
    const next = focused?.value.trim() ? focused : undefined;
    if (next !== target) target?.classList.remove(TARGET_CLASS);
    target = next;
    if (!target) {
      clearInterval(timer);
      timer = undefined;
      if (button) button.hidden = true;
      return;
    }
    button ??= make();
    button.hidden = false;
    target.classList.add(TARGET_CLASS);
    const place = target.getBoundingClientRect();
    const { offsetWidth: width, offsetHeight: height } = button;
    const left = Math.max(EDGE, place.right - (width || UNMEASURED) - EDGE);
    const top = place.top + Math.max(0, place.height - (height || UNMEASURED)) / 2;
    button.style.left = `${Math.round(left)}px`;
    button.style.top = `${Math.round(top)}px`;
    timer ??= setInterval(update, PLACE_EVERY_MS);
  }

  // While the focus moves on, the document has none.
  for (const type of ['focusin', 'focusout', 'input', 'resize', 'scroll'])
    addEventListener(type, () => (type === 'focusout' ? queueMicrotask(update) : update()), {
      signal,
      capture: true,
      passive: true,
    });

  return {
    update,
    dispose(): void {
      listening.abort();
      update();
      button?.remove();
    },
  };
}
