import type { FoundJob } from '#shared/ai/replies/forms.ts';
import { isOneOf, listOf, membersOf, type Unread } from '#shared/checks.ts';
import { choice, type Form, flag, list, record, remark, text, told, whole } from './form.ts';
import { asData, guide, type OperationGuides, UnfitReply } from './guide.ts';

const NO_SEARCH = `You cannot look anything up. List only what you know for certain, and name in unresolved what would have to be
looked up.`;

const unresolved = list(record({ subjectName: text, reason: text }));
const percent: Form<number> = { type: 'number', minimum: 0, maximum: 100 };
type Listing = Pick<FoundJob, 'applyUrl'> & { readonly description: string };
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
          unresolved: [{ subjectName: 'Acme', reason: 'Its founding year has to be looked up.' }],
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
          unresolved: [{ subjectName: 'Market shares', reason: 'Those of today have to be looked up.' }],
        },
      },
    ],
    prose: 'reportMarkdown',
    finish: (written) => ({
      // Gives the report. Nobody knows how long such a one holds, so it is never served again.
      result: { ok: true, data: written, cacheUntil: new Date(0).toISOString() },
    }),
  }),
  researchJobListingsWithAI: guide({
    purpose: `Choose from the listings the jobs that fit the candidate: what they can do, and what they wish for. Leave out
the others. listing is its number. score is how well the job fits, from 0 to 100.`,
    form: record({
      matches: list(record({ listing: whole, 'experienceRequired?': remark, score: percent })),
    }),
    examples: [
      {
        given:
          'The candidate has built shops for six years; listing 2 wants someone who has done so for five.',
        reply: { matches: [{ listing: 2, experienceRequired: '5 years', score: 90 }] },
      },
      { given: 'None of the listings has to do with what the candidate does.', reply: { matches: [] } },
    ],
    show: ({ listings, ...facts }) => ({
      ...facts,
      listings: listOf(listings).map((listing, number) => ({ number, ...membersOf(listing) })),
    }),
    finish({ matches }, { listings }) {
      const jobs = matches.map(({ listing, experienceRequired, score }): FoundJob => {
        const { description: _, ...job } = membersOf(listOf(listings)[listing] as Unread<Listing>);
        if (!job.applyUrl) throw new UnfitReply(`There is no listing ${listing}.`);
        return { ...job, experienceRequired, score };
      });
      jobs.sort((one, other) => other.score - one.score);
      return { result: { ok: true, data: { jobs } } };
    },
  }),
  verifyPublicJobListing: guide({
    purpose: 'Tell by the page whether the job can still be applied for.',
    form: record({ reason: text, status: choice('open', 'closed', 'unknown') }),
    examples: [
      {
        given: 'The page says: This position has been filled.',
        reply: { reason: 'The page says that it has been filled.', status: 'closed' },
      },
      {
        given: 'The page describes the job and has a button Apply now.',
        reply: { reason: 'One can still apply.', status: 'open' },
      },
    ],
    finish: asData,
  }),
  analyzeJobListingWithAI: guide({
    purpose: 'Read the details of the job from the page. Leave out what it does not say.',
    form: record({
      status: choice('open', 'closed', 'unknown'),
      'location?': remark,
      'salary?': remark,
      'experience?': remark,
      'summary?': remark,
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
    purpose: `Tell which one action the person's message means at this stage of their job search.
update_profile takes up what they say of their wishes or their background, search also starts to look, clarify asks them
something, daily, weekly and off are about searching by itself. confirm and cancel answer the question of the stage
confirm_schedule, and exist only there; a no that names another time is daily or weekly with that time, and a yes that
changes a wish is update_profile. Only update_profile, search, daily and weekly have preferences, preferencesExtra,
dropsExtra, roles, locations and experience. Only daily and weekly have scheduleOptions, and only when the person names a
time. message is what they read when you ask them something, and else empty. What is none of these, such as writing a
letter, is clarify: say that a new task does it. So is off together with a new wish: ask which comes first.`,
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
      'roles?': told(list(text, 8), 'All that they wish for now, not only the new ones.'),
      'locations?': told(list(text, 8), 'The same for places.'),
      'preferencesExtra?': told(remark, 'Other wishes: salary, remote work, kind of contract.'),
      'dropsExtra?': told(flag, 'True when they take their other wishes back and have no new ones.'),
      'experience?': told(remark, 'What they say of their work so far, in their own words.'),
      'scheduleOptions?': record({
        time: told(text, 'HH:MM, from 00:00 to 23:59.'),
        timeZone: told(
          text,
          'defaultTimeZone, unless they name another one: then its IANA name, such as Europe/London.',
        ),
        'weekday?': told(whole, 'For weekly: 0 is Sunday, 6 is Saturday.'),
      }),
    }),
    examples: [
      {
        given: 'The message is: find me design jobs in Oslo, remote is fine.',
        reply: {
          action: 'search',
          message: '',
          roles: ['Designer'],
          locations: ['Oslo'],
          preferencesExtra: 'Remote is fine',
        },
      },
      {
        given: 'The stage is results, and the message is: look again every Monday at nine, but only in Oslo.',
        reply: {
          action: 'weekly',
          message: '',
          locations: ['Oslo'],
          scheduleOptions: { time: '09:00', timeZone: 'Europe/Oslo', weekday: 1 },
        },
      },
      {
        given: 'The message is: forget the salary and the hours, any design job will do.',
        reply: { action: 'update_profile', message: '', dropsExtra: true },
      },
      {
        given: 'The message is: something better.',
        reply: { action: 'clarify', message: 'Better in what way: the work, the pay or the place?' },
      },
    ],
    // Gives the result. That something was dropped is said by itself: models write an empty text wherever
    // they have nothing to tell.
    finish({ dropsExtra, ...turn }) {
      const isDropped = dropsExtra && isOneOf(turn.action, ['update_profile', 'search', 'daily', 'weekly']);
      return { result: isDropped ? { preferencesExtra: '', ...turn } : turn };
    },
  }),
} satisfies OperationGuides;
