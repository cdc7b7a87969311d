/*
 * Draws the model of a running task's activity into the task-result surface, either as one compact
 * line or as a list with a progress bar. A null model empties the place. The details handler is
 * kept for the whole module and read while the list renders, so `configure` has to come before the
 * render that should show its button.
 */
import type {
  ActivityItem,
  WorkingActivityFeature,
  WorkingActivityModel,
} from '../../../contracts/tasks/answers/result-features.ts';
import { Button } from '../../core/controls/button.tsx';
import { surfaceState } from '../../core/surface-state.ts';

/**
 * A plain variable, not React state: setting it redraws nothing, and a later `configure` replaces
 * the handler for all lists.
 */
let onViewDetails: (() => void) | undefined;

/** The line or list that says what a running task does, where no message can say it. */
export const workingActivity: WorkingActivityFeature = {
  configure(handlers) {
    onViewDetails = handlers.onViewDetails;
  },
  render(model) {
    // Patches only the children. Whether the place is hidden and compact is set by
    // `createTaskProgress` on the same entry.
    surfaceState('task-result').patch('working-activity', {
      children: model && <WorkingActivity model={model} />,
    });
  },
};

function WorkingActivity({ model }: { readonly model: WorkingActivityModel }) {
  if (!model.compact) return <ActivityList {...model} />;
  const { title, detail } = model;
  return (
    <div className="working-thinking" role="status" aria-label={title}>
      <span className="working-marks" aria-hidden="true">
        <i />
        <i />
        <i />
      </span>
      <strong>{title}</strong>
      {detail && <small>{detail}</small>}
    </div>
  );
}

/**
 * `progress` is a percentage and becomes the width of the bar. Rows are keyed by title, so two
 * items with the same title would confuse React's matching of rows.
 */
function ActivityList({ heading, progress, items }: Extract<WorkingActivityModel, { compact: false }>) {
  return (
    <>
      <h2 className="working-heading">{heading}</h2>
      <div className="working-track" aria-hidden="true">
        <span style={{ inlineSize: `${progress}%` }} />
      </div>
      {items.map((item) => (
        <ActivityEntry key={item.title} {...item} />
      ))}
      <footer className="working-footer">
        <small>Nothing is sent or changed without your approval.</small>
        {onViewDetails && (
          <Button variant="quiet" className="working-details-button" onClick={onViewDetails}>
            View details
          </Button>
        )}
      </footer>
    </>
  );
}

function ActivityEntry({ status, title, detail, statusLabel }: ActivityItem) {
  return (
    <div className={`activity-row ${status}`}>
      <strong>{title}</strong>
      <span>{statusLabel}</span>
      {detail && <small>{detail}</small>}
    </div>
  );
}
