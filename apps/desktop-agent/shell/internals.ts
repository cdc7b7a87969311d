import type { EngineConnection, EngineSession } from './engine/connection.ts';
import type { KeyboardLoan } from './pages/keys.in-page.ts';
import type {
  Frame,
  HeaderList,
  KeyPress,
  KeyRule,
  Off,
  PageScript,
  PageView,
  ShellOptions,
  ShellWindow,
} from './types/index.ts';
import type { LentKeyboard } from './views/stray-keys.ts';

/**
 * What the areas of the shell share among themselves; nothing outside this folder sees it.
 *
 * `engine/`, `windows/`, `views/` and `pages/` build it up: the engine's process, native windows, page views, and
 * what runs in pages. `partitions/`, `system/` and `automation/` stand on it: what pages send and store, what the
 * desktop offers, and the endpoint for page automation. Each of them is a factory `createX(internals)`.
 */
export interface Internals {
  readonly options: ShellOptions;
  readonly engine: EngineAccess;
  readonly sessions: PageSessions;
  readonly framePages: FramePages;
  readonly keys: SharedKeys;
  /** The answer to a question that our own scripts keep a page waiting with; undefined for every other text. */
  readonly takeQuestion: (text: string) => Promise<string> | undefined;
}

/** The connection to the engine. That comes and goes, so ask for it when it is needed. */
export interface EngineAccess {
  /** Fails with `gone` while no engine runs. */
  readonly connection: EngineConnection;
  /** An empty document on the loopback interface, served by the shell itself. */
  readonly localBlankPage: string;
  /** Runs after every start of the engine, before the first window. */
  onStart(step: (connection: EngineConnection) => Promise<void> | void): Off;
  /** Runs when the engine is lost or about to be closed. */
  onEnd(step: () => Promise<void> | void): Off;
}

/** The sessions of everything that runs page code: documents, frames with a process of their own, workers. */
export interface PageSessions {
  /** Runs for every new one while it still waits for its first script; keep it short, the page waits. */
  prepare(step: (page: PageSession) => Promise<void> | void): Off;
  /** The view that a frame, or the target id of a worker or frame, belongs to. */
  find(frameOrTargetId: string): { readonly view: PageView; readonly frame: Frame | undefined } | undefined;
  /**
   * True for a page that another page opened and that is no view yet. It must get an empty document in place of the
   * one that it asks for, and will ask again.
   */
  postponeDocument(frameId: string, url: string): boolean;
  /** The gate of the view whose page has this target id. */
  gate(targetId: string): PageGate | undefined;
  session(view: PageView): EngineSession;
  /** From now on the view's page is made to believe that it has the keyboard. */
  focusPretended(view: PageView): void;
  /** Tells that a program presses the links of the view's page, until what it returns is called. */
  drive(view: PageView): () => void;
  /** Waits while something that the person has typed is on its way from one view of the window to another. */
  untilTyped(view: PageView, limitMs: number): Promise<void>;
  /** Gives the view the keyboard for automation, and not for the person. */
  takeKeyboard(view: PageView): Promise<void>;
  /** Whether a dialog or menu has the keyboard of the view's window. Behind it no view gets that. */
  isBehindPanel(view: PageView): boolean;
  /** Keeps every key but the loan's from the view's documents, until the keyboard is given back. */
  catchStrayKeys(view: PageView, owner: PageView, loan: KeyboardLoan): Promise<LentKeyboard>;
  /**
   * Has the view take the next press of this key for automation's, where nobody types: as the person's it could be a
   * shortcut. To be called again without the key once it has been pressed.
   */
  awaitKey(view: PageView, key?: string): Promise<void>;
  /** While the person is in another window: the view that has the keyboard of this one's when they come back. */
  heir(view: PageView): Promise<PageView | undefined>;
  /** While no view tells that it has the keyboard, as when the person is in another application: where they were last. */
  leftView(view: PageView): Promise<PageView | undefined>;
  /** Gives the keyboard to the heir, unless the person has come back and gone on elsewhere in the window. */
  leaveKeyboardTo(view: PageView): Promise<void>;
  /**
   * Works in some document of the partition: a living view's, else that of a hidden view made for the purpose. Begins
   * anew when the document goes meanwhile.
   */
  inPartition<Result>(partition: string, work: (page: EngineSession) => Promise<Result>): Promise<Result>;
  /** A hidden view that only the shell knows of; whoever opens it closes it. */
  openHelper(partition: string): Promise<PageView>;
  /** Scripts that every view created from now on gets, by partition. */
  addPartitionScript(partition: string, script: PageScript): Off;
}

/** Has its say on every document that is to take the place of a page's. */
export interface PageGate {
  /** Waits for the person when the page objects; false leaves the page as it is. */
  mayAsk(document: { readonly url: string; readonly redirected: boolean }): Promise<boolean>;
  /** Whether it must also see the answer of an address before that becomes a document. */
  judgesAnswer(url: string): boolean;
  /** Undefined when nothing speaks against the answer. */
  judge(answer: DocumentAnswer): Promise<'refused' | undefined>;
}

export interface DocumentAnswer {
  readonly url: string;
  readonly status: number;
  readonly headers: HeaderList;
}

export interface PageSession {
  readonly session: EngineSession;
  readonly view: PageView;
  readonly kind: 'page' | 'frame' | 'worker' | 'service-worker';
}

/** The documents that hold the views of a window. They are the application's own and may use what pages may not. */
export interface FramePages {
  /** A document that is there now, preferably of the focused window. Fails with `gone` without any window. */
  any(window?: ShellWindow): FramePage;
  /** A view asks for a permission; the one answerer gives the answer when it is known. */
  answerPermission(answer: (request: ElementPermission) => boolean | Promise<boolean>): Off;
}

export interface FramePage {
  readonly window: ShellWindow;
  readonly session: EngineSession;
  /** Before a dialog opens that a key has asked for: call what it gives once the dialog is there. It gets what was typed. */
  receiveTyping(): Promise<() => Promise<void>>;
  /** For a dialog or menu: no automation gets the window's keyboard until what it gives is called. */
  keepKeyboard(): () => void;
  /** Before a menu opens: waits until what was typed is where it was meant. The choice would take it along. */
  untilTyped(): Promise<void>;
  /** Before a dialog opens that comes by itself: waits while somebody is in the middle of a word. */
  whenNobodyWrites(signal?: AbortSignal): Promise<boolean>;
  /** The view that the person is being brought to, or has been since then: it may not get the keyboard before. */
  receiver(since?: number): PageView | undefined;
  /** The keys that lead from the pages on screen to another. */
  leadingKeys(): readonly KeyRule[];
  /** Calls a self-contained function in the document, as a user gesture. Its value must be plain JSON. */
  call<Args extends unknown[], Result>(
    script: (...args: Args) => Result,
    ...args: Args
  ): Promise<Awaited<Result>>;
}

/** A permission of a page's element, in the engine's own words. */
export interface ElementPermission {
  readonly view: PageView;
  readonly permission: string;
  readonly url: string;
}

/** Keys for the whole application, such as menu accelerators. Rules of a view go before them. */
export interface SharedKeys {
  setRules(rules: readonly KeyRule[], pressed: (press: KeyPress, window: ShellWindow) => void): Promise<void>;
}
