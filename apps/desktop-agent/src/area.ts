// What an area of the runtime is given, and what it may bring.
import type { WithService } from '#shared/areas.ts';
import type { RouteSlot } from './runtime/route-chain.ts';
import type { ProfileGround, RuntimeServices } from './runtime/services.ts';
import type { ActionExecutors } from './turns/executors/action-executor.ts';
import type { TurnAreas } from './turns/turn-areas.ts';

/** The ground that every area stands on. Only `area.ts` sees all of it: it hands its modules what they need. */
export interface Runtime extends ProfileGround {
  /** Also what is made of the areas, such as the core of turns. To be asked when work is done, never in `create`. */
  readonly services: () => RuntimeServices;
}

/**
 * What the `create` of an `area.ts` gives. It runs when the profile is opened, while the user waits, so it only
 * puts things together.
 */
export type RuntimeArea<Service = undefined> = AreaParts & WithService<Service>;

export interface AreaParts {
  readonly routes?: readonly RouteSlot[];
  /** What it does for turns. Each member comes from exactly one area. */
  readonly turn?: Partial<TurnAreas>;
  /** The actions of the catalog that it carries out. */
  readonly executors?: ActionExecutors;
  /** Runs in the background once the profile is open, and its failure is its own. `onStop` ends what it begins. */
  readonly start?: () => unknown;
}
