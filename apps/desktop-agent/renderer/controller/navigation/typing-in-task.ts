import { focusBehindText } from '../../page/utilities/focus-behind-text.ts';
import type { PageParts } from '../page-parts.ts';

type CardField = HTMLInputElement | HTMLTextAreaElement;

interface LeftField {
  readonly field: CardField;
  readonly name: string;
  readonly isInPanel: boolean;
}

const CARD_FIELDS = ':is(input, textarea)[name]';
const PANEL = '#agent-preferences';
const PANEL_FIELDS = `${PANEL} :is(input:not([type=checkbox], [type=radio], [type=file]), textarea)`;
const PLACES = `:is(.task-chat, ${PANEL})`;
/** How long to wait for a field. The settings of an agent are read when its panel is drawn. */
const LONGEST_READING = 5_000;

/**
 * Remembers in which field of a task's cards, or of its agent's panel, somebody was when they turned elsewhere, such as
 * to fetch a token: pasted into the composer, it would be shown there and sent.
 */
export function createTypingInTask({ lifetime, stores: { task } }: Pick<PageParts, 'lifetime' | 'stores'>) {
  const leftFields = new Map<string, LeftField>();
  let waiting = new AbortController();

  function note(event: Event): void {
    const { target } = event;
    const { currentTaskId: taskId } = task.snapshot();
    // A button that opens a field may be gone by now.
    const isInTask = event.composedPath().some((at) => at instanceof Element && at.matches(PLACES));
    if (!taskId || !(target instanceof Element) || !isInTask) return;
    const left = document.activeElement?.closest<CardField>(PANEL_FIELDS) ?? cardField(target);
    if (left)
      leftFields.set(taskId, { field: left, name: nameOf(left), isInPanel: left.matches(PANEL_FIELDS) });
    else leftFields.delete(taskId);
  }

  function cardField(target: Element): CardField | undefined {
    const fields = [...(target.closest('.task-chat form')?.querySelectorAll<CardField>(CARD_FIELDS) ?? [])];
    // The link to where a token is made stands below its field.
    return fields.findLast(
      (field) => field === target || field.compareDocumentPosition(target) & Node.DOCUMENT_POSITION_FOLLOWING,
    );
  }

  /** The field of this name, after its card or panel was drawn anew. */
  function drawnAnew(name: string): CardField | undefined {
    return [...document.querySelectorAll<CardField>(`.task-chat ${CARD_FIELDS}, ${PANEL_FIELDS}`)].findLast(
      (field) => nameOf(field) === name && takesFocus(field),
    );
  }

  /**
   * Gives the keyboard to a field of the panel, which comes after that. Whoever has gone on elsewhere by then
   * stays there.
   */
  function awaitInPanel(name: string): void {
    const signal = AbortSignal.any([waiting.signal, AbortSignal.timeout(LONGEST_READING)]);
    requestAnimationFrame(function look() {
      if (signal.aborted) return;
      const field = drawnAnew(name);
      if (field) focusBehindText(field);
      else requestAnimationFrame(look);
    });
  }

  /** Goes on typing in that field if it is still there, else in the composer. */
  function goOnTyping(): boolean {
    const { field: left, name = '', isInPanel } = leftFields.get(task.snapshot().currentTaskId ?? '') ?? {};
    const isHeld = left?.isConnected && takesFocus(left);
    const again = left && !isHeld ? drawnAnew(name) : undefined;
    waiting.abort();
    waiting = new AbortController();
    if (again) focusBehindText(again, { preventScroll: true });
    else if (left && !isHeld && isInPanel) awaitInPanel(name);
    const field = again ?? (isHeld ? left : document.getElementById('command'));
    field?.focus({ preventScroll: true });
    return Boolean(field) && document.activeElement === field;
  }

  // Not by focus or input: some cards take the keyboard when they appear, and fill in what was typed before.
  for (const type of ['click', 'keyup'] as const) lifetime.listen(document, type, note);
  for (const type of ['pointerdown', 'keydown'] as const)
    lifetime.listen(document, type, () => waiting.abort());
  return Object.freeze({ goOnTyping });
}

/** The name of a field. Once it is gone from the page, it has no labels any more. */
const nameOf = ({ name, ariaLabel, labels }: CardField) =>
  name || ariaLabel || labels?.[0]?.textContent || '';
const takesFocus = (field: CardField) => !field.disabled && field.checkVisibility();
