/*
 * Draws metrics as a labelled group of name and value pairs; each name also serves as its row's
 * key, so names should differ within one grid.
 */
import type { ResultMetric } from '../../../../contracts/tasks/answers/structured-result.ts';

export interface MetricGridProps {
  readonly className: string;
  readonly label: string;
  readonly metrics: readonly ResultMetric[];
}

export function MetricGrid({ className, label, metrics }: MetricGridProps) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: figures are no form
    <div className={className} role="group" aria-label={label}>
      {metrics.map(({ label: name, value }) => (
        <div key={name} className="result-metric">
          <span>{name}</span>
          <strong>{value}</strong>
        </div>
      ))}
    </div>
  );
}
