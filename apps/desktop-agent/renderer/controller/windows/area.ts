import type { None } from '../../contracts/pending.ts';
import type { ControllerArea } from '../page-parts.ts';
import { bindWindowControls } from './window-controls.ts';

export type WindowsParts = None;

export const windowsArea: ControllerArea<WindowsParts> = {
  parts: {},
  start: ({ lifetime }) => bindWindowControls(lifetime),
};
