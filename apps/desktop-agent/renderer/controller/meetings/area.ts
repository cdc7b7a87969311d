import { feature } from '../feature.ts';
import type { ControllerArea, PageParts } from '../page-parts.ts';

/** Shows the notes. They lie over the whole window, so an internal document has its window open them. */
function openNotes({ document }: PageParts): void {
  if (document.isInternal) void window.orvanBrowser?.internalAction?.({ type: 'open-meeting-notes' });
  else void feature('meetingNotes').open();
}

export const meetingsArea: ControllerArea = {
  start(page) {
    const menu = window.OrvanRenderer.surfaceState('control-center');
    menu.patch('profile-notes', { hidden: false });
    page.lifetime.add(menu.on('profile-notes', 'click', () => openNotes(page)));
    if (page.document.isInternal) return;
    page.browserEvents.on('pageShown', (shown) =>
      feature('meetingNotes').schedulePermissionPrompt(shown ?? {}),
    );
  },
};
