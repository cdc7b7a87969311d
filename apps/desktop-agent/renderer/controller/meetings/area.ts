import type { None } from '../../contracts/pending.ts';
import type { ControllerArea } from '../page-parts.ts';

export type MeetingsParts = None;

export const meetingsArea: ControllerArea<MeetingsParts> = {
  parts: {},
};
