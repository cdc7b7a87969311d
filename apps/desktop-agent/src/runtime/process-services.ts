import { createBackgroundJobQueue } from '../execution/background-jobs.ts';
import { createAgentExecutionRegistry } from '../execution/execution-registry.ts';
import { createAgentTurnStreamStore } from '../execution/turn-stream-store.ts';
import { createConfigurationServices } from '../hosted/configuration/configuration-services.ts';
import { createHostedClient } from '../hosted/hosted-client.ts';
import { createServiceLabels } from '../hosted/policy/service-label.ts';
import { createSupportFeedback } from '../hosted/support-feedback.ts';
import { createPlannerRules } from '../planner/planner-rules.ts';
import { createThreadStateStore } from '../turns/thread/thread-state-store.ts';
import { type BrowserLauncher, createBrowserRuntimes } from './browser-runtimes.ts';
import type { HostLink } from './host-link.ts';
import { createHostRequests } from './host-requests.ts';
import type { ProcessServices } from './services.ts';
import type { RuntimeSettings } from './settings.ts';

/** Makes what starts the browser. Null where the runtime has none to drive. */
export type CreateBrowserLauncher = (
  ground: RuntimeSettings & Pick<ProcessServices, 'host' | 'hostRequests'>,
) => BrowserLauncher | null;

/** What the runtime keeps whatever the profile. */
export function createProcessServices(
  settings: RuntimeSettings,
  host: HostLink,
  createLauncher: CreateBrowserLauncher = () => null,
): ProcessServices {
  const { env } = process;
  const hostedClient = createHostedClient({ settings, host, env });
  const { hostedSession } = hostedClient;
  const configuration = createConfigurationServices({ settings, env, hostedSession });
  const hostRequests = createHostRequests(host, settings.embedded);
  return Object.freeze({
    ...settings,
    ...hostedClient,
    ...configuration,
    ...createPlannerRules(configuration),
    labelForService: createServiceLabels(configuration.productPolicy),
    submitSupportFeedback: createSupportFeedback(env, hostedSession),
    host,
    hostRequests,
    backgroundJobs: createBackgroundJobQueue(),
    browser: createBrowserRuntimes(
      createLauncher({ ...settings, host, hostRequests }),
      settings.serverOrigin,
    ),
    agentTurnExecutions: createAgentExecutionRegistry(),
    agentTurnResponseStreams: createAgentTurnStreamStore(),
    privateThreadStates: createThreadStateStore(),
  });
}
