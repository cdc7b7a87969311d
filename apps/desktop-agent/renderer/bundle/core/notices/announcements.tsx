import { render } from 'preact';
import type { AnnouncementsFeature } from '../../../contracts/core/announcements.ts';

/** The status line that is read out and never drawn. */
export function createAnnouncements(root: Element | null): AnnouncementsFeature {
  let status = '';

  function announce(text: unknown): void {
    status = String(text ?? '');
    if (!root) return;
    const line = (
      <p id="status" className="conversation-status" aria-live="polite">
        {status}
      </p>
    );
    render(line, root);
  }

  announce('');
  return {
    announce,
    control: Object.freeze({
      get textContent() {
        return status;
      },
      set textContent(text: string | null) {
        announce(text);
      },
    }),
  };
}
