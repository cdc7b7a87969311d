/*
 * Holds what the Jira and ChartMogul formats and a recipe's risk accept, and what they refuse,
 * mostly by spoiling one thing at a time in an input that would pass. The three checks refuse in
 * different ways, and the tables expect just that: the Jira projection gives null, the label check
 * throws a message, the risk check returns false. The shared inputs are only read or spread, so
 * the tests need no order.
 */
import { expect, test } from 'vitest';

import { CHARTMOGUL_METRIC_KEYS, validateChartmogulLabelFormat } from './chartmogul-format.ts';
import { INSTALLED_JIRA_EXECUTION_FORMAT, projectJiraDisplayFormat } from './jira-format.ts';
import { riskCoversProviderRecipeSteps } from './recipe-risk.ts';

const { lookup, projects } = INSTALLED_JIRA_EXECUTION_FORMAT.skills;
/**
 * The spaces are there to be trimmed: the first test expects 'Find an issue'.
 */
const issues = { ...lookup, name: ' Find an issue ' };
const boards = { ...projects, name: 'Projects' };

test('the hosted service may rename what Jira can do', () => {
  // Skills and members both come in another order than installed, so a comparison that minds the
  // order of keys would fail.
  const reordered = Object.fromEntries(Object.entries(issues).reverse());
  const format = { version: 1, skills: { projects: boards, lookup: reordered } };
  expect(projectJiraDisplayFormat(format)).toEqual({
    version: 1,
    skills: { lookup: { ...lookup, name: 'Find an issue' }, projects: boards },
  });
});

test.each([
  ['a route', { lookup: { ...issues, executionPreference: ['api', 'mcp', 'browser'] }, projects: boards }],
  [
    'a condition',
    { lookup: { ...issues, api: { ...issues.api, requiredForDefaultRoute: false } }, projects: boards },
  ],
  ['a skill', { lookup: issues, projects: boards, write: boards }],
  ['a risk', { lookup: { ...issues, risk: 'state_change' }, projects: boards }],
  ['a member', { lookup: { ...issues, prompt: '' }, projects: boards }],
  ['too long a name', { lookup: { ...issues, name: 'x'.repeat(121) }, projects: boards }],
  ['no name', { lookup, projects: boards }],
])('but not bring in %s', (_, skills) => {
  expect(projectJiraDisplayFormat({ version: 1, skills })).toBe(null);
});

/**
 * Each label is its own key between spaces, which trimming leaves as the key.
 */
const labels = Object.fromEntries(CHARTMOGUL_METRIC_KEYS.map((metric) => [metric, ` ${metric} `]));
const { mrr, ...incomplete } = labels;

test('labels of metrics can be told apart and read back', () => {
  const accepted = validateChartmogulLabelFormat({ version: 2, labels: { ...labels, mrr: 'x'.repeat(48) } });
  expect(accepted.labels).toMatchObject({ mrr: 'x'.repeat(48), paid_subscribers: 'paid_subscribers' });
});

// `arr` is one key too many, `incomplete` has one too few. 'PAID_subscribers' differs from the
// trimmed label of `paid_subscribers` only in case, which doesn't tell two metrics apart.
test.each([
  [{ version: 1, labels }, 'ChartMogul label format is invalid.'],
  [{ version: 2, labels: [] }, 'ChartMogul label format is invalid.'],
  [{ version: 2, labels: incomplete }, 'ChartMogul label keys are unsupported.'],
  [{ version: 2, labels: { ...labels, arr: 'ARR' } }, 'ChartMogul label keys are unsupported.'],
  [{ version: 2, labels: { ...labels, mrr: 'PAID_subscribers' } }, 'ChartMogul metric label is invalid.'],
  [{ version: 2, labels: { ...labels, mrr: 'MRR: net' } }, 'ChartMogul metric label is invalid.'],
  [{ version: 2, labels: { ...labels, mrr: 'M\u007fRR' } }, 'ChartMogul metric label is invalid.'],
  [{ version: 2, labels: { ...labels, mrr: 5 } }, 'ChartMogul metric label is invalid.'],
])('labels are refused: %#', (format, message) => {
  expect(() => validateChartmogulLabelFormat(format)).toThrow(message);
});

// A step without an `op` counts as reading, so `{}` passes. 'press' needs 'state_change', one
// above 'form_fill', hence false. An unknown risk fails even without steps.
test.each([
  ['read_only', [], true],
  ['navigation', [{ op: 'read' }, {}], true],
  ['form_fill', [{ op: 'fill_label' }], true],
  ['form_fill', [{ op: 'read' }, { op: 'press' }], false],
  ['navigation', [{ op: 'fill_placeholder' }], false],
  ['state_change', [{ op: 'click_text' }], true],
  ['write', [], false],
  ['state_change', null, false],
])('the risk %s covers %j: %s', (risk, steps, expected) => {
  expect(riskCoversProviderRecipeSteps(risk, steps)).toBe(expected);
});
