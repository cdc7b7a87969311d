import type { UnsentTextWorld } from '../../closing/unsent-text.in-page.ts';
import type { Changes } from './changes.in-page.ts';
import type { EditorContent } from './editor-content.in-page.ts';
import type { createEditorWriting } from './editor-writing.in-page.ts';
import type { FieldFinder } from './field-finder.in-page.ts';
import type { Field, FieldReader } from './field-reader.in-page.ts';
import type { LeftDocument, LeftField, Presence } from './left-document.ts';
import type { MetTexts } from './met-texts.in-page.ts';
import type { ScrolledPlace } from './scrolled-place.in-page.ts';
import type { SentTexts } from './sent-texts.in-page.ts';

/** A text that was put back into a field. The person has not left that yet, as far as the page knows. */
interface EnteredText {
  readonly left: LeftField;
  readonly former: string;
  /** The view of the page that it stands in. */
  readonly view: number;
  takenBack: number;
}

/** One attempt to put the fields of a document back, for as long as they may still come. */
interface Attempt {
  readonly until: number;
  readonly view: number;
  readonly address: string;
  /** Whether a field gets its text only before the first letter that the person writes there. */
  readonly waits: (field: Field) => boolean;
  /** The time was over at the last look. */
  isLate: boolean;
}

/**
 * Puts what was left in a document back into its fields, as soon as the page has them, and takes care that it stays.
 * Runs in websites as source text.
 */
export function createPuttingBack(parts: {
  readonly fields: FieldReader;
  readonly finder: FieldFinder<Field>;
  readonly changes: Changes;
  readonly sentTexts: SentTexts;
  readonly metTexts: MetTexts;
  readonly scrolledPlace: ScrolledPlace;
  readonly editors: EditorContent;
  readonly createEditorWriting: typeof createEditorWriting;
  readonly person: Readonly<Presence>;
  /** Texts that were put back on screen without the page's knowledge, with what the page has there. */
  readonly shown: Map<Field, string>;
  readonly tellSoon: () => void;
  /** Has the steps of the person within the document noted from now on. */
  readonly followSteps: () => void;
}) {
  const { fields, finder, changes, metTexts, scrolledPlace, person, shown } = parts;
  const { isTick, isChoice, isEditor, stateOf, optionsIn, setValue } = fields;
  const world = globalThis as UnsentTextWorld;
  /** How long to go on putting texts back, for a page that fills up slowly. */
  const PUT_BACK_WITHIN_MS = 15_000;
  const NEXT_LOOK_MS = 250;
  const LATER_LOOK_MS = 1_500;
  /** How long the site goes first. Some bring back a draft of their own. */
  const SITE_FIRST_MS = 1_500;
  /**
   * How often a page may take a text back before it hears of it. One that goes on drawing its fields anew has
   * to know what stands there.
   */
  const MOST_TAKEN_BACK = 3;
  const entered = new Map<Field, EnteredText>();
  /** Choices that were put back, with what stood there. The page's own values may still be on their way. */
  const chosenAgain = new Map<Field, { readonly left: LeftField; readonly former: string }>();
  const takenBack = new WeakSet<LeftField>();
  /** What is to be put back into fields that the page doesn't have yet. */
  let missing: readonly LeftField[] = [];
  let current: Attempt | undefined;
  let nextLook: ReturnType<typeof setTimeout> | undefined;
  /** What is to be put back at the first press in the page, which goes on loading. */
  let wantedWhenPressed: LeftDocument | undefined;
  /** Somebody did press there, so the page has got some of it. */
  let isBegun = false;
  /** The page's own scripts are there to hear of what is put back. */
  let isListening = false;
  /** Where the last key was pressed. */
  let keyboardIn: EventTarget | undefined;
  /** The field in which the person was writing has the keyboard again. */
  let isReturned = false;
  /** When the document last came into sight. */
  let seenAt = 0;
  const editorWriting = parts.createEditorWriting({
    fields,
    editors: parts.editors,
    scrolledPlace,
    person,
    staysEntered: (editor, left) =>
      entered.set(editor, { left, former: '', view: person.view, takenBack: 0 }),
  });

  // When

  function whenPressed(left: LeftDocument, isListeningNow: boolean): void {
    isListening = isListeningNow;
    const used = isListening ? left.fields.find((field) => field.inUse) : undefined;
    const field = used && finder.search()(used);
    if (field && !metTexts.isForAnother(field, used)) returnTo(field);
    if (person.pressedAt === 0) wantedWhenPressed = left;
    else whileLoading(left);
  }

  function whileLoading(left: LeftDocument): void {
    const rest = restOf(left);
    isBegun = true;
    begin(rest, isListening ? isEditor : () => true);
  }

  function whenLoaded(left: LeftDocument): void {
    const rest = restOf(left);
    const editorsFrom = Date.now() + SITE_FIRST_MS;
    isBegun = false;
    begin(rest, (field) => isEditor(field) && Date.now() < editorsFrom);
  }

  const restOf = (left: LeftDocument): LeftDocument =>
    isBegun ? { ...left, fields: missing, parts: scrolledPlace.awaitedParts() } : left;

  function begin(left: LeftDocument, waits: Attempt['waits']): void {
    const until = Date.now() + PUT_BACK_WITHIN_MS;
    current = { until, view: person.view, address: location.href, waits, isLate: false };
    wantedWhenPressed = undefined;
    parts.followSteps();
    missing = left.fields.filter(({ replaced }) => !replaced);
    scrolledPlace.await(left);
    goOn();
  }

  /** Puts back what the page has a place for by now, and looks again later for the rest. */
  function goOn(): void {
    if (!current) return;
    const { until } = current;
    clearTimeout(nextLook);
    const isOver = Date.now() >= until;
    changes.forgetTaken();
    findTakenBack();
    const find = missing.length > 0 ? finder.search() : () => undefined;
    missing = missing.filter((left) => isStillMissing(left, find, isOver));
    keepEntered();
    // Their form may be sent at once.
    changes.remember();
    if (!editorWriting.current()) scrolledPlace.scrollOn();
    current.isLate = isOver;
    if (!document.hidden && Date.now() >= Math.max(until, seenAt + PUT_BACK_WITHIN_MS))
      scrolledPlace.giveUp();
    const isOnItsWay = scrolledPlace.isAwaited() && !(isOver && document.hidden);
    const isWatched = entered.size > 0 || (missing.length > 0 && shown.size > 0);
    const isAwaiting = missing.length > 0 || chosenAgain.size > 0;
    // Somebody may go on with an entry of a list, or choose a chat, only after a while.
    const isOneOfSeveral = missing.some((left) => left.around || left.title?.length);
    if (isWatched || isOnItsWay || isOneOfSeveral || (isAwaiting && !isOver))
      nextLook = setTimeout(goOn, isOver && !isOnItsWay ? LATER_LOOK_MS : NEXT_LOOK_MS);
    parts.tellSoon();
  }

  // Each field

  /** Whether a text that is to be put back belongs to another view than the present one. */
  function isElsewhere({ around }: LeftField): boolean {
    // An entry of a list that has words of its own is the same one under any address.
    const hasGoneOn = current && person.view !== current.view && location.href !== current.address;
    return hasGoneOn === true && !around?.alone;
  }

  /** Puts one field back if that can be done now. `isOver`: it is time to give up what only loads slowly. */
  function isStillMissing(
    left: LeftField,
    find: (left: LeftField) => Field | undefined,
    isOver: boolean,
  ): boolean {
    if (!current || isElsewhere(left)) return true;
    // Later only into an entry that has the same words, or under the same title.
    const around = isOver && left.around ? { ...left.around, alone: false } : left.around;
    const field = find({ ...left, around });
    if (!field || metTexts.isForAnother(field, left)) return true;
    if (current.isLate && !shown.has(field) && !around && !left.title?.length) return true;
    if (left.inUse) returnTo(field);
    const isBusy = isEditor(field) && editorWriting.current();
    if (isBusy || (current.waits(field) && field !== keyboardIn)) return true;
    if (field instanceof HTMLSelectElement && !optionsIn(field, left.value)) return true;

    const isSettled = isOver || field === keyboardIn;
    const starts = [left, { ...left, ...left.later }];
    // The page may write there only when the person does something.
    if (left.scripted && !left.quiet && isOver) starts.push({ ...left, before: '' });
    const asBefore = starts.find((one) => metTexts.isAsBefore(field, one));
    const start = asBefore ?? metTexts.withOthers(field, left, isSettled);
    const isChosen = !start && isChoice(field) && metTexts.isBroughtBack(field, left);
    if (!start && !isChosen) {
      // The text that the page itself puts there may still be on its way.
      const isFilling = changes.isAtStep(field) || (Boolean(left.before) && !changes.isChanged(field));
      const isAwaited = !isOver && isFilling;
      if (isSettled || !isAwaited) metTexts.tellOfLost(field, left);
      return isAwaited;
    }

    // The person is to look that over before the page, which may save by itself, hears of it.
    const isJoined = !asBefore && start !== undefined;
    if (isJoined && start.value !== left.value) metTexts.tellOfOthers(field);
    const isKnown = person.pressedAt > 0 || isEditor(field) || !(isJoined || metTexts.isOnSite(left));
    const waitsForPerson = fields.isPutAway(field);
    if ((waitsForPerson || !isKnown) && (show(field, (start ?? left).value) || waitsForPerson)) return true;
    const former = isChosen ? (left.before ?? '') : stateOf(field);
    fill(field, start ?? left);
    if (isChoice(field) && !takenBack.has(left)) chosenAgain.set(field, { left, former });
    return false;
  }

  /**
   * Gives the keyboard back to the field in which the person was writing, also where the page begins in
   * another one. From a frame nobody can tell whether they are elsewhere by now.
   */
  function returnTo(field: Field): void {
    const { activeElement } = document;
    const mayBeElsewhere =
      activeElement instanceof HTMLIFrameElement || person.pressedAt > 0 || window !== window.top;
    if (mayBeElsewhere || (isReturned && activeElement !== document.body)) return;
    field.focus({ preventScroll: true });
    isReturned = true;
  }

  /**
   * Puts a value into a field for the person to see. Their next press tells the page. Some pages take back what they
   * haven't heard of.
   */
  function show(field: Field, value: string): boolean {
    const input = field as HTMLInputElement;
    if (shown.has(field)) return input.value === value;
    shown.set(field, input.value);
    input.value = value;
    return true;
  }

  /** Puts a value into a field as a hand does, so that the page hears of it. */
  function fill(field: Field, left: LeftField): void {
    const former = shown.get(field);
    if (former !== undefined) (field as HTMLInputElement).value = former;
    shown.delete(field);
    changes.noteSurroundings(field);
    if (left.quiet) parts.sentTexts.willBeSentByPage(field);
    if (isChoice(field)) changes.choose(field, left.before);
    else world.__orvantaNoteWriting?.(field);
    const now = stateOf(field);
    if (!left.changes && now === left.value) return;
    if (isEditor(field)) {
      void editorWriting.write(field, left).then(goOn);
      return;
    }
    // Frameworks hear of a tick by the click.
    if (isTick(field)) {
      field.click();
      return;
    }
    setValue(field, left.value);
    if (!isChoice(field)) entered.set(field, { left, former: now, view: person.view, takenBack: 0 });
    field.dispatchEvent(new Event('input', { bubbles: true, composed: true }));
    if (isChoice(field)) field.dispatchEvent(new Event('change', { bubbles: true }));
  }

  // What becomes of it

  /**
   * Puts a text back into its field until that is left. Some pages draw it anew without a text that they haven't heard
   * of, or make another one.
   */
  function keepEntered(): void {
    for (const [field, text] of entered) {
      if (!field.isConnected) {
        entered.delete(field);
        // The next chat has a field of its own.
        if (text.view === person.view) missing = [...missing, text.left];
      }
      if (isEditor(field) || !putAgain(field)) continue;
      text.takenBack += 1;
      if (text.takenBack > MOST_TAKEN_BACK) leave(field);
    }
  }

  /** Looks once for what a page has taken back, which has set its own values or drawn the field anew. */
  function findTakenBack(): void {
    for (const [field, { left, former }] of chosenAgain) {
      if (field.isConnected && stateOf(field) !== former) continue;
      chosenAgain.delete(field);
      changes.unchoose(field);
      takenBack.add(left);
      missing = [...missing, left];
    }
  }

  function putAgain(field: Field): boolean {
    const text = entered.get(field);
    if (!text || text.view !== person.view || isEditor(field) || field.value !== text.former) return false;
    field.value = text.left.value;
    return true;
  }

  /** Tells the page that a field is being left, at which many send its text. That is for the person to do. */
  function leave(field: Field): void {
    putAgain(field);
    entered.delete(field);
    if (!isEditor(field)) field.dispatchEvent(new Event('change', { bubbles: true }));
    if (document.activeElement === field) return;
    field.dispatchEvent(new FocusEvent('blur', { composed: true }));
    field.dispatchEvent(new FocusEvent('focusout', { bubbles: true, composed: true }));
  }

  /**
   * Leaves fields with a text that was put back. What the page makes of one, such as an address of a title,
   * takes no other text's place.
   */
  function leaveAll(isLeft: (field: Field) => boolean): void {
    const texts = new Map(
      [...entered.keys()].flatMap((field) => (isEditor(field) ? [] : [[field, field.value]])),
    );
    for (const field of [...entered.keys()].filter(isLeft)) {
      leave(field);
      texts.delete(field as HTMLInputElement);
      for (const [other, text] of texts) if (other.value !== text) other.value = text;
    }
  }

  return {
    whenPressed,
    whenLoaded,
    goOn,
    leaveAll,
    returnKeyboard: editorWriting.returnKeyboard,
    leavesUnnoticed: editorWriting.leavesUnnoticed,
    /** The editor that is getting its text back. */
    editorInWork: () => editorWriting.current()?.editor,
    /** What is still to be put back in this view. `unchanged`: the fields that say what they did before. */
    awaited(unchanged: ReadonlySet<Field>): readonly LeftField[] {
      const inWork = editorWriting.current();
      const here = missing.filter((left) => !isElsewhere(left));
      return [...(inWork ? [inWork.left] : []), ...here, ...editorWriting.unseenIn(unchanged)];
    },
    /** Whether anything stands there that the page doesn't know of, or doesn't show yet. */
    isUnknownToPage: () =>
      [...shown.keys()].some(({ isConnected }) => isConnected) || editorWriting.isUnseen(),
    /** Whether a change is only what the page has just been told of. */
    isAsEntered: (field: Field) => entered.get(field)?.left.value === stateOf(field),
    /** Forgets a text that was put back. Gives whether there was one. */
    forget: (field: Field) => entered.delete(field),
    cameTo(field: Field) {
      // The page may be in the midst of showing it.
      if (shown.has(field) && person.pressedAt > 0) setTimeout(goOn);
    },
    /** Puts back what has waited for the person to press something. */
    pressed(target: EventTarget | undefined, isKey: boolean, isFirst: boolean) {
      const isKeyElsewhere = isKey && target !== keyboardIn;
      if (isKeyElsewhere) keyboardIn = target;
      if (wantedWhenPressed) whileLoading(wantedWhenPressed);
      else if (isFirst || (isKeyElsewhere && missing.length > 0)) goOn();
      chosenAgain.clear();
    },
    /** Leaves behind what the page doesn't know of: the person goes on to another view. */
    beginStep() {
      for (const [field, former] of shown as Map<HTMLInputElement, string>)
        if (missing.some(({ value }) => value === field.value)) field.value = former;
      shown.clear();
    },
    sightChanged() {
      seenAt = Date.now();
      if (scrolledPlace.isAwaited() && !document.hidden) goOn();
    },
  };
}

export type PuttingBack = ReturnType<typeof createPuttingBack>;
