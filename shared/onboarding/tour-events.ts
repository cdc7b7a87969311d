import { isOneOf } from '../checks.ts';

export const TOUR_STEP_IDS = Object.freeze([
  'spaces',
  'ask_website',
  'connect_tools',
  'music',
  'calendar',
] as const);
export type TourStepId = (typeof TOUR_STEP_IDS)[number];

const EVENTS = ['started', 'step_viewed', 'space_step_completed', 'skipped', 'completed'] as const;
const SOURCES = ['first_run', 'manual'] as const;

/** Who opened the tour: the first run or the person. */
export type TourSource = (typeof SOURCES)[number];

/** Something that happened on the guided tour. */
export interface TourEvent {
  readonly event: (typeof EVENTS)[number];
  readonly step: TourStepId | 'none';
  readonly source: TourSource;
}

export function isTourEvent(value: { readonly [Name in keyof TourEvent]: unknown }): value is TourEvent {
  const { event, step, source } = value;
  return isOneOf(event, EVENTS) && isOneOf(step, [...TOUR_STEP_IDS, 'none']) && isOneOf(source, SOURCES);
}
