import { focusBehindText } from '../../page/utilities/focus-behind-text.ts';
import type { PageParts } from '../page-parts.ts';

type CardField = HTMLInputElement | HTMLTextAreaElement;

const FIELDS = ':is(input, textarea)[name]';
const PANEL = '#agent-preferences';
const PLACES = `:is(.task-chat, ${PANEL})`;

/**
 * Remembers in which field of a task's cards, or of its agent's panel, somebody was when they turned elsewhere, such as
 * to fetch a token: pasted into the composer, it would be shown there and sent.
 */
export function createTypingInTask({ lifetime, stores: { task } }: Pick<PageParts, 'lifetime' | 'stores'>) {
  const leftFields = new Map<string, CardField>();

  function note(event: Event): void {
    const { target } = event;
    const { currentTaskId: taskId } = task.snapshot();
    // A button that opens a field may be gone by now.
    const isInTask = event.composedPath().some((at) => at instanceof Element && at.matches(PLACES));
    if (!taskId || !(target instanceof Element) || !isInTask) return;
    const left = document.activeElement?.closest<CardField>(`${PANEL} ${FIELDS}`) ?? cardField(target);
    if (left) leftFields.set(taskId, left);
    else leftFields.delete(taskId);
  }

  function cardField(target: Element): CardField | undefined {
    const fields = [...(target.closest('.task-chat form')?.querySelectorAll<CardField>(FIELDS) ?? [])];
    // The link to where a token is made stands below its field.
    return fields.findLast(
      (field) => field === target || field.compareDocumentPosition(target) & Node.DOCUMENT_POSITION_FOLLOWING,
    );
  }

  /** The card or the panel may have been drawn anew since. */
  function drawnAnew({ name }: CardField): CardField | undefined {
    return [...document.querySelectorAll<CardField>(`${PLACES} ${FIELDS}`)].findLast(
      (field) => field.name === name && takesFocus(field),
    );
  }

  /** In that field if it is still there, else in the composer. */
  function goOnTyping(): boolean {
    const left = leftFields.get(task.snapshot().currentTaskId ?? '');
    const isHeld = left?.isConnected && takesFocus(left);
    const again = left && !isHeld ? drawnAnew(left) : undefined;
    if (again) focusBehindText(again, { preventScroll: true });
    const field = again ?? (isHeld ? left : document.getElementById('command'));
    field?.focus({ preventScroll: true });
    return Boolean(field) && document.activeElement === field;
  }

  // Not by focus or input: some cards take the keyboard when they appear, and fill in what was typed before.
  for (const type of ['click', 'keyup'] as const) lifetime.listen(document, type, note);
  return Object.freeze({ goOnTyping });
}

const takesFocus = (field: CardField) => !field.disabled && field.checkVisibility();
