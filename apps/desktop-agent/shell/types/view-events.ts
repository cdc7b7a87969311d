import type { Frame } from './frame.ts';
import type { Point } from './geometry.ts';
import type { KeyPress } from './input.ts';
import type { LoadFailure } from './navigation.ts';
import type { FindResult } from './view.ts';

/**
 * A page's life. For one navigation of the main frame they come in this order: `navigation-started`,
 * `loading` true, any `redirected`, then `committed`, `dom-ready`, `loaded` or else `load-failed`, and last
 * `loading` false. `mainFrame` tells the page's own navigations from those of its sub-frames.
 */
export interface ViewEvents {
  'navigation-started': NavigationStart;
  redirected: { readonly url: string; readonly from: string; readonly mainFrame: boolean };
  /** A document is being asked for: after the start of its navigation, and again after each redirect. */
  'document-requested': { readonly url: string; readonly method: string; readonly mainFrame: boolean };
  /** The request for the main document has left the machine. One that was held back never does. */
  'document-request-sent': undefined;
  committed: Commit;
  /** The address changed within the same document. */
  'navigated-in-page': { readonly url: string; readonly mainFrame: boolean; readonly frame: Frame };
  /** The view has moved, or gone within what it brought along: the pages before and after this one are others. */
  history: undefined;
  /** An embedded document has gone on, or back: the page is at another place in the history. */
  'embedded-went-on': undefined;
  /** Back or Forward is about to lead to this place in the history. */
  stepping: number;
  'dom-ready': { readonly frame: Frame; readonly mainFrame: boolean };
  loaded: { readonly frame: Frame; readonly mainFrame: boolean };
  'load-failed': LoadFailure & { readonly mainFrame: boolean };
  /** The main frame began or stopped loading, whatever came of it. */
  loading: boolean;
  title: string;
  icons: readonly string[];
  audible: boolean;
  console: ConsoleLine;
  /** `reason` is the engine's own word, such as `oom` or `killed`. `load` or `reload` revives the page. */
  crashed: { readonly reason: string; readonly exitCode: number };
  unresponsive: undefined;
  responsive: undefined;
  focus: undefined;
  blur: undefined;
  /** A key, a button or a finger really went down or up over the page. No script can bring that about. */
  pressed: undefined;
  /** Every key press that the page would get, before it gets it. */
  key: KeyPress;
  /** The person asked the page for another zoom, with the wheel or by pinching. */
  'zoom-requested': 'in' | 'out';
  /** The person pressed a button at the side of the mouse, and the page has no use for it. */
  'step-requested': 'back' | 'forward';
  'context-menu': ContextMenuRequest;
  /** The address of the link under the pointer; empty when it left. */
  'link-hovered': string;
  /** The page wanted to go to an address that is another program's, such as `mailto:`. It stays where it is. */
  'outside-link': { readonly url: string; readonly frame: Frame };
  'found-in-page': FindResult;
  'developer-tools': boolean;
  /** The page closed itself; the view stays until the host closes it. */
  'close-requested': undefined;
  closed: undefined;
}

export interface NavigationStart {
  readonly url: string;
  readonly mainFrame: boolean;
  readonly frame: Frame;
  readonly reload: boolean;
  /** Back or Forward leads to a document that was left. */
  readonly returning: boolean;
  /** To another place in the same document, or a state that a script pushes. */
  readonly inPage: boolean;
  /** The new document is there, and may have sent messages: these don't wait for the news of what led to it. */
  readonly arrived: boolean;
}

export interface Commit {
  readonly url: string;
  readonly mainFrame: boolean;
  readonly frame: Frame;
  /** 0 for documents that did not come over HTTP. */
  readonly httpStatus: number;
}

export interface ConsoleLine {
  readonly level: 'debug' | 'info' | 'warning' | 'error';
  readonly message: string;
  readonly url: string;
  readonly line: number;
}

/** What was under the pointer when the person asked for a menu. Empty texts where there was nothing. */
export interface ContextMenuRequest extends Point {
  readonly frame: Frame;
  readonly byKey: boolean;
  readonly linkUrl: string;
  readonly selectionText: string;
  readonly editable: boolean;
  readonly editFlags: {
    readonly canUndo: boolean;
    readonly canRedo: boolean;
    readonly canCut: boolean;
    readonly canCopy: boolean;
    readonly canPaste: boolean;
    readonly canEditRichly: boolean;
    readonly canDelete: boolean;
    readonly canSelectAll: boolean;
  };
  readonly misspelledWord: string;
  readonly dictionarySuggestions: readonly string[];
  readonly mediaType: 'none' | 'image' | 'audio' | 'video';
  readonly sourceUrl: string;
  readonly suggestedFilename: string;
  readonly mediaFlags: {
    readonly isPaused: boolean;
    readonly hasAudio: boolean;
    readonly isMuted: boolean;
    readonly canLoop: boolean;
    readonly isLooping: boolean;
    readonly canShowPictureInPicture: boolean;
    readonly isShowingPictureInPicture: boolean;
    readonly canSave: boolean;
  };
}
