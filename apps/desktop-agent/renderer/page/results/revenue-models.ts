/*
 * Turns revenue figures from differently shaped executions into the values that cards, compact
 * views and speech show. An execution is first brought into one shape, with its figures under the
 * output's extracted values; a getter then reads them by key, and the view models arrange the
 * resulting texts. Missing figures travel as empty texts and are dropped when metrics are built.
 * Customers arrive as one running text, which is split by the dates in it.
 */
import type { KnownSkillId } from '#shared/catalog/known-ids.ts';
import { type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import type { ActionId } from '#shared/turns/action-definitions.ts';
import { actionFrom } from '#shared/turns/action-names.ts';
import type {
  ChartmogulExecution,
  CompactRevenue,
  ResultMetric,
  RevenueCustomer,
  RevenueResult,
  VoiceRevenue,
} from '../../contracts/tasks/answers/structured-result.ts';

const METRICS_ACTION = 'get_chartmogul_revenue_metrics' satisfies ActionId;
const CUSTOMERS_ACTION = 'get_chartmogul_customers' satisfies ActionId;
const DATE = String.raw`[A-Z][a-z]{2} \d{1,2}, \d{4}`;
/**
 * One customer is a lead text, a dollar amount, the fixed words and a date. The lookahead leaves
 * the following space unread, so the next match can start there. The g flag is required, because
 * matchAll throws without it.
 */
const CUSTOMER = new RegExp(String.raw`(.+?) ([+-]?\$[\d,.]+) MRR New Business (${DATE})(?= |$)`, 'g');

export function isRevenueAction(action: unknown): boolean {
  return action === METRICS_ACTION || action === CUSTOMERS_ACTION;
}

/** The revenue figures of an execution: its own, those of one of its steps, or those that its text told. */
export function revenueExecution(
  execution: unknown,
  told: readonly unknown[] | null,
): ChartmogulExecution | null {
  const known = membersOf(execution);
  if (isRevenueAction(known.action)) {
    // Told figures only fill a gap: values that the execution already has are kept. The copy on
    // the next line leaves the caller's execution unchanged.
    if (!told || extractedValues(known).length > 0) return known;
    return { ...known, output: { ...membersOf(known.output), extracted_values: told } };
  }
  // This test applies only to outputs searched without a matching step. The key must be exactly
  // "mrr" here, whereas the getter below ignores case.
  const hasRevenue = ({ extracted_values }: JsonRecord) =>
    listOf(extracted_values).some((entry) => membersOf(entry).key === 'mrr');
  const ofStep =
    actionFrom(known.action) === 'composed_workflow' &&
    runOutput(known.run, 'chartmogul.revenue.current-month', hasRevenue);
  // Step figures come before told ones. The result is given the metrics action, so later code
  // treats it like a direct metrics request.
  const output = ofStep || (told && { extracted_values: told });
  return output ? { action: METRICS_ACTION, output } : null;
}

/** What a skill gave in the run of an automation, or else the first of the run's outputs that fits. */
export function runOutput(run: unknown, skillId: KnownSkillId, fits: (output: JsonRecord) => boolean) {
  const { stepRuns, output } = membersOf(run);
  const step = listOf(stepRuns)
    .map(membersOf)
    .find((each) => each.skillId === skillId);
  // A step found by its skill is trusted to fit and is not tested; the test only chooses among the
  // run's outputs when that step is absent or has no output.
  return step?.output ? membersOf(step.output) : Object.values(membersOf(output)).map(membersOf).find(fits);
}

/** Looks extracted values up by key, each with its unit. */
function extractedValueGetter(values: unknown): (key: string) => string {
  const entries = listOf(values).map(membersOf);
  return (key) => {
    // An entry may carry its label as key or as name. The first match wins when a label occurs
    // twice.
    const entry = entries.find((each) => textOf(each.key || each.name).toLowerCase() === key.toLowerCase());
    const value = String(entry?.value ?? '').trim();
    const unit = textOf(entry?.unit).trim();
    // An empty unit is contained in every text, so a value without a unit returns here as it is.
    // So does "$40" with the unit "$", which would otherwise get the sign twice.
    if (!value || value.includes(unit)) return value;
    // Currency signs go in front and other units behind: "40" becomes "$40" with "$", but "40 EUR"
    // with "EUR".
    return ['$', '₹', '€', '£'].includes(unit) ? `${unit}${value}` : `${value} ${unit}`;
  };
}

export function voiceModeChartmogulData(execution: unknown): VoiceRevenue {
  const known = membersOf(execution);
  const get = extractedValueGetter(extractedValues(known));
  return {
    customersOnly: known.action === CUSTOMERS_ACTION || membersOf(known.output).resultFocus === 'customers',
    mrr: get('mrr'),
    paidSubscribers: get('paid_subscribers'),
    newRevenue: get('new_business_mrr'),
    netMovement: get('net_mrr_movement'),
    newCustomers: get('new_business_customers'),
    customerList: get('customer_list'),
  };
}

export function chartmogulResultViewModel(execution: unknown): RevenueResult | null {
  const { customersOnly, customerList, ...figures } = voiceModeChartmogulData(execution);
  // A result about customers only hides both groups of figures, even if they were extracted. It
  // then needs a customer list to give a card at all.
  const shown = (values: Record<string, string>) => (customersOnly ? [] : metricsOf(values));
  const primary = shown({ MRR: figures.mrr, 'Paid subscribers': figures.paidSubscribers });
  const monthMetrics = shown({
    'New revenue': figures.newRevenue,
    'Net MRR movement': figures.netMovement,
    'New customers': figures.newCustomers,
  });
  if (primary.length + monthMetrics.length === 0 && !customerList) return null;
  const asOfDate = textOf(membersOf(membersOf(execution).output).asOfDate) || 'today';
  const customers = parseChartmogulCustomers(customerList);
  return { kind: 'chartmogul', primary, monthMetrics, customerList, customers, asOfDate, customersOnly };
}

export function chartmogulCompactViewModel(execution: unknown): CompactRevenue | null {
  const revenue = chartmogulResultViewModel(execution);
  if (!revenue) return null;
  // A line break after each date turns the running text into one line per customer. Breaks already
  // in the text also separate lines.
  const customers = textOf(revenue.customerList)
    .replace(new RegExp(`(${DATE})\\s`, 'g'), '$1\n')
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
  // A line that says "1 more" would take the place of that one.
  const visibleCustomerCount = customers.length === 4 ? 4 : 3;
  // Four customers are all shown with none left over; five show three and leave two. The lower
  // bound of zero covers lists shorter than three.
  const overflowCustomerCount = Math.max(0, customers.length - visibleCustomerCount);
  const { primary, monthMetrics: month } = revenue;
  return { primary, month, customers, visibleCustomerCount, overflowCustomerCount };
}

export function parseChartmogulCustomers(text: string): RevenueCustomer[] {
  return [...text.replace(/\s+/g, ' ').trim().matchAll(CUSTOMER)].map(([, lead = '', movement, date]) => {
    // Only the first separator divides name from plan. The rest is joined again, so a plan that
    // contains the same words stays whole; without a separator the plan is empty.
    const [name = '', ...plan] = lead.split(' subscribed to ');
    return { name: name.trim(), plan: plan.join(' subscribed to ').trim(), movement, date };
  });
}

/** The labelled values that are not empty. */
export function metricsOf(values: Readonly<Record<string, string>>): ResultMetric[] {
  return Object.entries(values).flatMap(([label, value]) => (value ? [{ label, value }] : []));
}

function extractedValues({ output, extraction }: JsonRecord): unknown[] {
  // The extraction is consulted only if the output has no such field. An empty list in the output
  // still counts as present and is not replaced.
  return listOf(membersOf(output).extracted_values ?? membersOf(membersOf(extraction).data).extracted_values);
}
