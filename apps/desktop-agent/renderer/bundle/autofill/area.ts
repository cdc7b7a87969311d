import type { AutofillContract } from '../../contracts/autofill/contract.ts';
import { type BundleArea, stub } from '../core/bundle-area.tsx';

export const autofillArea: BundleArea<AutofillContract> = {
  features: {
    formAssistanceTask: stub,
  },
};
