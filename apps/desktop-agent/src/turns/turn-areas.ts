import type { WordpressPlan } from '#shared/publishing/contract.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { BrowserAutomation, BrowserWork } from '../browser/contract.ts';
import type { ChatDocuments } from '../documents/contract.ts';
import type { TaskUsageRecorder } from '../execution/task-usage.ts';
import type { TodoTurns, UserPlaces } from '../home/contract.ts';
import type { TaskAnalytics } from '../hosted/analytics/task-analytics.ts';
import type { GoogleApps } from '../integrations/contract.ts';
import type { DynamicPrograms } from '../programs/contract.ts';
import type { ConnectedProviders } from '../providers/contract.ts';
import type { AgentsAndSkills } from '../skills/contract.ts';
import type { SavedWorkflows } from '../workflows/contract.ts';

/** The areas that a turn draws on. Each brings its members as the `turn` of its `area.ts`. */
export interface TurnAreas {
  readonly browserAutomation: BrowserAutomation;
  readonly browserWork: BrowserWork | null;
  readonly savedWorkflows: SavedWorkflows;
  readonly connectedProviders: ConnectedProviders;
  readonly googleApps: GoogleApps;
  readonly agentsAndSkills: AgentsAndSkills;
  readonly dynamicPrograms: DynamicPrograms;
  readonly chatDocuments: ChatDocuments;
  readonly publishing: {
    /** Publishes only what the user saw. */
    executeWordpressPublish(
      plan: WordpressPlan,
      options: { readonly approved: true },
    ): Promise<TaskExecution>;
  };
  readonly userPlaces: UserPlaces;
  readonly todoTurns: TodoTurns;
  readonly taskAnalytics: TaskAnalytics;
  readonly taskUsage: Pick<TaskUsageRecorder, 'recordAcceptedTask'>;
}
