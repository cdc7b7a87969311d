// The panel: for which editor it is open, where it lies, and what its page may ask for.
import { isIntegerWithin, isOneOf, type JsonRecord, membersOf } from '#shared/checks.ts';
import {
  type EditorReport,
  type FieldRect,
  type OpenComposerRequest,
  type OpenEditorAnswer,
  type OpenEditorRequest,
  SCOPE_CHOICES,
  SCOPE_MODES,
  type WritingFieldMetadata,
} from '#shared/writing/editor.ts';
import type {
  PanelOpening,
  WritingPanelRequests,
  WritingRunSpec,
  WritingScopeSummary,
} from '#shared/writing/panel.ts';
import type { PageView, Sender, ShellWindow } from '#shell/types/index.ts';
import type { InputGate, WritingDocumentAdapter, WritingEditorAdapter, WritingSender } from '../contract.ts';
import type { WritingRewrite } from '../policy/rewrite-service.ts';
import type { WritingPolicy } from '../policy/writing-policy.ts';
import type { WritingSettings } from '../policy/writing-settings.ts';
import { createPanelDictation, type Transcribe } from './dictation.ts';
import { placeWritingPanel } from './placement.ts';
import { clipboardNote, isRunSpec, refusalOf, runRewrite } from './run-rewrite.ts';
import type { WritingPanelHost, WritingPanelSession } from './session.ts';

/** The tallest form of the card: with tone, length and instruction. */
const PANEL_PLAN_HEIGHT = 440;
const FIRST_HEIGHT = 220;
const GREATEST_HEIGHT = 4000;
/** The field that stands for a document, which has none to sit beside. It sends the card into the corner. */
const WHOLE_VIEW: FieldRect = Object.freeze({ left: 0, top: 0, width: 100_000, height: 100_000 });
const LAUNCHER_CARD = Object.freeze({ width: 112, height: 36, right: 28, bottom: 96, pad: 12 });

export interface PanelParts {
  readonly host: WritingPanelHost;
  readonly policy: WritingPolicy;
  readonly settings: Pick<WritingSettings, 'subscribe'>;
  readonly inputGate: InputGate;
  readonly rewrite: WritingRewrite;
  readonly pages: WritingEditorAdapter;
  readonly composers: WritingEditorAdapter & { readonly field: WritingFieldMetadata };
  readonly documents?: WritingDocumentAdapter | undefined;
  readonly transcribe: Transcribe;
  readonly nextId: () => string;
  /** The person writes in this view. */
  readonly onOpened?: (view: PageView) => void;
  /** It was still working for this view. */
  readonly onStopped?: (view: PageView, at: StoppedAt) => void;
  readonly now?: () => number;
}

/** When a change was stopped. "after": the new text stands there. "midway": nobody knows what does. */
export type StoppedAt = 'before' | 'midway' | 'after';

/** Refusals after which the old text may not be there, or not whole. */
const MIDWAY: readonly unknown[] = ['left_over', 'removed', 'unverified', 'failed', 'timeout'];

export interface CloseOptions {
  /** Gives the keyboard back to the editor. */
  readonly restoreFocus?: boolean;
  /** Nobody is left there who could answer. */
  readonly isPageGone?: boolean;
}

type Opening = Pick<WritingPanelSession, 'adapter' | 'editorId' | 'rect' | 'field' | 'binding'> & {
  readonly sender: WritingSender;
  readonly actorId?: number;
  readonly inFrame?: boolean;
};

export type WritingPanel = ReturnType<typeof createWritingPanel>;

export function createWritingPanel(parts: PanelParts) {
  const { host, policy, inputGate, rewrite, pages, composers, documents, nextId, now = Date.now } = parts;
  const adapters = documents ? [pages, composers, documents] : [pages, composers];
  let session: WritingPanelSession | undefined;
  /** The document over which the small button shows while no panel is open. */
  let launcher: PageView | undefined;
  const documentIds = new Map<string, string>();

  const isCurrent = (one: WritingPanelSession) => one === session && !one.view.state.closed;
  const shared = { policy, inputGate, panelViewId: host.panelViewId, isCurrent };
  const dictation = createPanelDictation({ ...shared, transcribe: parts.transcribe, nextId, now });
  const stopListening = parts.settings.subscribe(() => close({ restoreFocus: false }));

  /**
   * Opens the panel for an editor, which permits nothing: every request is judged again when the person
   * presses in the panel.
   */
  function begin({ sender, actorId = sender.view.id, inFrame, ...opening }: Opening): OpenEditorAnswer {
    const { view, frame } = sender;
    if (!inputGate.recent(actorId)) return { ok: false, reason: 'no_user_action' };
    const opened = policy.checkField(sender, opening.field);
    if (!opened.allowed) return { ok: false, reason: opened.reason };
    if (opened.aiWrite !== 'available') return { ok: false, reason: opened.aiWrite };
    if (!host.pageBounds(view)) return { ok: false };

    close({ restoreFocus: false });
    const drawn = Promise.withResolvers<void>();
    drawn.promise.catch(() => {});
    session = {
      ...opening,
      view,
      frame: inFrame ? frame : undefined,
      private: sender.composer?.private === true,
      opened,
      height: FIRST_HEIGHT,
      drawn,
      running: false,
      away: false,
    };
    launcher = undefined;
    layOut();
    opening.adapter.announce(session, true);
    host.tell('opened', openingOf(session));
    parts.onOpened?.(view);
    void giveKeyboard(view);
    return { ok: true, open: true };
  }

  /**
   * Gives the panel the keyboard: what is typed next says what to do. Left in the text, it would be sent off
   * with it.
   */
  async function giveKeyboard(view: PageView): Promise<void> {
    if (session?.view === view) await host.focusPanel(session.drawn.promise);
  }

  /** Closes the panel by the keys that opened it. A press of the editor's button opens it anew. */
  function togglesClosed(view: PageView, toggle: boolean, editorId?: string): boolean {
    const isSame = session?.view === view && (editorId === undefined || session.editorId === editorId);
    if (toggle && isSame) close();
    return toggle && isSame;
  }

  function open(sender: WritingSender, request: OpenEditorRequest): OpenEditorAnswer {
    const { editorId, toggle, rect, field } = request;
    if (togglesClosed(sender.view, toggle, editorId)) return { ok: true, open: false };
    const answer = begin({ sender, adapter: pages, editorId, rect, field, inFrame: true });
    // A page learns nothing of why.
    return answer.ok ? answer : { ok: false };
  }

  /** Opens the panel for a composer, asked by one that the host knows as one of its own windows' pages. */
  function openComposer(sender: Sender, request: OpenComposerRequest): OpenEditorAnswer {
    const { editorId, toggle, rect } = request;
    if (togglesClosed(sender.view, toggle, editorId)) return { ok: true, open: false };
    const { view, frame } = sender;
    const composer = { view, frame, composer: { private: request.private } };
    const { field } = composers;
    return begin({ sender: composer, adapter: composers, editorId, rect, field });
  }

  async function openDocument(view: PageView, actorId = view.id): Promise<OpenEditorAnswer> {
    const unsupported = { ok: false, reason: 'unsupported_page' } as const;
    if (!documents || !(await documents.matches(view)) || view.state.closed) return unsupported;
    if (session?.adapter === documents && togglesClosed(view, true)) return { ok: true, open: false };
    const binding = documents.bind(view);
    if (!binding) return unsupported;
    const editorId = documentIds.get(binding) ?? `docs-${nextId()}`.replace(/[^\w-]/g, '').slice(0, 64);
    documentIds.set(binding, editorId);
    const sender = { view, frame: view.mainFrame };
    const { field } = documents;
    return begin({
      sender,
      actorId,
      adapter: documents,
      editorId,
      rect: WHOLE_VIEW,
      field,
      binding,
    });
  }

  function layOut(): void {
    if (!session) return;
    const page = host.pageBounds(session.view);
    if (!page) {
      leave();
      return;
    }
    session.away = false;
    const { rect, height, side: previousSide } = session;
    const zoom = zoomOf(session.view);
    const placement = placeWritingPanel({
      rect: {
        left: rect.left * zoom,
        top: rect.top * zoom,
        width: rect.width * zoom,
        height: rect.height * zoom,
      },
      viewport: page,
      page,
      height,
      previousSide,
      planHeight: Math.max(PANEL_PLAN_HEIGHT, height),
    });
    session.side = placement.side;
    host.showPanel(placement.bounds);
  }

  /** Hides the panel when its editor is no longer on screen. Work under way goes on there. */
  function leave(): void {
    if (!session?.running && !session?.away) {
      close({ restoreFocus: false });
      return;
    }
    session.away = true;
    host.hidePanel();
  }

  function close({ restoreFocus = true, isPageGone = false }: CloseOptions = {}): void {
    const ended = session;
    if (!ended) return;
    session = undefined;
    launcher = undefined;
    const { view, adapter, running, applied, undone } = ended;
    ended.running = false;
    ended.drawn.reject(new Error('The panel was closed.'));
    rewrite.dropOwner(view.id);
    for (const each of adapters) each.release(view.id);
    host.hidePanel(restoreFocus && !view.state.closed ? view : undefined, applied ?? undone);
    host.tell('closed');
    if (!view.state.closed) adapter.announce(ended, false);
    if (running) void tellStopped(view, isPageGone ? undefined : applied);
    syncLauncher();
  }

  /** Tells that work was stopped, once it is known which text stands there. */
  async function tellStopped(view: PageView, applied?: Promise<JsonRecord>): Promise<void> {
    const answer = applied && (await applied);
    const isMidway = answer?.ok !== true && MIDWAY.includes(answer?.reason);
    if (!view.state.closed)
      parts.onStopped?.(view, answer?.ok === true ? 'after' : isMidway ? 'midway' : 'before');
  }

  /**
   * Follows what an editor reports: from its own page and frame alone, and only for the editor that the panel
   * is open for.
   */
  function fieldEvent(sender: Pick<Sender, 'view' | 'frame'>, { editorId, kind, rect }: EditorReport) {
    const isOwn =
      session?.adapter.acceptsPageEvents === true &&
      session.view === sender.view &&
      (!session.frame || session.frame === sender.frame) &&
      session.editorId === editorId;
    if (!isOwn || !session) return { ok: false };
    if (kind === 'closed') close({ restoreFocus: false });
    else {
      session.rect = rect;
      layOut();
      if (kind === 'changed') host.tell('changed');
    }
    return { ok: true };
  }

  function launcherPage(): PageView | undefined {
    const view = documents && host.activePage();
    if (!view || !documents.handles(view) || !host.pageBounds(view)) return undefined;
    const offer = policy.checkField({ view, frame: view.mainFrame }, documents.field);
    return offer.allowed && offer.aiWrite === 'available' ? view : undefined;
  }

  /** Shows, moves or hides the small button. Calling it again changes nothing. */
  function syncLauncher(): void {
    if (session) return;
    const view = launcherPage();
    const page = view && host.pageBounds(view);
    const wasShown = launcher !== undefined;
    launcher = view;
    if (!page) {
      if (!wasShown) return;
      host.hidePanel();
      host.tell('launcher', { show: false });
      return;
    }
    const { width, height, right, bottom, pad } = LAUNCHER_CARD;
    host.showPanel({
      x: Math.round(Math.max(page.x, page.x + page.width - width - right) - pad),
      y: Math.round(Math.max(page.y, page.y + page.height - height - bottom) - pad),
      width: width + 2 * pad,
      height: height + 2 * pad,
    });
    if (!wasShown) host.tell('launcher', { show: true });
  }

  async function summary(choice: unknown): Promise<ReturnType<WritingPanelRequests['summary']>> {
    const one = session;
    if (!one || !isOneOf(choice, SCOPE_CHOICES)) return { ok: false };
    const answer = await one.adapter.command(
      one,
      { type: 'summary', choice },
      { current: () => isCurrent(one) },
    );
    if (!isCurrent(one)) return { ok: false, reason: 'gone' };
    if (answer.ok !== true) return { ok: false, reason: refusalOf(answer).reason };
    return { ok: true, summary: cleanSummary(answer, one.adapter) };
  }

  async function run(spec: unknown): Promise<ReturnType<WritingPanelRequests['run']>> {
    const one = session;
    if (!one) return { status: 'denied', reason: 'no_context' };
    if (!isRunSpec(spec)) return { status: 'invalid_request' };
    if (one.running) return { status: 'busy' };
    one.running = true;
    try {
      // Its action and extras are judged with the text, as a whole.
      return await runRewrite(one, spec as WritingRunSpec, { ...shared, rewrite });
    } finally {
      one.running = false;
      one.applied = undefined;
      if (isCurrent(one)) one.adapter.announce(one, true);
    }
  }

  async function undo(): Promise<ReturnType<WritingPanelRequests['undo']>> {
    const one = session;
    if (!one) return { ok: false };
    one.undone = one.adapter.command(one, { type: 'undo' }, { current: () => isCurrent(one) });
    const answer = await one.undone;
    one.undone = undefined;
    if (answer.ok === true && isCurrent(one))
      return {
        ok: true,
        ...(answer.isRewritten === true && { isRewritten: true }),
        ...(answer.formatsLost === true && { formatsLost: true }),
        ...clipboardNote(answer),
      };
    return { ok: false, ...refusalOf(answer) };
  }

  /** Answers what the panel's own page asks; nobody else may. */
  const requests: {
    readonly [Name in keyof WritingPanelRequests]: (
      request: unknown,
    ) => ReturnType<WritingPanelRequests[Name]> | Promise<ReturnType<WritingPanelRequests[Name]>>;
  } = {
    ready: () =>
      session
        ? { ok: true, open: true, ...openingOf(session) }
        : { ok: true, open: false, launcher: launcher !== undefined },
    summary: (request) => summary(membersOf(request).choice),
    run,
    undo,
    resize(request) {
      const { height } = membersOf(request);
      if (!session || !isIntegerWithin(height, 1, GREATEST_HEIGHT)) return { ok: false };
      session.height = height;
      layOut();
      session?.drawn.resolve();
      return { ok: true };
    },
    returnKeyboard() {
      if (!session) return { ok: false };
      host.returnKeyboard(session.view);
      return { ok: true };
    },
    close() {
      close();
      return { ok: true };
    },
    async launch() {
      const actorId = host.panelViewId();
      if (!launcher || session || actorId === undefined) return { ok: false };
      return openDocument(launcher, actorId);
    },
    dictateStart: () => (session ? dictation.start(session) : { ok: false, reason: 'unavailable' }),
    dictateFinish: (request) =>
      session
        ? dictation.finish(session, request as Parameters<WritingPanelRequests['dictateFinish']>[0])
        : { ok: false, reason: 'unavailable' },
    dictateCancel(request) {
      if (!session) return { ok: false };
      dictation.cancel(session, membersOf(request).id);
      return { ok: true };
    },
  };

  return Object.freeze({
    /** Gets the panel ready when the person is in a field where they may soon ask for it. */
    prepare: host.prepare,
    /** The same when the person uses the UI's own page, where its composers are. */
    prepareForComposers(view: PageView) {
      const sender = { view, frame: view.mainFrame, composer: { private: false } };
      const offer = policy.checkField(sender, composers.field);
      if (!session && offer.allowed && offer.aiWrite === 'available') host.prepare();
    },
    giveKeyboard,
    open,
    openComposer,
    openDocument,
    handlesDocument: (view: PageView) => !view.state.closed && documents?.handles(view) === true,
    fieldEvent,
    requests,
    close,
    /** Closes the panel of a page that has gone or is going elsewhere. */
    dropPage(viewId: number) {
      if (session?.view.id === viewId) close({ restoreFocus: false, isPageGone: true });
    },
    /**
     * Hides a tab's panel when the window shows another tab, or none. A composer's panel stays: it is no
     * tab's.
     */
    tabShown(window: ShellWindow, view?: PageView) {
      const isTabs = session && session.adapter !== composers && session.view.window === window;
      if (isTabs && session?.view !== view) leave();
    },
    relayout: () => (session ? layOut() : syncLauncher()),
    syncLauncher,
    isDictating: () => session !== undefined && dictation.isOpen(session),
    isOpen: () => session !== undefined,
    dispose() {
      stopListening();
      close({ restoreFocus: false });
      if (launcher) host.hidePanel();
      launcher = undefined;
    },
  });
}

/**
 * What tells this opening of the panel from another. The same page in another tab has editors of the same
 * names.
 */
function openingOf({ view, editorId }: WritingPanelSession): PanelOpening {
  return { editorId: `${view.id} ${editorId}` };
}

function zoomOf({ state: { zoom } }: PageView): number {
  return zoom >= 0.25 && zoom <= 5 ? zoom : 1;
}

/** What an editor says of its text, cleaned: it is the word of its page. */
function cleanSummary(answer: JsonRecord, adapter: WritingEditorAdapter): WritingScopeSummary {
  const { mode, words, chars, preview } = answer;
  const counted = (value: unknown, most: number) =>
    isIntegerWithin(value, 0, Number.MAX_SAFE_INTEGER) ? Math.min(value, most) : 0;
  const { paragraph, limits } = adapter;
  return {
    mode:
      [...SCOPE_MODES, 'unsupported' as const, 'unplaced' as const].find((one) => one === mode) ?? 'draft',
    words: counted(words, 1_000_000),
    chars: counted(chars, 10_000_000),
    preview: typeof preview === 'string' ? preview.slice(0, 80) : '',
    hasSelection: answer.hasSelection === true,
    hasDraft: answer.hasDraft === true,
    canUndo: answer.canUndo === true,
    ...(answer.endsAtQuote === true && { endsAtQuote: true }),
    ...(limits !== '' && { paragraph, limits }),
  };
}
