export const TOUR_STEP_IDS = Object.freeze([
  'spaces',
  'ask_website',
  'connect_tools',
  'music',
  'calendar',
] as const);
export type TourStepId = (typeof TOUR_STEP_IDS)[number];

export const TOUR_EVENTS = [
  'started',
  'step_viewed',
  'space_step_completed',
  'skipped',
  'completed',
] as const;
export const TOUR_SOURCES = ['first_run', 'manual'] as const;

/** Who opened the tour: the first run or the person. */
export type TourSource = (typeof TOUR_SOURCES)[number];

/** Something that happened on the guided tour. */
export interface TourEvent {
  readonly event: (typeof TOUR_EVENTS)[number];
  readonly step: TourStepId | 'none';
  readonly source: TourSource;
}
