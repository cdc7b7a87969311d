import type { PasswordsContract } from '../../contracts/passwords/contract.ts';
import type { BundleArea } from '../core/bundle-area.tsx';
import { createPasswordButton } from './password-button.tsx';

export const passwordsArea: BundleArea<PasswordsContract> = {
  features: { passwordButton: createPasswordButton },
};
