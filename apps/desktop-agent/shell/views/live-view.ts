import type { EngineSession } from '../engine/connection.ts';
import type { OwnedEmitter } from '../engine/emitter.ts';
import type { State } from '../engine/state.ts';
import type { KeyRule, PageScript, PageView, ViewEvents, ViewOptions, ViewState } from '../types/index.ts';
import type { OwnWindow } from '../windows/window.ts';
import type { Frames } from './frames.ts';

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
  /** Sessions of the page and of its frames with a process of their own. */
  readonly documents: Set<EngineSession>;
  keyRules: readonly KeyRule[];
}

/** Address of the document that a view begins with; it tells which target a view became. */
export function firstAddress(key: string): string {
  return `about:blank#view-${key}`;
}

export function isFirstAddress(url: string): boolean {
  return /^about:blank#view-\d+$/.test(url);
}
