/*
 * Draws primary figures, month figures and recent customers from a model of unknown shape. Each
 * part goes through the shared checks before it is read, and a part without entries is left out.
 */
import { isIntegerWithin, listOf, membersOf, textOf } from '#shared/checks.ts';

/** The few figures of a revenue report that fit into a message. */
export function RevenueSummary({ model }: { readonly model: unknown }) {
  const { primary, month, customers, visibleCustomerCount, overflowCustomerCount } = membersOf(model);
  // A count that is no integer from 0 up becomes undefined, and slice(0, undefined) keeps the
  // whole list. With five customers, a count of 3 shows three names; 0 shows none and drops the
  // block, the overflow line included.
  const shown = isIntegerWithin(visibleCustomerCount, 0, Number.MAX_SAFE_INTEGER)
    ? visibleCustomerCount
    : undefined;
  const names = listOf(customers).map(textOf).slice(0, shown);
  return (
    <>
      {pairs('voice-result-primary', primary)}
      {pairs('voice-result-period', month, 'This month')}
      {names.length > 0 && (
        <div className="voice-result-customers">
          <small>Recent customers</small>
          <ul>
            {names.map((name) => (
              <li key={name}>{name}</li>
            ))}
            {Number(overflowCustomerCount) > 0 && (
              <li className="is-more">{Number(overflowCustomerCount)} more recent customers</li>
            )}
          </ul>
        </div>
      )}
    </>
  );
}

function pairs(className: string, value: unknown, caption?: string) {
  const metrics = listOf(value).map(membersOf);
  if (metrics.length === 0) return null;
  return (
    <div className={className}>
      {caption && <small>{caption}</small>}
      {metrics.map(({ label, value }) => (
        <div key={textOf(label)}>
          <span>{textOf(label)}</span> <strong>{textOf(value)}</strong>
        </div>
      ))}
    </div>
  );
}
