import type { Off } from './events.ts';

/**
 * One running application for each data folder. Taken before the engine starts; released when the process ends,
 * however it ends.
 */
export type TakeInstanceLock = (options: InstanceLockOptions) => Promise<InstanceLock | undefined>;

export interface InstanceLockOptions {
  readonly folder: string;
  /** Handed to the instance that runs already; then there is no lock. */
  readonly launch: Launch;
}

export interface InstanceLock {
  /**
   * Launches that came before anyone listened are kept for the first listener. One that is answered with `later`
   * comes again, until somebody takes it or the application is gone and it takes its place.
   */
  onLaunch(listener: (launch: Launch) => 'taken' | 'later'): Off;
  /** For an application that quits: later launches wait until it is gone and then take its place. */
  turnAway(): void;
  release(): Promise<void>;
}

export interface Launch {
  readonly arguments: readonly string[];
  readonly workingFolder: string;
  /** Whatever the launching side wants to tell, as plain JSON. */
  readonly data: Readonly<Record<string, unknown>>;
}
