import type { AIOperation, AIOperationFacts } from '#shared/ai/operations.ts';
import type { AIReply } from '#shared/ai/replies/replies.ts';
import type { AskOperation } from './ask-operation.ts';

/** Operations that are asked as the caller says and answered as the service says, each with its name there. */
const PLAIN_OPERATIONS = {
  selectProviderToolWithAI: 'selectProviderToolWithAI',
  planWorkspaceToolStepWithAI: 'planWorkspaceToolStepWithAI',
  researchMeetingParticipantsWithAI: 'researchMeetingParticipantsWithAI',
  verifyPublicJobListingWithBackend: 'verifyPublicJobListing',
  analyzeJobListingWithAI: 'analyzeJobListingWithAI',
  extractPageEntitiesWithAI: 'extractPageEntitiesWithAI',
  researchPublicEntitiesWithAI: 'researchPublicEntitiesWithAI',
  researchJobListingsWithAI: 'researchJobListingsWithAI',
  suggestResumeImprovementsWithAI: 'suggestResumeImprovementsWithAI',
  interpretJobSearchTurnWithAI: 'interpretJobSearchTurnWithAI',
  authorWorkflowWithAI: 'authorWorkflowWithAI',
  authorPersonalAgentWithAI: 'authorPersonalAgentWithAI',
  composeWorkflowWithAI: 'composeWorkflowWithAI',
  composeMeetingBriefWithAI: 'composeMeetingBriefWithAI',
  createContentDocumentWithAI: 'createContentDocumentWithAI',
  repurposeSocialContentWithAI: 'repurposeSocialContentWithAI',
  critiqueUxWithAI: 'critiqueUxWithAI',
  planGoogleDocEdits: 'planGoogleDocEdits',
  verifyResearchedAnswerRelevanceWithAI: 'verifyResearchedAnswerRelevanceWithAI',
  extractJiraIssueLookupWithAI: 'extractJiraIssueLookupWithAI',
  learnExtractionRecipeWithAI: 'learnExtractionRecipeWithAI',
  analyzeRecordedWorkflowWithAI: 'analyzeRecordedWorkflowWithAI',
  planSandboxedBrowserSteps: 'planSandboxedBrowserSteps',
  planDynamicApiCode: 'planDynamicApiCode',
  planInlineApiConnection: 'planInlineApiConnection',
} as const satisfies Record<string, AIOperation>;

export type PlainOperations = {
  readonly [Name in keyof typeof PLAIN_OPERATIONS]: (
    facts: AIOperationFacts<(typeof PLAIN_OPERATIONS)[Name]>,
  ) => Promise<AIReply<(typeof PLAIN_OPERATIONS)[Name]>>;
};

export function createPlainOperations(ask: AskOperation): PlainOperations {
  const operations = Object.entries(PLAIN_OPERATIONS).map(([name, operation]) => [
    name,
    (facts: object) => ask(operation, facts),
  ]);
  return Object.fromEntries(operations) as PlainOperations;
}
