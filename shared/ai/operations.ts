/*
 * Holds one table of operations and derives from it the types of what may be sent to each. The
 * table exists at run time as well, while the types follow its literal names, so a field added to
 * a list appears in the types without further work. `AIOperationFacts` picks the entry of an
 * operation, joins it with the form that `RuledFacts` has for it, if any, and lets `FactsOf` build
 * the record. Both imports are of types alone and vanish at run time; that matters because the
 * rules in turn take `AIOperation` from here.
 */
import type { CheckedFacts, UnreadFacts } from './facts/told.ts';
import type { RuledFacts } from './operation-rules.ts';

/**
 * Every operation the hosted AI offers, with the facts it may be sent. `any` takes a record with any
 * members, `text` a single text instead of a record.
 */
export const AI_OPERATION_FIELDS = Object.freeze({
  extractCalendarBrowserMeetings: ['date', 'timeZone', 'events'],
  imageOptions: ['prompt', 'profile', 'size', 'quality', 'document', 'sourceMaterial'],
  generateImageWithAI: ['prompt', 'profile', 'size', 'quality', 'document', 'sourceMaterial'],
  verifyPublicJobListing: ['job', 'renderedPage'],
  analyzeJobListingWithAI: ['job', 'page', 'observedAt'],
  computerTurn: ['mode', 'input', 'requireAction', 'continuation'],
  reviewComputerAction: 'any',
  selectProviderToolWithAI: ['request', 'goal', 'provider', 'tools', 'context'],
  selectProviderToolStepWithAI: ['request', 'goal', 'provider', 'tools', 'transcript', 'context'],
  planWorkspaceToolStepWithAI: ['sourceMaterial', 'goal', 'cwd', 'transcript', 'tools'],
  planGoogleDocEdits: ['sourceMaterial', 'instruction', 'documentText', 'documentTitle'],
  extractJiraIssueLookupWithAI: ['query', 'url', 'title', 'visibleText'],
  learnExtractionRecipeWithAI: ['recipeKey', 'goal', 'url', 'title', 'pageContent', 'requiredFields'],
  planSandboxedBrowserSteps: [
    'browserSkill',
    'sourceMaterial',
    'recordedWorkflow',
    'employeeWorkflow',
    'command',
    'page',
    'planningContext',
    'allowStateChanges',
    'preserveCurrentPage',
    'navigationScope',
    'explicitUserAuthorization',
    'applicationFill',
    'timeoutMs',
  ],
  planDynamicApiCode: [
    'goal',
    'provider',
    'providerContext',
    'input',
    'conversationMessages',
    'generationFeedback',
  ],
  planInlineApiConnection: ['message', 'serviceHint', 'suppliedUrls', 'credentialHint'],
  researchMeetingParticipantsWithAI: ['subjects'],
  extractPageEntitiesWithAI: ['capability', 'request', 'page', 'entitySchema'],
  researchPublicEntitiesWithAI: ['subjects', 'target', 'maxResults', 'minimumResults', 'criteria'],
  researchJobListingsWithAI: ['candidateProfile', 'subjects', 'criteria', 'maxResults'],
  suggestResumeImprovementsWithAI: ['resumeText'],
  generateMarketIntelligenceReportWithAI: ['companyWebsite', 'competitors'],
  summarizeCompletedExecution: ['message', 'execution', 'fallback'],
  authorWorkflowWithAI: ['instructions', 'currentWorkflow', 'skills'],
  authorPersonalAgentWithAI: ['message', 'profile', 'messages'],
  composeWorkflowWithAI: ['request', 'pageContext', 'skills'],
  composeMeetingBriefWithAI: ['meeting', 'internalContext', 'research'],
  createContentDocumentWithAI: ['request', 'source'],
  repurposeSocialContentWithAI: ['blogPost', 'brandVoice', 'sourcePage'],
  critiqueUxWithAI: ['page', 'reviewGoal', 'targetAudience', 'screenshotBase64'],
  matchEquivalentWorkflowWithAI: ['command', 'action', 'domain', 'candidates'],
  suggestNextActions: ['command', 'execution'],
  prepareTodoGroundworkWithAI: ['researchRequired', 'title', 'notes', 'searchContext'],
  analyzeRecordedWorkflowWithAI: ['goal', 'steps', 'context'],
  answerAskPageWithAI: [
    'screenContext',
    'message',
    'pageEvidence',
    'conversationMessages',
    'requestContext',
    'forceResearch',
    'resultFormat',
    'currentResult',
    'previousFollowUpSuggestions',
  ],
  verifyResearchedAnswerRelevanceWithAI: [
    'request',
    'answer',
    'conversationMessages',
    'pageEvidence',
    'requestSurface',
    'requestContext',
    'sources',
  ],
  answerFromEvidenceCache: [
    'screenContext',
    'completionContext',
    'message',
    'evidenceCache',
    'allowDomainKnowledge',
    'conversationMessages',
  ],
  verifyTaskEvidenceWithAI: [
    'browserSkill',
    'sourceMaterial',
    'recordedWorkflow',
    'verificationContext',
    'verificationHistory',
    'employeeWorkflow',
    'request',
    'answer',
    'evidenceCache',
    'taskEvidence',
    'providerEvidence',
    'allowDomainKnowledge',
    'conversationMessages',
    'timeoutMs',
  ],
  summarizeMeetingWithAI: ['role', 'transcript'],
  browserMCPDecision: ['kind', 'context', 'canvasImages'],
  planConversationTurn: [
    'availableAttachments',
    'message',
    'pendingTask',
    'openTabs',
    'savedApps',
    'savedWorkflows',
    'apiConnections',
    'mcpConnections',
    'conversationMessages',
    'screenContext',
    'responseMode',
    'entrySurface',
    'currentTabId',
    'currentUrl',
    'workspaceId',
    'spaces',
    'threadId',
    'activeAppContext',
    'inferredMessageAppContext',
    'activePageContext',
    'activePageSource',
    'actionCatalog',
    'pendingMissingFields',
    'schedulingContext',
    'localNow',
    'currentPlayer',
  ],
  answerWithOpenAI: [
    'hasDependentSteps',
    'message',
    'openTabs',
    'pendingTask',
    'screenContext',
    'pageEvidence',
    'taskEvidence',
    'taskPhase',
    'sourceWebsiteUrl',
    'requiresCurrentData',
    'researchOnly',
    'relevanceRepair',
    'responseMode',
    'conversationMessages',
    'attachments',
    'resultFormat',
    'currentResult',
    'previousFollowUpSuggestions',
    'routingPlan',
  ],
  selectMediaResult: ['query', 'candidates'],
  classifyFormWithAI: ['title', 'headings', 'fields'],
  rewriteWritingWithAI: [
    'action',
    'text',
    'locale',
    'language',
    'perspective',
    'room',
    'tone',
    'length',
    'instruction',
  ],
  classifyCookieSites: ['policy', 'sites'],
  chooseCookieConsentControl: ['dialogText', 'controls'],
  interpretCookieInstruction: ['message', 'current'],
  classifyCookieRoles: ['site', 'names', 'traits'],
  summarizeJiraSprint: ['date', 'issues'],
  answerBrowsingTime: ['message', 'goal', 'browsingTime'],
  normalizeCalendarQuery: ['scope', 'dayOffset', 'purpose'],
  normalizeCalendarInvite: ['task', 'schedulingContext'],
  extractCalendarInviteInputs: [
    'request',
    'schedulingContext',
    'localNow',
    'source',
    'task',
    'originalRequest',
    'conversationMessages',
  ],
  interpretJobSearchTurnWithAI: 'any',
  interpretVoiceApproval: ['message', 'proposal'],
  interpretDictationCommand: 'text',
} as const satisfies Record<string, readonly string[] | 'any' | 'text'>);

/** The code of an operation that failed because of a model which the person connected. Its message is for them. */
export const MODEL_FAILED = 'AI_MODEL_FAILED';

/**
 * The keys of the table are the operations, so a new entry there widens this union, and the rules
 * may then have an entry of that name. This works because `as const` keeps the names literal and
 * `satisfies` checks the table without widening it to `Record<string, …>`, whose keys would be any
 * string.
 */
export type AIOperation = keyof typeof AI_OPERATION_FIELDS;

/** Whatever operations may be told by name. */
export type AnyFacts = UnreadFacts<
  Extract<(typeof AI_OPERATION_FIELDS)[AIOperation], readonly string[]>[number]
>;

/** What an operation may be told. What each fact holds, `validateAIOperationFacts` checks. */
export type AIOperationFacts<Operation extends AIOperation = AIOperation> = Operation extends AIOperation
  ? FactsOf<
      (typeof AI_OPERATION_FIELDS)[Operation],
      Operation extends keyof RuledFacts ? RuledFacts[Operation] : unknown
    >
  : never;

/**
 * Turns an entry of the table into the type of its facts. A list gives a record with those fields,
 * 'text' gives a string, and what is left, 'any', gives `object`. `Ruled` is the form that the
 * operation's rule describes, or `unknown` where it has no rule; `unknown` has no keys, so no
 * field then finds a form there. Thus `summarizeMeetingWithAI`, which has no rule, gets `role` and
 * `transcript` as optional members of type `unknown`.
 */
type FactsOf<Fields, Ruled> = Fields extends readonly string[]
  ? {
      /**
       * The order of the cases decides. A field of `CheckedFacts` has its one form whichever
       * operation is told it, even where a rule describes it too: `verificationHistory` of
       * `verifyTaskEvidenceWithAI` is `VerificationHistory | null`, not what its rule would give.
       * Next comes the form from the rule, of which `NamedAs` keeps the names of members and the
       * nesting of lists but not the types of plain values, so `resumeText` ends as `unknown`
       * although its rule wants text. Fields that neither knows, such as `sourceMaterial`, are
       * `unknown`. All may be left out.
       */
      readonly [Field in Fields[number]]?: Field extends keyof CheckedFacts
        ? CheckedFacts[Field] | null
        : Field extends keyof Ruled
          ? NamedAs<Ruled[Field]>
          : unknown;
    }
  : Fields extends 'text'
    ? string
    : object;

/** Records with the members of this form, whatever those hold. */
type NamedAs<Form> = unknown extends Form
  ? unknown
  : Form extends readonly (infer Item)[]
    ? readonly NamedAs<Item>[]
    : Form extends object
      ? { readonly [Name in keyof Form]: NamedAs<Form[Name]> }
      : Form extends null | undefined
        ? Form
        : unknown;
