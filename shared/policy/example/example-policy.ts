import { defaultHomeCards } from '../../home/default-cards.ts';
import { actionClarifications, actionCommands, analyticsTaxonomy } from './actions.ts';
import { jobSearchPresentation } from './job-search.ts';
import { aiContext, featureLimits, providerEvidence } from './limits.ts';
import { integrationDefinitions, siteUrls, workflowLibrary } from './services.ts';
import { nativeSkills } from './skills.ts';
import { browserAssistantSuggestions, chromeImport, homeSuggestions } from './suggestions.ts';
import {
  extraction,
  meetingPreparation,
  reportExport,
  reportPresentation,
  workflowRecovery,
} from './work.ts';

const HOUR_MS = 3_600_000;

/** What a step of an automation may read from. */
export const READABLE_APPS = ['gmail', 'google_drive', 'github', 'atlassian', 'slack'] as const;

/** A whole policy document as the service sends it. Each call makes a new one: change what you like. */
export function examplePolicy(now = Date.now()) {
  return structuredClone({
    schemaVersion: 1,
    issuedAt: new Date(now).toISOString(),
    expiresAt: new Date(now + 24 * HOUR_MS).toISOString(),
    providers: { connectedProviders: [], providerCapabilityOverrides: [] },
    homeCards: defaultHomeCards,
    routing: {
      genericRouteOrder: ['connected_provider', 'connected_api', 'backend_workflow', 'browser'],
      skillRouteOrder: ['api', 'mcp', 'browser'],
      preferAuthorizedApiReads: true,
    },
    aiContext,
    nativeSkills,
    workflowLibrary,
    ...featureLimits,
    reportExport,
    providerEvidence,
    calendarCache: { dayTtlMs: HOUR_MS / 4, nextTtlMs: HOUR_MS / 12 },
    chatAttachments: { count: 4, totalBytes: 3 * 1024 * 1024, textChars: 120_000 },
    siteUrls,
    providerFormatCache: { ttlSeconds: 3_600, staleSeconds: 86_400 },
    workflowRecovery,
    browserAssistantSuggestions,
    analyticsTaxonomy,
    reportPresentation,
    actionCommands,
    integrationDefinitions,
    workflowScorecard: { heading: 'Scores', nameColumn: 'Name', totalColumn: 'Total' },
    actionClarifications,
    jobSearchPresentation,
    extraction,
    meetingPreparation,
    connectedWorkflowApps: [...READABLE_APPS],
    chromeImport,
    releaseAvailability: { disabledActions: [] as string[], reviewedActions: [] as string[] },
    homeSuggestions,
  });
}
