import { onTestFinished } from 'vitest';

import type { JsonRecord } from '#shared/checks.ts';
import { createBackgroundJobQueue } from '../../execution/background-jobs.ts';
import { createPlannerRules } from '../../planner/planner-rules.ts';
import { createTaskBilling } from '../credits/task-billing.ts';
import { openTestClient } from '../open-test-client.ts';
import { openTestPolicy } from '../policy/open-test-policy.ts';
import { createReleasePolicy } from '../policy/release-policy.ts';
import { createHostedAI } from './hosted-ai.ts';

/** The hosted AI of an installation that has access, with a service of its own and the example policy. */
export async function openTestAI({ policy }: { policy?: JsonRecord } = {}) {
  const client = await openTestClient();
  await client.hostedSession.restoreBrokerAccess();
  const productPolicy = openTestPolicy(policy);
  const releasePolicy = createReleasePolicy(client.env, productPolicy, () => []);
  const backgroundJobs = createBackgroundJobQueue();
  onTestFinished(async () => void (await backgroundJobs.drain({ timeoutMs: 5000 })));
  const network: { isOnline: boolean | null } = { isOnline: null };
  const tools = {
    env: client.env,
    hostedSession: client.hostedSession,
    rootDir: client.root,
    backgroundJobs,
    productPolicy,
    hostRequests: { readNativeNetworkStatus: async () => network.isOnline },
    ...createPlannerRules({ productPolicy, releasePolicy }),
  };
  const billing = createTaskBilling(tools);
  const { service } = client;

  return {
    ...client,
    ...tools,
    billing,
    ai: createHostedAI({ ...tools, billing }),
    network,
    /** What an operation was asked, the oldest first. */
    asked: (operation: string) => service.requestsTo(`/ai/operations/${operation}`),
  };
}
