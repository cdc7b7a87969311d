import type { None } from '../../contracts/pending.ts';
import type { ControllerArea } from '../page-parts.ts';

export type PrivacyParts = None;

export const privacyArea: ControllerArea<PrivacyParts> = {
  parts: {},
};
