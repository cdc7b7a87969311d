import type { TourEvent, TourSource, TourStepId } from '#shared/onboarding/contract.ts';
import type { PreferenceAdapter } from '../globals/preferences.ts';

export interface TourOptions {
  /** Keeps how a first-run tour ended. */
  readonly storage: PreferenceAdapter;
  isSidebarCollapsed(): boolean;
  /** For the time of the tour. */
  setSidebarCollapsed(collapsed: boolean): void;
  /** Opens the Spaces menu. False when it does not open. */
  openSurface(step: TourStepId): Promise<boolean>;
  closeTeachingSurfaces(): void;
  trackEvent(event: TourEvent): void;
  onExit?(exit: {
    readonly status: 'completed' | 'dismissed' | 'unavailable';
    readonly source: TourSource;
  }): void;
}

/** Leads through five places of the window. Every answer is false while no tour can be shown. */
export interface GuidedTour {
  /** Begins the tour as part of the first run, unless one has ended before. */
  initializeAfterSetup(): boolean;
  /** Begins the tour because the person asked. */
  open(): boolean;
  /** Hears that the person has switched to another Space. */
  completeSpaces(): boolean;
  /** Something that belongs to a step opened or closed: `spaces:popover`. */
  setExternalSurfaceOpen(key: `${TourStepId}:${string}`, isOpen: boolean): void;
  isOpen(): boolean;
  close(): void;
}

export interface OnboardingTourFeature {
  createController(options: TourOptions): GuidedTour;
}
