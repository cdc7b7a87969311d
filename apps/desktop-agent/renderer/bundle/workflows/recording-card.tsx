import type { RecordingCard, WorkflowRecordingFeature } from '../../contracts/workflows/recording-card.ts';
import { Button } from '../core/controls/button.tsx';
import { mountStore } from '../core/mount.tsx';
import { surfaceState } from '../core/surface-state.ts';
import './recording-card.css';

const CARD = 'browser-assistant-recording';

export function createRecordingCards(): WorkflowRecordingFeature {
  const inTask = mountStore<{ card: RecordingCard | null }>(
    'task-chat-recording-root',
    { card: null },
    ({ card }) => (card ? <WorkflowRecordingCard {...card} id="task-chat-recording" /> : null),
  );
  return Object.freeze<WorkflowRecordingFeature>({
    showCard(card, place) {
      const inAsk = place === 'ask' && card && (
        <WorkflowRecordingCard {...card} id="browser-assistant-recording" />
      );
      inTask.patch({ card: place === 'task' ? card : null });
      surfaceState('browserAssistantPanel').patch('browser-assistant-workflow', {
        hidden: !inAsk,
        children: inAsk || null,
      });
    },
    takeKeyboard() {
      document.querySelector<HTMLElement>(`.${CARD}`)?.focus({ preventScroll: true });
    },
  });
}

function WorkflowRecordingCard({
  id,
  state,
  title,
  detail,
  primaryLabel,
  isBusy,
  ...card
}: RecordingCard & { id: string }) {
  return (
    <section id={id} className={`${CARD} ui-card`} data-state={state} aria-live="polite" tabIndex={-1}>
      <strong id={`${id}-title`}>{title}</strong>
      <p id={`${id}-detail`}>{detail}</p>
      <div className="ui-actions">
        <Button
          type="button"
          id={`${id}-discard`}
          variant="quiet"
          disabled={isBusy && state !== 'testing'}
          onClick={card.onDiscard}
        >
          Discard
        </Button>
        <Button
          type="button"
          id={`${id}-primary`}
          variant="primary"
          disabled={isBusy}
          onClick={card.onPrimary}
        >
          {primaryLabel}
        </Button>
      </div>
    </section>
  );
}
