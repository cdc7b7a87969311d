/*
 * Gives the settings for work features as constants: offering to record a failed workflow,
 * exporting and laying out reports, reading figures from page text and preparing meetings. Only
 * reportPresentation is checked against a declared type here; the other objects keep their
 * inferred types.
 */
import type { ReportPresentation } from '../report-presentation.ts';
export const workflowRecovery = {
  enabled: true,
  requireFailedTrace: true,
  excludedReasons: ['permission_required', 'login_required', 'cancelled'],
  guidance: 'You can show me how: record the steps once and I will repeat them.',
  recordTitle: 'Record the steps',
  recordDetail: 'Do it once yourself while I watch.',
};

/**
 * Colors are six hex digits without a leading #. The sizes rise from body (22) through heading 3,
 * 2 and 1 (24, 28, 34) to the title (52); keep that order, or a heading no longer stands out from
 * the level below it.
 */
export const reportExport = {
  defaultTitle: 'Research report',
  preparedLabel: 'Prepared on',
  sourcesLabel: 'Sources',
  sourceLabel: 'Source',
  description: 'Report written with {{BRAND_NAME}}',
  font: 'Calibri',
  dateLocale: 'en-US',
  bodyColor: '222222',
  mutedColor: '6B7280',
  headingColor: '111827',
  subheadingColor: '374151',
  titleColor: '111827',
  linkColor: '1D4ED8',
  bodySize: 22,
  titleSize: 52,
  heading1Size: 34,
  heading2Size: 28,
  heading3Size: 24,
};

/**
 * In each section, `field` names the member to show and `kind` the form it takes. UX review
 * sections each have a fallback text for a missing value, while the meeting brief's sections have
 * none.
 */
export const reportPresentation = {
  socialContent: {
    sectionHeading: '{{label}}',
    draftHeading: 'Draft {{index}}',
    empty: 'Nothing was written for this channel.',
  },
  followUp: { reason: 'Follows from the answer' },
  uxCritique: {
    title: 'UX review',
    sections: [
      { field: 'summary', kind: 'paragraph', heading: '', fallback: 'There is no summary.' },
      { field: 'issues', kind: 'issues', heading: 'What to improve', fallback: 'No problems were found.' },
      { field: 'strengths', kind: 'list', heading: 'What works', fallback: 'Nothing stood out.' },
      { field: 'nextSteps', kind: 'ordered', heading: 'Next steps', fallback: 'There is nothing to do.' },
    ],
    issueLabels: {
      severityFallback: 'Notice',
      categoryFallback: 'General',
      evidence: 'What we saw',
      recommendation: 'What to do',
    },
  },
  meetingBrief: {
    titlePrefix: 'Brief:',
    titleFallback: 'Your next meeting',
    sections: [
      { field: 'attendeeContext', kind: 'list', heading: 'Who is coming' },
      { field: 'companyContext', kind: 'paragraph', heading: 'Their company' },
      { field: 'previousConversations', kind: 'paragraph', heading: 'What you talked about before' },
      { field: 'openCommitments', kind: 'list', heading: 'Open promises' },
      { field: 'relevantMetrics', kind: 'list', heading: 'Numbers to know' },
      { field: 'suggestedAgenda', kind: 'ordered', heading: 'Suggested agenda' },
      { field: 'questionsToAsk', kind: 'list', heading: 'Questions to ask' },
      { field: 'missingContext', kind: 'list', heading: 'What we could not find' },
      { field: 'internalSources', kind: 'sources', heading: 'From your accounts' },
      { field: 'sources', kind: 'sources', heading: 'From the web' },
    ],
  },
} satisfies ReportPresentation;

/**
 * The patterns are strings, so each backslash is doubled. They are written in lower case and need
 * lower-case text or a case-insensitive match. In “total balance 1,234.50 eur”, group 1 is
 * “1,234.50” and group 2 is “eur”. A schedule match stops at a full stop or line break, and its
 * prefix ends in a space so that the captured words can follow directly. Cached values expire
 * after 900,000 ms, which is 15 minutes.
 */
export const extraction = {
  regexConfidence: 0.8,
  selectorConfidence: 0.9,
  cachedConfidence: 0.7,
  cachedConfidenceCap: 0.85,
  stripeScheduleConfidence: 0.75,
  maxCachedValueAgeMs: 900_000,
  stripeBalanceRegexes: [
    {
      name: 'Total balance',
      key: 'total_balance',
      pattern: 'total balance\\s*([\\d.,]+)\\s*([a-z]{3})',
      value_group: 1,
      unit_group: 2,
    },
    {
      name: 'Available to pay out',
      key: 'available_balance',
      pattern: 'available to pay out\\s*([\\d.,]+)\\s*([a-z]{3})',
      value_group: 1,
      unit_group: 2,
    },
  ],
  stripeSchedulePatterns: [
    { pattern: 'payouts? (?:are )?scheduled ([^.\\n]+)', prefix: 'Payouts are scheduled ' },
  ],
};

/**
 * An address at one of the public domains says nothing about its owner's employer.
 */
export const meetingPreparation = {
  publicEmailDomains: ['gmail.com', 'outlook.com', 'hotmail.com', 'yahoo.com', 'icloud.com', 'proton.me'],
  researchSubjectLimit: 10,
  lookaheadDays: 1,
  maxLookaheadDays: 7,
  meetingsPerDay: 20,
};
