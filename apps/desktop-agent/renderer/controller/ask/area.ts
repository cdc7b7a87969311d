import type { None } from '../../contracts/pending.ts';
import type { ControllerArea } from '../page-parts.ts';

export type AskParts = None;

export const askArea: ControllerArea<AskParts> = {
  parts: {},
};
