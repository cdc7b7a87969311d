import type { None } from '../../contracts/pending.ts';
import type { ControllerArea } from '../page-parts.ts';

export type PasswordsParts = None;

export const passwordsArea: ControllerArea<PasswordsParts> = {
  parts: {},
};
