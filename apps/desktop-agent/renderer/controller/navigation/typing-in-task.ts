import { focusBehindText } from '../../page/utilities/focus-behind-text.ts';
import type { PageParts } from '../page-parts.ts';

type CardField = HTMLInputElement | HTMLTextAreaElement;

const CARD_FIELDS = ':is(input, textarea)[name]';

/**
 * Remembers in which field of a task's cards somebody was when they turned elsewhere, such as to fetch a token: pasted into
 * the composer, it would be shown there and sent.
 */
export function createTypingInTask({ lifetime, stores: { task } }: Pick<PageParts, 'lifetime' | 'stores'>) {
  const leftFields = new Map<string, CardField>();

  function note({ target }: Event): void {
    const { currentTaskId: taskId } = task.snapshot();
    if (!taskId || !(target instanceof Element) || !target.closest('.task-chat')) return;
    const fields = [...(target.closest('form')?.querySelectorAll<CardField>(CARD_FIELDS) ?? [])];
    // The link to where a token is made stands below its field.
    const left = fields.findLast(
      (field) => field === target || field.compareDocumentPosition(target) & Node.DOCUMENT_POSITION_FOLLOWING,
    );
    if (left) leftFields.set(taskId, left);
    else leftFields.delete(taskId);
  }

  /** The card may have been drawn anew since. */
  function drawnAnew({ name }: CardField): CardField | undefined {
    return [...document.querySelectorAll<CardField>(`.task-chat ${CARD_FIELDS}`)].findLast(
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
