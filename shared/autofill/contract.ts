import type { AreaContract } from '../contracts/area-contract.ts';
import type { FormAssistanceSettings } from './form-assistance.ts';
import type { PersonalDetails } from './personal-details-fields.ts';

export interface AutofillContract extends AreaContract {
  methods: {
    getFormAssistance(): FormAssistanceSettings;
    /** The settings after the change. */
    updateFormAssistance(patch: Partial<FormAssistanceSettings>): FormAssistanceSettings;
    /** What the person has saved for website forms. */
    getPersonalDetails(): PersonalDetails;
    /** The details as they were saved. Fails with words for the person. */
    savePersonalDetails(details: PersonalDetails): PersonalDetails;
  };
}
