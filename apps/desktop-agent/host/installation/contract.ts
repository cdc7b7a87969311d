import type { UpdaterState } from '#shared/installation/contract.ts';

/** The application as the system has it installed. */
export interface InstalledApplication {
  /** Told to every runtime that starts. */
  directInstallationConfirmed(): boolean;
  updaterState(): UpdaterState;
}
