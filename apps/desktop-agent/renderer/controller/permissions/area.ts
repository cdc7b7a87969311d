import type { None } from '../../contracts/pending.ts';
import type { ControllerArea } from '../page-parts.ts';

export type PermissionsParts = None;

export const permissionsArea: ControllerArea<PermissionsParts> = {
  parts: {},
};
