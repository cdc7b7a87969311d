/*
 * Plugs the window buttons into the page's start, passing on its lifetime.
 */
import type { ControllerArea } from '../page-parts.ts';
import { bindWindowControls } from './window-controls.ts';

export const windowsArea: ControllerArea = {
  start: ({ lifetime }) => bindWindowControls(lifetime),
};
