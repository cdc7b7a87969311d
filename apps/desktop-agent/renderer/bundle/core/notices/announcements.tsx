import { render } from 'preact';
import type { AnnouncementsFeature } from '../../../contracts/core/announcements.ts';
import { createSpokenLine } from '../../../page/utilities/spoken-line.ts';

/** The status line that is read out and never drawn. */
export function createAnnouncements(root: Element | null): AnnouncementsFeature {
  let status = '';
  const say = createSpokenLine((text) => {
    if (!root) return;
    const line = (
      <p id="status" className="conversation-status" aria-live="polite">
        {text}
      </p>
    );
    render(line, root);
  });

  function announce(text: unknown): void {
    status = String(text ?? '');
    say(status);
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
