import type { Off } from './events.ts';
import type { Size } from './geometry.ts';
import type { PageView, ViewOptions } from './view.ts';
import type { WindowOptions } from './window.ts';

/** What a page asks and only the host can answer. Each question has one answerer at most. */
export interface ViewQuestions {
  /** The page wants another window. Refused while nobody answers. */
  answerWindowOpen(answer: (request: WindowOpenRequest) => WindowOpenAnswer | Promise<WindowOpenAnswer>): Off;
  /** `alert`, `confirm` and `prompt`; the page stands still meanwhile. Closed unanswered while nobody answers. */
  answerDialog(answer: (dialog: PageDialog) => PageDialogAnswer | Promise<PageDialogAnswer>): Off;
  /**
   * Before a page is left that wants a confirmation, and before a link in it is followed; no script can be called in the
   * page then. It is left while nobody answers, and without asking when the view is closed; `askToLeave` puts the
   * question beforehand.
   */
  answerLeave(answer: (reason: LeaveReason) => 'leave' | 'stay' | Promise<'leave' | 'stay'>): Off;
  /**
   * Before the person closes the page: false when it objects and `answerLeave` says to stay. As when it is left in
   * another way, only a page that was used may object. One that doesn't answer within a second can't keep itself open.
   */
  askToLeave(): Promise<boolean>;
  /** Whether the page would want that confirmation, or does not say so in time. The person is not asked. */
  objectsToLeaving(options?: {
    /** Leaves out the pages that `askToLeave` wouldn't ask about. */
    readonly toPerson?: boolean;
  }): Promise<boolean>;
}

/** Why it is asked whether a page may be left. `driven-link`: a link pressed by a program that drives the page. */
export type LeaveReason = 'objection' | 'link' | 'driven-link';

export interface WindowOpenRequest {
  readonly url: string;
  /** As clicked or asked for: `new-window` also stands for pop-ups that ask for a size. */
  readonly disposition: 'foreground-tab' | 'background-tab' | 'new-window';
  readonly frameName: string;
  /** A script asked for a small window, as sign-ins do; it usually wants to speak with its opener. */
  readonly popup: boolean;
  /** What a pop-up asked for. */
  readonly size: Size | undefined;
  /** The person is in the middle of a text, and has asked for nothing. */
  readonly whileWriting?: boolean;
}

/**
 * `adopt` makes the new page a view, `window` a window of its own. Either is in the opener's partition, whatever the
 * options say, and comes with the referrer. Only a view in the opener's own window can speak with its opener and
 * gets a form's POST; elsewhere the address is loaded anew.
 */
export type WindowOpenAnswer =
  | { readonly action: 'deny' }
  | {
      readonly action: 'adopt';
      readonly options: ViewOptions;
      /** The view exists; its first address has not been loaded yet. */
      readonly created: (view: PageView) => void;
    }
  | {
      readonly action: 'window';
      readonly options: WindowOptions;
      readonly created: (view: PageView) => void;
    };

export interface PageDialog {
  readonly kind: 'alert' | 'confirm' | 'prompt';
  readonly message: string;
  readonly defaultText: string;
  /** Address of the document that asks. */
  readonly url: string;
  /** Aborted when it is over: answered by anybody, or gone with its document. No answer counts after that. */
  readonly closed: AbortSignal;
}

export interface PageDialogAnswer {
  readonly accept: boolean;
  readonly text?: string;
}
