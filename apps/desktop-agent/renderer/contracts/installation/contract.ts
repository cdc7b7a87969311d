import type { None } from '../pending.ts';

/** Updates and the default browser. */
export interface InstallationContract {
  features: None;
}
