import { isRecord, type JsonRecord, membersOf, withoutAbsent } from '../checks.ts';
import {
  type JobSearchPresentation,
  validateJobSearchPresentation,
} from '../jobs/job-search-presentation.ts';
import type { SkillManifest } from '../skills/skill-manifest.ts';
import { type AnalyticsTaxonomy, validateAnalyticsTaxonomy } from './analytics-taxonomy.ts';
import { type ChatAttachmentPolicy, validateChatAttachmentPolicy } from './chat-attachment-policy.ts';
import { type AIContextPolicy, validateAIContextPolicy } from './context/ai-context-policy.ts';
import {
  type ActionClarifications,
  type ReleaseAvailability,
  validateActionClarifications,
  validateActionCommands,
  validateReleaseAvailability,
} from './document/actions.ts';
import {
  type CalendarCachePolicy,
  type MeetingPreparationPolicy,
  validateCalendarCache,
  validateMeetingPreparation,
} from './document/calendar.ts';
import { type ExtractionPolicy, validateExtraction } from './document/extraction.ts';
import {
  type HomeCardPolicy,
  type HomeSuggestionPolicy,
  validateHomeCards,
  validateHomeSuggestions,
  validateSuggestionTemplates,
} from './document/home.ts';
import { validateHostedSkills } from './document/hosted-skills.ts';
import {
  type IntegrationDefinition,
  type ProviderFormatCachePolicy,
  validateConnectedWorkflowApps,
  validateIntegrationDefinitions,
  validateProviderFormatCache,
} from './document/integrations.ts';
import { type ProvidersPolicy, validateProviders } from './document/providers.ts';
import { type RoutingPolicy, validateRouting } from './document/routing.ts';
import {
  validateWorkflowRecovery,
  validateWorkflowScorecard,
  type WorkflowRecoveryPolicy,
  type WorkflowScorecardCopy,
} from './document/workflows.ts';
import {
  type ProviderEvidencePolicy,
  validateProviderEvidencePolicy,
} from './evidence/provider-evidence-policy.ts';
import {
  type FeaturePolicies,
  type FeaturePolicyKind,
  validateFeatureProductPolicy,
} from './feature-product-policy.ts';
import { type ReportPresentation, validateReportPresentation } from './report-presentation.ts';
import { type SiteUrls, validateSiteUrls } from './site-url-contract.ts';
import {
  type BrowserAssistantSuggestions,
  validateBrowserAssistantSuggestions,
} from './suggestions/browser-assistant-suggestions.ts';
import {
  type ChromeSuggestionPolicy,
  validateChromeSuggestionPolicy,
} from './suggestions/chrome-suggestion-policy.ts';
import { validateWorkflowLibraryPolicy, type WorkflowLibraryPolicy } from './workflow-library-policy.ts';

/** In UTF-16 code units of the document's JSON text. */
const LONGEST_DOCUMENT = 128 * 1024;

/**
 * The limits, switches, texts and tables that the service may change without a new release. What uses a section
 * that isn't there counts as unavailable for now.
 */
export interface DesktopProductPolicy extends Readonly<Partial<FeaturePolicies>> {
  readonly schemaVersion: 1;
  readonly providers: ProvidersPolicy;
  readonly homeCards: readonly HomeCardPolicy[];
  readonly routing?: RoutingPolicy;
  readonly aiContext?: AIContextPolicy;
  readonly nativeSkills?: readonly SkillManifest[];
  readonly workflowLibrary?: WorkflowLibraryPolicy;
  readonly providerEvidence?: ProviderEvidencePolicy;
  readonly calendarCache?: CalendarCachePolicy;
  readonly chatAttachments?: ChatAttachmentPolicy;
  readonly siteUrls?: SiteUrls;
  readonly providerFormatCache?: ProviderFormatCachePolicy;
  readonly workflowRecovery?: WorkflowRecoveryPolicy;
  readonly browserAssistantSuggestions?: BrowserAssistantSuggestions;
  readonly analyticsTaxonomy?: AnalyticsTaxonomy;
  readonly reportPresentation?: ReportPresentation;
  readonly actionCommands?: Readonly<Record<string, string>>;
  readonly integrationDefinitions?: readonly IntegrationDefinition[];
  readonly workflowScorecard?: WorkflowScorecardCopy;
  readonly actionClarifications?: ActionClarifications;
  readonly jobSearchPresentation?: JobSearchPresentation;
  readonly extraction?: ExtractionPolicy;
  readonly meetingPreparation?: MeetingPreparationPolicy;
  readonly connectedWorkflowApps: readonly string[];
  readonly chromeImport?: ChromeSuggestionPolicy;
  readonly releaseAvailability: ReleaseAvailability;
  readonly homeSuggestions: HomeSuggestionPolicy;
}

/**
 * Rebuilds a policy document from the fields we know, each within the bounds of this build. One value that is
 * out of bounds refuses the whole document: there is no such thing as half a policy.
 */
export function validateDesktopProductPolicy(value: unknown): DesktopProductPolicy {
  const document = policyDocument(value);

  /** Reads a section, if the document has it. */
  function given<Section>(name: string, read: (section: unknown) => Section): Section | undefined {
    return Object.hasOwn(document, name) ? read(document[name]) : undefined;
  }
  /** The same for a section that the service may also send empty. */
  function filled<Section>(name: string, read: (section: unknown) => Section): Section | undefined {
    return document[name] ? read(document[name]) : undefined;
  }
  function feature<Kind extends FeaturePolicyKind>(kind: Kind): FeaturePolicies[Kind] | undefined {
    return given(kind, (section) => validateFeatureProductPolicy(kind, section));
  }

  // The first fault names the refusal, so the sections are read in a fixed order, which isn't that of the result.
  const routing = given('routing', validateRouting);
  const nativeSkills = given('nativeSkills', validateHostedSkills);
  const actionCommands = given('actionCommands', validateActionCommands);
  const providerFormatCache = given('providerFormatCache', validateProviderFormatCache);
  const workflowRecovery = given('workflowRecovery', validateWorkflowRecovery);
  const calendarCache = given('calendarCache', validateCalendarCache);
  const chatAttachments = given('chatAttachments', validateChatAttachmentPolicy);
  const workflowScorecard = filled('workflowScorecard', validateWorkflowScorecard);
  const actionClarifications = given('actionClarifications', validateActionClarifications);
  const providers = validateProviders(document.providers);
  const homeCards = filled('homeCards', validateHomeCards) ?? [];
  const integrationDefinitions = given('integrationDefinitions', validateIntegrationDefinitions);
  const templates = validateSuggestionTemplates(document.homeSuggestions);

  return withoutAbsent({
    schemaVersion: 1,
    providers,
    homeCards,
    routing,
    aiContext: given('aiContext', validateAIContextPolicy),
    nativeSkills,
    workflowLibrary: given('workflowLibrary', validateWorkflowLibraryPolicy),
    calendarSelection: feature('calendarSelection'),
    todoGroundwork: feature('todoGroundwork'),
    resumeProcessing: feature('resumeProcessing'),
    meetingCapture: feature('meetingCapture'),
    workspaceOperations: feature('workspaceOperations'),
    executionBudgets: feature('executionBudgets'),
    reportExport: feature('reportExport'),
    taskFeedback: feature('taskFeedback'),
    providerEvidence: given('providerEvidence', validateProviderEvidencePolicy),
    calendarCache,
    chatAttachments,
    siteUrls: given('siteUrls', validateSiteUrls),
    providerFormatCache,
    workflowRecovery,
    browserAssistantSuggestions: given('browserAssistantSuggestions', validateBrowserAssistantSuggestions),
    analyticsTaxonomy: given('analyticsTaxonomy', validateAnalyticsTaxonomy),
    reportPresentation: given('reportPresentation', validateReportPresentation),
    actionCommands,
    integrationDefinitions,
    workflowScorecard,
    actionClarifications,
    jobSearchPresentation: filled('jobSearchPresentation', validateJobSearchPresentation),
    extraction: filled('extraction', validateExtraction),
    meetingPreparation: filled('meetingPreparation', validateMeetingPreparation),
    connectedWorkflowApps: filled('connectedWorkflowApps', validateConnectedWorkflowApps) ?? [],
    chromeImport: filled('chromeImport', validateChromeSuggestionPolicy) ?? undefined,
    releaseAvailability: validateReleaseAvailability(document.releaseAvailability),
    homeSuggestions: validateHomeSuggestions(membersOf(document.homeSuggestions), templates),
  });
}

function policyDocument(value: unknown): JsonRecord {
  if (!isRecord(value) || value.schemaVersion !== 1 || JSON.stringify(value).length > LONGEST_DOCUMENT) {
    throw new Error('Invalid desktop product policy.');
  }
  return value;
}
