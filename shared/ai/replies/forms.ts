import type { WrittenAction } from '../../browser/computer-action.ts';
import type { JsonRecord } from '../../checks.ts';
import type { SourceCoverage } from '../../jobs/job-search.ts';
import type { MeetingSection } from '../../meetings/note.ts';
import type { PromptVerdict } from '../../privacy/consent.ts';
import type { CookieSitesAnswer } from '../../privacy/contract.ts';
import type { AgentProfile } from '../../skills/personal-agents.ts';
import type { NextAction } from '../../turns/execution.ts';
import type { InputSchema, WorkflowStep } from '../../workflows/definition.ts';
import type { IMAGE_CAPABILITIES } from '../billing-capabilities.ts';
import type { CalendarPageMeeting } from '../evidence/calendar-meetings.ts';
import type { CalendarQuery } from '../evidence/calendar-query.ts';
import type { PlannedAnswer } from '../planned-answer.ts';
import type { BrowserDecision } from './browser-decisions.ts';

/** How an edit changes a document. */
export type DocumentEditType = 'replace_text' | 'append_text' | 'prepend_text' | 'replace_document';

type Texts = readonly string[];
type Source = { readonly title: string; readonly url: string };

type WrittenStep = Pick<WorkflowStep, 'id' | 'skillId' | 'inputs' | 'forEach'> &
  Required<Pick<WorkflowStep, 'name'>>;

/** A listing with what is found out about it. What else it holds comes back as it was sent. */
export interface FoundJob {
  readonly title?: unknown;
  readonly company?: unknown;
  readonly location?: unknown;
  readonly salary?: unknown;
  readonly applyUrl?: unknown;
  /** How well it fits, from 0 to 100. */
  readonly score: number;
  readonly experienceRequired?: string | undefined;
  readonly meetsPreferences?: unknown;
  /** The pages that show it. */
  readonly sourceUrls?: Texts;
  /** Whether it is still open, where that was looked up. */
  readonly verification?: { readonly status: string };
}

/** A strength from a résumé, with the numbers of the lines that show it or their very words. */
export interface FoundStrength {
  readonly name: string;
  readonly context?: string;
  readonly evidence: string;
}

/** Stands among the guests for the person themselves, whose address the runtime knows and no model need be told. */
export const ONESELF = 'me';

/** The details of an invitation with nothing left open. The runtime takes no others. */
export interface SettledInvite {
  readonly action: string;
  readonly title?: unknown;
  readonly attendees?: unknown;
  readonly startsAt?: unknown;
  readonly durationMinutes?: unknown;
  readonly description?: unknown;
  readonly timeZone?: unknown;
  readonly timezone?: unknown;
  readonly addGoogleMeet?: unknown;
  readonly conflictPolicy?: 'warn' | 'block';
}

/** A Jira issue in the report on a sprint. */
export interface ReportedIssue {
  readonly key: string;
  readonly summary?: string;
  readonly title?: string;
  readonly url?: string;
}

/** A way to reach a candidate, with the numbers of the lines of the résumé that say it. */
export interface ContactEntry {
  readonly field: string;
  readonly value: string;
  readonly evidencePassages: readonly number[];
}

/** An answer that holds what was asked for as its `data`. */
type Data<Form> = { readonly ok: boolean; readonly data: Form };

/** What any operation may answer instead. */
export interface Refusal {
  readonly ok: false;
  readonly error: string;
}

/**
 * The form of the replies that have no schema yet. Both sides are held to its names: the guide that has a model write the
 * reply, and the runtime, which checks whatever it reads.
 */
export interface ReplyForms {
  planConversationTurn: Data<JsonRecord> & {
    readonly inlineResult?: PlannedAnswer;
    readonly source?: string;
    /** How a page of the application was found that the person named. */
    readonly internalRouteResolution?: string;
  };
  browserMCPDecision: BrowserDecision;
  /** What the picture will be billed as. */
  imageOptions: { billingCapability: (typeof IMAGE_CAPABILITIES)[number] };
  generateImageWithAI: { ok: boolean; imageBase64: string; mimeType: string };
  normalizeCalendarQuery: { ok: boolean; query: { [Name in keyof CalendarQuery]: unknown } };
  normalizeCalendarInvite: { ok: boolean; task: SettledInvite };
  verifyPublicJobListing: Data<{ status: string; reason: string }>;
  analyzeJobListingWithAI: Data<{
    status: string;
    experience?: string;
    location?: string;
    salary?: string;
    summary?: string;
  }>;
  planWorkspaceToolStepWithAI: {
    ok: boolean;
    status: string;
    tool?: string;
    arguments?: JsonRecord;
    assistant_message?: string;
    reason?: string;
  };
  planGoogleDocEdits: Data<{
    summary: string;
    edits: readonly {
      edit_type: DocumentEditType;
      replacement_text: string;
      find_text?: string;
      replacement_html?: string;
      replace_all?: boolean;
      description?: string;
    }[];
  }>;
  extractJiraIssueLookupWithAI: Data<{
    found: boolean;
    needs_login: boolean;
    answer: string;
    confidence: number;
    issue_key?: string;
    issue_title?: string;
    status?: string;
    assignee?: string;
    evidence?: string;
  }>;
  learnExtractionRecipeWithAI: Data<{
    version: number;
    regexes: readonly {
      key: string;
      label: string;
      pattern: string;
      value_group: number;
      unit_group: number;
    }[];
  }>;
  planDynamicApiCode: Data<{
    provider: unknown;
    summary: string;
    risk: string;
    code: string;
    requiresNumericOutcome: boolean;
  }> & { readonly policyRevision: string };
  planInlineApiConnection: {
    ok: boolean;
    needs_input: boolean;
    question?: string;
    provider_id?: string;
    provider_label?: string;
    base_url?: string;
    allowed_path_prefixes?: Texts;
    auth_scheme?: string;
    auth_header_name?: string;
  };
  researchMeetingParticipantsWithAI: Data<{
    people: readonly JsonRecord[];
    companies: readonly JsonRecord[];
  }>;
  extractPageEntitiesWithAI: Data<{
    entities: readonly JsonRecord[];
    contactProfile?: readonly ContactEntry[];
  }>;
  researchPublicEntitiesWithAI: Data<{
    results: readonly { subjectName: string; value: string; sourceUrls: Texts }[];
    unresolved: readonly { subjectName: string; reason: string }[];
    sources: readonly Source[];
  }>;
  researchJobListingsWithAI: Data<{
    jobs: readonly Partial<FoundJob>[];
    /** The jobs as JSON texts, where there are no records. */
    results?: readonly { value: string; sourceUrls: Texts }[];
    /** What each job is worth, where they don't say it themselves. */
    candidates?: readonly Pick<FoundJob, 'applyUrl' | 'score'>[];
    sources?: readonly Source[];
    unresolved?: readonly { reason: string }[];
  }> & { readonly coverage?: readonly SourceCoverage[] };
  suggestResumeImprovementsWithAI: Data<{ tips: Texts }>;
  generateMarketIntelligenceReportWithAI: Data<{
    reportMarkdown: string;
    sources: readonly Source[];
    unresolved: readonly { subjectName: string; reason: string }[];
  }> & { readonly cacheUntil: string; readonly policyRevision?: string | null };
  authorPersonalAgentWithAI: {
    status: string;
    message: string;
    profile: Partial<Omit<AgentProfile, 'capabilityPolicy'>>;
  };
  composeMeetingBriefWithAI: Data<{
    title?: string;
    time?: string;
    objective?: string;
    attendeeContext: Texts;
    companyContext: string;
    previousConversations: string;
    openCommitments: Texts;
    relevantMetrics: Texts;
    suggestedAgenda: Texts;
    questionsToAsk: Texts;
    missingContext: Texts;
    internalSources: readonly JsonRecord[];
    sources: readonly Source[];
  }>;
  createContentDocumentWithAI: Data<{ title: string; body: string }>;
  repurposeSocialContentWithAI: Data<{
    sections: readonly {
      id: string;
      label: string;
      description?: string;
      posts: readonly {
        angle: string;
        text: string;
        hashtags: Texts;
        visual?: { required: boolean; prompt: string; altText: string; rationale?: string };
      }[];
    }[];
  }> & { readonly imagePlan: readonly { sectionIndex: number; postIndex: number }[] };
  critiqueUxWithAI: Data<{
    summary: string;
    strengths: Texts;
    issues: readonly {
      severity: string;
      category: string;
      finding: string;
      evidence: string;
      recommendation: string;
    }[];
    nextSteps: Texts;
  }>;
  suggestNextActions: Data<{
    nextActions: readonly Omit<NextAction, 'primary'>[];
  }>;
  analyzeRecordedWorkflowWithAI: Data<{
    reason: string;
    safe_step_count: number;
    recording_complete: boolean;
    missing_prerequisite?: string;
    risk: string;
    success_criteria: string;
  }>;
  verifyResearchedAnswerRelevanceWithAI: Data<{ reason: string; relevant: boolean }>;
  classifyFormWithAI: Data<{
    formType: string;
    fields: readonly { id: string; fieldType: string; documentType: string; confidence: number }[];
  }>;
  classifyCookieSites: Data<{ sites: readonly Required<NonNullable<CookieSitesAnswer['sites']>[number]>[] }>;
  chooseCookieConsentControl: Data<PromptVerdict>;
  interpretCookieInstruction: Data<{
    understood: boolean;
    reply: string;
    enabled?: boolean;
    answer?: string;
    policy?: string;
    siteRules?: readonly { host: string; answer: string }[];
    blockCookies?: boolean;
    protection?: string;
    cookieExceptions?: readonly { host: string; allow: boolean }[];
  }>;
  classifyCookieRoles: Data<{ cookies: readonly { name: string; role: string }[] }>;
  interpretJobSearchTurnWithAI: {
    action: string;
    message: string;
    preferences?: string;
    preferencesExtra?: string;
    roles?: Texts;
    locations?: Texts;
    experience?: string;
    scheduleOptions?: { time: string; timeZone: string; weekday?: number };
  };
  authorWorkflowWithAI: {
    status: string;
    message: string;
    workflow?: {
      name: string;
      inputs?: Partial<InputSchema>;
      steps: readonly WrittenStep[];
      apps?: Texts;
      risk: string;
      executionPreference?: Texts;
    };
    inputs?: JsonRecord;
    compilationVersion: number;
  };
  composeWorkflowWithAI: Data<{
    workflow: { id: string; name?: string; steps: readonly WrittenStep[] };
    inputs: JsonRecord;
    assistant_message: string;
  }>;
  prepareTodoGroundworkWithAI: Data<{ summary: string; steps: Texts; questions: Texts }> & {
    readonly source: string;
    readonly model: string | null;
    readonly billingCompletion: { readonly eligible: boolean };
  };
  computerTurn: {
    status: string;
    calls: readonly { id: string; actions: readonly WrittenAction[]; safetyChecks: readonly unknown[] }[];
    answer: string;
    turnId: string;
    continuation: unknown;
  };
  reviewComputerAction: { allowed: boolean; effect: string; reason: string };
  extractCalendarBrowserMeetings: {
    ok: boolean;
    meetings: readonly CalendarPageMeeting[];
  };
  summarizeMeetingWithAI: readonly MeetingSection[];
  selectMediaResult: { index: number; reason: string };
  summarizeJiraSprint: {
    ok: boolean;
    message: string;
    completed: readonly ReportedIssue[];
    inProgress: readonly ReportedIssue[];
    blockers: readonly ReportedIssue[];
  };
  answerBrowsingTime: { message: string };
  interpretDictationCommand: { reason: string; action: string; confidence: number };
  interpretVoiceApproval: { decision: string; confidence: number };
}
