import { createBrowserAutomation } from '../browser/browser-automation.ts';
import { noTaskAnalytics } from '../hosted/analytics/task-analytics.ts';
import { noGoogleApps } from '../integrations/google-apps.ts';
import { noDynamicPrograms } from '../programs/dynamic-programs.ts';
import { noConnectedProviders } from '../providers/connected-providers.ts';
import { noAgentsAndSkills } from '../skills/agents-and-skills.ts';
import type { TurnAreas } from '../turns/areas.ts';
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
  executeBackendWorkflowPlan: nothing,
} satisfies SavedWorkflows);

/** Areas that do nothing, for tests of a turn that has no business with them. */
export const vacantAreas: TurnAreas = Object.freeze({
  browserAutomation: createBrowserAutomation(noBrowserPlans, noPageReading),
  browserWork: null,
  savedWorkflows: noSavedWorkflows,
  connectedProviders: noConnectedProviders,
  googleApps: noGoogleApps,
  agentsAndSkills: noAgentsAndSkills,
  dynamicPrograms: noDynamicPrograms,
  chatDocuments: {
    async prepareChatAttachments(attachments: unknown) {
      if (Array.isArray(attachments) && attachments.length > 0) throw new Error('Files cannot be read.');
      return [];
    },
    readChatAttachments: async () => [],
    async writeChatAttachments() {},
    async clearChatAttachments() {},
    executeWordpressPublish: () => Promise.reject(new Error('Publishing is not available.')),
  },
  userPlaces: { listSavedApps: async () => [], readBrowserImportSummary: async () => null },
  taskAnalytics: noTaskAnalytics,
  taskUsage: { recordAcceptedTask() {} },
});
