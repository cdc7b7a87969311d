import { createBrowserAutomation } from '../browser/browser-automation.ts';
import type { TaskAnalytics } from '../hosted/analytics/task-analytics.ts';
import type { GoogleApps } from '../integrations/contract.ts';
import type { ConnectedProviders } from '../providers/connected-providers.ts';
import type { AgentsAndSkills } from '../skills/contract.ts';
import type { TurnAreas } from '../turns/turn-areas.ts';
import type { SavedWorkflows } from '../workflows/contract.ts';
import { noBrowserPlans, noPageReading } from './fake-browser.ts';

const nothing = async () => null;

function unavailable(): never {
  throw new Error('Workflows are not available.');
}

/** A library without workflows. */
export const noSavedWorkflows: SavedWorkflows = Object.freeze({
  findRecordedWorkflow: nothing,
  findComposedWorkflow: nothing,
  listUserWorkflows: async () => [],
  getUserWorkflow: nothing,
  getWorkflow: nothing,
  replayRecordedWorkflow: async () => unavailable(),
  recordedWorkflowTaskResult: unavailable,
  evidenceFromRecordedReplay: unavailable,
  recordedFollowupTeachingResult: unavailable,
  executeKnownComposedWorkflowTurn: nothing,
  executeComposedWorkflowTurn: nothing,
  findWaitingRuns: async () => [],
  findRefusedSteps: async () => [],
  executeBackendWorkflowPlan: nothing,
} satisfies SavedWorkflows);

const refuse = (message: string) => () => Promise.reject(new Error(message));

/** A profile without agents and skills, and without a service that has any. */
export const noAgentsAndSkills: AgentsAndSkills = Object.freeze({
  personalAgents: {
    resolveDraft: refuse('Personal agent draft was not found.'),
    resolve: refuse('Personal agent was not found.'),
  },
  resolveInstalledAgent: refuse('Agent is not available in the trusted catalog.'),
  planTaskWithBackend: nothing,
  listKnownSkills: async () => ({ skills: [] }),
  loadSkillRegistry: async () => ({ skills: [] }),
  independentAISkill: () => false,
  resolveSkillRoute: refuse('Skills are not available.'),
  executeRegisteredSkill: refuse('Skills are not available.'),
  loadWorkflowCatalog: nothing,
  fetchCommunityWorkflows: nothing,
  fetchMyWorkflowSubmissions: nothing,
  submitWorkflowForReview: async () => ({ submitted: false, reason: 'backend_not_configured' }),
} satisfies AgentsAndSkills);

/** Leaves plans and pages as they are. Whoever asks for a calendar or for mail needs the real one. */
const noGoogleApps = {
  calendarService: {},
  pageCaptureFor: () => undefined,
  drawnPageCapture: () => undefined,
  takeUpInvitation: async (task: unknown) => task,
  prepareCalendarInviteSourcePlan: async (planned: unknown) => ({ planned }),
} as unknown as GoogleApps;

/** A profile in which no app is connected. */
export const noConnectedProviders: ConnectedProviders = Object.freeze({
  resolveConnectedProviderTurn: nothing,
  runApprovedProviderPlan: refuse('No app is connected.'),
  listGenericApiConnections: async () => [],
  listConnectedApps: async () => [],
  bundledProviderConnectionsForSearch: () => [],
  lookupServiceAccessGuidance: nothing,
} satisfies ConnectedProviders);

const unknown = () => 'unknown';

/** The analytics that tell nothing. */
const noTaskAnalytics: TaskAnalytics = Object.freeze({
  analyticsEntrySurface: unknown,
  analyticsCapability: unknown,
  analyticsTaskOutcome: unknown,
  analyticsReasonCategory: unknown,
  analyticsTaskTarget: () => ({}),
  trackAgentTaskStarted: nothing,
  trackAgentTaskFinished: nothing,
  trackAgentTaskCompleted: nothing,
  trackChatStarted: nothing,
} satisfies TaskAnalytics);

/** Areas that do nothing, for tests of a turn that has no business with them. */
export const vacantAreas: TurnAreas = Object.freeze({
  browserAutomation: createBrowserAutomation(noBrowserPlans, noPageReading),
  browserWork: null,
  savedWorkflows: noSavedWorkflows,
  connectedProviders: noConnectedProviders,
  googleApps: noGoogleApps,
  agentsAndSkills: noAgentsAndSkills,
  dynamicPrograms: { runApprovedDynamicApiPlan: refuse('Programs are not available.') },
  chatDocuments: {
    async prepareChatAttachments(attachments: unknown) {
      if (Array.isArray(attachments) && attachments.length > 0) throw new Error('Files cannot be read.');
      return [];
    },
    readChatAttachments: async () => [],
    async writeChatAttachments() {},
    async clearChatAttachments() {},
  },
  publishing: { executeWordpressPublish: refuse('Publishing is not available.') },
  userPlaces: { listSavedApps: async () => [], readBrowserImportSummary: async () => null },
  todoTurns: { begin: () => async () => {}, async end() {} },
  taskAnalytics: noTaskAnalytics,
  taskUsage: { recordAcceptedTask() {} },
});
