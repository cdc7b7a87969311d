import type { AreaContract, Done } from '../contracts/area-contract.ts';

export interface SettingsContract extends AreaContract {
  methods: {
    openFeedback(): Done;
    consumePendingTaskFeedback(): { readonly description?: string } | null;
  };
}
