import { type BrowserActionTraceEntry, browserActionTrace } from '#shared/tasks/browser-action-trace.ts';
import { stepStatusLabel } from '../conversation/progress-labels.ts';
import './ui-action-plan.css';

/** What the agent did in pages for an answer, folded away. */
export function UiActionPlan({ steps }: { readonly steps: unknown }) {
  const trace = browserActionTrace(steps);
  if (trace.length === 0) return null;
  return (
    <details className="browser-action-trace">
      <summary>UI action plan · {trace.length} steps</summary>
      <p>Planned actions and observed results. Executed does not mean the task was verified.</p>
      <ol>
        {trace.map((step, index) => (
          <li key={index} data-step-status={step.status}>
            <Step {...step} />
          </li>
        ))}
      </ol>
    </details>
  );
}

function Step({
  tool,
  description,
  status,
  targets,
  effect,
  review,
  error,
  durationMs,
}: BrowserActionTraceEntry) {
  return (
    <div>
      <strong>{description || tool}</strong>
      <span className="browser-action-trace-status">{stepStatusLabel(status)}</span>
      {durationMs !== undefined && <small>{(durationMs / 1000).toFixed(1)}s</small>}
      <code>{[tool, targets, effect].filter(Boolean).join(' · ')}</code>
      {review && <span className="browser-action-trace-note">Review: {review}</span>}
      {error && <span className="browser-action-trace-error">{error}</span>}
    </div>
  );
}
