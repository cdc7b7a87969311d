import type { UpdaterState } from '#shared/installation/contract.ts';

/** The application as the system has it installed. */
export interface InstalledApplication {
  /** Whether this is a first installation, which every runtime is told when it starts. */
  directInstallationConfirmed(): boolean;
  updaterState(): UpdaterState;
}
