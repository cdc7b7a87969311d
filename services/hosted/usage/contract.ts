import type { BilledTask } from './billing.ts';

export type { BilledTask };

export interface Usage {
  readonly billedTasks: readonly BilledTask[];
}
