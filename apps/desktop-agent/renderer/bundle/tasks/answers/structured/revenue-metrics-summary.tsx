/*
 * Draws a revenue result in up to two parts: the primary metrics, then a card for the current
 * month with its own metrics and the customers. Both metric parts share MetricGrid and differ in
 * class, label and data. Empty parts are skipped, so a result without any leaves just the outer
 * div.
 */
import type {
  RevenueCustomer,
  RevenueResult,
} from '../../../../contracts/tasks/answers/structured-result.ts';
import { MetricGrid } from './metric-grid.tsx';

export function RevenueMetricsSummary({ revenue }: { readonly revenue: RevenueResult }) {
  const { primary, monthMetrics, customerList, customers, asOfDate, customersOnly } = revenue;
  // The customer text decides here, not the parsed customers: with an empty customerList and no
  // month metrics the card is left out, even if customers has entries.
  const hasPeriod = monthMetrics.length > 0 || Boolean(customerList);
  return (
    <div className="chartmogul-result">
      {primary.length > 0 && (
        <MetricGrid
          className="result-metrics result-metrics-primary"
          label="Current revenue summary"
          metrics={primary}
        />
      )}
      {hasPeriod && (
        <section className="revenue-period-card">
          <header>
            <span>Current month</span>
            <strong>Month to date</strong>
            {asOfDate && <small>Through {asOfDate}</small>}
          </header>
          {monthMetrics.length > 0 && (
            <MetricGrid
              className="result-metrics result-metrics-period"
              label="Month to date"
              metrics={monthMetrics}
            />
          )}
          {customerList && (
            <Customers
              title={customersOnly ? 'Latest customers this month' : 'Customers added this month'}
              customers={customers}
              text={customerList}
            />
          )}
        </section>
      )}
    </div>
  );
}

interface CustomersProps {
  readonly title: string;
  readonly customers: readonly RevenueCustomer[];
  /** The list as the answer gave it, for when nobody could read it. */
  readonly text: string;
}

/**
 * Parsed customers become rows with a count above them; with none, the raw text takes their place.
 * The row key joins name and date, so one customer may appear on two dates.
 */
function Customers({ title, customers, text }: CustomersProps) {
  return (
    <div className="revenue-customer-list">
      <header>
        <strong>{title}</strong>
        {customers.length > 0 && <small>{customers.length} customers</small>}
      </header>
      {customers.length === 0 && <p>{text}</p>}
      {customers.map(({ name, plan, movement, date }) => (
        <div key={`${name} ${date}`} className="revenue-customer">
          <strong>{name}</strong>
          {plan && <span>{plan}</span>}
          {movement && <strong>{movement} MRR</strong>}
          {date && <small>{date}</small>}
        </div>
      ))}
    </div>
  );
}
