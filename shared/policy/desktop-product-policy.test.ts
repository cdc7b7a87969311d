import { expect, test } from 'vitest';

import { validateDesktopProductPolicy } from './desktop-product-policy.ts';
import { examplePolicy } from './example/example-policy.ts';

const smallest = {
  schemaVersion: 1,
  providers: { connectedProviders: [], providerCapabilityOverrides: [] },
  homeSuggestions: { templates: [], actionLimit: 0, shortcutLimit: 0, chromeScoreBoost: 0 },
  releaseAvailability: { disabledActions: [], reviewedActions: [] },
};

/** The example policy with one value changed, or left out when it is undefined. */
function policyWith(path: string, value: unknown): unknown {
  const policy = examplePolicy();
  const names = path.split('.');
  const last = names.pop()!;
  let record: Record<string, unknown> = policy;
  for (const name of names) record = record[name] as Record<string, unknown>;
  if (value === undefined) delete record[last];
  else record[last] = value;
  return policy;
}

const many = (count: number, item: unknown = 'x') => Array.from({ length: count }, () => item);
const distinct = (count: number) => Array.from({ length: count }, (_, index) => `name_${index}`);
const keyed = (count: number, value: unknown) =>
  Object.fromEntries(distinct(count).map((key) => [key, value]));
const text = (length: number) => 'x'.repeat(length);

test('keeps every section it knows and nothing else', () => {
  const { issuedAt, expiresAt, ...sections } = examplePolicy();
  const policy = validateDesktopProductPolicy({ ...sections, issuedAt, expiresAt, surprise: true });
  expect(new Set(Object.keys(policy))).toEqual(new Set(Object.keys(sections)));
  expect(policy).toMatchObject({
    aiContext: sections.aiContext,
    jobSearchPresentation: sections.jobSearchPresentation,
    reportPresentation: sections.reportPresentation,
    siteUrls: sections.siteUrls,
  });
});

test('is content with the three required sections', () => {
  expect(validateDesktopProductPolicy(smallest)).toStrictEqual({
    ...smallest,
    homeCards: [],
    connectedWorkflowApps: [],
  });
});

test('takes some sections sent as null for absent, and refuses the others', () => {
  const empty = Object.fromEntries(
    ['workflowScorecard', 'extraction', 'meetingPreparation', 'jobSearchPresentation', 'chromeImport'].map(
      (name) => [name, null],
    ),
  );
  expect(validateDesktopProductPolicy({ ...smallest, ...empty })).toEqual(
    validateDesktopProductPolicy(smallest),
  );
  for (const name of ['aiContext', 'routing', 'meetingCapture', 'siteUrls']) {
    expect(() => validateDesktopProductPolicy({ ...smallest, [name]: null }), name).toThrow();
  }
});

test('measures the document in UTF-16 units of its JSON text', () => {
  const room = 131_072 - JSON.stringify({ ...smallest, note: '' }).length;
  const withNote = (note: string) => () => validateDesktopProductPolicy({ ...smallest, note });
  expect(withNote('é'.repeat(room))).not.toThrow();
  expect(withNote('é'.repeat(room + 1))).toThrow('Invalid desktop product policy.');
  expect(withNote('😀'.repeat(Math.floor(room / 2) + 1))).toThrow('Invalid desktop product policy.');
});

// Each value is the last that is accepted and the first that isn't.
test.each<[path: string, accepted: unknown, refused: unknown, message: string]>([
  ['schemaVersion', 1, 2, 'Invalid desktop product policy.'],
  ['providers', smallest.providers, undefined, 'Invalid product policy list.'],
  ['homeSuggestions', smallest.homeSuggestions, undefined, 'Invalid product policy list.'],
  ['releaseAvailability.reviewedActions', many(100), undefined, 'Invalid product policy list.'],
  ['releaseAvailability.disabledActions', many(100), many(101), 'Invalid product policy list.'],
  ['releaseAvailability.disabledActions', [text(300)], [text(301)], 'Invalid product policy text.'],

  ['routing.genericRouteOrder', ['browser'], [], 'Invalid route preferences.'],
  [
    'routing.genericRouteOrder',
    ['browser', 'connected_api'],
    ['browser', 'browser'],
    'Invalid route preferences.',
  ],
  ['routing.genericRouteOrder', ['browser'], ['typed_action'], 'Invalid route preferences.'],
  ['routing.preferAuthorizedApiReads', undefined, 'yes', 'Invalid authorized API read preference.'],

  ['actionCommands', keyed(80, 'Go'), keyed(81, 'Go'), 'Invalid action commands.'],
  ['actionCommands', { a_1: 'Go' }, { A1: 'Go' }, 'Invalid action command.'],
  ['actionCommands', { a: text(4_000) }, { a: text(4_001) }, 'Invalid product policy text.'],
  ['providerFormatCache.ttlSeconds', 86_400, 86_401, 'Invalid provider cache policy.'],
  ['providerFormatCache.staleSeconds', 604_800, 604_801, 'Invalid provider cache policy.'],
  ['workflowRecovery.enabled', false, 0, 'Invalid workflow recovery policy.'],
  ['workflowRecovery.guidance', text(1_000), text(1_001), 'Invalid product policy text.'],
  ['calendarCache.dayTtlMs', 1, 0, 'Invalid product policy limit.'],
  ['calendarCache.nextTtlMs', 86_400_000, 86_400_001, 'Invalid product policy limit.'],
  ['workflowScorecard.heading', text(120), 'A | B', 'Invalid workflow scorecard copy.'],

  ['actionClarifications.actions', keyed(80, {}), keyed(81, {}), 'Invalid action clarification policy.'],
  [
    'actionClarifications.actions',
    { a: keyed(20, '?') },
    { a: keyed(21, '?') },
    'Invalid action clarification fields.',
  ],
  [
    'actionClarifications.actions',
    { a: { startsAt: '?' } },
    { a: { _at: '?' } },
    'Invalid action clarification field.',
  ],
  ['actionClarifications.actions', { a: {} }, { 'a-b': {} }, 'Invalid action clarification identity.'],
  [
    'actionClarifications.calendarInviteCombined.prompt',
    '{{fields}}',
    'fields',
    'Invalid calendar clarification.',
  ],

  ['homeCards', many(12, { ...examplePolicy().homeCards[0] }), many(13), 'Invalid product policy list.'],
  ['homeCards.0.interaction', 'mcp', 'shell', 'Invalid home card.'],
  ['homeCards.0.id', `a${text(79)}`, `a${text(80)}`, 'Invalid home card.'],
  ['integrationDefinitions.0.provider', `a${text(79)}`, 'GitHub', 'Invalid integration definition.'],
  ['integrationDefinitions.0.domains', ['a.b'], ['A.b'], 'Invalid integration domain.'],
  ['integrationDefinitions.0.domains', ['a.b'], [], 'Invalid integration domains.'],
  ['homeSuggestions.templates.0.score', 1_000, 1_000.5, 'Invalid suggestion template.'],
  ['homeSuggestions.actionLimit', 12, 13, 'Invalid suggestion policy limit.'],
  ['homeSuggestions.activityLookbackLimit', 500, 0, 'Invalid suggestion policy limit.'],
  ['homeSuggestions.shortcutGroups.0.domains', ['b.c'], ['c'], 'Invalid shortcut grouping domain.'],

  ['extraction.regexConfidence', 0.999, Number.NaN, 'Invalid extraction confidence.'],
  ['extraction.stripeBalanceRegexes.0.pattern', '(a)', '(a', 'Invalid regular expression'],
  ['extraction.stripeBalanceRegexes.0.value_group', 10, 11, 'Invalid suggestion policy limit.'],
  ['meetingPreparation.publicEmailDomains', ['a.co'], ['a.c'], 'Invalid meeting email domain.'],
  ['meetingPreparation.maxLookaheadDays', 1, 0, 'Invalid suggestion policy limit.'],
  ['connectedWorkflowApps', ['slack'], [' '], 'Invalid connected workflow app.'],

  ['calendarSelection.promotionWindowMinutes', 0, 1_441, 'Invalid calendar selection policy.'],
  ['todoGroundwork.researchRequired', false, null, 'Invalid todo research policy.'],
  ['resumeProcessing.textChars', 30_000, 30_001, 'Invalid resumeProcessing limit.'],
  ['meetingCapture.recordingLimitMs', 3_600_000, 3_600_001, 'Invalid meetingCapture limit.'],
  ['workspaceOperations.maxBatchMessages', 50, 51, 'Invalid workspaceOperations limit.'],
  ['workspaceOperations.maxSubjectChars', 1, 0, 'Invalid workspaceOperations limit.'],
  ['executionBudgets.providerToolCallsExtended', 12, 11, 'Invalid executionBudgets limit.'],
  ['executionBudgets.providerPlannerAttemptsExtended', 48, 49, 'Invalid executionBudgets limit.'],
  ['executionBudgets.providerReadBatchToolCalls', 12, 13, 'Invalid provider read batch limit.'],
  ['executionBudgets.providerReadBatchEvidenceCalls', 4, 5, 'Invalid provider batch evidence limit.'],
  ['taskFeedback.contentTypes', ['text/csv'], ['image/svg+xml'], 'Unsupported feedback content type.'],
  ['reportExport.sourceLabel', text(300), 'A\tB', 'Invalid export presentation.'],
  ['reportExport.dateLocale', 'de', 'not a locale', 'Invalid report date locale.'],
  ['reportExport.bodyColor', 'ABCDEF', '#abcde', 'Invalid report color.'],
  ['reportExport.bodySize', 12, 11, 'Invalid report type size.'],

  ['aiContext.planner.openTabs', 20, 21, 'Invalid AI context budget.'],
  ['aiContext.meetingTranscriptChars', 180_000, 180_001, 'Invalid meeting transcript budget.'],
  ['aiContext.askPage.controls', 100, undefined, 'Invalid feature context budget.'],
  ['aiContext.jobSearch.totalChars', 12_000, 12_001, 'Invalid Job Search context budget.'],
  ['chatAttachments.count', 4, 5, 'Invalid attachment policy.'],
  ['providerEvidence.maximumBytes', 64_000, 64_001, 'Invalid provider evidence budget.'],
  [
    'providerEvidence.priority',
    ['prerequisite', 'result'],
    ['result', 'result'],
    'Invalid provider evidence selection policy.',
  ],

  [
    'siteUrls.webSearch',
    'https://www.google.com/a?q=b',
    'https://google.com/',
    'Navigation origin is not installed.',
  ],
  ['siteUrls.webSearch', undefined, 'http://www.google.com/', 'Navigation origin is not installed.'],
  ['siteUrls.webSearch', undefined, 'https://www.google.com:8443/', 'Navigation origin is not installed.'],
  ['siteUrls.webSearch', undefined, 'https://me@www.google.com/', 'Navigation origin is not installed.'],
  [
    'siteUrls.calendarLogin',
    'https://accounts.google.com/?continue=https://calendar.google.com/',
    'https://accounts.google.com/?continue=HTTPS://evil.example/',
    'Untrusted nested navigation URL.',
  ],
  ['siteUrls', { unheardOf: 'ftp://anywhere' }, [], 'Invalid navigation policy.'],
  ['analyticsTaxonomy.actions', keyed(512, { capability: 'other' }), [], 'Invalid analytics taxonomy.'],
  ['analyticsTaxonomy.actions', {}, { Send: { capability: 'other' } }, 'Invalid analytics identifier.'],
  ['analyticsTaxonomy.actions', {}, { send: { capability: 'gmail' } }, 'Invalid analytics action category.'],
  ['analyticsTaxonomy.reasons', {}, { lost: 'lost' }, 'Invalid analytics reason category.'],
  ['analyticsTaxonomy.domains', [], many(51), 'Invalid analytics provider domains.'],

  [
    'browserAssistantSuggestions.order',
    ['page', 'workflows', 'application'],
    ['page', 'page', 'home'],
    'Invalid browser suggestion policy.',
  ],
  ['browserAssistantSuggestions.limit', 6, 7, 'Invalid browser suggestion limit.'],
  [
    'browserAssistantSuggestions.generic',
    many(6, { label: 'a', prompt: 'b' }),
    many(7),
    'Invalid browser suggestions.',
  ],
  ['browserAssistantSuggestions.unknownHost', text(100), ' ', 'Invalid browser suggestion text.'],
  ['browserAssistantSuggestions.rules.0.pathPrefix', '/a', 'a', 'Invalid browser suggestion match rule.'],
  [
    'browserAssistantSuggestions.contentPageRules.0.pathPrefix',
    '/',
    undefined,
    'Invalid content eligibility rule.',
  ],
  [
    'browserAssistantSuggestions.home.2.response.kind',
    'fixed',
    'script',
    'Invalid browser suggestion response.',
  ],
  ['chromeImport.suggestionLimit', 0, 21, 'Invalid Chrome suggestion limit.'],
  ['chromeImport.ranking.bookmarkWeight', 2.5, 100.5, 'Invalid Chrome ranking policy.'],
  ['chromeImport.ranking.maxVisitWeight', 1_000, 2.5, 'Invalid Chrome ranking policy.'],
  ['chromeImport.onboarding.topDomainLimit', 0, 101, 'Invalid Chrome onboarding limit.'],
  ['chromeImport.onboarding.listSeparator', ', ', '  ', 'Invalid Chrome suggestion text.'],
  ['chromeImport.domainRules.1.template.url', 'https://a.b/', undefined, 'Chrome shortcut needs a URL.'],
  ['chromeImport.domainRules.0.template.url', undefined, 'http://a.b/', 'Invalid Chrome shortcut URL.'],
  ['chromeImport.domainRules.0.domain', 'a-b.com', '-a.com', 'Invalid Chrome suggestion domain.'],
  ['chromeImport.companionGroups.0.suggestions.0.score', 0, -1, 'Invalid Chrome companion priority.'],

  ['workflowLibrary.fallbackCategory', 'Music', 'Cooking', 'Invalid workflow display policy.'],
  ['workflowLibrary.categories', ['Everyday'], ['Everyday', 'Everyday'], 'Invalid workflow category order.'],
  ['workflowLibrary.apps.0.iconKey', 'music', 'slack', 'Unsupported workflow icon.'],
  ['workflowLibrary.apps.1.id', 'calendar', 'jira', 'Invalid workflow fallback identity.'],
  [
    'workflowLibrary.skills',
    [{ id: 'a.b', appId: 'jira' }],
    [{ id: 'a', appId: 'b' }],
    'Unknown workflow display identity.',
  ],
  ['reportPresentation.followUp', undefined, { reason: text(1_001) }, 'Invalid report presentation text.'],
  ['reportPresentation.uxCritique.sections.1.heading', '', ' ', 'Invalid report presentation text.'],
  ['reportPresentation.uxCritique.sections.1.kind', 'issues', 'list', 'Unsupported report section.'],
  ['reportPresentation.uxCritique.sections.1.field', 'issues', 'summary', 'Invalid report sections.'],

  ['jobSearchPresentation.copy.applyLabel', text(6_000), ' ', 'Incomplete agent presentation copy.'],
  ['jobSearchPresentation.copy.applyLabel', 'Apply', text(6_001), 'Invalid agent display text.'],
  ['jobSearchPresentation.previewLimit', 100, 101, 'Invalid agent presentation.'],
  [
    'jobSearchPresentation.actionRules.0.when',
    { hasResults: true },
    { hasResults: 'true' },
    'Invalid agent display condition.',
  ],
  [
    'jobSearchPresentation.actionRules.0.actions.0.id',
    'search',
    'show_unverified',
    'Unsupported agent display action.',
  ],
  [
    'jobSearchPresentation.actionRules.0.actions',
    many(15, { id: 'search', label: '' }),
    many(16),
    'Invalid agent display actions.',
  ],
  ['jobSearchPresentation.refreshOnUpdateStages', ['retry'], ['searching'], 'Invalid agent display stages.'],
  ['jobSearchPresentation.scheduleTiming.weekdays', many(7), many(6), 'Invalid schedule timing copy.'],
  ['jobSearchPresentation.preferenceLimits.items', 8, 9, 'Invalid preference limit.'],
  [
    'jobSearchPresentation.workflow.targets.confirmSchedule',
    'confirm_schedule',
    'review',
    'Schedule confirmation stage is required.',
  ],
  [
    'jobSearchPresentation.workflow.targets.welcome',
    'review',
    'retry',
    'Invalid Job Search transition stage.',
  ],
  [
    'jobSearchPresentation.workflow.actionStages.uploaded_resume',
    [],
    undefined,
    'Invalid Job Search action stages.',
  ],
  [
    'jobSearchPresentation.workflow.requirements.0.copy',
    'welcome',
    'unwritten',
    'Invalid Job Search input requirement.',
  ],
])('holds %s to its bounds', (path, accepted, refused, message) => {
  expect(() => validateDesktopProductPolicy(policyWith(path, accepted))).not.toThrow();
  expect(() => validateDesktopProductPolicy(policyWith(path, refused))).toThrow(message);
});

/** The paths of all numbers in a record, each with its number. */
function numbersIn(record: object, path: string): [path: string, value: number][] {
  return Object.entries(record).flatMap(([name, value]) => {
    const place = `${path}.${name}`;
    if (typeof value === 'number') return [[place, value]];
    return typeof value === 'object' ? numbersIn(value, place) : [];
  });
}

test.each([
  'resumeProcessing',
  'meetingCapture',
  'workspaceOperations',
  'taskFeedback',
  'aiContext',
  'providerEvidence',
  'chatAttachments',
] as const)('the example has the highest limits of %s, and none may go beyond', (section) => {
  const limits = numbersIn(examplePolicy()[section], section);
  expect(limits).not.toEqual([]);
  for (const [path, highest] of limits) {
    for (const refused of [highest + 1, 0]) {
      expect(() => validateDesktopProductPolicy(policyWith(path, refused)), path).toThrow(
        /^Invalid .* (limit|budget|policy)\.$/,
      );
    }
  }
});

test('keeps of a home card what its kind needs', () => {
  const card = {
    id: 'a',
    icon: '',
    title: '',
    detail: '',
    command: 'x',
    defaultValue: 'y',
    workflowId: 'default.a',
  };
  const homeCards = ['browser', 'workflow', 'music'].map((interaction) => ({ ...card, interaction }));
  const fields = validateDesktopProductPolicy({ ...smallest, homeCards }).homeCards.map((kept) =>
    Object.keys(kept).slice(5),
  );
  expect(fields).toEqual([[], ['workflowId'], ['command', 'defaultValue']]);

  const foreign = { ...card, interaction: 'workflow', workflowId: 'community.a' };
  expect(() => validateDesktopProductPolicy({ ...smallest, homeCards: [foreign] })).toThrow(
    'Invalid home card.',
  );
});

test('gives the document back unchanged', () => {
  const policy = examplePolicy(0);
  validateDesktopProductPolicy(policy);
  expect(policy).toStrictEqual(examplePolicy(0));
});
