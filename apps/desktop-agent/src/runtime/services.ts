import type { AreaParts } from '../area.ts';
import type { RuntimeAreas } from '../areas.ts';
import type { BackgroundJobQueue } from '../execution/background-jobs.ts';
import type { ExecutionRegistry } from '../execution/execution-registry.ts';
import type { AgentTurnStreamStore } from '../execution/turn-stream-store.ts';
import type { HostedServices } from '../hosted/access/hosted-services.ts';
import type { HostedAI } from '../hosted/ai/hosted-ai.ts';
import type { ConfigurationServices } from '../hosted/configuration/configuration-services.ts';
import type { TaskBilling } from '../hosted/credits/task-billing.ts';
import type { HostedClient } from '../hosted/hosted-client.ts';
import type { LabelForService } from '../hosted/policy/service-label.ts';
import type { SubmitSupportFeedback } from '../hosted/support-feedback.ts';
import type { PlannerRules } from '../planner/planner-rules.ts';
import type { AgentTurnCore } from '../turns/core/types.ts';
import type { ThreadStateStore } from '../turns/thread/thread-state-store.ts';
import type { TurnAreas } from '../turns/turn-areas.ts';
import type { TurnStores } from '../turns/turn-stores.ts';
import type { BrowserRuntimes } from './browser-runtimes.ts';
import type { HostLink } from './host-link.ts';
import type { HostRequests } from './host-requests.ts';
import type { RuntimeSettings } from './settings.ts';

/** Lives as long as the process. */
export interface ProcessServices extends RuntimeSettings, HostedClient, ConfigurationServices, PlannerRules {
  readonly labelForService: LabelForService;
  readonly submitSupportFeedback: SubmitSupportFeedback;
  readonly host: HostLink;
  readonly hostRequests: HostRequests;
  readonly backgroundJobs: BackgroundJobQueue;
  readonly browser: BrowserRuntimes;
  readonly agentTurnExecutions: ExecutionRegistry;
  readonly agentTurnResponseStreams: AgentTurnStreamStore;
  readonly privateThreadStates: ThreadStateStore;
}

/** What the open profile has before any area is made. */
export interface ProfileGround extends ProcessServices, TurnStores {
  /**
   * The areas' services. Read one when you need it: reading it in `create` makes that area first, which fails
   * when it does the same with yours.
   */
  readonly areas: RuntimeAreas;
  readonly profileId: string;
  /** The folder of the open profile. */
  readonly rootDir: string;
  readonly hostedServices: HostedServices;
  readonly billing: TaskBilling;
  readonly ai: HostedAI;
  /** Whatever goes on by itself once created says here how to end it. */
  readonly onStop: (stop: () => void) => void;
}

/**
 * What the runtime has at hand once the profile is open. Route factories and other parts of the runtime name
 * the members they need: `({ rootDir, ai }: Pick<RuntimeServices, 'rootDir' | 'ai'>) => …`.
 */
export interface RuntimeServices extends ProfileGround, TurnAreas {
  readonly agentTurnCore: AgentTurnCore;
  /** What each area brought. */
  readonly areaParts: readonly AreaParts[];
}
