import type { ControllerArea } from '../page-parts.ts';

export const installationArea: ControllerArea = {};
