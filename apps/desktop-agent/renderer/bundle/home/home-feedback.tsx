import { useState } from 'preact/hooks';
import type { HomeFeedbackFeature, HomeFeedbackHandlers } from '../../contracts/home/home-feedback.ts';
import { Button } from '../core/controls/button.tsx';
import { createObservableStore, useObservableStore } from '../core/observable-store.ts';

const NOT_OPENED = 'Couldn’t open feedback. Please try again.';

const handlers = createObservableStore<HomeFeedbackHandlers>({});

export const homeFeedback: HomeFeedbackFeature = {
  configure(given) {
    handlers.patch(given);
  },
};

/** Two small ways out of Home: to a friend and to the makers. */
export function HomeFeedback() {
  const { onInvite } = useObservableStore(handlers);
  const [status, setStatus] = useState('');
  const hasFeedback = Boolean(window.orvanBrowser?.openFeedback);

  async function openFeedback(): Promise<void> {
    setStatus('');
    const answer = await window.orvanBrowser?.openFeedback?.().catch(() => null);
    if (!answer?.ok) setStatus(NOT_OPENED);
  }

  return (
    <footer className="home-feedback">
      <div className="home-feedback-actions">
        {onInvite && (
          <>
            <Button
              type="button"
              variant="quiet"
              size="compact"
              aria-label="Invite a friend"
              onClick={() => onInvite()}
            >
              Invite
            </Button>
            {hasFeedback && <span aria-hidden="true">|</span>}
          </>
        )}
        {hasFeedback && (
          <Button
            type="button"
            variant="quiet"
            size="compact"
            aria-label="Send feedback"
            onClick={openFeedback}
          >
            Feedback
          </Button>
        )}
      </div>
      <p role="status">{status}</p>
    </footer>
  );
}
