import { useState } from 'preact/hooks';
import { listOf, textOf } from '#shared/checks.ts';
import { type BrowserActionTraceEntry, browserActionTrace } from '#shared/tasks/browser-action-trace.ts';
import { stepStatusLabel } from '../../conversation/progress-labels.ts';
import { ownerKey, type ProgressOwner, useExecutionProgress } from './use-execution-progress.ts';
import './ui-action-plan.css';

export interface UiActionPlanProps {
  readonly steps?: unknown;
  /** The turn whose steps are shown as they happen, until there are `steps`. */
  readonly owner?: ProgressOwner;
  readonly showProgress?: boolean;
}

/** What the agent did in pages for an answer, folded away. */
export function UiActionPlan(props: UiActionPlanProps) {
  return <Plan key={ownerKey(props.owner)} {...props} />;
}

function Plan({ steps, owner, showProgress = true }: UiActionPlanProps) {
  const [liveSteps, setLiveSteps] = useState<unknown>();
  const [line, setLine] = useState<{ readonly title: string; readonly detail: string }>();
  useExecutionProgress(owner, ({ browserActionTrace: told, title, detail }) => {
    if (told) setLiveSteps(told);
    if (title) setLine({ title: textOf(title), detail: textOf(detail) });
  });
  return (
    <>
      {showProgress && line && (
        <p className="browser-action-progress" role="status">
          {line.title}
          {line.detail && <small>{line.detail}</small>}
        </p>
      )}
      {listOf(steps).length > 0 ? (
        <Trace trace={browserActionTrace(steps)} />
      ) : (
        <Trace trace={browserActionTrace(liveSteps)} isOpen />
      )}
    </>
  );
}

interface TraceProps {
  readonly trace: readonly BrowserActionTraceEntry[];
  /** While the agent works there is nothing better to look at. */
  readonly isOpen?: boolean;
}

function Trace({ trace, isOpen }: TraceProps) {
  if (trace.length === 0) return null;
  return (
    <details className="browser-action-trace" open={isOpen}>
      <summary>
        UI action plan · {trace.length} {trace.length === 1 ? 'step' : 'steps'}
      </summary>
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
