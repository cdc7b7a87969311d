import { feature } from '../feature.ts';
import type { ControllerArea } from '../page-parts.ts';

export const autofillArea: ControllerArea = {
  localAgents: () => ({ formAssistance: ({ execution }) => feature('formAssistanceTask').turn(execution) }),
};
