import type { None } from '../../contracts/pending.ts';
import type { ControllerArea } from '../page-parts.ts';

export type JobsParts = None;

export const jobsArea: ControllerArea<JobsParts> = {
  parts: {},
};
