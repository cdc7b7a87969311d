import type { EngineSession } from '../engine/connection.ts';
import type { OwnedEmitter } from '../engine/emitter.ts';
import { BLANK_PATH } from '../engine/frame-page-server.ts';
import type { State } from '../engine/state.ts';
import type {
  Frame,
  KeyRule,
  PageScript,
  PageView,
  ViewEvents,
  ViewOptions,
  ViewState,
} from '../types/index.ts';
import type { OwnWindow } from '../windows/window.ts';
import type { DocumentGate } from './document-gate.ts';
import type { Frames } from './frames.ts';
import type { Past } from './past.ts';
import type { Leaving, QuestionPosts } from './questions.ts';

/** What the parts of one view share. Window and page change when the view moves. */
export interface LiveView {
  readonly id: number;
  /** How the frame page calls it. */
  readonly key: string;
  readonly options: ViewOptions;
  readonly scripts: readonly PageScript[];
  readonly events: OwnedEmitter<ViewEvents>;
  readonly state: State<ViewState>;
  readonly frames: Frames;
  readonly view: PageView;
  readonly own: OwnWindow;
  /** The page's main session. */
  readonly session: EngineSession;
  readonly targetId: string;
  /** Only the shell knows of it. */
  readonly helper: boolean;
  /** Gives it the keyboard at once, also while that is lent. */
  takeKeyboard(): Promise<void>;
  /** Its page can be spoken to. */
  readonly ready: boolean;
  /** Sessions of the page and of its frames with a process of their own. */
  readonly documents: Set<EngineSession>;
  /** Marks the keys that are pressed again for it. */
  readonly pressedAgain: number;
  keyRules: readonly KeyRule[];
  /** How many have the page believe that it has the keyboard. What it tells of it is worth nothing then. */
  pretenders: number;
  /** The document that told last that it has the keyboard. */
  keyboardIn: Frame | undefined;
  /** The id of the view that counted as having it until this one told so; 0 without one. */
  keyboardFrom: number;
  /** When it was asked to take the keyboard, until it tells that it has. */
  calledAt: number;
  /** How often it was given the keyboard of a window that nobody is in, and was too busy to tell so. */
  tellsLate: number;
  /** When it lost the keyboard, by the clock that all pages share. */
  lostAt: number;
  /** The embedded document in which the person writes, or wrote when the page lost the keyboard. */
  writtenIn: Frame | undefined;
  /** Settles when that one has been asked to take the keyboard again, or needn't. */
  returning: Promise<void>;
  /** Its next document is on the way. Until that is there the engine holds back all that is said to the page. */
  awaitsDocument: boolean;
  /** There while the engine is asked for the page's history; events of the page wait for it. */
  historyKnown: Promise<void> | undefined;
  readonly gate: DocumentGate;
  readonly past: Past;
  readonly posts: QuestionPosts;
  readonly leaving: Leaving;
}

/** Address of the document that a view begins with; it tells which target a view became. */
export function firstAddress(key: string, document = 'about:blank'): string {
  return `${document}#view-${key}`;
}

const FIRST_ADDRESS = new RegExp(`^(about:blank|http://127\\.0\\.0\\.1:\\d+${BLANK_PATH})#view-\\d+$`);

export function isFirstAddress(url: string): boolean {
  return FIRST_ADDRESS.test(url);
}
