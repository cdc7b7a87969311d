import type { JsonRecord } from '#shared/checks.ts';
import type { FieldRect, WritingFieldMetadata } from '#shared/writing/editor.ts';
import type { WritingPanelNotices } from '#shared/writing/panel.ts';
import type { Bounds, PageView, Sender } from '#shell/types/index.ts';
import type { EditorSession, WritingEditorAdapter, WritingSender } from '../contract.ts';
import type { FieldCheckDecision } from '../policy/writing-policy.ts';
import type { PlacementSide } from './placement.ts';

/** One opening of the panel. Whoever waits holds on to the record, and asks afterwards whether it is still the open one. */
export interface WritingPanelSession extends EditorSession {
  readonly adapter: WritingEditorAdapter;
  readonly field: WritingFieldMetadata;
  /** In the page's own pixels. */
  rect: FieldRect;
  /** The composer's task is private. */
  readonly private?: boolean;
  /** What the panel was opened under. */
  readonly opened: FieldCheckDecision;
  side?: PlacementSide;
  /** What the card wants, as its page last said. */
  height: number;
  /** The card is there, so that it can be typed into. */
  readonly drawn: PromiseWithResolvers<void>;
  running: boolean;
  /** The editor's answer once the new text goes in. */
  applied?: Promise<JsonRecord> | undefined;
  /** The same when it goes out again. */
  undone?: Promise<JsonRecord> | undefined;
  /** The person has gone to another tab while it ran. What came of it is shown when they are back. */
  away: boolean;
  /** The one recording that was opened for a spoken instruction. */
  recording?: { readonly id: string; readonly expires: number } | undefined;
}

/** Windows, tabs and views, as far as the panel needs them. */
export interface WritingPanelHost {
  isPanelSender(sender: Pick<Sender, 'view' | 'frame'>): boolean;
  isPanel(view: PageView): boolean;
  /** Of the panel's view, while there is one. */
  panelViewId(): number | undefined;
  /** Where the page lies in the current window; undefined while that shows another one. */
  pageBounds(view: PageView): Bounds | undefined;
  /** The website on screen in the current window. */
  activePage(): PageView | undefined;
  /** Makes the view ahead of time, since the first one takes a moment. */
  prepare(): void;
  showPanel(bounds: Bounds): void;
  /** `keyboardTo` gets the keyboard, after the `work` that it is at. Without it, the keyboard only leaves the panel. */
  hidePanel(keyboardTo?: PageView, work?: Promise<unknown>): void;
  /** What is typed meanwhile waits until the card is `drawn`, and goes back to its own page when that fails. */
  focusPanel(drawn: Promise<void>): Promise<void>;
  /** From the panel, which stays. Whoever has taken the keyboard elsewhere keeps it. */
  returnKeyboard(to: PageView): void;
  tell<Name extends keyof WritingPanelNotices>(name: Name, notice?: WritingPanelNotices[Name]): void;
}

/** The owner of the session's text, as the policy judges it. */
export function senderOf(session: WritingPanelSession): WritingSender {
  const { view, frame = view.mainFrame, adapter } = session;
  const isComposer = adapter.kind === 'composer';
  return { view, frame, ...(isComposer && { composer: { private: session.private === true } }) };
}
