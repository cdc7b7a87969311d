import type { AIOperation } from '#shared/ai/operations.ts';
import { anyRecord, choice, list, record, text, told } from './form.ts';
import { asData, asWritten, guide, type OperationGuide } from './guide.ts';

const NO_SEARCH = `You cannot look anything up. List only what you know for certain, and name in unresolved what would have to be
looked up.`;

const unresolved = list(record({ reason: text }));
const source = record({ title: text, url: text });

export const researchGuides = {
  researchPublicEntitiesWithAI: guide({
    purpose: `Find the public facts that target asks for about the subjects. ${NO_SEARCH}`,
    form: record({
      results: list(record({ subjectName: text, value: text, sourceUrls: list(text) })),
      unresolved,
      sources: list(source),
    }),
    examples: [
      {
        given: 'The founding year of a small firm that you do not know.',
        reply: {
          results: [],
          unresolved: [{ reason: 'The founding year of Acme has to be looked up.' }],
          sources: [],
        },
      },
    ],
    finish: asData,
  }),
  generateMarketIntelligenceReportWithAI: guide({
    purpose: `Report on the company's market and its competitors. ${NO_SEARCH}`,
    form: record({
      reportMarkdown: told(text, 'It is the report, in Markdown.'),
      sources: list(source),
      unresolved,
    }),
    examples: [
      {
        given: 'A maker of kettles.',
        reply: {
          reportMarkdown: '## Market\nKettles are a mature market, …',
          sources: [],
          unresolved: [{ reason: 'Present market shares have to be looked up.' }],
        },
      },
    ],
    prose: 'reportMarkdown',
    finish: (written) => ({
      // Nobody knows how long such a report holds, so it is never served again.
      result: { ok: true, data: written, cacheUntil: new Date(0).toISOString() },
    }),
  }),
  researchJobListingsWithAI: guide({
    purpose: `Find open jobs for the candidate. Old knowledge about jobs is worthless. ${NO_SEARCH}`,
    form: record({ jobs: list(anyRecord), candidates: list(anyRecord), sources: list(source), unresolved }),
    examples: [
      {
        given: 'The data holds no listings.',
        reply: {
          jobs: [],
          candidates: [],
          sources: [],
          unresolved: [{ reason: 'Open jobs have to be looked up.' }],
        },
      },
    ],
    finish: (written) => ({ result: { ok: true, data: written, coverage: [] } }),
  }),
  verifyPublicJobListing: guide({
    purpose: 'Tell by the page whether the job can still be applied for.',
    form: record({ status: choice('open', 'closed', 'unknown'), reason: text }),
    examples: [
      {
        given: 'The page says: This position has been filled.',
        reply: { reason: 'The page says that it has been filled.', status: 'closed' },
      },
    ],
    finish: asData,
  }),
  analyzeJobListingWithAI: guide({
    purpose: 'Read the details of the job from the page. Leave out what it does not say.',
    form: record({
      status: choice('open', 'closed', 'unknown'),
      'location?': text,
      'salary?': text,
      'experience?': text,
      'summary?': text,
    }),
    examples: [
      {
        given: 'A page with an Apply button that names Oslo and no salary.',
        reply: { status: 'open', location: 'Oslo', summary: 'Builds the payment service.' },
      },
    ],
    finish: asData,
  }),
  suggestResumeImprovementsWithAI: guide({
    purpose:
      'Suggest up to five ways to make the résumé stronger, each in one sentence about this very résumé.',
    form: record({ tips: list(text, 5) }),
    examples: [
      {
        given: 'A résumé that says: made checkout faster.',
        reply: { tips: ['Say by how much you made checkout faster.'] },
      },
    ],
    finish: asData,
  }),
  interpretJobSearchTurnWithAI: guide({
    purpose: `Tell which one action the person's message means at this stage of their job search. Give preferences, roles,
locations and experience only for update_profile and search. message is what they read.`,
    form: record({
      action: choice(
        'update_profile',
        'edit_preferences',
        'edit_background',
        'clarify',
        'use_resume',
        'search',
        'resume_suggestions',
        'show_unverified',
        'daily',
        'weekly',
        'off',
        'confirm',
        'cancel',
      ),
      message: text,
      'preferences?': told(text, 'All wishes in one text.'),
      'roles?': list(text),
      'locations?': list(text),
      'experience?': text,
    }),
    examples: [
      {
        given: 'The message is: find me design jobs in Oslo.',
        reply: {
          action: 'search',
          message: 'I’ll look for design jobs in Oslo.',
          roles: ['Designer'],
          locations: ['Oslo'],
        },
      },
    ],
    finish: asWritten,
  }),
} satisfies Partial<Record<AIOperation, OperationGuide>>;
