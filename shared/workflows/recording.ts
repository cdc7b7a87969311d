// What somebody showed in the browser, and what came of repeating it.
import type { RecordedControl } from '../catalog/recorded-control.ts';
import type { RiskLevel } from '../risk-levels.ts';
import type { WorkflowSubmission } from './definition.ts';
import type { RecordedBeside } from './tell-apart.in-page.ts';
import type { TextChange } from './text-change.ts';
import type { TextFormat } from './text-formats.in-page.ts';

export const RECORDED_ACTIONS = ['goto', 'click', 'fill', 'select', 'check', 'press', 'drag'] as const;
export type RecordedAction = (typeof RECORDED_ACTIONS)[number];

/**
 * Keys that may be held during a click, as in a list of which several entries are chosen. The second is Ctrl,
 * or Command on a Mac.
 */
export const HELD_KEYS = ['Shift', 'ControlOrMeta'] as const;
export type HeldKey = (typeof HELD_KEYS)[number];

/** The longest text typed into one field that is recorded. A longer one isn't cut: the recording is refused. */
export const LONGEST_RECORDED_TEXT = 50_000;

export interface WorkflowRecording {
  /** 3 when a step has a scope, 2 when one has a list of selectors, else 1. */
  readonly version: number;
  /** Empty when it began on no web page. */
  readonly startUrl: string;
  readonly endUrl?: string;
  /** The runtime sets it: the host's recording has none. */
  readonly risk?: RiskLevel;
  /** It used a result that was already on the page, in place of the action that creates it. */
  readonly requiresRerecord?: true;
  /** A password, code or the like was typed, which isn't kept. */
  readonly leavesOutSecrets?: true;
  readonly steps: readonly RecordedStep[];
}

/** One element of a page, described in several ways so that it is found again after the page has changed. */
export interface RecordedTarget {
  /** The best of `selectors`; old recordings have only this one. */
  readonly selector?: string;
  readonly selectors?: readonly string[];
  /** The address of the page or frame that held it. */
  readonly pageUrl?: string;
  /** The selector of the frame that it stood in. An editor's frame seldom has an address of its own. */
  readonly frame?: string;
  readonly role?: string;
  readonly label?: string;
  readonly scope?: RecordedScope;
  /** Of a control that others look the same as. */
  readonly beside?: RecordedBeside;
  readonly control?: RecordedControl;
  /**
   * Of the ends of a drag, and of a click on what is no control of the browser's own: where the pointer was, in
   * fractions of the element's width and height.
   */
  readonly position?: { readonly x: number; readonly y: number };
}

/** The list item, row, article or field set around an element. */
export interface RecordedScope {
  readonly selectors?: readonly string[];
  readonly role?: string;
  readonly label?: string;
}

export interface RecordedStep extends RecordedTarget {
  readonly action: RecordedAction;
  /** Once a second tab has been opened: 0 for the first, and on in the order in which they were opened. */
  readonly tab?: number;
  /** Of a `goto`, which has nothing else. */
  readonly url?: string;
  readonly value?: string;
  /** Of a text that stood there before, and was only changed. */
  readonly change?: TextChange;
  /** Of a list in which several entries were chosen. */
  readonly values?: readonly string[];
  /** Of a list: what was chosen, in its words. A site may give the values to others. */
  readonly options?: readonly string[];
  /** Of a text in an editor. */
  readonly formats?: readonly TextFormat[];
  /** How a box stands afterwards, and so does a switch or a menu that was clicked. */
  readonly checked?: boolean;
  readonly key?: string;
  /** Of a double click. */
  readonly twice?: true;
  /** Of a click, also of one on a box. */
  readonly held?: readonly HeldKey[];
  /** Of Enter that left the text in its field and led to another one, as between the paragraphs of some editors. */
  readonly nextLine?: true;
  /** Of Enter with which its field was left at once. Many of those save what stands in them however they are left. */
  readonly leaves?: true;
  /** Where a drag ends. */
  readonly destination?: RecordedTarget;
  /** These come from the recorder and are never stored. A sensitive step has no value. */
  readonly sensitive?: true;
  readonly recordedAt?: number;
  /** What stood in the field of a longer text before, or in a list in which the keyboard chose. */
  readonly was?: string;
  /** Enter left nothing in the field. */
  readonly emptied?: true;
  /**
   * The step is taken back: the browser refused to send the form, as something was missing in it, or an arrow key has
   * only led to another entry of a list.
   */
  readonly refused?: true;
  /** Enter took it from the suggestions under a field. */
  readonly suggested?: true;
  /** The click only opened or closed something on the page. */
  readonly unfolds?: true | undefined;
  /** Of a `goto`: the document stayed, and only its address became another one. */
  readonly withinPage?: true;
}

/** A replay whose outcome the page proved. */
export interface RecordedReplayResult {
  readonly needsLogin?: undefined;
  readonly url: string;
  readonly title: string;
  /** False when it stopped before a step that needs the user's approval, or at one that it could not do. */
  readonly completed: boolean;
  /** Why it could not do the steps that are left out, for the user. */
  readonly obstacle?: string | undefined;
  readonly stepCount: number;
  readonly skippedStepCount: number;
  readonly adaptiveStepCount: number;
  readonly adaptiveAttemptCount: number;
  readonly repairSaved: boolean;
  readonly answer: string;
  readonly evidence: string;
  readonly confidence: number;
  readonly visibleText: string;
  readonly workflowSubmission: SubmissionReply | null;
}

/** A replay that met a sign-in page, and left it to the user. */
export interface RecordedLoginHandoff {
  readonly needsLogin: true;
  readonly needsUserInput: true;
  readonly reason: 'browser_login_required';
  readonly loginService: string;
  readonly url: string;
  readonly title: string;
  readonly stepIndex?: number;
  readonly executedStepCount?: number;
  readonly skippedStepCount?: number;
  readonly message: string;
}

export type WorkflowReplay = RecordedReplayResult | RecordedLoginHandoff;

export type SubmissionReply =
  | { readonly submitted: true; readonly created?: boolean; readonly submission: Partial<WorkflowSubmission> }
  | { readonly submitted: false; readonly reason: string };
