import { onTestFinished, vi } from 'vitest';

import { type JsonRecord, membersOf } from '#shared/checks.ts';
import type { ProviderCapabilities } from '#shared/policy/execution/capability-overrides.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { PlannedTask } from '#shared/turns/plan.ts';
import { openTestAI } from '../../hosted/ai/open-test-ai.ts';
import { createContentPublishing } from '../../publishing/contract.ts';
import { createProviderDirectory } from '../directory.ts';
import type { ApiPrograms } from '../neighbours.ts';
import { runApprovedProviderPlan } from '../tasks/approved-plan.ts';
import { resolveConnectedProviderTurn } from '../tasks/resolve-turn.ts';
import type { ProviderTaskTools } from '../tasks/task-tools.ts';
import type { ProviderTurn, ProviderTurnContext } from '../tasks/types.ts';
import { createClientInMemory } from './client-in-memory.ts';
import { serveMcp, type TestTool } from './mcp-server.ts';
import { ACCEPTED } from './planner-steps.ts';
import { openTestInternet } from './test-internet.ts';

export interface TestTasksOptions {
  readonly tools: Readonly<Record<string, TestTool>>;
  /** Members of the provider's entry in the policy. */
  readonly provider?: JsonRecord;
  readonly capabilities?: ProviderCapabilities;
  readonly endpoint?: string;
  /** What the server says of its tools. */
  readonly instructions?: string;
  readonly neighbours?: Partial<ProviderTaskTools>;
}

/** Tasks in "Notes", a reviewed provider on a real MCP server. The test plays planner and verifier behind the hosted service. */
export async function openTestTasks(options: TestTasksOptions) {
  const { endpoint = 'https://mcp.example.com/mcp', capabilities } = options;
  const internet = await openTestInternet();
  const server = serveMcp(internet, { endpoint, tools: options.tools, instructions: options.instructions });
  const entry = {
    id: 'notes',
    label: 'Notes',
    aliases: ['Notes'],
    endpoint,
    websiteUrl: 'https://example.com/',
    readOnlyTools: [],
    financial: false,
    ...options.provider,
  };
  const providerCapabilityOverrides = capabilities ? [{ endpoint, capabilities }] : [];
  const hosted = await openTestAI({
    policy: {
      providers: { connectedProviders: [entry], providerCapabilityOverrides },
      connectedWorkflowApps: ['Notes', 'Slack'],
    },
  });
  const { service, productPolicy, env } = hosted;
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const logged = vi.spyOn(console, 'info').mockImplementation(() => {});
  onTestFinished(() => void [warned, logged].map((spy) => spy.mockRestore()));
  service.reply('verifyTaskEvidenceWithAI', ACCEPTED);

  const noSites = () => Promise.reject(new Error('There are no sites here.'));
  const tools: ProviderTaskTools = {
    ...hosted,
    ...hosted.executionRouting,
    directory: createProviderDirectory({
      env,
      productPolicy,
      siteStore: { findTaskRoutableSiteMcp: async () => null },
      catalog: () => ({ ensureCatalogProvider: async () => null }),
      isKnownApi: async () => false,
    }),
    client: createClientInMemory({ onStop: onTestFinished }),
    sites: { status: noSites, continueAuthorization: noSites },
    apis: { findGenericApiConnection: async () => null },
    guidance: { lookupServiceAccessGuidance: async () => null },
    runNativeIntegration: () => null,
    billConnectedTask: (run) => run(),
    labelForService: (name) => name,
    readJiraCredential: async () => null,
    googleWorkspaceApisDisabled: () => false,
    google: () => ({ isGoogleWorkspaceMcpConnection: () => false }),
    programs: () => noApiPrograms,
    jira: () => ({ listJiraProjects: async () => null }),
    publishing: () => createContentPublishing(''),
    ...options.neighbours,
  };

  const told: JsonRecord[] = [];
  const run = (effect: string, task: PlannedTask = {}, context: Partial<ProviderTurn> = {}) =>
    resolveConnectedProviderTurn(tools, {
      planned: {
        goal: { service: task.service ?? 'Notes', effect, outcome: task.description },
        task: { action: 'sandboxed_browser_steps', ...task },
      },
      message: 'Do it',
      ...context,
    });

  return {
    tools,
    internet,
    server,
    service,
    /** The facts of each step that the planner was asked for. */
    told,
    feedback: () => told.map(({ context }) => membersOf(membersOf(context).plannerFeedback).kind ?? null),
    warnings: () => warned.mock.calls.join('\n'),
    /** The planner takes these steps in their order, and goes on with the last. */
    plan(...steps: JsonRecord[]) {
      const replies = steps.map((step) => ({ facts }: { facts: unknown }) => {
        told.push(membersOf(facts));
        return { result: { ok: true, ...step } };
      });
      service.reply('selectProviderToolStepWithAI', ...replies);
    },
    run,
    execute: async (...args: Parameters<typeof run>) => (await run(...args))?.execution as TaskExecution,
    approve: ({ providerPlan }: TaskExecution, context: ProviderTurnContext = {}) =>
      runApprovedProviderPlan(tools, providerPlan!, context),
  };
}

export const noApiPrograms: ApiPrograms = Object.freeze({
  dynamicApiConnectionMetadata: () => null,
  executeDynamicApiGoal: async () => null,
});
