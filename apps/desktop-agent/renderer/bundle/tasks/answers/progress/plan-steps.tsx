import type { PlanStep } from '#shared/turns/result.ts';
import './ui-action-plan.css';

const STATUS: Readonly<Record<PlanStep['status'], string>> = {
  done: 'Done',
  in_progress: 'Under way',
  pending: 'Waiting',
  blocked: 'Not done',
};
/** The fewest steps that are shown. One says no more than the answer. */
const FEWEST = 2;

/** The steps of a task under its answer, and how far each has come, folded away. */
export function PlanSteps({ steps = [] }: { readonly steps?: readonly PlanStep[] }) {
  if (steps.length < FEWEST) return null;
  return (
    <details className="browser-action-trace">
      <summary>Steps · {steps.length}</summary>
      <ol>
        {steps.map(({ title, detail, status, isUnconfirmed }, index) => (
          <li key={index}>
            <div>
              <strong>{title}</strong>
              <span className="browser-action-trace-status">
                {isUnconfirmed ? 'Unconfirmed' : (STATUS[status] ?? '')}
              </span>
              {detail && <span className="browser-action-trace-note">{detail}</span>}
            </div>
          </li>
        ))}
      </ol>
    </details>
  );
}
