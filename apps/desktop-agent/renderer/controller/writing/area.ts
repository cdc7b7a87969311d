import type { None } from '../../contracts/pending.ts';
import type { ControllerArea } from '../page-parts.ts';

export type WritingParts = None;

export const writingArea: ControllerArea<WritingParts> = {
  parts: {},
};
