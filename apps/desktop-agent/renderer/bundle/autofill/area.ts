import type { AutofillContract } from '../../contracts/autofill/contract.ts';
import type { BundleArea } from '../core/bundle-area.tsx';
import { createGuidingAgentTask, offerSettingsPanel } from '../skills/contract.ts';
import { AutofillSignInPanel } from './autofill-sign-in-panel.tsx';

export const autofillArea: BundleArea<AutofillContract> = {
  features: {
    formAssistanceTask: () =>
      createGuidingAgentTask({
        action: 'form_assistance',
        panel: { formAssistance: true },
        text: 'Use the settings on this page to fill forms, use saved passwords, and control automatic sign-in. Form and password filling are on by default. Automatic sign-in is off until you enable it. Device confirmation still applies to saved passwords.',
      }),
  },
  start: () => offerSettingsPanel('formAssistance', AutofillSignInPanel),
};
