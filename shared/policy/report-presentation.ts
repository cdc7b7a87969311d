import type { ReplyForms } from '../ai/replies/forms.ts';
import type { ReplyData } from '../ai/replies/replies.ts';
import { hasRepeats, isFilledText, membersOf, withoutAbsent } from '../checks.ts';

type KindsFor<Operation extends keyof ReplyForms> = {
  readonly [Part in keyof ReplyData<Operation>]?: string;
};

/** What each part of a report holds. The service sets headings and order, never the kind. */
const CRITIQUE_KINDS = {
  summary: 'paragraph',
  strengths: 'list',
  issues: 'issues',
  nextSteps: 'ordered',
} as const satisfies KindsFor<'critiqueUxWithAI'>;

const BRIEF_KINDS = {
  attendeeContext: 'list',
  companyContext: 'paragraph',
  previousConversations: 'paragraph',
  openCommitments: 'list',
  relevantMetrics: 'list',
  suggestedAgenda: 'ordered',
  questionsToAsk: 'list',
  missingContext: 'list',
  internalSources: 'sources',
  sources: 'sources',
} as const satisfies KindsFor<'composeMeetingBriefWithAI'>;

export interface ReportSection<Kinds = typeof BRIEF_KINDS> {
  readonly field: keyof Kinds;
  readonly kind: Kinds[keyof Kinds];
  /** Empty for a section without a heading. */
  readonly heading: string;
}

/** Headings, order and fallback texts of the reports that the runtime writes itself. */
export interface ReportPresentation {
  readonly socialContent?: {
    readonly sectionHeading: string;
    readonly draftHeading: string;
    readonly empty: string;
  };
  readonly followUp?: { readonly reason: string };
  readonly uxCritique: {
    readonly title: string;
    readonly sections: readonly (ReportSection<typeof CRITIQUE_KINDS> & { readonly fallback: string })[];
    readonly issueLabels: {
      readonly severityFallback: string;
      readonly categoryFallback: string;
      readonly evidence: string;
      readonly recommendation: string;
    };
  };
  readonly meetingBrief: {
    readonly titlePrefix: string;
    readonly titleFallback: string;
    readonly sections: readonly ReportSection[];
  };
}

export function validateReportPresentation(value: unknown): ReportPresentation {
  const { socialContent, followUp, uxCritique, meetingBrief } = membersOf(value);
  return withoutAbsent({
    socialContent:
      socialContent === undefined
        ? undefined
        : texts(socialContent, ['sectionHeading', 'draftHeading', 'empty']),
    followUp: followUp === undefined ? undefined : texts(followUp, ['reason']),
    uxCritique: critique(membersOf(uxCritique)),
    meetingBrief: {
      ...texts(meetingBrief, ['titlePrefix', 'titleFallback']),
      sections: sections(BRIEF_KINDS, membersOf(meetingBrief).sections),
    },
  });
}

function critique(section: Record<string, unknown>): ReportPresentation['uxCritique'] {
  return {
    ...texts(section, ['title']),
    sections: sections(CRITIQUE_KINDS, section.sections, ({ fallback }) => ({ fallback: text(fallback) })),
    issueLabels: texts(section.issueLabels, [
      'severityFallback',
      'categoryFallback',
      'evidence',
      'recommendation',
    ]),
  };
}

function sections<Kinds extends object, Extra extends object>(
  kinds: Kinds,
  value: unknown,
  extra: (entry: Record<string, unknown>) => Extra = () => ({}) as Extra,
): (ReportSection<Kinds> & Extra)[] {
  const entries = Array.isArray(value) ? value.map(membersOf) : [];
  const fields = entries.map(({ field }) => field);
  if (entries.length !== Object.keys(kinds).length || hasRepeats(fields)) {
    throw new Error('Invalid report sections.');
  }
  return entries.map((entry) => {
    const field = (Object.keys(kinds) as (keyof Kinds)[]).find((known) => known === entry.field);
    if (field === undefined || kinds[field] !== entry.kind) throw new Error('Unsupported report section.');
    const heading = entry.heading === '' ? '' : text(entry.heading);
    return { field, kind: kinds[field], heading, ...extra(entry) };
  });
}

function texts<Field extends string>(
  value: unknown,
  fields: readonly Field[],
): Readonly<Record<Field, string>> {
  const members = membersOf(value);
  const entries = fields.map((field) => [field, text(members[field])]);
  return Object.fromEntries(entries) as Record<Field, string>;
}

function text(value: unknown): string {
  if (!isFilledText(value, 1_000)) throw new Error('Invalid report presentation text.');
  return value;
}
