import type { shortcutKey } from '#shared/windows/shortcut-key.ts';
import type {
  DictateRequest,
  DictationCommandMessage,
  EditorCommandMessage,
  EditorReport,
  EditorState,
  FieldCheckAnswer,
  FieldCheckRequest,
  OpenEditorRequest,
  ScopeChoice,
} from '#shared/writing/editor.ts';
import type { TextMeasures } from '#shared/writing/text-measures.in-page.ts';
import type { PageConnection } from '#shell/types/index.ts';
import type { WRITING_PAGE_CHANNELS } from '../contract.ts';
import type { createEditPlans } from './edit-plans.in-page.ts';
import type { createEditorInput } from './editor-input.in-page.ts';
import type { createFieldPlaces } from './field-places.in-page.ts';
import type { createFieldText } from './field-text.in-page.ts';
import type { ChangingField, createFields, FieldHandle } from './fields.in-page.ts';
import type { createHeldKeys } from './held-keys.in-page.ts';
import type { createLaunchToolbar } from './launch-toolbar.in-page.ts';
import type { createLists } from './lists.in-page.ts';
import type { createTextChanges } from './text-changes.in-page.ts';
import type { createTextEntry } from './text-entry.in-page.ts';
import type { createTextHistory } from './text-history.in-page.ts';

/** The field that somebody writes in. */
type ActiveField = ChangingField & {
  readonly id: string;
  readonly aiWrite: boolean;
  readonly dictation: boolean;
  /** An input method is putting a character together. */
  composing: boolean;
  /** The last press was beside it. */
  isLeft: boolean;
  readonly listening: AbortController;
};

/** Functions that run beside this one. */
export interface PageParts {
  readonly createTextMeasures: () => TextMeasures;
  readonly createFields: typeof createFields;
  readonly createFieldText: typeof createFieldText;
  readonly createLists: typeof createLists;
  readonly createFieldPlaces: typeof createFieldPlaces;
  readonly createEditPlans: typeof createEditPlans;
  readonly createEditorInput: typeof createEditorInput;
  readonly createHeldKeys: typeof createHeldKeys;
  readonly createTextHistory: typeof createTextHistory;
  readonly createTextEntry: typeof createTextEntry;
  readonly createTextChanges: typeof createTextChanges;
  readonly createLaunchToolbar: typeof createLaunchToolbar;
  readonly shortcutKey: typeof shortcutKey;
}

/**
 * AI Write and dictation in the fields of a website: notices where somebody writes, asks the host whether anything may
 * be offered there, and answers its commands. It never starts a request and never sends a text unasked.
 *
 * Runs in websites as source text, unseen by them, once somebody has gone into a field.
 */
export function runWritingPage(
  host: PageConnection,
  channels: typeof WRITING_PAGE_CHANNELS,
  mailOrigin: string,
  parts: PageParts,
  isOpening: boolean,
): void {
  const LEAVING_MS = 120;
  const SELECTION_MS = 250;
  const CHOICES: readonly unknown[] = ['auto', 'selection', 'paragraph', 'draft'] satisfies ScopeChoice[];
  const NOWHERE = { left: 0, top: 0, width: 0, height: 0 };

  const measures = parts.createTextMeasures();
  const fields = parts.createFields();
  const text = parts.createFieldText(measures, mailOrigin);
  const lists = parts.createLists(text, measures);
  const places = parts.createFieldPlaces(text);
  const plans = parts.createEditPlans(text, places, measures);
  const input = parts.createEditorInput(text, lists, places);
  const keys = parts.createHeldKeys(fields, places, input);
  const history = parts.createTextHistory(text, places, plans, input, measures);
  const { write } = parts.createTextEntry(text, lists, places, plans, input, keys, history, measures);
  const writing = { ...places, ...keys, ...history, write };
  const changes = parts.createTextChanges(fields, text, lists, writing, measures, newId, mailOrigin);
  const toolbar = parts.createLaunchToolbar(fields, {
    open: () => requestOpen(false),
    async dictate() {
      if (!active?.dictation) return;
      const { id: editorId, element } = active;
      element.focus({ preventScroll: true });
      const request: DictateRequest = {
        editorId,
        field: fields.describe(active),
        rect: fields.geometry(element),
      };
      await ask(channels.dictate, request);
    },
    dismiss() {
      if (!active) return;
      dismissed.add(active.element);
      active.element.focus({ preventScroll: true });
      render();
    },
  });

  let active: ActiveField | undefined;
  /** The activation that waits for the host; a later one takes its place. */
  let pending: { isOpening: boolean } | undefined;
  /** Where the person went while an answer for the active field was on its way, and what the host said of it. */
  let beside: { readonly field: FieldHandle; readonly answer: FieldCheckAnswer | undefined } | undefined;
  let isPanelOpen = false;
  /** Where the keyboard was when the page last got it back. */
  let regained: Element | null = null;
  /** The fields at which the person wants no toolbar, for as long as the document lives. */
  const dismissed = new WeakSet<Element>();
  const editorIds = new WeakMap<Element, string>();
  const takenIds = new Set<string>();
  const effects = new Set<'render' | 'changed' | 'geometry'>();
  let frameRequest = 0;
  let selectionTimer: ReturnType<typeof setTimeout> | undefined;

  /**
   * Whether an answer for this field is on its way, or going in. The person may fill in another one
   * meanwhile.
   */
  const isAtWork = () => isPanelOpen && active !== undefined && (changes.isAwaited() || active.applying);

  function newId(): string {
    return Array.from(crypto.getRandomValues(new Uint8Array(9)), (byte) =>
      byte.toString(16).padStart(2, '0'),
    ).join('');
  }

  /**
   * The id of an editor. It is the same again after a reload, when the panel gives back what was typed into it for this
   * field.
   */
  function editorIdOf(element: Element): string {
    const known = editorIds.get(element);
    if (known) return known;
    const alike = [...document.querySelectorAll('input, textarea, [contenteditable], body')];
    let place = `${location.href} ${alike.indexOf(element)} ${element.id} ${element.getAttribute('name')}`;
    for (let frame: Window = window; frame !== frame.top; frame = frame.parent)
      place += ` ${Array.from({ length: frame.parent.length }, (_, at) => frame.parent[at]).indexOf(frame)}`;
    const hash = (seed: number) =>
      [...place].reduce((sum, sign) => Math.imul(sum ^ (sign.codePointAt(0) ?? 0), 16_777_619), seed) >>> 0;
    const own = `${hash(2_166_136_261).toString(16)}-${hash(1).toString(16)}`;
    const id = takenIds.has(own) ? newId() : own;
    takenIds.add(id);
    editorIds.set(element, id);
    return id;
  }

  /** Undefined when the host cannot be reached. */
  function ask(channel: string, message: object): Promise<unknown> {
    return host.request(channel, message).catch(() => undefined);
  }

  function usableField(node: unknown): FieldHandle | undefined {
    const field = fields.fieldAt(node);
    // The selection inside of a shadow tree is not to be had.
    const isHidden = field?.kind === 'contenteditable' && field.element.getRootNode() instanceof ShadowRoot;
    return isHidden ? undefined : field;
  }

  async function judge(field: FieldHandle): Promise<FieldCheckAnswer | undefined> {
    const request: FieldCheckRequest = { field: fields.describe(field), focused: true };
    return (await ask(channels.check, request)) as FieldCheckAnswer | undefined;
  }

  async function start(node: unknown, isOpening = false): Promise<void> {
    stop();
    const field = usableField(node);
    if (!field) return;
    const token = { isOpening };
    pending = token;
    const verdict = await judge(field);
    if (pending !== token) return;
    pending = undefined;
    activate(field, verdict, token.isOpening);
  }

  function activate(field: FieldHandle, answer: FieldCheckAnswer | undefined, isOpening: boolean): void {
    const isStillThere =
      field.element.isConnected && fields.fieldAt(fields.focusedElement())?.element === field.element;
    if (answer?.allowed !== true || !isStillThere) return;
    active = {
      ...field,
      id: editorIdOf(field.element),
      aiWrite: answer.aiWrite === 'available',
      dictation: answer.dictation === true,
      revision: 0,
      composing: false,
      isLeft: false,
      applying: false,
      listening: new AbortController(),
    };
    follow(active);
    render();
    if (isOpening) requestOpen(true);
  }

  function follow(field: ActiveField): void {
    const { element, listening } = field;
    const { signal } = listening;
    const moved = () => schedule('render', 'geometry');
    const touched = (event: Event) => (field.isLeft = !event.composedPath().includes(element));
    function edited(event: Event): void {
      field.revision += 1;
      if (field.applying) return;
      if (!historyInput(event)) changes.edited();
      schedule('render', 'changed');
    }
    element.addEventListener('input', (event) => field.composing || edited(event), { signal });
    function editedBeside(event: Event): void {
      if (event.isTrusted && !event.composedPath().includes(element)) changes.editedBeside();
    }
    document.addEventListener('input', editedBeside, { signal, capture: true });
    function compose(event: Event): void {
      field.composing = event.type === 'compositionstart';
      if (!field.composing) edited(event);
    }
    for (const type of ['compositionstart', 'compositionend'])
      element.addEventListener(type, compose, { signal });
    (element as HTMLElement).addEventListener('keydown', pressed, { signal, capture: true });
    // Also while a text goes in and all other keys wait, and from another field. While somebody awaits an answer there,
    // the key is for a list of that field.
    addEventListener('keydown', (event) => changes.isAwaited() || escaped(event), { signal, capture: true });
    /** Notes that the person undoes or redoes something, by its keys or by a menu. */
    function rewind(event: Event): void {
      const way = event instanceof KeyboardEvent ? historyKey(event) : historyInput(event);
      if (!way || !event.isTrusted || !event.composedPath().includes(element)) return;
      const isUndo = way === 'historyUndo';
      if (field.applying) {
        if (!isUndo || !changes.undoEntering()) return;
        event.preventDefault();
        event.stopImmediatePropagation();
        return;
      }
      const isOurs = isUndo ? changes.canUndo(field) : changes.canRedo(field);
      if (isOurs) {
        event.preventDefault();
        event.stopImmediatePropagation();
      }
      const goByHand = isUndo ? changes.undoByHand : changes.redoByHand;
      const done = isOurs ? goByHand(field) : changes.followHistory(field);
      void done.then(() => schedule('render', 'changed'));
    }
    // Before an editor that listens at the element in the same way.
    for (const type of ['keydown', 'beforeinput']) addEventListener(type, rewind, { signal, capture: true });
    document.addEventListener('selectionchange', () => field.applying || schedule('changed'), { signal });
    for (let place: Window = window; ; place = place.parent) {
      place.addEventListener('scroll', moved, { signal, capture: true, passive: true });
      place.addEventListener('resize', moved, { signal });
      place.addEventListener('pointerdown', touched, { signal, capture: true });
      if (place === place.top) break;
    }
    const size = new ResizeObserver(moved);
    size.observe(element);
    signal.addEventListener('abort', () => size.disconnect());
    matchMedia('(prefers-color-scheme: dark)').addEventListener('change', () => schedule('render'), {
      signal,
    });
    addEventListener('pagehide', stop, { signal });
  }

  /** Whether an input undoes or redoes something, and which of the two. */
  function historyInput(event: Event): string | undefined {
    const { inputType } = event as InputEvent;
    return inputType === 'historyUndo' || inputType === 'historyRedo' ? inputType : undefined;
  }

  /** The same of a key. */
  function historyKey(event: KeyboardEvent): string | undefined {
    const key = parts.shortcutKey(event).toLowerCase();
    if (!(event.ctrlKey || event.metaKey) || event.altKey || (key !== 'z' && key !== 'y')) return undefined;
    return key === 'z' && !event.shiftKey ? 'historyUndo' : 'historyRedo';
  }

  /** Closes the panel by Escape, which is for the panel alone while that is open. */
  function escaped(event: KeyboardEvent): boolean {
    if (!event.isTrusted || event.key !== 'Escape' || !isPanelOpen || !active || event.isComposing)
      return false;
    event.preventDefault();
    event.stopImmediatePropagation();
    closePanel(active);
    render();
    return true;
  }

  /**
   * Opens the panel by Alt+Shift+A, on whatever keyboard, also where the toolbar has no place; and Escape.
   * Editors have uses of their own for such keys, which would change the text, so they don't hear of them.
   */
  function pressed(event: KeyboardEvent): void {
    if (escaped(event)) return;
    if (!opensPanel(event) || !active?.aiWrite) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    requestOpen(true);
  }

  function opensPanel({ isTrusted, altKey, shiftKey, code }: KeyboardEvent): boolean {
    return isTrusted && altKey && shiftKey && code === 'KeyA';
  }

  function requestOpen(toggle: boolean): void {
    if (!active?.aiWrite) return;
    const { id: editorId, element } = active;
    const request: OpenEditorRequest = {
      editorId,
      toggle,
      field: fields.describe(active),
      rect: fields.geometry(element),
    };
    void ask(channels.open, request);
  }

  function stop(): void {
    pending = undefined;
    changes.forget();
    if (!active) return;
    const left = active;
    active = undefined;
    left.listening.abort();
    cancelAnimationFrame(frameRequest);
    frameRequest = 0;
    effects.clear();
    closePanel(left);
    render();
  }

  function closePanel({ id: editorId }: ActiveField): void {
    if (isPanelOpen) report({ editorId, kind: 'closed', rect: NOWHERE });
    isPanelOpen = false;
  }

  function report(message: EditorReport): void {
    void ask(channels.report, message);
  }

  /** Has work done with the next frame, once: events come by the dozen. */
  function schedule(...wanted: ('render' | 'changed' | 'geometry')[]): void {
    for (const effect of wanted) effects.add(effect);
    frameRequest ||= requestAnimationFrame(() => {
      frameRequest = 0;
      const due = new Set(effects);
      effects.clear();
      if (due.has('render')) render();
      if (!active || !isPanelOpen) return;
      const kind = due.has('changed') ? 'changed' : due.has('geometry') ? 'geometry' : undefined;
      if (kind) report({ editorId: active.id, kind, rect: fields.geometry(active.element) });
    });
  }

  function render(): void {
    const isHidden = !active || isPanelOpen || dismissed.has(active.element);
    toolbar.render(isHidden ? undefined : active, {
      aiWrite: active?.aiWrite === true,
      dictation: active?.dictation === true,
    });
  }

  function carryOut(command: EditorCommandMessage): object | Promise<object> {
    if (!active || command.editorId !== active.id) return { ok: false, reason: 'gone' };
    const field = active;
    const choice = 'choice' in command && CHOICES.includes(command.choice) ? command.choice : 'auto';
    switch (command.type) {
      case 'summary':
        return text.summarize(field, changes.scope(field, choice), changes.canUndo(field));
      case 'capture':
        return ['replace', 'insert', 'brief'].includes(command.kind)
          ? changes.capture(field, choice, command.kind)
          : { ok: false, reason: 'invalid' };
      case 'apply':
        return changes.apply(field, command);
      case 'undo':
        return changes.undo(field);
      case 'focus':
        field.element.focus();
        return { ok: true };
      default:
        return { ok: false, reason: 'invalid' };
    }
  }

  async function dictate(command: DictationCommandMessage): Promise<object> {
    const isReady =
      active?.id === command.editorId && active.element.isConnected && active.dictation && !active.composing;
    return isReady && active ? changes.dictate(active, command) : { ok: false, reason: 'stale' };
  }

  /** Answers a command of the host's. Every one that can be answered is, whatever happens. */
  async function answer(channel: string, id: unknown, work: () => object | Promise<object>): Promise<void> {
    if (typeof id !== 'string') return;
    const result = await new Promise<object>((resolve) => resolve(work())).catch(() => ({
      ok: false,
      reason: 'failed',
    }));
    await ask(channel, { id, result });
  }

  host.on(channels.command, (message) => {
    const command = message as EditorCommandMessage | undefined;
    void answer(channels.reply, command?.id, () =>
      text.withOneScan(() => carryOut(command as EditorCommandMessage)),
    );
  });
  host.on(channels.dictationCommand, (message) => {
    const command = message as DictationCommandMessage | undefined;
    void answer(channels.dictationReply, command?.id, () => dictate(command as DictationCommandMessage));
  });
  host.on(channels.state, (message) => {
    const state = message as EditorState | undefined;
    isPanelOpen = state?.open === true && active !== undefined && state.editorId === active.id;
    // Said again when the work is over, whatever came of it.
    if (isPanelOpen) changes.settle();
    else changes.callOff();
    const focused = fields.focusedElement();
    const isInField = fields.fieldAt(focused)?.element === active?.element || toolbar.isOwn(focused);
    if (active && !isPanelOpen && !isInField) void start(focused);
    render();
  });
  host.on(channels.settingsChanged, () => void start(fields.focusedElement()));

  function enter(event: Event): void {
    const target = event.composedPath()[0];
    const field = fields.fieldAt(target);
    if (!field || field.element === active?.element) return;
    if (isAtWork()) void lookBeside(target);
    else void start(target);
  }
  async function lookBeside(target: unknown): Promise<void> {
    const field = usableField(target);
    const verdict = field && (await judge(field));
    beside = field && { field, answer: verdict };
  }
  // The page gets the keyboard back from the panel, or for an undo, where it was: nobody has gone there now.
  addEventListener('focus', () => (regained = fields.focusedElement()));
  document.addEventListener(
    'focusin',
    (event) => {
      if (!isPanelOpen || event.composedPath()[0] !== regained) enter(event);
    },
    true,
  );
  // Whoever is in a field already, as since an answer was on its way for another, brings no focus to it by a press.
  document.addEventListener(
    'pointerdown',
    (event) => {
      const pressedField = active && fields.fieldAt(event.composedPath()[0]);
      if (pressedField && pressedField.element === fields.fieldAt(fields.focusedElement())?.element)
        enter(event);
    },
    true,
  );
  document.addEventListener(
    'focusout',
    (event) => {
      if (!active || event.composedPath()[0] !== active.element || isAtWork()) return;
      setTimeout(leave, LEAVING_MS);
    },
    true,
  );
  function leave(): void {
    const focused = fields.focusedElement();
    const isInField = fields.fieldAt(focused)?.element === active?.element;
    if (!active || isInField || toolbar.isOwn(focused)) return;
    if (!isPanelOpen || !isPassedOn(active)) {
      stop();
      return;
    }
    if (window.top?.document.hasFocus()) {
      window.focus();
      active.element.focus({ preventScroll: true });
    }
    setTimeout(leave, LEAVING_MS);
  }
  /**
   * Whether the keyboard has gone from a frame to the page around it. The panel gives it to that, and what is
   * typed there would be lost.
   */
  function isPassedOn({ isLeft }: ActiveField): boolean {
    if (isLeft || window === window.top) return false;
    let inner: Element | null = null;
    for (let place: Window = window; ; place = place.parent) {
      const { activeElement, body } = place.document;
      if (activeElement && activeElement !== body && activeElement !== inner) return false;
      if (place === place.top) return true;
      inner = place.frameElement;
    }
  }
  document.addEventListener('selectionchange', () => {
    clearTimeout(selectionTimer);
    selectionTimer = setTimeout(() => {
      const field = fields.fieldAt(fields.focusedElement());
      if (!field || !hasSelection()) return;
      const request: FieldCheckRequest = { field: fields.describe(field), selection: true };
      void ask(channels.check, request);

      function hasSelection(): boolean {
        if (!field) return false;
        if (field.kind !== 'contenteditable')
          return (field.element.selectionEnd ?? 0) > (field.element.selectionStart ?? 0);
        const selection = getSelection();
        const ends = [selection?.anchorNode, selection?.focusNode];
        return selection?.isCollapsed === false && ends.every((end) => end && field.element.contains(end));
      }
    }, SELECTION_MS);
  });
  document.addEventListener(
    'keydown',
    (event) => {
      const isOpening = opensPanel(event);
      // Pressed before the host has answered, they count when it has, unless the person goes on with something else.
      if (pending) pending.isOpening = isOpening;
      const [target] = event.composedPath();
      const field = isOpening && active ? fields.fieldAt(target) : undefined;
      if (!field || field.element === active?.element) return;
      // The panel is still there for the field that they have left. Now they want it here, and at once: what they type
      // next is for the panel.
      event.preventDefault();
      event.stopImmediatePropagation();
      if (beside?.field.element !== field.element) {
        void start(target, true);
        return;
      }
      stop();
      activate(beside.field, beside.answer, true);
    },
    true,
  );
  void start(fields.focusedElement(), isOpening);
}
