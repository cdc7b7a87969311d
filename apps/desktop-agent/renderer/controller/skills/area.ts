import type { None } from '../../contracts/pending.ts';
import type { ControllerArea } from '../page-parts.ts';

export type SkillsParts = None;

export const skillsArea: ControllerArea<SkillsParts> = {
  parts: {},
};
