import type { AreaContract } from '../contracts/area-contract.ts';

export interface AutofillContract extends AreaContract {
  methods: {
    /** The switches of form assistance. Each counts only while `enabled` is on. */
    getFormAssistance(): { readonly enabled: boolean; readonly formFilling: boolean };
  };
}
