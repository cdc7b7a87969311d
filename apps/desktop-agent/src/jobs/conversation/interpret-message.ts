// What the person's own words ask for. The AI's reading is checked before anything follows from it.
import type { ReplyForms } from '#shared/ai/replies/forms.ts';
import type { AIReply } from '#shared/ai/replies/replies.ts';
import { isOneOf, isRecord, membersOf, pick, type Unread } from '#shared/checks.ts';
import type { JobSearchState } from '#shared/jobs/job-search.ts';
import { compactJobSearchContext, type JobSearchMessage } from '#shared/jobs/job-search-context.ts';
import type { JobSearchTiming } from '#shared/jobs/job-search-controls.ts';
import type { PreferenceLimits } from '#shared/jobs/job-search-preferences.ts';
import { filledText, list, oneOf, optional, record, type Shape, text } from '#shared/shapes.ts';
import { isTimeZoneName } from '#shared/time-zone.ts';
import { MAX_RESUME_EVIDENCE_CHARS } from '../../documents/contract.ts';
import { requireAIContextPolicy } from '../../hosted/ai/context-budgets.ts';
import type { HostedAI } from '../../hosted/ai/hosted-ai.ts';
import { policyUnavailable } from '../../hosted/policy/product-policy.ts';
import { type PolicyReader, requirePreferenceLimits } from '../preferences.ts';
import { validateScheduleTime } from '../schedule/schedule-time.ts';

/** The wishes with which the person may also say what they look for. */
export const PROFILE_ACTIONS = ['update_profile', 'search', 'daily', 'weekly'] as const;
const ACTIONS = [
  ...PROFILE_ACTIONS,
  'edit_preferences',
  'edit_background',
  'clarify',
  'use_resume',
  'resume_suggestions',
  'show_unverified',
  'off',
  'confirm',
  'cancel',
] as const;

type Written = ReplyForms['interpretJobSearchTurnWithAI'];

/** One thing that the person wants, with what they said of themselves. */
export interface JobSearchTurn {
  readonly action: (typeof ACTIONS)[number];
  readonly message: string;
  readonly preferences?: string;
  readonly roles?: readonly string[];
  readonly locations?: readonly string[];
  readonly preferencesExtra?: string;
  readonly experience?: string;
  readonly scheduleOptions?: JobSearchTiming;
}

export interface InterpretationTools {
  readonly productPolicy: PolicyReader;
  readonly ai: Pick<HostedAI, 'interpretJobSearchTurnWithAI'>;
}

export async function interpretJobSearchMessage(
  { productPolicy, ai }: InterpretationTools,
  state: Partial<JobSearchState>,
  message: string,
): Promise<JobSearchTurn> {
  const { stage, inputs = {}, resume, schedule = null, scheduleOptions = null, cadence = null } = state;
  const turn = await ai.interpretJobSearchTurnWithAI({
    message,
    stage,
    inputs,
    resume: resume ? pick(resume, ['id', 'filename']) : null,
    schedule,
    pendingSchedule: scheduleOptions,
    defaultTimeZone: Intl.DateTimeFormat().resolvedOptions().timeZone,
    cadence: stage === 'confirm_schedule' ? cadence : null,
    conversation: compactJobSearchConversation(productPolicy, state.conversation),
  });
  return verifiedTurn(turn, stage, requirePreferenceLimits(productPolicy));
}

/** What of a conversation the AI may see, and the page has to keep. */
export function compactJobSearchConversation(
  policy: PolicyReader,
  conversation: readonly unknown[] = [],
): JobSearchMessage[] {
  const { jobSearch } = requireAIContextPolicy(policy);
  if (!jobSearch) throw policyUnavailable('Refresh Job Search context policy.');
  return compactJobSearchContext(conversation, jobSearch);
}

function verifiedTurn(
  written: AIReply<'interpretJobSearchTurnWithAI'>,
  stage: unknown,
  limits: PreferenceLimits,
): JobSearchTurn {
  const turn: object = Object.fromEntries(Object.entries(written).filter(([, value]) => value !== null));
  if (!isTurn(turn, limits)) throw new Error('Invalid job-search interpretation.');
  const { action, scheduleOptions } = turn;
  if (isOneOf(action, ['confirm', 'cancel']) && stage !== 'confirm_schedule') {
    throw new Error('No pending schedule confirmation.');
  }
  if (!scheduleOptions) return turn;
  if (action !== 'daily' && action !== 'weekly') throw new Error('Unexpected schedule timing.');
  const timing = validateScheduleTime({ ...scheduleOptions, cadence: action });
  if (timing.timeZone && !isTimeZoneName(timing.timeZone)) throw new Error('Choose a valid timezone.');
  return { ...turn, scheduleOptions: timing };
}

function isTurn(turn: object, { items, itemChars, textChars }: PreferenceLimits): turn is JobSearchTurn {
  const texts = optional(list(filledText(itemChars), items));
  const always = { action: oneOf(...ACTIONS), message: text(), scheduleOptions: optional(isRecord) };
  const profile = {
    preferences: optional(filledText(textChars)),
    preferencesExtra: optional(text(textChars)),
    experience: optional(filledText(MAX_RESUME_EVIDENCE_CHARS)),
    roles: texts,
    locations: texts,
  } satisfies Record<Exclude<keyof Written, keyof typeof always>, Shape>;
  return record({
    ...always,
    ...(isOneOf(membersOf(turn as Unread<Written>).action, PROFILE_ACTIONS) && profile),
  })(turn);
}
