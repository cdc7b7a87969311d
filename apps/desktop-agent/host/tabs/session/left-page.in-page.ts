import type { PageConnection } from '#shell/types/index.ts';
import type { isSetForPerson, UnsentTextWorld } from '../closing/unsent-text.in-page.ts';
import type { EditorContent } from './editor-content.in-page.ts';
import type { createFieldPlaces, FieldPlace, FieldSurroundings } from './field-places.in-page.ts';
import type { TextChange, TextComparison } from './text-comparison.in-page.ts';

/**
 * Tells what the person has left in the document, whenever that has changed, and what became of a text of theirs where
 * somebody else's stands by now.
 */
export type LeftPageChannel = 'orvan-browser-page:left' | 'orvan-browser-page:met-other-text';

/** What stood in a field, and what to change there. Without changes all of it gives way. */
export interface LeftStart {
  readonly before?: string | undefined;
  readonly changes?: readonly TextChange[] | undefined;
  /** The same word by word, when it is put back. */
  readonly words?: readonly TextChange[] | undefined;
}

/** A field that the person has filled in or chosen. */
export interface LeftField extends FieldPlace, LeftStart {
  /** Of a list to choose from: the names of what is chosen, as JSON. */
  readonly value: string;
  /** The same with its formats, where an editor has any. */
  readonly markup?: string | undefined;
  /** What stood there before, or was chosen. Nothing where nobody knows. */
  readonly before?: string | undefined;
  /** In place of the value: what was written into an editor that had a text already, such as a quoted mail. */
  readonly changes?: readonly TextChange[] | undefined;
  /** The same for a page that has got what the person wrote at first. */
  readonly later?: LeftStart | undefined;
  /** A text of several lines. */
  readonly long: boolean;
  /** It went with its form. Only Back brings it again, to be corrected. */
  readonly sent?: boolean | undefined;
  /** The page sends what is written there by itself, so it hears of it only when the person does something there. */
  readonly quiet?: boolean | undefined;
  /** The site has got all of it. */
  readonly saved?: boolean | undefined;
  /** A script of the page had written what stood there before, maybe only because of what the person did elsewhere. */
  readonly scripted?: boolean | undefined;
  /** The page shows something of its own in its place, which reads the field only once, when it is made. */
  readonly replaced?: boolean | undefined;
  /** It is still to be put back: the page doesn't have the field yet. */
  readonly awaited?: boolean | undefined;
  /** The person was writing there. */
  readonly inUse?: boolean | undefined;
}

/** A part of the page that scrolls by itself, as the mails or the text do in most web applications. */
export interface LeftPart {
  readonly selector: string;
  readonly x: number;
  readonly y: number;
}

export interface LeftDocument {
  readonly fields: readonly LeftField[];
  readonly scrolled: { readonly x: number; readonly y: number };
  readonly parts: readonly LeftPart[];
}

export interface LeftPageWorld extends UnsentTextWorld {
  /** Kept in the isolated world of a document, where the page's scripts can't see it. */
  __orvantaPutBack?: (left: LeftDocument) => void;
  __orvantaPutBackWhenPressed?: (left: LeftDocument, isListening: boolean) => void;
  __orvantaPutBackEarly?: (fields: readonly LeftField[]) => void;
  __orvantaIsFilledIn?: () => boolean;
  __orvantaPageHasSent?: (times: readonly number[]) => void;
  __orvantaPageHasSaved?: (body: string) => void;
}

/**
 * Tells what the person filled in and how far they have read: no engine keeps the state of a page that it has lost
 * together with itself. Fields for secrets are left out, and those that the site wants nobody to remember.
 */
export function tellWhatIsLeft(
  host: PageConnection<LeftPageChannel>,
  typedInto: ReadonlyMap<HTMLElement, string>,
  parts: {
    readonly texts: TextComparison;
    readonly editors: EditorContent;
    readonly findPlaces: typeof createFieldPlaces;
    readonly isSecret: (field: Element) => boolean;
    readonly isSetAtOnce: typeof isSetForPerson;
    readonly linesInEditor: (editor: HTMLElement) => string;
    /** Whether a request has the words of a text. */
    readonly holdsWords: (body: string, text: string) => boolean;
  },
): void {
  const { findPlaces, isSecret, isSetAtOnce, linesInEditor, holdsWords } = parts;
  const { changesFrom, moveTo, addLines, isWithin, differsInTime } = parts.texts;
  const { markupOf, paste, select, goBehindSelection } = parts.editors;
  const world = globalThis as LeftPageWorld;
  const SOON_MS = 300;
  /** How often the fields are read again. Nothing tells when a page has sent a text and emptied its field. */
  const LOOK_AGAIN_MS = 1_500;
  /**
   * How often a page may take a text back before it hears of it. One that goes on drawing its fields anew has
   * to know what stands there.
   */
  const MOST_TAKEN_BACK = 3;
  const MOST_FIELDS = 200;
  const MOST_LETTERS = 200_000;
  const MOST_PARTS = 20;
  /**
   * The longest text whose earlier state is kept. Reading all of a long document while somebody writes there
   * would slow them down.
   */
  const LONGEST_BEFORE = 20_000;
  /** How long to go on putting texts back, for a page that fills up slowly. */
  const PUT_BACK_WITHIN_MS = 15_000;
  /** How long the site goes first. Some bring back a draft of their own. */
  const SITE_FIRST_MS = 1_500;
  /** How soon after a change a request of the page counts as sending it. Many send each field by itself. */
  const SENDS_WITHIN_MS = 2_000;
  /**
   * How soon after a choice the page may be left by it. Some lists and forms lead to another page as soon as
   * something is chosen.
   */
  const LEAVES_WITHIN_MS = 300;
  /** Editors that take in several changes in one go. Others hear of the next selection only when they have drawn. */
  const TAKES_WORDS = '.ProseMirror, .ql-editor, .ck-editor__editable, .jodit-wysiwyg';
  /** Editors in which only a blank line parts two paragraphs. */
  const PARTED_BY_BLANK_LINES = '.ck-editor__editable';
  /** The width below which a field counts as hidden. Many pages hide one by leaving it no room. */
  const NARROW = 20;
  const LOOKS_AFTER_MS = 60;
  const MOST_LOOKS = 20;
  /** For how long whoever presses something has the keyboard at least. */
  const KEYBOARD_MS = 1_000;
  interface Editor extends HTMLElement {
    readonly type?: never;
    readonly name?: never;
    readonly form?: never;
    readonly autocomplete?: never;
  }
  interface EnteredText {
    readonly left: LeftField;
    readonly former: string;
    /** The view of the page that it stands in. */
    readonly view: number;
    takenBack: number;
  }
  interface Use {
    readonly field: Field;
    readonly time: number;
    readonly isChange: boolean;
    readonly state: string;
    /** It has just been: whoever leaves the page now may do so by it. */
    isLatest: boolean;
  }
  type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement | Editor;
  /** What the person has chosen, with what was chosen before. */
  const chosen = new Map<HTMLElement, string | undefined>();
  /** What was chosen in a list when the person came to it, and what stood in hidden fields before their last press. */
  const found = new WeakMap<HTMLElement, string>();
  /** The fields that were out of reach when the person came to the page. */
  let hidden: readonly (HTMLInputElement | HTMLSelectElement)[] = [];
  /** Fields in whose place the page shows something else, which tells them what was chosen there. */
  const replaced = new WeakSet<HTMLElement>();
  const places = findPlaces<Field>((field) => isChanged(field as Field));
  const surroundings = new WeakMap<HTMLElement, FieldSurroundings | undefined>();
  /** What told whose each field was when the person began to write there. */
  const titles = new WeakMap<HTMLElement, readonly string[]>();
  /** What the person has just changed, and which changed fields they have just left. */
  let uses: readonly Use[] = [];
  /** What the page has sent of each field by itself. */
  const sentByPage = new WeakMap<HTMLElement, string>();
  /** What the site has taken of each field, by whatever press it was sent. */
  const siteHas = new WeakMap<HTMLElement, string>();
  /** Texts that were put back on screen without the page's knowledge, with what the page has there. */
  const shown = new Map<Field, string>();
  /** Fields with a text that was put back. The person has not left them yet, as far as the page knows. */
  const entered = new Map<Field, EnteredText>();
  /** How often somebody has gone on within the document. */
  let views = 0;
  /**
   * What stood in the changed fields when somebody went on within the document. Until the next press only the page
   * changes that, for what it shows now.
   */
  const atStep = new Map<Field, string>();
  /** Whether a text that is to be put back belongs to another view than the present one. */
  let isElsewhere = (_left: LeftField) => false;
  /** Choices that were put back, with what stood there. The page's own values may still be on their way. */
  const chosenAgain = new Map<Field, { readonly left: LeftField; readonly former: string }>();
  const takenBack = new WeakSet<LeftField>();
  /** The text before in an editor as `linesInEditor` gives it. */
  const linesBefore = new WeakMap<HTMLElement, { readonly before: string; readonly lines: string }>();
  /** All that the person has changed, also what they have sent since, with the text before. */
  const changedFields = new Map<HTMLElement, string | undefined>();
  /**
   * The fields that the person wanted to send while the page has sent nothing since, as when something is
   * missing there.
   */
  let heldBack = new WeakSet<EventTarget>();
  const scrolledParts = new Set<Element>();
  let told = '';
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isSoon = false;
  /** What is to be put back into fields that the page doesn't have yet. */
  let missing: readonly LeftField[] = [];
  /** The same for parts that aren't there, or not long enough. */
  let awaitedParts: readonly LeftPart[] = [];
  /** The same for the document itself. A PDF has no pages until somebody sees it. */
  let awaitedPlace: LeftDocument['scrolled'] | undefined;
  /** When the document last came into sight. */
  let seenAt = 0;
  /** The person has begun to read or write: nothing moves under their eyes any more. */
  let inUse = false;
  /** When the person last pressed something in the page; 0 before that. */
  let pressedAt = 0;
  /** Whether nobody has looked yet what the last press has chosen. */
  let isFresh = false;
  let putBackNow = () => {};
  let nextPutBack: ReturnType<typeof setTimeout> | undefined;
  /** What is to be put back at the first press in the page, which goes on loading. */
  let wantedWhenPressed: LeftDocument | undefined;
  /** Somebody did, so the page has got some of it. */
  let isBegun = false;
  /** The page's own scripts are there to hear of what is put back. */
  let isListening = false;
  /** Where the last key was pressed. */
  let keyboardIn: EventTarget | undefined;
  /** The page is not told that a field is being left. */
  let staysEntered = false;
  /** The editor that is getting its text back word by word. */
  let writing: { readonly editor: Editor; readonly left: LeftField } | undefined;
  /** Texts that an editor has taken, and may show only with the next picture. A tab out of sight has none. */
  const unseen = new Map<Field, LeftField>();
  let returnKeyboard = () => {};
  /** The field in which the person was writing has the keyboard again. */
  let isReturned = false;
  /** The person knows what became of their text there. */
  const toldOf = new WeakSet<Field>();

  const isTick = (field: Field) => /^(?:checkbox|radio)$/.test(field.type ?? '');
  const isChoice = (field: Field) =>
    field instanceof HTMLSelectElement || isTick(field) || replaced.has(field);
  /** Whether nobody can choose or write anything in a field by hand. */
  const isOutOfReach = (field: Field) =>
    field.hidden || field.offsetWidth < NARROW || (field instanceof HTMLInputElement && field.readOnly);
  const isEditor = (element: HTMLElement): element is Editor =>
    !element.matches('input, textarea, select') && element.isContentEditable;
  const isKept = (element: HTMLElement): element is Field =>
    element.isConnected &&
    (element instanceof HTMLSelectElement ||
      element instanceof HTMLTextAreaElement ||
      isEditor(element) ||
      // A code to sign in with often has a field for each digit.
      (element instanceof HTMLInputElement && element.type !== 'file' && element.maxLength !== 1)) &&
    element.autocomplete !== 'off' &&
    element.form?.autocomplete !== 'off' &&
    !isSecret(element);

  function stateOf(field: Field): string {
    if (field instanceof HTMLSelectElement)
      return JSON.stringify([...field.selectedOptions].map(({ text }) => text));
    if (isEditor(field)) return linesInEditor(field);
    return isTick(field) ? String((field as HTMLInputElement).checked) : field.value;
  }

  /** Forgets the fields that the page has taken for its next view: what stands there is no longer the person's. */
  function forgetTaken(): void {
    for (const [field, state] of atStep) {
      if (signsOf(field) === state) continue;
      for (const known of [atStep, chosen, changedFields, entered, titles, surroundings, siteHas, sentByPage])
        known.delete(field);
      world.__orvantaForgetWriting?.(field);
    }
  }

  /** An editor that is out of sight has no lines. */
  const signsOf = (field: Field) => stateOf(field).replace(/\s/g, '');

  function remember(): void {
    forgetTaken();
    for (const field of changedFields.keys()) if (!field.isConnected) changedFields.delete(field);
    for (const [field, before] of chosen) changedFields.set(field, before);
    for (const [field, before] of typedInto)
      if (!isChoice(field as Field) && !(heldBack.has(field) && changedFields.has(field)))
        changedFields.set(field, linesBefore.get(field)?.lines ?? before);
  }

  /** Notes the lines of an editor when the first event of a change comes: nothing has been written yet. */
  function noteLines(element: unknown): void {
    if (!(element instanceof HTMLElement) || !isEditor(element)) return;
    const before = typedInto.get(element);
    if (before === undefined || linesBefore.get(element)?.before === before) return;
    const lines = linesInEditor(element);
    const isBefore = lines.replace(/\s/g, '') === before.replace(/\s/g, '');
    linesBefore.set(element, { before, lines: isBefore ? lines : before });
  }

  function describe(): LeftDocument {
    remember();
    const wanted = new Set([...changedFields.keys()].filter(isKept));
    const fields: LeftField[] = [];
    const awaited = missing.filter((left) => !isElsewhere(left));
    if (writing) awaited.unshift(writing.left);
    let letters = 0;
    for (const [kind, alike] of wanted.size > 0 ? places.byKind() : []) {
      for (const [place, field] of alike.entries()) {
        if (!wanted.has(field) || field === writing?.editor) continue;
        const before = changedFields.get(field);
        if (isEditor(field) && before && before.length > LONGEST_BEFORE) continue;
        const state = stateOf(field);
        if (state.trim() === before?.trim()) {
          titles.delete(field);
          const taken = unseen.get(field);
          if (taken) awaited.push(taken);
          continue;
        }
        const changes = isEditor(field) && before?.trim() ? changesFrom(before, state) : undefined;
        // A page does that when it has sent the text.
        if (changes && !state.trim()) continue;
        const value = changes ? '' : state;
        const sent = isChoice(field) ? undefined : (siteHas.get(field) ?? sentByPage.get(field));
        for (const { text } of changes ?? []) letters += text.length;
        letters += value.length;
        const markup = isEditor(field) && !changes ? markupOf(field) : undefined;
        const hasRoom = letters + (markup?.length ?? 0) <= MOST_LETTERS;
        if (hasRoom) letters += markup?.length ?? 0;
        if (fields.length < MOST_FIELDS && letters <= MOST_LETTERS)
          fields.push({
            kind,
            place,
            around: surroundings.get(field),
            title: titleFor(field, state),
            names: places.namesOver(field),
            value,
            markup: hasRoom ? markup : undefined,
            before,
            changes,
            later:
              sent && sent !== state
                ? { before: sent, changes: changes && changesFrom(sent, state) }
                : undefined,
            long: field instanceof HTMLTextAreaElement || isEditor(field),
            sent: !isChanged(field) && !heldBack.has(field),
            quiet: sentByPage.has(field),
            saved: sent === state,
            replaced: replaced.has(field),
            inUse: hasKeyboard(field),
            scripted: Boolean(before) && 'defaultValue' in field && !isChoice(field) && !field.defaultValue,
          });
      }
    }
    return {
      fields: [...fields, ...awaited.map((field) => ({ ...field, awaited: true }))],
      scrolled: (!inUse && awaitedPlace) || { x: Math.round(scrollX), y: Math.round(scrollY) },
      parts: describeParts(),
    };
  }

  /**
   * The words that tell whose a field is. Some pages add to a heading that the text isn't saved, or repeat
   * there what is written.
   */
  function titleFor(field: Field, text: string): readonly string[] {
    const now = places.titleOf(field);
    const former = titles.get(field) ?? [];
    const title = former.length > 0 && former.every((word) => now.includes(word)) ? former : now;
    titles.set(field, title);
    return places.withoutEcho(title, text);
  }

  function describeParts(): readonly LeftPart[] {
    for (const part of scrolledParts) if (!part.isConnected) scrolledParts.delete(part);
    const awaited = inUse ? [] : awaitedParts;
    const now = [...scrolledParts]
      .map((part) => ({
        selector: selectorOf(part),
        x: Math.round(part.scrollLeft),
        y: Math.round(part.scrollTop),
      }))
      .filter(({ selector, x, y }) => (x || y) && !awaited.some((one) => one.selector === selector));
    return [...awaited, ...now].slice(0, MOST_PARTS);
  }

  /** A selector for the element, from the closest one around it that has a name. */
  function selectorOf(element: Element): string {
    const { id, parentElement } = element;
    if (id) return `#${CSS.escape(id)}`;
    if (!parentElement) return ':root';
    const place = [...parentElement.children].indexOf(element) + 1;
    return `${selectorOf(parentElement)} > :nth-child(${place})`;
  }

  function tell(): void {
    clearTimeout(timer);
    isSoon = false;
    const left = describe();
    const text = JSON.stringify(left);
    if (text !== told) host.send('orvan-browser-page:left', left);
    told = text;
    if (left.fields.length > 0) timer = setTimeout(tell, LOOK_AGAIN_MS);
  }

  /** Tells the host soon what was left, also while somebody writes without a pause. */
  function tellSoon(): void {
    if (isSoon) return;
    isSoon = true;
    clearTimeout(timer);
    timer = setTimeout(tell, SOON_MS);
  }

  function changed(event: Event): void {
    const [field] = event.composedPath() as Field[];
    if (!(field instanceof HTMLElement) || !(event.isTrusted || isSetAtOnce(event, field))) return;
    // The page has just been told of what was put back there.
    if (!event.isTrusted && entered.get(field)?.left.value === stateOf(field)) return;
    if (atStep.has(field) && event.type === 'beforeinput') {
      forgetTaken();
      world.__orvantaNoteWriting?.(field);
    }
    atStep.delete(field);
    noteSurroundings(field);
    noteUse(field, true);
    if (!isEditor(field)) entered.delete(field);
    if (isChoice(field) && !chosen.has(field))
      chosen.set(field, isTick(field) ? String(!(field as HTMLInputElement).checked) : found.get(field));
    remember();
    // The engine asks only documents that listen, and waits for them.
    addEventListener('beforeunload', leaving);
    navigation.addEventListener('navigate', goingOn);
    tellSoon();
  }

  /** Notes a change that the page itself has made. */
  function changedByPage(event: Event): void {
    const [field] = event.composedPath();
    if (event.isTrusted || Date.now() > pressedAt + KEYBOARD_MS) return;
    if (field instanceof HTMLSelectElement || field instanceof HTMLInputElement) chosenBeside(field);
  }

  function released({ isTrusted }: Event): void {
    if (isTrusted) setTimeout(findChosenBeside);
  }

  /**
   * Finds what was chosen beside a field. Many pages tell only their own scripts of what was chosen in place of a list.
   */
  function findChosenBeside(): void {
    isFresh = false;
    for (const field of hidden)
      if (field instanceof HTMLSelectElement && !chosen.has(field) && stateOf(field) !== found.get(field))
        chosenBeside(field);
  }

  function chosenBeside(field: HTMLInputElement | HTMLSelectElement): void {
    // What they have chosen or written there by hand comes back as such.
    const isTheirs = isChanged(field) && !replaced.has(field);
    if (isTheirs || isTick(field) || !isOutOfReach(field)) return;
    // A closed dialog is filled in by its page.
    if (!field.parentElement || field.parentElement.offsetWidth < NARROW) return;
    // Among fields without a name it couldn't be told from others before the page's scripts have run.
    if (!field.name && !field.id) return;
    noteSurroundings(field);
    noteUse(field, true);
    replaced.add(field);
    if (!chosen.has(field))
      chosen.set(field, found.get(field) ?? (field instanceof HTMLSelectElement ? undefined : ''));
    remember();
    tellSoon();
  }

  function noteUse(field: Field, isChange: boolean): void {
    const time = Date.now();
    const recent = uses.filter((use) => time < use.time + 2 * SENDS_WITHIN_MS);
    // Reading an editor takes too long for each letter.
    const state = isEditor(field) && isChange ? '' : stateOf(field);
    const use: Use = { field, time, isChange, state, isLatest: true };
    uses = [...recent, use];
    // On a busy machine the page is left late by the clock, but before this timer.
    setTimeout(() => (use.isLatest = false), LEAVES_WITHIN_MS);
  }

  function noteSurroundings(field: Field): void {
    if (!surroundings.has(field)) surroundings.set(field, places.surroundingsOf(field));
    if (!titles.has(field)) titles.set(field, places.titleOf(field));
  }

  function cameTo(event: Event): void {
    const [field] = event.composedPath() as Field[];
    if (field instanceof HTMLSelectElement) found.set(field, stateOf(field));
    // The page may be in the midst of showing it.
    if (field && shown.has(field) && pressedAt > 0) setTimeout(() => putBackNow());
  }

  /** Notes that the site has a choice. It shows that from now on, unless somebody changes it there. */
  function choiceWasSent(field: Field): void {
    found.set(field, stateOf(field));
    chosen.delete(field);
    changedFields.delete(field);
  }

  /** Notes that the page has sent something: that is the field that was used last. */
  function pageHasSent(at: number): void {
    heldBack = new WeakSet();
    const last = uses.findLast(({ time }) => time <= at);
    if (!last || at > last.time + SENDS_WITHIN_MS) return;
    const { field, state } = last;
    if (!isChoice(field)) sentByPage.set(field, state);
    else if (!hasSendButton(field)) choiceWasSent(field);
    tellSoon();
  }

  const hasSendButton = (field: Field) => sendButtonsOf(field).length > 0;

  function sendButtonsOf(field: Field): readonly Element[] {
    // An editor may have a frame of its own in the form.
    const form = isEditor(field) ? (field.closest('form') ?? frameElement?.closest('form')) : field.form;
    return [...(form?.elements ?? [])].filter((element) => 'type' in element && element.type === 'submit');
  }

  /**
   * Whether a text is out of sight together with all that could send it. Many lists show the field of an entry only while
   * somebody changes that, and save whatever is left.
   */
  const isPutAway = (field: Field) =>
    !(isChoice(field) || isEditor(field)) &&
    ![field, ...sendButtonsOf(field)].some((one) => one.checkVisibility({ visibilityProperty: true }));

  /**
   * Notes what the page has saved. What the site has got of a text that it had before, it shows from now on,
   * unless somebody changes it there. An editor that was empty may be for messages, whose page only had them
   * checked.
   */
  function pageHasSaved(body: string): void {
    for (const { field } of uses)
      if (chosen.has(field) && !hasSendButton(field) && holdsChoice(body, field)) choiceWasSent(field);
    for (const [field, before] of typedInto) {
      if (!isEditor(field as Field) && !isChoice(field as Field)) {
        const state = stateOf(field as Field);
        if (holdsWords(body, state)) siteHas.set(field, state);
      }
      if (!isEditor(field as Field) || !before || hasSendButton(field as Field)) continue;
      const lines = linesInEditor(field as Editor);
      const former = (linesBefore.get(field)?.lines ?? before).split('\n');
      // Some pages send only the lines that have changed.
      const fresh = lines.split('\n').filter((line) => !former.includes(line));
      if (!holdsWords(body, fresh.join('\n') || lines)) continue;
      linesBefore.set(field, { before, lines });
      world.__orvantaNoteSaved?.(field);
    }
    tellSoon();
  }

  /** Whether a request tells what is chosen in a field. */
  function holdsChoice(body: string, field: Field): boolean {
    if (field instanceof HTMLSelectElement) {
      const names = [...field.selectedOptions].map(({ text }) => text);
      return [names.join(' '), field.value].some((words) => holdsWords(body, words));
    }
    const { name, id, type, value } = field as HTMLInputElement;
    const words = type === 'checkbox' ? `${name || id} ${stateOf(field)}` : value;
    return holdsWords(body, words);
  }

  function scrolledTo({ target }: Event): void {
    // What moves before the person has begun does so by itself.
    if (target instanceof Element && inUse) scrolledParts.add(target);
    if (target === document || inUse) tellSoon();
  }

  /** Tells what was left before the next document comes, what was written last included. */
  function leaving({ isTrusted }: Event): void {
    if (!isTrusted) return;
    for (const { field, time, isChange, isLatest } of uses) {
      // Whoever has pressed something since, such as a link, leaves by that.
      if (isChange && isChoice(field) && isLatest && pressedAt <= time) choiceWasSent(field);
    }
    tell();
  }

  /**
   * Notes a step within the document: what was written in one view of an application may be gone in the next.
   */
  function goingOn({ navigationType, destination }: NavigateEvent): void {
    if (navigationType === 'replace') return;
    tell();
    if ([location.href, destination.url].every(isPlaceInPage)) return;
    views += 1;
    atStep.clear();
    for (const field of changedFields.keys()) atStep.set(field as Field, signsOf(field as Field));
    // What the page doesn't know of stays behind.
    for (const [field, former] of shown as Map<HTMLInputElement, string>)
      if (missing.some(({ value }) => value === field.value)) field.value = former;
    shown.clear();
    tellSoon();
  }

  /** Whether an address leads to a part of this very page, as in a table of contents. */
  function isPlaceInPage(address: string): boolean {
    const [page, place = ''] = address.split('#');
    const [id] = new URLSearchParams(place).keys();
    return page === location.href.split('#')[0] && (!id || document.getElementById(id) !== null);
  }

  function submitted(event: Event): void {
    const { target } = event;
    leaveAll(() => true);
    const fields = [...changedFields.keys()].filter((field) => (target as Element).contains(field));
    for (const field of fields) heldBack.delete(field);
    // The page decides after this.
    setTimeout(() => {
      if (event.defaultPrevented) for (const field of fields) heldBack.add(field);
    });
    for (const field of chosen.keys()) if ((field as Field).form === target) chosen.delete(field);
    tellSoon();
  }

  const isChanged = (field: Field) => (isChoice(field) ? chosen : typedInto).has(field);

  /**
   * Whether the site has got a text, or some of it. The page may send that again as soon as it hears of it, and over what
   * somebody else has written since.
   */
  const isOnSite = ({ quiet, saved, later }: LeftField) => quiet || saved || Boolean(later);

  /** Whether a field is as it was: the page has not filled it in by itself, and nobody else has written there. */
  function isAsBefore(field: Field, left: LeftField): boolean {
    const { value, before } = left;
    if (isChanged(field) || !isKept(field) || field.matches(':disabled')) return false;
    if (isEditor(field)) return linesInEditor(field).trimEnd() === before?.trimEnd();
    const now = stateOf(field).trim();
    if (before !== undefined) {
      if (now === before.trim() || (shown.has(field) && now === value.trim())) return true;
      // What a page saves by itself may have been changed elsewhere. Some save a long text only after a while.
      const isSaved = isOnSite(left) || (field instanceof HTMLTextAreaElement && !hasSendButton(field));
      return !isSaved && differsInTime(before.trim(), now);
    }
    if (!(field instanceof HTMLSelectElement))
      return (field as HTMLInputElement).checked === (field as HTMLInputElement).defaultChecked;
    const named = [...field.options].filter(({ defaultSelected }) => defaultSelected);
    return named.length === 0 || named.every(({ selected }) => selected);
  }

  /**
   * Adds what the person had written in a long text to what somebody else has made of that since. Where both have changed
   * the same words, the person's lines follow at the end, once that `isSettled`.
   */
  function withOthers(field: Field, left: LeftField, isSettled: boolean): LeftField | undefined {
    const before = left.later?.before ?? left.before;
    const isOwed = !left.saved && !left.sent;
    if (!(field instanceof HTMLTextAreaElement) || !isOwed || !before?.trim()) return undefined;
    // Some of the text may still be on its way, and comparing long ones again and again would slow the page down.
    const isLater = document.readyState === 'loading' || (before.length > LONGEST_BEFORE && !isSettled);
    if (isLater || isChanged(field)) return undefined;
    const now = shown.get(field) ?? field.value;
    const [own, others] = [changesFrom(before, left.value), changesFrom(before, now)];
    const gone = others.reduce((sum, { start, end }) => sum + end - start, 0);
    // It may be another text altogether, or have all of it from another device.
    if (gone > before.length / 3 || isWithin(left.value, now)) return undefined;
    const hasBlank = (start: number, end: number) => /\s/.test(before.slice(start, end));
    const isApart = own.every((one) =>
      others.every((other) => hasBlank(one.end, other.start) || hasBlank(other.end, one.start)),
    );
    const isDraft = isWithin(before, now) && isWithin(now, left.value);
    if (!isApart && !isDraft && !isSettled) return undefined;
    const added = isApart ? moveTo(now, own, others) : addLines(now, before, left.value);
    const value = isDraft ? left.value : added;
    const both = { ...left, before: now, value, later: undefined };
    return value !== now && isAsBefore(field, both) ? both : undefined;
  }

  /** Tells of a message that the site has not got, and in whose place another text stands. */
  function tellOfLost(field: Field, left: LeftField): void {
    const { value, before = '', changes, later, saved, sent, quiet } = left;
    if (isChoice(field) || isChanged(field) || saved || sent || quiet) return;
    const now = stateOf(field).trim();
    const isDraft = now !== '' && isWithin(now, value);
    if (isDraft && !isEditor(field)) return;
    // A mail program brings back a draft of its own, which may lack the last words.
    const own = later?.changes ?? changes ?? changesFrom(isDraft ? now : (later?.before ?? before), value);
    const bare = (text: string) => text.replace(/\s+/g, '');
    const lost = own.filter(({ text }) => !bare(now).includes(bare(text)));
    const words = lost.map(({ text }) => text.trim()).join(' … ');
    if (/\S\s+\S/.test(words)) tellOfOthers(field, words);
  }

  /** Tells the host that other words stand in a field. `lost`: what could not be put back. */
  function tellOfOthers(field: Field, lost = ''): void {
    if (!toldOf.has(field)) host.send('orvan-browser-page:met-other-text', lost);
    toldOf.add(field);
  }

  /**
   * Whether the engine has brought a field back. With Back and Forward it chooses the same again, without any event.
   */
  function isBroughtBack(field: Field, left: LeftField): boolean {
    const [navigation] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
    const isBack = navigation?.type === 'back_forward';
    return isBack && isAsBefore(field, { ...left, before: left.value });
  }

  /** The options of a list that were chosen. Nothing until the list offers all of them. */
  function optionsIn(
    { options }: HTMLSelectElement,
    value: string,
  ): readonly HTMLOptionElement[] | undefined {
    // Earlier versions kept their places.
    const wanted = value.startsWith('[')
      ? (JSON.parse(value) as string[]).map((name) => [...options].find(({ text }) => text === name))
      : value.split(',').map((place) => options[Number(place)]);
    return wanted.every((option) => option !== undefined) ? wanted : undefined;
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

  function fill(field: Field, left: LeftField): void {
    const { value, before, changes, quiet } = left;
    const former = shown.get(field);
    if (former !== undefined) (field as HTMLInputElement).value = former;
    shown.delete(field);
    noteSurroundings(field);
    if (quiet) sentByPage.set(field, '');
    if (isChoice(field)) chosen.set(field, before);
    else world.__orvantaNoteWriting?.(field);
    const now = stateOf(field);
    if (!changes && now === value) return;
    if (isEditor(field)) {
      void writeInto(field, left).then(putBackNow);
      return;
    }
    // As a hand does it: frameworks hear of a tick by the click.
    if (isTick(field)) {
      field.click();
      return;
    }
    setValue(field, value);
    if (!isChoice(field)) entered.set(field, { left, former: now, view: views, takenBack: 0 });
    field.dispatchEvent(new Event('input', { bubbles: true, composed: true }));
    if (isChoice(field)) field.dispatchEvent(new Event('change', { bubbles: true }));
  }

  function setValue(field: Exclude<Field, Editor>, value: string): void {
    if (field instanceof HTMLSelectElement) {
      const wanted = optionsIn(field, value);
      for (const option of field.options) option.selected = wanted?.includes(option) === true;
    } else field.value = value;
  }

  /**
   * Puts a text back into its field until that is left. Some pages draw it anew without a text that they haven't heard
   * of, or make another one.
   */
  function keepEntered(): void {
    for (const [field, text] of entered) {
      if (!field.isConnected) {
        entered.delete(field);
        // The next chat has a field of its own.
        if (text.view === views) missing = [...missing, text.left];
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
      chosen.delete(field);
      takenBack.add(left);
      missing = [...missing, left];
    }
  }

  function putAgain(field: Field): boolean {
    const text = entered.get(field);
    if (!text || text.view !== views || isEditor(field) || field.value !== text.former) return false;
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

  function pressed(event: Event): void {
    // Most often they lead to another tab.
    const isModifier = event instanceof KeyboardEvent && /^(?:Alt|Control|Meta|Shift)/.test(event.key);
    if (!event.isTrusted || isModifier) return;
    forgetTaken();
    atStep.clear();
    const isFirst = pressedAt === 0;
    pressedAt = Date.now();
    returnKeyboard();
    if (isFirst)
      hidden = [...document.querySelectorAll<HTMLInputElement | HTMLSelectElement>('input, select')].filter(
        (field) => !isTick(field) && isOutOfReach(field),
      );
    // Whoever types fast, or on a busy page, has pressed the next key before any timer is due.
    if (isFresh) findChosenBeside();
    for (const field of hidden) if (!chosen.has(field)) found.set(field, stateOf(field));
    isFresh = true;
    const [target] = event.composedPath();
    const isKeyElsewhere = event instanceof KeyboardEvent && target !== keyboardIn;
    if (isKeyElsewhere) keyboardIn = target;
    if (wantedWhenPressed) putBackWhileLoading(wantedWhenPressed);
    else if (isFirst || (isKeyElsewhere && missing.length > 0)) putBackNow();
    chosenAgain.clear();
    const isEnter = event instanceof KeyboardEvent && event.key === 'Enter';
    if (isEnter && target instanceof HTMLInputElement) heldBack.add(target);
    leaveAll((field) => field !== target || (isEnter && !isEditor(field)));
  }

  function wentFrom(event: Event): void {
    if (!event.isTrusted) return;
    if (staysEntered) event.stopImmediatePropagation();
    const [field] = event.composedPath() as Field[];
    if (!field || staysEntered) return;
    if (changedFields.has(field)) noteUse(field, false);
    // Otherwise the page has drawn it anew, or another window is in front.
    const isLeftByHand = pressedAt > 0;
    if (isLeftByHand && entered.delete(field) && !isEditor(field))
      field.dispatchEvent(new Event('change', { bubbles: true }));
  }

  async function writeInto(editor: Editor, left: LeftField): Promise<void> {
    const { value, markup, before = '', words } = left;
    const isQuick = editor.matches(TAKES_WORDS);
    let [focused, isTaken, wanted] = [document.activeElement, false, before];
    // The page around a frame may be in use, so it is held only for the moment that one paste takes.
    const scrollBack = noteScrolled(editor, words ? null : frameElement);
    writing = { editor, left };
    returnKeyboard = leaveEditor;
    editor.focus({ preventScroll: true });
    if (!words) {
      getSelection()?.selectAllChildren(editor);
      isTaken = paste(editor, value, markup);
    }
    // From the end, so that the letters before are still the same.
    for (const { start, end, text } of words?.toReversed() ?? []) {
      if (!isQuick && !(await isReady())) break;
      select(editor, before.slice(0, start), before.slice(0, end));
      const pasted = editor.matches(PARTED_BY_BLANK_LINES) ? text.replaceAll('\n', '\n\n') : text;
      isTaken = paste(editor, pasted) || isTaken;
      wanted = `${wanted.slice(0, start)}${text}${wanted.slice(end)}`;
    }
    if (words && !isQuick) await comesToShow(editor, wanted);
    else goBehindSelection();
    leaveEditor();
    returnKeyboard = () => {};
    writing = undefined;
    unseen.set(editor, left);
    requestAnimationFrame(() => unseen.delete(editor));
    scrollBack();
    // Some take in a text only now.
    setTimeout(scrollBack, LOOKS_AFTER_MS);

    async function isReady(): Promise<boolean> {
      for (;;) {
        const since = pressedAt;
        if (!hasKeyboard(editor)) {
          focused = document.activeElement;
          editor.focus({ preventScroll: true });
        }
        if (!(await comesToShow(editor, wanted))) return false;
        // Some put their own selection back when the keyboard comes to them.
        if (since === pressedAt) return true;
      }
    }

    function leaveEditor(): void {
      if (focused === editor || !hasKeyboard(editor)) return;
      // An editor that keeps a text of its own has to know where the keyboard is.
      staysEntered = !isTaken;
      if (staysEntered) entered.set(editor, { left, former: '', view: views, takenBack: 0 });
      editor.blur();
      staysEntered = false;
      if (focused instanceof HTMLElement) focused.focus({ preventScroll: true });
    }
  }

  /**
   * Notes where the person is reading, and gives what returns them there. Many editors bring what is written there into
   * sight.
   */
  function noteScrolled(editor: Editor, frame: Element | null): () => void {
    const scrolled = [editor, ...(frame ? [frame as Editor] : [])]
      .flatMap(places.partsAround)
      .map((part) => ({ part, left: part.scrollLeft, top: part.scrollTop }));
    return () => {
      if (inUse) return;
      for (const { part, left, top } of scrolled) part.scrollTo({ left, top, behavior: 'instant' });
    };
  }

  const hasKeyboard = (field: Field) =>
    (field.getRootNode() as Document | ShadowRoot).activeElement === field;

  /**
   * Gives the keyboard back to the field in which the person was writing, also where the page begins in
   * another one. From a frame nobody can tell whether they are elsewhere by now.
   */
  function returnTo(field: Field | undefined): void {
    const { activeElement } = document;
    const mayBeElsewhere =
      activeElement instanceof HTMLIFrameElement || pressedAt > 0 || window !== window.top;
    if (!field || mayBeElsewhere || (isReturned && activeElement !== document.body)) return;
    field.focus({ preventScroll: true });
    isReturned = true;
  }

  /**
   * Whether a field belongs to something else than what was left. The page may show another chat, ticket or
   * the like now. What was left waits for its own. With just the person's own text, as the site had got it,
   * it is the same one, whatever that is called by now.
   */
  function isForAnother(field: Field, left: LeftField): boolean {
    if (places.hasTitle(field, left)) return false;
    const own = left.later?.before?.trim();
    return !own || stateOf(field).trim() !== own;
  }

  /**
   * Whether an editor comes to show a text, and for good: one that has just drawn may still put its own
   * selection back.
   */
  async function comesToShow(editor: Editor, text: string): Promise<boolean> {
    const signsIn = (some: string) => some.replace(/\s/g, '');
    let isShown = false;
    for (let look = 0; look < MOST_LOOKS; ) {
      await new Promise((resolve) => setTimeout(resolve, LOOKS_AFTER_MS));
      const wasShown = isShown;
      isShown = signsIn(linesInEditor(editor)) === signsIn(text);
      const isWrittenIn = hasKeyboard(editor) && !isShown;
      if (!isWrittenIn && Date.now() < pressedAt + KEYBOARD_MS) continue;
      if (wasShown && isShown) return true;
      look += 1;
    }
    return false;
  }

  /**
   * Scrolls a part of the page to where it was. What the page itself has scrolled to, such as the latest
   * message, stays on screen.
   */
  function scrollPart({ selector, x, y }: LeftPart, reached: Map<string, number>): boolean {
    const part = document.querySelector(selector);
    if (!part) return false;
    scrolledParts.add(part);
    if (Math.abs(part.scrollTop - (reached.get(selector) ?? 0)) >= 2) return true;
    part.scrollTo({ left: x, top: y, behavior: 'instant' });
    reached.set(selector, part.scrollTop);
    return Math.abs(part.scrollTop - y) < 2;
  }

  world.__orvantaPutBackWhenPressed = (left, isListeningNow) => {
    isListening = isListeningNow;
    const used = isListening ? left.fields.find((field) => field.inUse) : undefined;
    const field = used && places.finder()(used);
    if (field && !isForAnother(field, used)) returnTo(field);
    if (pressedAt === 0) wantedWhenPressed = left;
    else putBackWhileLoading(left);
  };

  function putBackWhileLoading(left: LeftDocument): void {
    const rest = restOf(left);
    isBegun = true;
    putBack(rest, isListening ? isEditor : () => true);
  }

  world.__orvantaPutBack = (left) => {
    const rest = restOf(left);
    const editorsFrom = Date.now() + SITE_FIRST_MS;
    isBegun = false;
    // On a busy machine that may come only now, and would begin anew with a page that goes on loading.
    delete world.__orvantaPutBackWhenPressed;
    // Nobody has listened until now.
    told = '';
    putBack(rest, (field) => isEditor(field) && Date.now() < editorsFrom);
  };

  const restOf = (left: LeftDocument): LeftDocument =>
    isBegun ? { ...left, fields: missing, parts: awaitedParts } : left;

  /**
   * Puts back what was left in a document. A field that still `waits` gets its text only before the first
   * letter that the person writes there.
   */
  function putBack({ fields, scrolled, parts }: LeftDocument, waits: (field: Field) => boolean): void {
    const until = Date.now() + PUT_BACK_WITHIN_MS;
    const reached = new Map<string, number>();
    const [view, address] = [views, location.href];
    let [isThere, isLate] = [false, false];
    wantedWhenPressed = undefined;
    // An entry of a list that has words of its own is the same one under any address.
    isElsewhere = ({ around }) => views !== view && location.href !== address && !around?.alone;
    navigation.addEventListener('navigate', goingOn);
    missing = fields.filter((left) => !left.replaced);
    awaitedParts = parts;
    putBackNow = putBackMissing;

    function putBackMissing(): void {
      clearTimeout(nextPutBack);
      const isOver = Date.now() >= until;
      forgetTaken();
      findTakenBack();
      const find = missing.length > 0 ? places.finder() : () => undefined;
      missing = missing.filter((left) => {
        if (isElsewhere(left)) return true;
        // Later only into an entry that has the same words, or under the same title.
        const around = isOver && left.around ? { ...left.around, alone: false } : left.around;
        const field = find({ ...left, around });
        if (!field || isForAnother(field, left)) return true;
        if (isLate && !shown.has(field) && !around && !left.title?.length) return true;
        if (left.inUse) returnTo(field);
        if ((isEditor(field) && writing) || (waits(field) && field !== keyboardIn)) return true;
        if (field instanceof HTMLSelectElement && !optionsIn(field, left.value)) return true;
        const starts = [left, { ...left, ...left.later }];
        // The page may write there only when the person does something.
        if (left.scripted && !left.quiet && isOver) starts.push({ ...left, before: '' });
        const isSettled = isOver || field === keyboardIn;
        const asBefore = starts.find((one) => isAsBefore(field, one));
        const start = asBefore ?? withOthers(field, left, isSettled);
        const isChosen = !start && isChoice(field) && isBroughtBack(field, left);
        if (!start && !isChosen) {
          // The text that the page itself puts there may still be on its way.
          const isAwaited = !isOver && (atStep.has(field) || (Boolean(left.before) && !isChanged(field)));
          if (isSettled || !isAwaited) tellOfLost(field, left);
          return isAwaited;
        }
        // The person is to look that over before the page, which may save by itself, hears of it.
        const isJoined = !asBefore && start !== undefined;
        if (isJoined && start.value !== left.value) tellOfOthers(field);
        const isKnown = pressedAt > 0 || isEditor(field) || !(isJoined || isOnSite(left));
        const waitsForPerson = isPutAway(field);
        if ((waitsForPerson || !isKnown) && (show(field, (start ?? left).value) || waitsForPerson))
          return true;
        const former = isChosen ? (left.before ?? '') : stateOf(field);
        fill(field, start ?? left);
        if (isChoice(field) && !takenBack.has(left)) chosenAgain.set(field, { left, former });
        return false;
      });
      keepEntered();
      // Their form may be sent at once.
      remember();
      if (!isThere && !writing) {
        if (!inUse) scrollTo({ left: scrolled.x, top: scrolled.y, behavior: 'instant' });
        awaitedParts = inUse ? [] : awaitedParts.filter((part) => !scrollPart(part, reached));
        isThere = inUse || (awaitedParts.length === 0 && Math.abs(scrollY - scrolled.y) < 2);
      }
      isLate = isOver;
      if (!document.hidden && Date.now() >= Math.max(until, seenAt + PUT_BACK_WITHIN_MS))
        [isThere, awaitedParts] = [true, []];
      awaitedPlace = isThere ? undefined : scrolled;
      const isOnItsWay = !isThere && !(isOver && document.hidden);
      const isWatched = entered.size > 0 || (missing.length > 0 && shown.size > 0);
      const isAwaiting = missing.length > 0 || chosenAgain.size > 0;
      // Somebody may go on with an entry of a list, or choose a chat, only after a while.
      const isOneOfSeveral = missing.some((left) => left.around || left.title?.length);
      if (isWatched || isOnItsWay || isOneOfSeveral || (isAwaiting && !isOver))
        nextPutBack = setTimeout(putBackMissing, isOver && !isOnItsWay ? LOOK_AGAIN_MS : 250);
      tellSoon();
    }
    putBackMissing();
  }

  /** As soon as the page has them, and before any of its scripts that stand behind them. */
  world.__orvantaPutBackEarly = (fields) => {
    let awaited = fields;
    const isParsed = () => document.readyState !== 'loading';
    const isFollowed = (node: Node | null): boolean =>
      node !== null && (node.nextSibling !== null || isFollowed(node.parentNode));

    function fillMade(): void {
      const find = places.finder(true);
      awaited = awaited.filter((left) => {
        // Which entry of a list it is can be told only when all of them are there.
        const field = isParsed() || !left.around ? find(left) : undefined;
        if (!field || isEditor(field) || !(isParsed() || isFollowed(field))) return !isParsed();
        const { value, before, around } = left;
        const isOffered = !(field instanceof HTMLSelectElement) || optionsIn(field, value);
        const isMade = around && isOutOfReach(field);
        const isFree = isAsBefore(field, left) || isBroughtBack(field, left);
        if (!isOffered || isMade || !isFree) return false;
        surroundings.set(field, around);
        replaced.add(field);
        chosen.set(field, before);
        setValue(field, value);
        return false;
      });
      if (awaited.length === 0) watch.disconnect();
    }
    const watch = new MutationObserver(fillMade);
    watch.observe(document, { childList: true, subtree: true });
    document.addEventListener(
      'readystatechange',
      () => {
        fillMade();
        watch.disconnect();
      },
      { capture: true, once: true },
    );
  };

  // What came back stands there for the eye alone until somebody presses something.
  world.__orvantaIsFilledIn = () =>
    [...shown.keys(), ...chosen.keys(), ...unseen.keys()].some(({ isConnected }) => isConnected) ||
    [...typedInto].some(
      ([field, before]) =>
        field.isConnected && !isChoice(field as Field) && stateOf(field as Field).trim() !== before,
    );

  const noteWriting = world.__orvantaNoteWriting;
  world.__orvantaNoteWriting = (element) => {
    noteWriting?.(element);
    noteLines(element);
    noteSurroundings(element as Field);
  };
  world.__orvantaPageHasSent = (times) => times.forEach(pageHasSent);
  world.__orvantaPageHasSaved = pageHasSaved;

  const early = { capture: true, passive: true };
  addEventListener('beforeinput', (event) => noteLines(event.composedPath()[0]), early);
  // Editors that write by themselves let no `input` follow.
  for (const type of ['beforeinput', 'input']) addEventListener(type, changed, early);
  addEventListener('change', changedByPage, early);
  for (const type of ['pointerup', 'keyup']) addEventListener(type, released, early);
  addEventListener('submit', submitted, early);
  addEventListener('scroll', scrolledTo, early);
  for (const type of ['keydown', 'pointerdown', 'wheel', 'touchstart'])
    addEventListener(type, ({ isTrusted }) => (inUse ||= isTrusted), early);
  for (const type of ['keydown', 'pointerdown', 'touchstart']) addEventListener(type, pressed, early);
  for (const type of ['keydown', 'pointerdown', 'focusin']) addEventListener(type, cameTo, early);
  for (const type of ['blur', 'focusout']) addEventListener(type, wentFrom, early);
  document.addEventListener('visibilitychange', () => {
    seenAt = Date.now();
    if (awaitedPlace && !document.hidden) putBackNow();
  });
  // Back may lead to the very same document again.
  addEventListener('pageshow', ({ persisted }) => {
    told = '';
    if (persisted) tellSoon();
  });
}

export function putBackWhatWasLeft(left: LeftDocument): void {
  (globalThis as LeftPageWorld).__orvantaPutBack?.(left);
}

/**
 * Puts back what was left at the person's first press. For a document that is still loading, and in which
 * they may already go on writing. `isListening`: its own scripts have run.
 */
export function putBackWhenPressed(left: LeftDocument, isListening: boolean): void {
  (globalThis as LeftPageWorld).__orvantaPutBackWhenPressed?.(left, isListening);
}

/** Puts back what was left in a page, in a document that has just begun. `onlyBack`: unless it is a new visit. */
export function putBackEarly(url: string, fields: readonly LeftField[], onlyBack: boolean): void {
  const [navigation] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
  if (onlyBack && navigation?.type !== 'back_forward') return;
  if (window === window.top && location.href === url)
    (globalThis as LeftPageWorld).__orvantaPutBackEarly?.(fields);
}

/** Whether anything that was written or chosen in the document is still there and not sent. */
export function isDocumentFilledIn(): boolean {
  return (globalThis as LeftPageWorld).__orvantaIsFilledIn?.() === true;
}

/** Notes that the page has sent something at these times, and not by a form. */
export function notePageHasSent(times: readonly number[]): void {
  (globalThis as LeftPageWorld).__orvantaPageHasSent?.(times);
}

/** Notes that the site has taken this from the page. */
export function notePageHasSaved(body: string): void {
  (globalThis as LeftPageWorld).__orvantaPageHasSaved?.(body);
}
