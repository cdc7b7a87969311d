import type { None } from '../../contracts/pending.ts';
import type { ControllerArea } from '../page-parts.ts';

export type PublishingParts = None;

export const publishingArea: ControllerArea<PublishingParts> = {
  parts: {},
};
