import type { PasswordsContract } from '../../contracts/passwords/contract.ts';
import type { BundleArea } from '../core/bundle-area.tsx';

export const passwordsArea: BundleArea<PasswordsContract> = {
  features: {},
};
