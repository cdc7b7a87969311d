import {
  integerWithin,
  isFilledText,
  isIntegerWithin,
  isOneOf,
  isRecord,
  type JsonRecord,
  type LimitsOf,
  limitsWithin,
  listOf,
  matches,
  pick,
} from '../checks.ts';

const MIB = 1024 * 1024;

/** The most that this build can handle. The service may lower each limit, never raise it. */
export const FEATURE_CEILINGS = {
  resumeProcessing: { uploadBytes: 5 * MIB, textChars: 30_000, strengths: 50 },
  meetingCapture: { recordingLimitMs: 3_600_000 },
  workspaceOperations: {
    maxBatchMessages: 50,
    maxSubjectChars: 998,
    maxBodyChars: 20_000,
    maxBatchBodyChars: 200_000,
    maxWorksheetRows: 5_000,
    maxWorksheetColumns: 256,
  },
  executionBudgets: {
    providerToolCalls: 12,
    providerPlannerAttempts: 24,
    workspaceSteps: 16,
    apiPlannerAttempts: 2,
    apiCalls: 60,
  },
  taskFeedback: {
    maxAttachments: 6,
    maxAttachmentBytes: 5 * MIB,
    maxTotalAttachmentBytes: 12 * MIB,
    maxDescriptionCharacters: 4_000,
  },
} as const;

export const FEEDBACK_CONTENT_TYPES = [
  'image/png',
  'image/jpeg',
  'image/webp',
  'image/gif',
  'application/pdf',
  'text/plain',
  'application/json',
  'text/csv',
] as const;

const REPORT_TEXTS = [
  'defaultTitle',
  'preparedLabel',
  'sourcesLabel',
  'sourceLabel',
  'description',
  'font',
  'dateLocale',
] as const;
const REPORT_COLORS = [
  'bodyColor',
  'mutedColor',
  'headingColor',
  'subheadingColor',
  'titleColor',
  'linkColor',
] as const;
const REPORT_SIZES = ['bodySize', 'titleSize', 'heading1Size', 'heading2Size', 'heading3Size'] as const;

type Limits<Kind extends keyof typeof FEATURE_CEILINGS> = LimitsOf<(typeof FEATURE_CEILINGS)[Kind]>;

/** The sections by which features are on: each is while the held policy has its own. */
export interface FeaturePolicies {
  /** How long after its end a meeting still counts as today's next one. */
  calendarSelection: { readonly promotionWindowMinutes: number };
  todoGroundwork: { readonly researchRequired: boolean };
  resumeProcessing: Limits<'resumeProcessing'>;
  meetingCapture: Limits<'meetingCapture'>;
  workspaceOperations: Limits<'workspaceOperations'>;
  executionBudgets: ExecutionBudgets;
  reportExport: ReportExport;
  taskFeedback: Limits<'taskFeedback'> & { readonly contentTypes: readonly FeedbackContentType[] };
}
export type FeaturePolicyKind = keyof FeaturePolicies;

export type FeedbackContentType = (typeof FEEDBACK_CONTENT_TYPES)[number];

/** The extended budgets replace the base ones where they are given: older builds only know the base. */
export interface ExecutionBudgets extends Limits<'executionBudgets'> {
  readonly providerToolCallsExtended?: number;
  readonly providerPlannerAttemptsExtended?: number;
  /** Record-reading calls after which a read may finish as a partial batch, and evidence reads within it. */
  readonly providerReadBatchToolCalls?: number;
  readonly providerReadBatchEvidenceCalls?: number;
}

/** Colours are six hexadecimal digits; sizes are half-points. */
export type ReportExport = Readonly<
  Record<(typeof REPORT_TEXTS)[number] | (typeof REPORT_COLORS)[number], string> &
    Record<(typeof REPORT_SIZES)[number], number>
>;

/** Checks one feature's section and keeps only what it knows. */
export function validateFeatureProductPolicy<Kind extends FeaturePolicyKind>(
  kind: Kind,
  value: unknown,
): FeaturePolicies[Kind] {
  if (!isRecord(value)) throw new Error(`Invalid ${kind} policy.`);
  if (!Object.hasOwn(READERS, kind)) throw new Error('Unknown product policy section.');
  return READERS[kind](value);
}

const READERS: { [Kind in FeaturePolicyKind]: (section: JsonRecord) => FeaturePolicies[Kind] } = {
  calendarSelection({ promotionWindowMinutes }) {
    if (!isIntegerWithin(promotionWindowMinutes, 0, 1_440)) {
      throw new Error('Invalid calendar selection policy.');
    }
    return { promotionWindowMinutes };
  },
  todoGroundwork({ researchRequired }) {
    if (typeof researchRequired !== 'boolean') throw new Error('Invalid todo research policy.');
    return { researchRequired };
  },
  resumeProcessing: (section) => limits('resumeProcessing', section),
  meetingCapture: (section) => limits('meetingCapture', section),
  workspaceOperations: (section) => limits('workspaceOperations', section),
  executionBudgets,
  reportExport,
  taskFeedback(section) {
    const ceilings = limits('taskFeedback', section);
    const contentTypes = listOf(section.contentTypes);
    if (contentTypes.length === 0 || !contentTypes.every((type) => isOneOf(type, FEEDBACK_CONTENT_TYPES))) {
      throw new Error('Unsupported feedback content type.');
    }
    return { ...ceilings, contentTypes: [...new Set(contentTypes)] };
  },
};

function limits<Kind extends keyof typeof FEATURE_CEILINGS>(kind: Kind, section: JsonRecord): Limits<Kind> {
  return limitsWithin(FEATURE_CEILINGS[kind], section, `Invalid ${kind} limit.`);
}

function executionBudgets(section: JsonRecord): ExecutionBudgets {
  const base = limits('executionBudgets', section);
  const limitMessage = 'Invalid executionBudgets limit.';
  const optional = [
    ['providerToolCallsExtended', base.providerToolCalls, 24, limitMessage],
    ['providerPlannerAttemptsExtended', base.providerPlannerAttempts, 48, limitMessage],
    ['providerReadBatchToolCalls', 1, base.providerToolCalls, 'Invalid provider read batch limit.'],
    ['providerReadBatchEvidenceCalls', 1, 4, 'Invalid provider batch evidence limit.'],
  ] as const;

  const given = optional
    .filter(([field]) => section[field] !== undefined)
    .map(([field, lowest, highest, message]) => [
      field,
      integerWithin(section[field], lowest, highest, message),
    ]);
  return { ...base, ...Object.fromEntries(given) };
}

function reportExport(section: JsonRecord): ReportExport {
  if (!REPORT_TEXTS.every((field) => isPlainLine(section[field]))) {
    throw new Error('Invalid export presentation.');
  }
  if (!isDateLocale(String(section.dateLocale))) throw new Error('Invalid report date locale.');
  if (!REPORT_COLORS.every((field) => matches(section[field], /^[0-9a-f]{6}$/i))) {
    throw new Error('Invalid report color.');
  }
  if (!REPORT_SIZES.every((field) => isIntegerWithin(section[field], 12, 72))) {
    throw new Error('Invalid report type size.');
  }
  return pick(section, [...REPORT_TEXTS, ...REPORT_COLORS, ...REPORT_SIZES]) as ReportExport;
}

function isPlainLine(value: unknown): boolean {
  return isFilledText(value, 300) && [...value].every((character) => character >= ' ');
}

function isDateLocale(tag: string): boolean {
  try {
    return Boolean(new Intl.DateTimeFormat(tag));
  } catch {
    return false;
  }
}
