import type { None } from '../../contracts/pending.ts';
import type { ControllerArea } from '../page-parts.ts';

export type SettingsParts = None;

export const settingsArea: ControllerArea<SettingsParts> = {
  parts: {},
  overlays: () => ({ closeProfileMenu: () => undefined }),
};
