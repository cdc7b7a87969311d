import type { PendingFeature } from '../pending.ts';

/** Personal details for forms. */
export interface AutofillContract {
  features: {
    formAssistanceTask: PendingFeature;
  };
}
