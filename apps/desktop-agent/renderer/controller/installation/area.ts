import type { None } from '../../contracts/pending.ts';
import type { ControllerArea } from '../page-parts.ts';

export type InstallationParts = None;

export const installationArea: ControllerArea<InstallationParts> = {
  parts: {},
};
