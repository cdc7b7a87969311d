import type {
  OnboardingImportResult,
  OnboardingImportSelection,
  OnboardingImportStatus,
} from '../browser-import/onboarding-import.ts';
import type { PreferenceAdapter } from '../globals/preferences.ts';

export type FirstRunEnd = 'completed' | 'dismissed';

/** A first task that the guide offers. */
export interface Starter {
  readonly command: string;
  /** A short word for its kind. */
  readonly label: string;
  readonly title: string;
  /** Fills the command box. */
  readonly default?: boolean;
}

export interface FirstRunServices {
  /** Whether the browser is signed in to Google. */
  checkConnection?(): Promise<boolean>;
  /** Opens Google's sign-in window. */
  startConnection?(): Promise<boolean>;
  loadImport?(): Promise<OnboardingImportStatus>;
  startImport?(selection: OnboardingImportSelection): Promise<OnboardingImportResult>;
}

export interface OnboardingOptions extends FirstRunServices {
  /** Without it the guide is the first screen. */
  readonly welcomeRoot?: HTMLElement | null;
  readonly welcomeContinueButton?: HTMLElement | null;
  readonly starters?: readonly Starter[];
  readonly requiresConnection?: boolean;
  readonly requiresImport?: boolean;
  /** The guide ends after its import step. */
  readonly finishAfterImport?: boolean;
  readonly storage: PreferenceAdapter;
  onOpen?(): void;
  /** Without a state the first run is still to be done. */
  onClose?(state?: FirstRunEnd): void;
  /** False when Home could not be shown. */
  onWelcomeComplete?(finish?: {
    readonly skipGuidedTour: boolean;
    readonly hasBackgroundSetup: boolean;
  }): Promise<boolean>;
  startTask?(command: string): Promise<unknown>;
  onFirstRunFinished?(): void;
}

/** Decides whether somebody is new here, and leads them in. */
export interface OnboardingController {
  /** False when the first run is over. */
  initialize(): boolean;
  open(): void;
  /** Straight to the guide. */
  openImport(): void;
  /** Takes it away without an end: it comes back with the next start of the page. */
  close(): void;
  /** Google's sign-in is done. False when nothing waits for it. */
  completeConnection(): boolean;
}

export interface OnboardingGlobal {
  createOnboardingController(options: OnboardingOptions): OnboardingController;
}

export interface OnboardingGuideProperties extends FirstRunServices {
  readonly requiresConnection: boolean;
  readonly requiresImport: boolean;
  readonly starters: readonly Starter[];
  onClose(): void;
  /** With it the guide ends after its import step. */
  onComplete?: (() => void) | undefined;
  startTask(command: string): Promise<unknown>;
}

export interface OnboardingGuideFeature {
  open(properties: OnboardingGuideProperties): void;
  completeConnection(): boolean;
  close(): void;
  dispose(): void;
}
