import type { TextMeasures } from '#shared/writing/text-measures.in-page.ts';
import type { EditPlans } from './edit-plans.in-page.ts';
import type { EditorInput, Steps } from './editor-input.in-page.ts';
import type { FieldPlaces, Selected } from './field-places.in-page.ts';
import type { FieldText } from './field-text.in-page.ts';
import type { ChangingField, FieldHandle } from './fields.in-page.ts';
import type { Person } from './held-keys.in-page.ts';

type HistoryWay = 'historyUndo' | 'historyRedo';

/** What an undo has brought back: all, or the words without some of their formats. */
export type Restored = 'all' | 'words';

export type TextHistory = ReturnType<typeof createTextHistory>;

/**
 * Takes changes back through the editor's own history, and keeps the person's caret out of what that selects.
 *
 * Runs in websites as source text.
 */
export function createTextHistory(
  text: FieldText,
  { crossesExcluded, reselect, deselect }: FieldPlaces,
  { editsFor }: EditPlans,
  { SETTLED_MS, takingTime, settled, becomes, tellOfSelection, enterAll }: EditorInput,
  { differences }: Pick<TextMeasures, 'differences'>,
) {
  const MOST_ATTEMPTS = 3;
  /** How many steps of an editor one of ours may be. Some keep several for each word. */
  const MOST_STEPS_OF_ONE = 3;
  const MOST_STEPS_BESIDES = 4;
  /** The keys that undo and redo. Of the two ways to redo, some editors know only the one or the other. */
  const KEYS: Readonly<Record<HistoryWay, readonly KeyboardEventInit[]>> = {
    historyUndo: [{ key: 'z', code: 'KeyZ', keyCode: 90 }],
    historyRedo: [
      { key: 'Z', code: 'KeyZ', keyCode: 90, shiftKey: true },
      { key: 'y', code: 'KeyY', keyCode: 89 },
    ],
  };
  /** Editors that undo by themselves, where the browser doesn't. */
  const withOwnHistory = new WeakSet<Element>();
  /** The fields whose history has changes of ours, by what gets its events. */
  const written = new WeakMap<EventTarget, ChangingField>();
  document.addEventListener('input', keepCaretInHistory, true);

  /** Notes that the editor's history is about to get a change of ours. */
  function follow(field: ChangingField): void {
    written.set(field.element, field);
  }

  /**
   * Brings an earlier text back by the editor's own history, as far as that goes: nothing else brings back
   * what the text was like.
   */
  async function undoTo(field: ChangingField, before: string, steps: Steps): Promise<Restored | undefined> {
    const hasWords = () => text.isAlike(text.read(field), before);
    const isBack = () => hasWords() && text.shapeOf(field) === steps.shape;
    let idle = 0;
    const go = async (way: HistoryWay) => {
      const gone = await goOneStep(field, way, steps, isBack, idle > 1);
      idle = gone.isChanged ? 0 : idle + 1;
      return gone;
    };

    let step = 0;
    let stepOfWords: number | undefined;
    // The browser counts as we do, and what comes before may be of another field.
    for (let most = steps.count; step < most && !isBack(); step++) {
      const gone = await go('historyUndo');
      // Some editors keep their steps a moment after each edit: where the next has followed by then, all are the same.
      if (!gone.isChanged && (!gone.isTaken || idle > steps.count)) break;
      if (hasWords()) stepOfWords ??= step + 1;
      const likely = Math.max(steps.count, stepOfWords ?? steps.count * MOST_STEPS_OF_ONE);
      if (gone.isTaken) most = likely + MOST_STEPS_BESIDES;
    }
    if (isBack()) return 'all';
    // What the person did before that is theirs.
    for (const last = stepOfWords ?? steps.count; step > last; step--)
      if (!(await go('historyRedo')).isChanged) break;
    if (!hasWords() && !(await putBack(field, before))) return undefined;
    return isBack() ? 'all' : 'words';
  }

  /**
   * Makes an undone change again, as far as the editor's own history goes. `shape` is what the text was like
   * with it.
   */
  async function redoTo(field: ChangingField, after: string, shape: string, steps: Steps): Promise<void> {
    const isThere = () => text.isAlike(text.read(field), after) && text.shapeOf(field) === shape;
    const most = steps.count * MOST_STEPS_OF_ONE + MOST_STEPS_BESIDES;
    let wasChanged = true;
    for (let step = 0; step < most && !isThere(); step++) {
      const gone = await goOneStep(field, 'historyRedo', steps, isThere);
      // Some keep a step in which nothing changes, and some tell nobody that they have taken one.
      if (!gone.isChanged && !wasChanged) break;
      wasChanged = gone.isChanged;
    }
  }

  async function goOneStep(
    field: ChangingField,
    way: HistoryWay,
    { areInBrowserHistory }: Steps,
    isThere: () => boolean,
    isIdle = false,
  ): Promise<{ isTaken: boolean; isChanged: boolean }> {
    const look = () => text.read(field) + text.shapeOf(field);
    const now = look();
    const isTaken = goInHistory(field, way, areInBrowserHistory);
    if (isIdle) await settled();
    const isChanged = isIdle ? look() !== now : await becomes(field, () => look() !== now);
    // Some draw it in more than one go.
    if (isChanged && !isThere() && isTaken) await settled();
    return { isTaken, isChanged };
  }

  /**
   * Undoes or redoes one step as the person would. An editor that keeps a history itself takes the keys, or
   * says that it does: then true.
   */
  function goInHistory(
    { kind, element }: FieldHandle,
    way: HistoryWay,
    isInBrowserHistory: boolean,
  ): boolean {
    const event = { bubbles: true, cancelable: true, composed: true };
    const isMac = navigator.platform.startsWith('Mac');
    const command = { ...event, ctrlKey: !isMac, metaKey: isMac };
    const isTaken =
      kind === 'contenteditable' &&
      (KEYS[way].some(
        (keys) => !element.dispatchEvent(new KeyboardEvent('keydown', { ...command, ...keys })),
      ) ||
        !element.dispatchEvent(new InputEvent('beforeinput', { ...event, inputType: way })));
    if (isTaken) withOwnHistory.add(element);
    // The browser has one history for all fields of a page.
    if (!isTaken && isInBrowserHistory) document.execCommand(way === 'historyUndo' ? 'undo' : 'redo');
    return isTaken;
  }

  /**
   * Brings the words of an earlier text back where no history helps: what differs is written anew, though
   * without its formats.
   */
  async function putBack(field: ChangingField, before: string): Promise<boolean> {
    // Lines that the editor merely no longer draws would be written a second time.
    if (text.isPartlyDrawn(field, { mode: 'draft', start: 0, end: 0, text: '' })) return false;
    for (let attempt = 0; attempt < MOST_ATTEMPTS && !text.isAlike(text.read(field), before); attempt++) {
      const now = text.read(field);
      const range = { start: 0, end: now.length, text: now };
      const edits = editsFor(field, range, before, differences(now, before));
      if (edits.some((edit) => crossesExcluded(field, edit))) return false;
      const steps = { count: 0, areInBrowserHistory: true, shape: '' };
      await enterAll(field, edits, steps, { isLate: takingTime.has(field.element) });
      await settled();
    }
    return text.isAlike(text.read(field), before);
  }

  /**
   * Puts the caret back after an undo, which selects what had been replaced: the next key would delete it.
   */
  async function returnTo(
    field: FieldHandle,
    person: Person,
    selection: Selected | undefined,
  ): Promise<void> {
    function place(): void {
      if (!selection) deselect(field);
      // What they have typed already isn't meant to replace what they had selected.
      else reselect(field, person.isWaiting() ? { start: selection.end, end: selection.end } : selection);
    }
    place();
    if (!withOwnHistory.has(field.element) && !takingTime.has(field.element)) return;
    // They may select it a moment after they have drawn the text.
    await settled();
    if (!person.hasActed) place();
  }

  /**
   * Moves the caret out of what an undo has selected. That is what we had replaced, and the next key would
   * delete it. The engine undoes the last edit of the page, also in a field that the person has left.
   */
  function keepCaretInHistory(event: Event): void {
    const [target] = event.composedPath();
    const field = target && written.get(target);
    const { inputType } = event as InputEvent;
    // The engine selects it after the event.
    if (field && !field.applying && (inputType === 'historyUndo' || inputType === 'historyRedo'))
      setTimeout(() => deselect(field));
  }

  /**
   * Follows the person's own undoing and redoing: tells once the text has changed, and takes back what an editor
   * selects with it. To be called at the keys, as editors with a history of their own tell nobody.
   */
  async function rewind(field: FieldHandle, changed: () => void): Promise<void> {
    const before = text.read(field);
    let isChanged = false;
    // Some editors select it a moment after they have drawn the text.
    for (const wait of [0, SETTLED_MS, SETTLED_MS]) {
      await new Promise((resolve) => setTimeout(resolve, wait));
      if (!isChanged && text.read(field) !== before) {
        isChanged = true;
        changed();
      }
      if (isChanged && written.has(field.element) && deselect(field)) await tellOfSelection(field);
    }
  }

  return { follow, undoTo, redoTo, returnTo, rewind };
}
