import type { AreaContract } from '../contracts/area-contract.ts';
import type { FormAssistanceSettings } from './form-assistance.ts';

export interface AutofillContract extends AreaContract {
  methods: {
    getFormAssistance(): FormAssistanceSettings;
    /** The settings after the change. */
    updateFormAssistance(patch: Partial<FormAssistanceSettings>): FormAssistanceSettings;
  };
}
