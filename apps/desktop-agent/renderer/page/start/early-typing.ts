import { isRecord, listOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import { shortcutKey } from '#shared/windows/shortcut-key.ts';
import { focusBehindText } from '../utilities/focus-behind-text.ts';

const homeComposer = () => document.querySelector<HTMLTextAreaElement>('#start-command');

/** Stands for the key in what was typed. */
const ENTER = '\r';

/** The field in which somebody was typing when the page before this one died. */
const AWAITED = '[data-is-awaited]';

/** The composer of a task, unless somebody was in the page beside it when the page before this one died. */
const COMPOSER = '#command:not([data-is-left])';

/** The field of the first screen, which is that of Home, of a task, of the tasks or of a task's question. */
export const firstField = () =>
  [AWAITED, '#start-command', COMPOSER, '#todo-input', '.task-input-card :is(input, textarea)']
    .map((selector) => document.querySelector<HTMLInputElement>(selector))
    .find((field) => field?.checkVisibility());

/**
 * Keeps what a person types while the application opens and there is no field for it yet. The answer, called when the
 * first screen is there, writes it into its field, and sends it if they have. A key that leads to the address box acts
 * only then, too, and that gets what was typed for it. A page that never gets that far `handsOn` the text to the next
 * one of this window.
 */
export function keepEarlyTyping(page: Window, { handsOn = false } = {}): () => void {
  const left = listOf(parseJson(page.name));
  const unsent = left.filter((entry) => !isTypedAhead(entry));
  /** The person is in the middle of a text that the page before has left there. */
  const goesOn = unsent.length > 0;
  let text = left
    .filter(isTypedAhead)
    .map(({ typedAhead }) => typedAhead)
    .join('');
  if (text && !handsOn) page.name = JSON.stringify(unsent);
  let entry: { readonly key: KeyboardEvent; address: string; isEntered: boolean } | undefined;

  function keep(event: KeyboardEvent): void {
    if (isKeyForNewTab(event) || isKeyForAddress(event)) {
      event.preventDefault();
      event.stopImmediatePropagation();
      entry = { key: event, address: '', isEntered: false };
    } else if (!entry) {
      text = withKey(text, event) ?? text;
      if (handsOn) page.name = JSON.stringify([...unsent, { typedAhead: text } satisfies TypedAhead]);
    } else if (event.key === 'Enter') entry.isEntered = true;
    else if (!entry.isEntered) entry.address = withKey(entry.address, event) ?? entry.address;
  }

  // Before the page's own shortcuts.
  page.addEventListener('keydown', keep, true);
  return () => {
    page.removeEventListener('keydown', keep, true);
    if (goesOn || firstField()?.matches(AWAITED)) goOnWith(text);
    else if (document.querySelector(EMPTY_TAB_WINDOW))
      void keepTypingUntilShown('', firstTabIsOpen(), (field) => field === firstField(), text);
    else write(text);
    if (!entry) return;
    page.dispatchEvent(new KeyboardEvent('keydown', entry.key));
    const box = page.document.activeElement;
    if (box?.id !== 'browser-address' || !entry.address) return;
    page.document.execCommand('insertText', false, entry.address);
    if (entry.isEntered) pressEnter(box);
  };
}

/** The application in a window that was made for a tab, as long as the host has not brought it. */
const EMPTY_TAB_WINDOW = '[data-orvanta-tab-window] .app:not([data-tab-document])';
/** A task's field gets the keyboard once its conversation is there. */
const TASK_OPENS_WITHIN_MS = 10_000;

async function firstTabIsOpen(): Promise<void> {
  const app = document.querySelector<HTMLElement>(EMPTY_TAB_WINDOW);
  await new Promise<void>((resolve) => {
    const observer = new MutationObserver(() => {
      if (!app?.dataset.tabDocument) return;
      observer.disconnect();
      setTimeout(resolve, app.dataset.tabDocument === 'task' ? TASK_OPENS_WITHIN_MS : 0);
    });
    if (app) observer.observe(app, { attributeFilter: ['data-tab-document'] });
  });
}

/** Typed for a tab that is still opening. */
let keptForTab: { readonly tabId: string; readonly ending: AbortController; text: string } | undefined;

/**
 * Keeps what is typed on a tab, or anywhere but in a field, until the tab's own field has the keyboard. Whoever presses
 * another tab meanwhile types for that one from then on.
 */
export async function keepTypingUntilShown<Result>(
  tabId: string,
  opening: Promise<Result>,
  isItsField = (field: Element) => field === homeComposer(),
  typedBefore = '',
): Promise<Result> {
  const ending = new AbortController();
  const { signal } = ending;
  const kept = { tabId, ending, text: keptForTab?.tabId === tabId ? keptForTab.text : typedBefore };
  keptForTab?.ending.abort();
  keptForTab = kept;
  const pressed = document.activeElement;

  function keep(event: KeyboardEvent): void {
    const isInField =
      event.target instanceof Element && event.target.matches('input, textarea, [contenteditable]');
    if (isInField || event.defaultPrevented) return;
    // A space that begins nothing presses the button that has the keyboard, but not the one that has led here once more.
    if (event.key === ' ' && !kept.text) return void (event.target === pressed && event.preventDefault());
    const next = withKey(kept.text, event);
    if (next === undefined) return;
    kept.text = next;
    event.preventDefault();
  }

  function writeAtOnce({ target }: FocusEvent): void {
    const field = target as HTMLInputElement;
    if (!field.matches('input, textarea') || !isItsField(field)) return;
    end();
    write(kept.text, field);
  }

  function end(): void {
    ending.abort();
    if (keptForTab === kept) keptForTab = undefined;
  }

  document.addEventListener('keydown', keep, { signal });
  document.addEventListener('focusin', writeAtOnce, { signal });
  try {
    return await opening;
  } finally {
    end();
  }
}

/** Whether a key opens a new tab: Ctrl+T, or with Shift and N a private one. */
export function isKeyForNewTab(event: KeyboardEvent): boolean {
  if (!(event.metaKey || event.ctrlKey) || event.altKey || event.isComposing) return false;
  return shortcutKey(event).toLowerCase() === (event.shiftKey ? 'n' : 't');
}

function isKeyForAddress(event: KeyboardEvent): boolean {
  const { metaKey, ctrlKey, altKey, shiftKey } = event;
  return (metaKey || ctrlKey) && !altKey && !shiftKey && shortcutKey(event).toLowerCase() === 'l';
}

/** Undefined for a key that writes nothing. */
function withKey(text: string, event: KeyboardEvent): string | undefined {
  const { key, ctrlKey, metaKey, altKey, shiftKey } = event;
  if (ctrlKey || metaKey || altKey) return undefined;
  if (key === 'Enter' && text.trim()) return text + (shiftKey ? '\n' : ENTER);
  if (key === 'Backspace') return text.endsWith(ENTER) ? text : text.slice(0, -1);
  return [...key].length === 1 ? text + key : undefined;
}

function write(text: string, composer = firstField()): void {
  if (!text.trim() || !composer) return;
  // An address goes on where it was left.
  const gap = /\S$/.test(composer.value) && composer.id !== 'browser-address' ? ' ' : '';
  // A draft that nobody has seen yet isn't sent along, and a question that nobody has seen isn't answered.
  const isOwn = !composer.value && !composer.closest('.task-input-card');
  typeAtEnd(composer, gap + text.trimStart(), isOwn);
}

/**
 * Puts typed letters behind a text that is there already, which is sent with it. Where it isn't there yet, that has to
 * wait.
 */
function goOnWith(text: string): void {
  const field = firstField();
  if (field && text) typeAtEnd(field, text, field.value !== '');
}

/** What follows the first Enter is the next message, and the person's to send. */
function typeAtEnd(field: HTMLElement, text: string, isSent: boolean): void {
  const [message = '', ...later] = text.split(ENTER);
  const next = later.filter(Boolean).join('\n');
  if (isSent && later.length > 0) {
    insertAtEnd(field, message);
    pressEnter(field);
    insertAtEnd(field, next);
  } else insertAtEnd(field, [message, next].filter(Boolean).join('\n'));
}

function pressEnter(field: Element): void {
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }));
}

/**
 * Writes a text at the end of a field as if it were typed now: the page hears of it, and the person can take it back.
 */
function insertAtEnd(field: HTMLElement, text: string): void {
  if (!text) return;
  focusBehindText(field, { preventScroll: true });
  document.execCommand('insertText', false, text);
}

/** Beside the unsent texts in the name of the window, which the engine holds in memory. */
interface TypedAhead {
  readonly typedAhead: string;
}

const isTypedAhead = (entry: unknown): entry is TypedAhead =>
  isRecord(entry) && typeof entry.typedAhead === 'string';
