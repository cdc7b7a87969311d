import type { None } from '../../contracts/pending.ts';
import { feature } from '../feature.ts';
import type { ControllerArea } from '../page-parts.ts';

export type WritingParts = None;

export const writingArea: ControllerArea<WritingParts> = {
  parts: {},
  localAgents: () => ({ writing: ({ execution }) => feature('writingAgentTask').turn(execution) }),
};
