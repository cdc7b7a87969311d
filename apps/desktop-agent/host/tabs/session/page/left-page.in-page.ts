import type { PageConnection } from '#shell/types/index.ts';
import type { isSetForPerson, UnsentTextWorld } from '../../closing/unsent-text.in-page.ts';
import type { createChanges } from './changes.in-page.ts';
import type { putBackChoices } from './early-choices.in-page.ts';
import type { createEditorContent } from './editor-content.in-page.ts';
import type { createEditorWriting } from './editor-writing.in-page.ts';
import type { createFieldFinder } from './field-finder.in-page.ts';
import type { createFieldReader, Field } from './field-reader.in-page.ts';
import type { LeftDocument, LeftField, LeftPageChannel, Presence } from './left-document.ts';
import type { createMetTexts } from './met-texts.in-page.ts';
import type { createPuttingBack } from './putting-back.in-page.ts';
import type { createScrolledPlace } from './scrolled-place.in-page.ts';
import type { createSentTexts } from './sent-texts.in-page.ts';
import type { TextComparison } from './text-comparison.in-page.ts';
import type { holdsWords } from './words-in-request.in-page.ts';

export interface LeftPageWorld extends UnsentTextWorld {
  /** Kept in the isolated world of a document, where the page's scripts can't see it. */
  __orvantaPutBack?: (left: LeftDocument) => void;
  __orvantaPutBackWhenPressed?: (left: LeftDocument, isListening: boolean) => void;
  __orvantaPutBackEarly?: (fields: readonly LeftField[]) => void;
  __orvantaIsFilledIn?: () => boolean;
  __orvantaPageHasSent?: (times: readonly number[]) => void;
  __orvantaPageHasSaved?: (body: string) => void;
}

/** Functions that run beside this one. */
export interface LeftPageParts {
  readonly createFieldReader: typeof createFieldReader;
  readonly createFieldFinder: typeof createFieldFinder;
  readonly createChanges: typeof createChanges;
  readonly createSentTexts: typeof createSentTexts;
  readonly createScrolledPlace: typeof createScrolledPlace;
  readonly createMetTexts: typeof createMetTexts;
  readonly createEditorContent: typeof createEditorContent;
  readonly createEditorWriting: typeof createEditorWriting;
  readonly createPuttingBack: typeof createPuttingBack;
  readonly putBackChoices: typeof putBackChoices;
  readonly isSecret: (field: Element) => boolean;
  readonly isSetForPerson: typeof isSetForPerson;
  readonly linesInEditor: (editor: HTMLElement) => string;
  readonly holdsWords: typeof holdsWords;
}

/**
 * Tells what the person filled in and how far they have read, and puts that back: no engine keeps the state of a page
 * that it has lost together with itself. Fields for secrets are left out, and those that the site wants nobody to
 * remember. Runs in websites as source text.
 */
export function tellWhatIsLeft(
  host: PageConnection<LeftPageChannel>,
  /** Where the person has written, with what stood there before. */
  writtenIn: ReadonlyMap<HTMLElement, string>,
  texts: TextComparison,
  parts: LeftPageParts,
): void {
  const world = globalThis as LeftPageWorld;
  const SOON_MS = 300;
  /** How often the fields are read again. Nothing tells when a page has sent a text and emptied its field. */
  const LOOK_AGAIN_MS = 1_500;
  const MOST_FIELDS = 200;
  const MOST_LETTERS = 200_000;
  /**
   * The longest text whose earlier state is kept. Reading all of a long document while somebody writes there
   * would slow them down.
   */
  const LONGEST_BEFORE = 20_000;
  let told = '';
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isSoon = false;
  const person: Presence = { inUse: false, pressedAt: 0, view: 0 };
  /** Texts that were put back on screen without the page's knowledge, with what the page has there. */
  const shown = new Map<Field, string>();

  const { linesInEditor, holdsWords } = parts;
  const typedInto = writtenIn as ReadonlyMap<Field, string>;
  const editors = parts.createEditorContent();
  const fields = parts.createFieldReader(parts);
  const { isChoice, isEditor, stateOf } = fields;
  const finder = parts.createFieldFinder<Field>((field) => changes.isChanged(field as Field));
  const changes = parts.createChanges({
    fields,
    finder,
    typedInto,
    linesInEditor,
    person,
    choseBeside(field) {
      sentTexts.noteUse(field, true);
      tellSoon();
    },
    noteTaken(field) {
      sentTexts.forget(field);
      puttingBack.forget(field);
    },
  });
  const sentTexts = parts.createSentTexts({
    fields,
    changes,
    typedInto,
    linesInEditor,
    holdsWords,
    person,
    tellSoon,
  });
  const scrolledPlace = parts.createScrolledPlace(finder, person);
  const metTexts = parts.createMetTexts({ host, fields, changes, finder, texts, shown });
  const puttingBack = parts.createPuttingBack({
    fields,
    finder,
    changes,
    sentTexts,
    metTexts,
    scrolledPlace,
    editors,
    createEditorWriting: parts.createEditorWriting,
    person,
    shown,
    tellSoon,
    followSteps: () => navigation.addEventListener('navigate', goingOn),
  });

  // Telling

  function describe(): LeftDocument {
    const { left, unchanged } = describeFields();
    const awaited = puttingBack.awaited(unchanged).map((field) => ({ ...field, awaited: true }));
    return { fields: [...left, ...awaited], ...scrolledPlace.describe() };
  }

  /** The fields that the person has changed, and apart from them those that say again what they did before. */
  function describeFields() {
    changes.remember();
    const wanted = new Set([...changes.changedFields.keys()].filter(fields.isKept));
    const left: LeftField[] = [];
    const unchanged = new Set<Field>();
    let letters = 0;
    for (const [kind, alike] of wanted.size > 0 ? finder.byKind() : []) {
      for (const [place, field] of alike.entries()) {
        if (!wanted.has(field) || field === puttingBack.editorInWork()) continue;
        const before = changes.changedFields.get(field);
        if (isEditor(field) && before && before.length > LONGEST_BEFORE) continue;
        const state = stateOf(field);
        if (state.trim() === before?.trim()) {
          changes.noteAsBefore(field);
          unchanged.add(field);
          continue;
        }
        const edits = isEditor(field) && before?.trim() ? texts.changesFrom(before, state) : undefined;
        // A page does that when it has sent the text.
        if (edits && !state.trim()) continue;
        const value = edits ? '' : state;
        for (const { text } of edits ?? []) letters += text.length;
        letters += value.length;
        const markup = isEditor(field) && !edits ? editors.markupOf(field) : undefined;
        const hasRoom = letters + (markup?.length ?? 0) <= MOST_LETTERS;
        if (hasRoom) letters += markup?.length ?? 0;
        if (left.length >= MOST_FIELDS || letters > MOST_LETTERS) continue;
        const sent = sentTexts.sentOf(field);
        left.push({
          kind,
          place,
          around: changes.surroundingsOf(field),
          title: changes.titleFor(field, state),
          names: finder.namesOver(field),
          value,
          markup: hasRoom ? markup : undefined,
          before,
          changes: edits,
          later:
            sent && sent !== state
              ? { before: sent, changes: edits && texts.changesFrom(sent, state) }
              : undefined,
          long: field instanceof HTMLTextAreaElement || isEditor(field),
          sent: !changes.isChanged(field) && !changes.isHeldBack(field),
          quiet: sentTexts.isSentByPage(field),
          saved: sent === state,
          replaced: fields.replaced.has(field),
          inUse: fields.hasKeyboard(field),
          scripted: Boolean(before) && 'defaultValue' in field && !isChoice(field) && !field.defaultValue,
        });
      }
    }
    return { left, unchanged };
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

  // What happens in the page

  function changed(event: Event): void {
    const [field] = event.composedPath() as Field[];
    if (!(field instanceof HTMLElement) || !(event.isTrusted || parts.isSetForPerson(event, field))) return;
    // The page has just been told of what was put back there.
    if (!event.isTrusted && puttingBack.isAsEntered(field)) return;
    changes.noteChange(field, event.type === 'beforeinput');
    sentTexts.noteUse(field, true);
    if (!isEditor(field)) puttingBack.forget(field);
    // The engine asks only documents that listen, and waits for them.
    addEventListener('beforeunload', leaving);
    navigation.addEventListener('navigate', goingOn);
    tellSoon();
  }

  function pressed(event: Event): void {
    // Most often they lead to another tab.
    const isModifier = event instanceof KeyboardEvent && /^(?:Alt|Control|Meta|Shift)/.test(event.key);
    if (!event.isTrusted || isModifier) return;
    changes.endStep();
    const isFirst = person.pressedAt === 0;
    person.pressedAt = Date.now();
    puttingBack.returnKeyboard();
    changes.notePress(isFirst);
    const [target] = event.composedPath();
    puttingBack.pressed(target, event instanceof KeyboardEvent, isFirst);
    const isEnter = event instanceof KeyboardEvent && event.key === 'Enter';
    if (isEnter && target instanceof HTMLInputElement) changes.holdBack(target);
    puttingBack.leaveAll((field) => field !== target || (isEnter && !isEditor(field)));
  }

  function released({ isTrusted }: Event): void {
    if (isTrusted) setTimeout(changes.findChosenBeside);
  }

  function cameTo(event: Event): void {
    const [field] = event.composedPath() as Field[];
    if (field instanceof HTMLSelectElement) changes.cameTo(field);
    if (field) puttingBack.cameTo(field);
  }

  function wentFrom(event: Event): void {
    if (!event.isTrusted) return;
    const [field] = event.composedPath() as Field[];
    if (puttingBack.leavesUnnoticed()) event.stopImmediatePropagation();
    else if (field) {
      if (changes.changedFields.has(field)) sentTexts.noteUse(field, false);
      // Otherwise the page has drawn it anew, or another window is in front.
      const isLeftByHand = person.pressedAt > 0;
      if (isLeftByHand && puttingBack.forget(field) && !isEditor(field))
        field.dispatchEvent(new Event('change', { bubbles: true }));
    }
  }

  function submitted(event: Event): void {
    puttingBack.leaveAll(() => true);
    changes.formWasSent(event);
    tellSoon();
  }

  function scrolledTo({ target }: Event): void {
    // What moves before the person has begun does so by itself.
    if (target instanceof Element && person.inUse) scrolledPlace.partWasScrolled(target);
    if (target === document || person.inUse) tellSoon();
  }

  /** Tells what was left before the next document comes, what was written last included. */
  function leaving({ isTrusted }: Event): void {
    if (!isTrusted) return;
    sentTexts.leavesPage();
    tell();
  }

  /**
   * Notes a step within the document: what was written in one view of an application may be gone in the next.
   */
  function goingOn({ navigationType, destination }: NavigateEvent): void {
    if (navigationType === 'replace') return;
    tell();
    if ([location.href, destination.url].every(isPlaceInPage)) return;
    person.view += 1;
    changes.beginStep();
    puttingBack.beginStep();
    tellSoon();
  }

  /** Whether an address leads to a part of this very page, as in a table of contents. */
  function isPlaceInPage(address: string): boolean {
    const [page, place = ''] = address.split('#');
    const [id] = new URLSearchParams(place).keys();
    return page === location.href.split('#')[0] && (!id || document.getElementById(id) !== null);
  }

  const early = { capture: true, passive: true };
  addEventListener('beforeinput', (event) => changes.noteLines(event.composedPath()[0]), early);
  // Editors that write by themselves let no `input` follow.
  for (const type of ['beforeinput', 'input']) addEventListener(type, changed, early);
  addEventListener('change', changes.changedByPage, early);
  for (const type of ['pointerup', 'keyup']) addEventListener(type, released, early);
  addEventListener('submit', submitted, early);
  addEventListener('scroll', scrolledTo, early);
  for (const type of ['keydown', 'pointerdown', 'wheel', 'touchstart'])
    addEventListener(type, ({ isTrusted }) => (person.inUse ||= isTrusted), early);
  for (const type of ['keydown', 'pointerdown', 'touchstart']) addEventListener(type, pressed, early);
  for (const type of ['keydown', 'pointerdown', 'focusin']) addEventListener(type, cameTo, early);
  for (const type of ['blur', 'focusout']) addEventListener(type, wentFrom, early);
  document.addEventListener('visibilitychange', puttingBack.sightChanged);
  // Back may lead to the very same document again.
  addEventListener('pageshow', ({ persisted }) => {
    told = '';
    if (persisted) tellSoon();
  });

  // What the host asks for

  world.__orvantaPutBackEarly = (left) => parts.putBackChoices(left, { fields, finder, changes, metTexts });
  world.__orvantaPutBackWhenPressed = puttingBack.whenPressed;
  world.__orvantaPutBack = (left) => {
    // On a busy machine that may come only now, and would begin anew with a page that goes on loading.
    delete world.__orvantaPutBackWhenPressed;
    // Nobody has listened until now.
    told = '';
    puttingBack.whenLoaded(left);
  };
  // What came back stands there for the eye alone until somebody presses something.
  world.__orvantaIsFilledIn = () =>
    puttingBack.isUnknownToPage() ||
    [...changes.chosen.keys()].some(({ isConnected }) => isConnected) ||
    [...typedInto].some(
      ([field, before]) => field.isConnected && !isChoice(field) && stateOf(field).trim() !== before,
    );
  world.__orvantaPageHasSent = (times) => times.forEach(sentTexts.pageHasSent);
  world.__orvantaPageHasSaved = sentTexts.pageHasSaved;
  const noteWriting = world.__orvantaNoteWriting;
  world.__orvantaNoteWriting = (element) => {
    noteWriting?.(element);
    changes.noteLines(element);
    changes.noteSurroundings(element as Field);
  };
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
