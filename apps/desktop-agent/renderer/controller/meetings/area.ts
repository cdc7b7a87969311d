import { feature } from '../feature.ts';
import type { ControllerArea } from '../page-parts.ts';

export const meetingsArea: ControllerArea = {
  start(page) {
    if (page.document.isInternal) return;
    const menu = window.OrvanRenderer.surfaceState('control-center');
    menu.patch('profile-notes', { hidden: false });
    page.lifetime.add(menu.on('profile-notes', 'click', () => void feature('meetingNotes').open()));
    page.browserEvents.on('pageShown', (shown) =>
      feature('meetingNotes').schedulePermissionPrompt(shown ?? {}),
    );
  },
};
