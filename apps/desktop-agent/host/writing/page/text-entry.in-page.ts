import type { TextMeasures } from '#shared/writing/text-measures.in-page.ts';
import type { UnsentTextWorld } from '../../tabs/contract.ts';
import type { EditPlans } from './edit-plans.in-page.ts';
import type { EditorInput, Steps, WayOfItems } from './editor-input.in-page.ts';
import type { FieldPlaces, Selected } from './field-places.in-page.ts';
import type { FieldText, TextRange } from './field-text.in-page.ts';
import type { ChangingField, FieldHandle } from './fields.in-page.ts';
import type { HeldKeys } from './held-keys.in-page.ts';
import type { ListPlan, Lists } from './lists.in-page.ts';
import type { TextHistory } from './text-history.in-page.ts';

export interface Written {
  readonly text: string;
  readonly steps: Steps;
  /** What the person had selected before. */
  readonly selection: Selected | undefined;
  /** A link or format may now be on other words. */
  readonly isFormatMoved: boolean;
}

/**
 * "left_over": the editor didn't take back what had gone in already. After the others the text is as it was. "in_list":
 * a line would have become an item of a list where it doesn't belong.
 */
type Failure = 'unsafe' | 'in_list' | 'left_over';

export type TextEntry = ReturnType<typeof createTextEntry>;

/**
 * Writes an answer into a field, so that the page notices and its history knows. It is checked afterwards, or nothing
 * stays of it.
 *
 * Runs in websites as source text.
 */
export function createTextEntry(
  text: FieldText,
  lists: Lists,
  { crossesExcluded, selectionOf, reselect }: FieldPlaces,
  { isClose, planFor, otherPlanFor }: EditPlans,
  input: EditorInput,
  { besidePerson }: HeldKeys,
  { follow, undoTo, returnTo }: TextHistory,
  { movedCaret }: Pick<TextMeasures, 'movedCaret'>,
) {
  const { partedByLines, takingTime, settled, reactions, becomes, placeOfSelection, tellOfSelection } = input;
  const { selectFirmly, isWrittenAs, enterAll } = input;

  /** How a person takes a line out of a list, besides the Enter key, which sends the text in a chat. */
  const WAYS_OUT: readonly KeyboardEventInit[] = [
    { key: 'Tab', code: 'Tab', keyCode: 9, shiftKey: true },
    { key: 'Backspace', code: 'Backspace', keyCode: 8 },
  ];

  /**
   * How new items come into the lists of editors that make no item of a line in plain text: pasted as a list, or, where
   * that leaves an empty item behind, typed by the browser. Never by the Enter key, which sends the text in a chat.
   */
  const wayOfItems = new WeakMap<Element, WayOfItems>();

  /** Finds a signature right below the text: browsers may drop the blank line before it, and nothing else. */
  function signatureBelow(field: FieldHandle, end: number) {
    const model = text.modelIn(field);
    const part = model?.parts.find(
      ({ node, from }) => from >= end && text.signatureAround(node, field.element) !== undefined,
    );
    const element = part && text.signatureAround(part.node, field.element);
    if (!model || !element || model.text.slice(end, part.from).trim()) return undefined;
    return { element, markup: element.outerHTML, tail: model.text.slice(part.from) };
  }

  function isOnlyGapGone(field: FieldHandle, after: string, body: string, tail: string): boolean {
    const part = text.modelIn(field)?.parts.find(({ node }) => text.signatureAround(node, field.element));
    return (
      part !== undefined &&
      part.from >= body.length &&
      text.isAlike(after.slice(0, body.length), body) &&
      after.slice(body.length, part.from).trim() === '' &&
      text.isAlike(after.slice(part.from), tail)
    );
  }

  /**
   * Writes an answer into a field. A change that cannot be made whole, or is called off meanwhile, is taken
   * back.
   */
  async function write(
    field: ChangingField,
    range: TextRange,
    replacement: string,
    before: string,
    {
      keepsCaret = false,
      isCalledOff = () => false,
    }: { keepsCaret?: boolean; isCalledOff?: () => boolean } = {},
  ): Promise<Written | Failure> {
    if (before.slice(range.start, range.end) !== range.text) return 'unsafe';
    const list = lists.planFor(field, range, replacement);
    const wanted = planFor(field, range, replacement, { list });
    if (wanted.edits.some((edit) => crossesExcluded(field, edit))) return 'unsafe';
    const entered = [
      ...wanted.edits.map((edit) => edit.replacement),
      ...(list?.later ?? []).map((each) => each.text),
    ];
    if (!text.takesLines(field) && entered.some((each) => each.includes('\n'))) return 'unsafe';
    const signature = signatureBelow(field, range.end);
    const rest = before.slice(range.end);
    const shape = text.shapeOf(field);
    text.forgetScan();

    function isWhole(after: string, entered = replacement): boolean {
      const body = before.slice(0, range.start) + entered;
      const isKept =
        !signature || (signature.element.isConnected && signature.element.outerHTML === signature.markup);
      return (
        isKept &&
        (isWrittenAs(after, body, rest, entered) ||
          (signature !== undefined && isOnlyGapGone(field, after, body, signature.tail)))
      );
    }
    const selection = selectionOf(field);
    const withinItems = lists.linesWithinItems(field);
    follow(field);
    // Editors that take a text in by themselves let no event of the browser's follow.
    (globalThis as UnsentTextWorld).__orvantaNoteWriting?.(field.element);
    return besidePerson(field, async (person) => {
      /**
       * Puts the caret behind a text. Some editors leave it before one that came in while the keyboard was elsewhere.
       */
      function placeCaret(after: string): void {
        if (keepsCaret && !selection) return;
        const caret =
          keepsCaret && selection ? movedCaret(selection.end, before, after) : after.length - rest.length;
        reselect(field, { start: caret, end: caret });
      }
      const knownWay = wayOfItems.get(field.element);
      let way = knownWay;
      let [isMisplaced, wasCrowded, areFormatsLost] = [false, false, false];
      let isWholeSpaced: boolean | undefined;
      for (const attempt of ['first', 'late', 'typed', 'whole', 'whole'] as const) {
        if (attempt === 'typed') {
          if (way === knownWay) continue;
          way = 'typed';
        } else if (attempt === 'whole') {
          if (isMisplaced || isWholeSpaced === false) continue;
          way = undefined;
        }
        const isLate = attempt !== 'first';
        const plan = isLate ? otherPlanFor(field, range, replacement, attempt, { list, wasCrowded }) : wanted;
        if (!plan) break;
        const { edits } = plan;
        const isFormatMoved = plan.isFormatMoved || areFormatsLost;
        const steps: Steps = {
          count: 0,
          areInBrowserHistory: field.kind !== 'contenteditable',
          shape,
        };
        const isEntered = await enterAll(field, edits, steps, { isLate, isCalledOff, way });
        let isComplete = isEntered && (await becomes(field, (after) => isWhole(after, list?.text)));
        const isCrowded =
          isComplete && attempt !== 'whole' && !way && lists.linesWithinItems(field) > withinItems;
        if (isCrowded) way = isLate ? 'typed' : 'list';
        wasCrowded = isCrowded;
        const isFirstOfItsWay = attempt === 'first' || (attempt === 'late' && way !== knownWay);
        // The second time without blank lines between them, where the editor made paragraphs of those.
        const isFirstWhole = attempt === 'whole' && isWholeSpaced === undefined;
        const hasGaps = (wasClose: boolean) =>
          text.hasParagraphs(field) &&
          (isFirstOfItsWay || isFirstWhole) &&
          wasClose &&
          hasBlankLines(field, range.start, rest.length);
        let isSpaced = isComplete && hasGaps(list ? !list.text.includes('\n\n') : isClose(range.text));
        if (isComplete && list && !isCrowded && !isSpaced) {
          isMisplaced = !(await placeLines(field, range.start, rest.length, list.areItems, steps));
          isComplete =
            !isMisplaced &&
            (await enterLater(field, range.start, list, steps)) &&
            (await becomes(field, isWhole));
          isSpaced = isComplete && hasGaps(isClose(range.text));
        }
        if (isFirstWhole) isWholeSpaced = isSpaced;
        if (isSpaced && (!isLate || isFirstWhole)) partedByLines.add(field.element);
        if (isComplete && !isSpaced && !isCrowded && !isCalledOff()) {
          if (way) wayOfItems.set(field.element, way);
          const [{ revision }, entered] = [field, text.read(field)];
          const depths = list && lists.depthsIn(field);
          // One that is still drawing heeds no caret but its own, and the person's next keys would go there.
          if (takingTime.has(field.element)) await settled();
          placeCaret(entered);
          await person.letGoOn();
          await settled();
          // Whoever goes on typing keeps both.
          if (field.revision !== revision) return { text: entered, steps, selection, isFormatMoved };
          const after = text.read(field);
          // Some draw a line's new place in its list a moment after its words.
          isMisplaced = list !== undefined && depths !== lists.depthsIn(field);
          if (isWhole(after) && !isMisplaced && !isCalledOff()) {
            if (!person.hasActed) {
              placeCaret(after);
              await tellOfSelection(field);
            }
            return { text: after, steps, selection, isFormatMoved };
          }
          // Some editors enter what is typed by themselves, and no event tells of it.
          if (person.hasActed && after !== entered && !text.isAlike(after, before))
            return { text: entered, steps, selection, isFormatMoved };
        }
        person.holdBack();
        // An editor knows what it has to take back only once it has noticed the change.
        await settled();
        // With nothing changed, this would take back what the person typed.
        if (text.read(field) !== before) {
          field.element.focus();
          const restored = await undoTo(field, before, steps);
          if (!restored) return 'left_over';
          areFormatsLost ||= restored === 'words';
        }
        if (isCalledOff()) break;
      }
      await returnTo(field, person, selection);
      if (areFormatsLost) return 'left_over';
      return isMisplaced ? 'in_list' : 'unsafe';
    });
  }

  /** Whether each new line is in a list, or out of it, as it should be. Those that have to leave one are taken out. */
  async function placeLines(
    field: ChangingField,
    start: number,
    rest: number,
    areItems: readonly boolean[],
    steps: Steps,
  ): Promise<boolean> {
    const lines = () => lists.linesIn(field, start, text.read(field).length - rest);
    for (let line = areItems.length - 1; line >= 0; line--) {
      const depth = () => lines()[line]?.depth ?? 0;
      if (lines().length !== areItems.length || (areItems[line] && !depth())) return false;
      while (!areItems[line] && depth()) {
        const place = start + (lines()[line]?.start ?? 0);
        if (!(await leaveList(field, place, depth, steps))) return false;
      }
    }
    return true;
  }

  /** What follows a line that has left a list, or that stands above one. */
  async function enterLater(
    field: ChangingField,
    start: number,
    { later }: ListPlan,
    steps: Steps,
  ): Promise<boolean> {
    for (const { line, text: replacement } of later.toReversed()) {
      const above = lists.linesIn(field, start, text.read(field).length)[line];
      if (!above) return false;
      // Some editors take in nothing but whole paragraphs.
      const whole = { text: above.text, start: start + above.start, end: start + above.end };
      const edit = { ...whole, replacement: above.text + replacement, isParagraphs: isClose(replacement) };
      if (!(await enterAll(field, [edit], steps, { isLate: true }))) return false;
    }
    return true;
  }

  async function leaveList(
    field: ChangingField,
    place: number,
    depth: () => number,
    steps: Steps,
  ): Promise<boolean> {
    const [before, whole] = [depth(), text.read(field)];
    // Browsers may leave an empty line behind it.
    const isSame = () => text.isAlike(text.read(field).replace(/\n+/g, '\n'), whole.replace(/\n+/g, '\n'));
    const event = { bubbles: true, cancelable: true, composed: true };
    const isOut = () => depth() < before;
    for (const keys of [...WAYS_OUT, undefined]) {
      if (!(await selectFirmly(field, { start: place, end: place, text: '' }))) return false;
      await tellOfSelection(field);
      const { revision } = field;
      const target = placeOfSelection(field);
      if (keys) {
        const isTaken = !target.dispatchEvent(new KeyboardEvent('keydown', { ...event, ...keys }));
        await reactions();
        if (!isTaken && !isOut()) continue;
      } else if (
        target.dispatchEvent(new InputEvent('beforeinput', { ...event, inputType: 'formatOutdent' }))
      )
        document.execCommand('outdent');
      const isLeft = await becomes(field, isOut);
      steps.areInBrowserHistory ||= field.revision !== revision;
      if (!isLeft && text.read(field) === whole) continue;
      steps.count += 1;
      return isLeft && isSame();
    }
    return false;
  }

  /**
   * Whether the editor has made blank lines. Where there were none, they have come between paragraphs or
   * items.
   */
  function hasBlankLines(field: FieldHandle, start: number, rest: number): boolean {
    const now = text.read(field);
    return now.slice(start, now.length - rest).includes('\n\n');
  }

  return { write };
}
