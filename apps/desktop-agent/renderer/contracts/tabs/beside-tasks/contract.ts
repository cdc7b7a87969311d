/** Tasks beside pages, sign-in pauses, links and popovers. */
export interface TabsBesideTasksContract {
  features: {
    browserAskControl: AskControlFeature;
    browserAutoBrowseControl: AutoBrowseControlFeature;
  };
}

export interface AskPresentation {
  readonly toolbarVisible?: boolean;
  readonly available?: boolean;
  /** The chat is open, and the button closes it. */
  readonly visible?: boolean;
  readonly home?: boolean;
  readonly settings?: boolean;
  readonly authentication?: boolean;
  /** The introduction has not been seen yet. */
  readonly introduction?: boolean;
}

/** The toolbar's Ask button. `setHandler` gives what takes the handler away again. */
export interface AskControlFeature {
  /** What is left out stays, except `settings`. */
  setPresentation(presentation: AskPresentation): void;
  /** Only false holds the introduction back. */
  setGuidanceAllowed(allowed?: boolean): void;
  setIntroductionHandler(dismiss: () => unknown): void;
  setHandler(activate: () => unknown): () => void;
}

export type AutoBrowseState =
  'inactive' | 'listening' | 'paused' | 'transcribing' | 'processing' | 'handing-off' | 'completed' | 'error';

export interface AutoBrowsePresentation {
  readonly state?: AutoBrowseState;
  /** What went wrong. */
  readonly message?: string;
  /** How loud the user speaks, from 0 to 1. */
  readonly level?: number;
  readonly hidden?: boolean;
}

export type AutoBrowseButtons = Readonly<Partial<Record<'pause' | 'resume' | 'stop', () => unknown>>>;

/** The toolbar's control for browsing by voice. */
export interface AutoBrowseControlFeature {
  setPresentation(presentation: AutoBrowsePresentation): void;
  setHandler(toggle: () => unknown): () => void;
  setActionHandlers(actions?: AutoBrowseButtons): void;
}
