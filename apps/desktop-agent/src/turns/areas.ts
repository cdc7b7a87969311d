import { type BrowserAutomation, noBrowserAutomation } from '../browser/browser-automation.ts';
import type { BrowserWork } from '../browser/types.ts';
import { type ChatDocuments, noChatDocuments } from '../documents/chat-documents.ts';
import type { TaskUsageRecorder } from '../execution/task-usage.ts';
import { noUserPlaces, type UserPlaces } from '../home/user-places.ts';
import { noTaskAnalytics, type TaskAnalytics } from '../hosted/analytics/task-analytics.ts';
import { type GoogleApps, noGoogleApps } from '../integrations/google-apps.ts';
import { type DynamicPrograms, noDynamicPrograms } from '../programs/dynamic-programs.ts';
import { type ConnectedProviders, noConnectedProviders } from '../providers/connected-providers.ts';
import { type AgentsAndSkills, noAgentsAndSkills } from '../skills/agents-and-skills.ts';
import { noSavedWorkflows, type SavedWorkflows } from '../workflows/saved-workflows.ts';

/** The areas that a turn draws on. Each says in its own room what it offers. */
export interface TurnAreas {
  readonly browserAutomation: BrowserAutomation;
  readonly browserWork: BrowserWork | null;
  readonly savedWorkflows: SavedWorkflows;
  readonly connectedProviders: ConnectedProviders;
  readonly googleApps: GoogleApps;
  readonly agentsAndSkills: AgentsAndSkills;
  readonly dynamicPrograms: DynamicPrograms;
  readonly chatDocuments: ChatDocuments;
  readonly userPlaces: UserPlaces;
  readonly taskAnalytics: TaskAnalytics;
  readonly taskUsage: Pick<TaskUsageRecorder, 'recordAcceptedTask'>;
}

/** What stands in for areas that have not moved in. An area that does takes its place among the profile's services. */
export const vacantAreas: TurnAreas = Object.freeze({
  browserAutomation: noBrowserAutomation,
  browserWork: null,
  savedWorkflows: noSavedWorkflows,
  connectedProviders: noConnectedProviders,
  googleApps: noGoogleApps,
  agentsAndSkills: noAgentsAndSkills,
  dynamicPrograms: noDynamicPrograms,
  chatDocuments: noChatDocuments,
  userPlaces: noUserPlaces,
  taskAnalytics: noTaskAnalytics,
  taskUsage: { recordAcceptedTask() {} },
});
