/*
 * Maps operations to checks on what their facts hold, beyond the question of which fields they may
 * carry. Each entry is a function that takes facts nobody has checked yet and gives a verdict,
 * either put together from the shape helpers or borrowed from a module for that kind of fact. The
 * table serves twice: `OPERATION_RULES` offers it for lookup at run time, and `RuledFacts` reads a
 * static type out of each entry. An operation without an entry has no rule here, so looking it up
 * gives undefined.
 */
import { validateEmployeeWorkflow } from '../catalog/employee-workflow.ts';
import { membersOf } from '../checks.ts';
import {
  anything,
  distinct,
  either,
  filledText,
  flag,
  having,
  list,
  nullable,
  oneOf,
  optional,
  record,
  type Shape,
  type Shaped,
  text,
  whole,
} from '../shapes.ts';
import { validateBrowserSkill, validateRecordedWorkflowFacts } from '../skills/browser-skill-facts.ts';
import { validWritingRewriteFacts } from '../writing/rewrite-facts.ts';
import { validCalendarBrowserFacts } from './evidence/calendar-meetings.ts';
import { isBrowserPlanRequest } from './facts/browser-plan.ts';
import { isBrowsingTimeQuestion } from './facts/browsing-time.ts';
import {
  isConsentDialog,
  isCookieInstruction,
  isCookieRoleQuestion,
  isCookieSiteList,
} from './facts/cookies.ts';
import { isFormToClassify } from './facts/form.ts';
import { isJobListingAnalysis, isJobListingSearch } from './facts/jobs.ts';
import { isConversationPlanRequest } from './facts/planner.ts';
import type { VerificationHistory } from './facts/told.ts';
import type { AIOperation } from './operations.ts';
import { validateApiPlanningFeedback, validateProviderPlanningFeedback } from './planning-feedback.ts';

/**
 * `satisfies` refuses a key that is no `AIOperation` and still keeps the exact type of each entry,
 * which `RuledFacts` needs; an annotation would widen them all to plain `Shape`. The table is
 * built while the module loads, so it can name the function declarations below, which are hoisted,
 * but not a `const` that is declared after it.
 */
const RULES = {
  extractCalendarBrowserMeetings: validCalendarBrowserFacts,
  imageOptions: isPictureRequest,
  generateImageWithAI: isPictureRequest,
  analyzeJobListingWithAI: isJobListingAnalysis,
  selectProviderToolStepWithAI: having({
    context: optional(
      having({
        plannerFeedback: validateProviderPlanningFeedback,
        completionFeedback: validateProviderPlanningFeedback,
      }),
    ),
  }),
  planSandboxedBrowserSteps: isBrowserPlanRequest,
  planDynamicApiCode: having({ generationFeedback: validateApiPlanningFeedback }),
  researchJobListingsWithAI: isJobListingSearch,
  suggestResumeImprovementsWithAI: having({ resumeText: filledText(30_000) }),
  generateMarketIntelligenceReportWithAI: having({
    companyWebsite: text(2000),
    competitors: optional(either(text(20_000), list(text(1000), 50))),
  }),
  prepareTodoGroundworkWithAI: isGroundworkRequest,
  answerFromEvidenceCache: having({
    completionContext: nullable(oneOf('partial_browser_research', 'cached_answer', 'iterative_research')),
  }),
  verifyTaskEvidenceWithAI: having({
    browserSkill: validateBrowserSkill,
    recordedWorkflow: validateRecordedWorkflowFacts,
    employeeWorkflow: validateEmployeeWorkflow,
    verificationContext: nullable(oneOf('browser_execution', 'connected_provider', 'recorded_replay')),
    verificationHistory: nullable(
      record({
        resultReadCount: nullable(whole(1000)),
        previousRejectedReadCount: nullable(whole(1000)),
        correctionCount: nullable(whole(1000)),
      } satisfies Record<keyof VerificationHistory, Shape>),
    ),
  }),
  // The workflow lies two levels down, in `context.taskContext`, so the facts are unwrapped step
  // by step. The verdict is that on the workflow alone: `kind` and `canvasImages` play no part in
  // it.
  browserMCPDecision: (facts) => {
    const { taskContext } = membersOf(membersOf(facts).context);
    return validateEmployeeWorkflow(membersOf(taskContext).employeeWorkflow);
  },
  planConversationTurn: isConversationPlanRequest,
  answerWithOpenAI: having({ hasDependentSteps: optional(flag) }),
  selectMediaResult: having({ query: text(), candidates: list(text(2000), 50) }),
  classifyFormWithAI: isFormToClassify,
  rewriteWritingWithAI: validWritingRewriteFacts,
  classifyCookieSites: isCookieSiteList,
  chooseCookieConsentControl: isConsentDialog,
  interpretCookieInstruction: isCookieInstruction,
  classifyCookieRoles: isCookieRoleQuestion,
  summarizeJiraSprint: having({ date: text(), issues: distinct('key', list(having({ key: text() }), 100)) }),
  answerBrowsingTime: isBrowsingTimeQuestion,
  normalizeCalendarQuery: having({
    scope: nullable(oneOf('next', 'day')),
    dayOffset: nullable(whole(30)),
    purpose: nullable(oneOf('task', 'calendar_widget')),
  }),
  extractCalendarInviteInputs: having({
    originalRequest: nullable(text(16_000)),
    conversationMessages: nullable(
      list(record({ role: oneOf('user', 'assistant'), content: text(4000) }), 12),
    ),
    source: nullable(either(text(), having({}))),
    task: nullable(
      record({
        title: anything,
        attendees: anything,
        startsAt: anything,
        durationMinutes: anything,
        description: anything,
        timeZone: anything,
        timezone: anything,
        addGoogleMeet: anything,
      }),
    ),
  }),
  interpretVoiceApproval: having({ message: filledText(2000), proposal: filledText(6000) }),
} satisfies Partial<Record<AIOperation, Shape>>;

/** What an operation asks of its facts beyond their names. */
export const OPERATION_RULES: Readonly<Partial<Record<AIOperation, Shape>>> = RULES;

/** What the facts of each such operation look like. */
export type RuledFacts = { readonly [Operation in keyof typeof RULES]: Shaped<(typeof RULES)[Operation]> };

/** Whether a picture may be asked for with these facts. One for a document is drawn from the document alone. */
function isPictureRequest(facts: unknown): boolean {
  // Without a document nothing more is asked here, whatever the prompt or size. Just undefined
  // counts as absent: a `document` of null goes on to the strict check.
  return membersOf(facts).document === undefined || isDocumentPicture(facts);
}

/**
 * `record` takes no members but those named, so a `prompt` or `size` beside the document fails the
 * request. It is read when a request is checked, by which time this constant has its value.
 */
const isDocumentPicture = record({
  document: record({ instruction: text(12_000), title: text(500), text: text(24_000) }),
  sourceMaterial: anything,
});

/** Whether groundwork may be asked for with these facts. Whoever asks for research hasn't searched yet. */
function isGroundworkRequest(facts: unknown): boolean {
  const { researchRequired, searchContext } = membersOf(facts);
  // A null `searchContext` counts as given and is refused along with research.
  if (researchRequired === true) return searchContext === undefined;
  // Without research, `searchContext` may hold anything. Values that merely resemble a flag, such
  // as null, 1 or 'true', are refused.
  return researchRequired === undefined || researchRequired === false;
}
