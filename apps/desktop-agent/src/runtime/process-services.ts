import { createApprovalStore } from '../execution/approval-store.ts';
import { createBackgroundJobQueue } from '../execution/background-jobs.ts';
import { createAgentExecutionRegistry } from '../execution/execution-registry.ts';
import { createAgentTurnStreamStore } from '../execution/turn-stream-store.ts';
import { createHostedClient } from '../hosted/hosted-client.ts';
import { createProductPolicy } from '../hosted/policy/product-policy.ts';
import { createReleasePolicy } from '../hosted/policy/release-policy.ts';
import { createServiceLabels } from '../integrations/service-label.ts';
import { createPlannerRules } from '../planner/planner-rules.ts';
import { createThreadStateStore } from '../turns/thread/thread-state-store.ts';
import { type BrowserLauncher, createBrowserRuntimes } from './browser-runtimes.ts';
import type { HostLink } from './host-link.ts';
import { createHostRequests } from './host-requests.ts';
import type { ProcessServices } from './services.ts';
import type { RuntimeSettings } from './settings.ts';

/** Each area adds the service it keeps whatever the profile. */
export function createProcessServices(
  settings: RuntimeSettings,
  host: HostLink,
  browserLauncher: BrowserLauncher | null,
): ProcessServices {
  const productPolicy = createProductPolicy(process.env);
  const releasePolicy = createReleasePolicy(process.env, productPolicy);
  return Object.freeze({
    ...settings,
    ...createHostedClient({ settings, host, env: process.env }),
    productPolicy,
    releasePolicy,
    labelForService: createServiceLabels(productPolicy),
    ...createPlannerRules(productPolicy, releasePolicy),
    host,
    hostRequests: createHostRequests(host, settings.embedded),
    backgroundJobs: createBackgroundJobQueue(),
    browser: createBrowserRuntimes(browserLauncher, settings.serverOrigin),
    approvals: createApprovalStore(),
    agentTurnExecutions: createAgentExecutionRegistry(),
    agentTurnResponseStreams: createAgentTurnStreamStore(),
    privateThreadStates: createThreadStateStore(),
  });
}
