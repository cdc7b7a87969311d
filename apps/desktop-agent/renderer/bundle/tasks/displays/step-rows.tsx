export interface StepRow {
  readonly status?: string;
  readonly title?: string;
  readonly detail?: string;
}

/** Steps one below the other, each with its status as its class. */
export function StepRows({ steps }: { readonly steps: readonly StepRow[] }) {
  return (
    <ol className="step-rows">
      {steps.map(({ status = 'pending', title = 'Step', detail }, index) => (
        <li key={index} className={status}>
          <strong>{title}</strong>
          {detail && <span>{detail}</span>}
        </li>
      ))}
    </ol>
  );
}
