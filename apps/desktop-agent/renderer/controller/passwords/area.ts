import type { None } from '../../contracts/pending.ts';
import { feature } from '../feature.ts';
import type { ControllerArea } from '../page-parts.ts';

export type PasswordsParts = None;

export const passwordsArea: ControllerArea<PasswordsParts> = {
  parts: {},
  start(page) {
    page.browserEvents.on('pageShown', (shown) => feature('passwordButton').setPage(shown));
  },
};
