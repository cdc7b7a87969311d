import type { None } from '../../contracts/pending.ts';
import { feature } from '../feature.ts';
import type { ControllerArea } from '../page-parts.ts';

export type AutofillParts = None;

export const autofillArea: ControllerArea<AutofillParts> = {
  parts: {},
  localAgents: () => ({ formAssistance: ({ execution }) => feature('formAssistanceTask').turn(execution) }),
};
