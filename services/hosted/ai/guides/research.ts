import type { AIOperation } from '#shared/ai/operations.ts';
import { anyRecord, choice, list, record, text, told } from './form.ts';
import { asData, asWritten, type OperationGuide } from './guide.ts';

const NO_SEARCH = `You cannot look anything up. List only what you know for certain, and name in unresolved what would have to be
looked up.`;

const unresolved = list(record({ reason: text }));
const source = record({ title: text, url: text });

export const researchGuides = {
  researchPublicEntitiesWithAI: {
    purpose: `Find the public facts that target asks for about the subjects. ${NO_SEARCH}`,
    form: record({ results: list(anyRecord), unresolved, sources: list(source) }),
    finish: asData,
  },
  generateMarketIntelligenceReportWithAI: {
    purpose: `Report on the company's market and its competitors. ${NO_SEARCH}`,
    form: record({ reportMarkdown: text, sources: list(source), unresolved }),
    finish: (written) => ({
      // Nobody knows how long such a report holds, so it is never served again.
      result: { ok: true, data: written, cacheUntil: new Date(0).toISOString() },
    }),
  },
  researchJobListingsWithAI: {
    purpose: `Find open jobs for the candidate. Old knowledge about jobs is worthless. ${NO_SEARCH}`,
    form: record({ jobs: list(anyRecord), candidates: list(anyRecord), sources: list(source), unresolved }),
    finish: (written) => ({ result: { ok: true, data: written, coverage: [] } }),
  },
  verifyPublicJobListing: {
    purpose: 'Tell by the page whether the job can still be applied for.',
    form: record({ status: choice('open', 'closed', 'unknown'), reason: text }),
    finish: asData,
  },
  analyzeJobListingWithAI: {
    purpose: 'Read the details of the job from the page. Leave out what it does not say.',
    form: record({
      status: choice('open', 'closed', 'unknown'),
      'location?': text,
      'salary?': text,
      'experience?': text,
      'summary?': text,
    }),
    finish: asData,
  },
  suggestResumeImprovementsWithAI: {
    purpose:
      'Suggest up to five ways to make the résumé stronger, each in one sentence about this very résumé.',
    form: record({ tips: list(text, 5) }),
    finish: asData,
  },
  interpretJobSearchTurnWithAI: {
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
    finish: asWritten,
  },
} satisfies Partial<Record<AIOperation, OperationGuide>>;
