/*
 * Opens a turn core on a test AI service and returns it with helpers to hold a conversation. A
 * test sets the planner's replies with plan, sends messages with say, and reads with told what an
 * operation was given. The waiting task lives in the closure and passes from one say to the next,
 * so the order of messages matters.
 */
import { onTestFinished, vi } from 'vitest';

import type { JsonRecord } from '#shared/checks.ts';
import type { PendingTask } from '#shared/turns/execution.ts';
import {
  type ConversationPlan,
  conversationPlan,
} from '../../../../../services/hosted/ai/conversation-plan.ts';
import { openTestAI } from '../../hosted/ai/open-test-ai.ts';
import { createSiteAddresses } from '../../hosted/policy/site-urls.ts';
import { vacantAreas } from '../../testing/vacant-areas.ts';
import { createWorkspaceFile } from '../../workspace/write-files.ts';
import type { ActionExecutors } from '../executors/action-executor.ts';
import { createActionExecutors } from '../executors/action-executors.ts';
import { createPermissions } from '../permissions/permissions.ts';
import { type AgentTurnCoreTools, createAgentTurnCore } from './agent-turn-core.ts';
import type { AgentTurnOptions } from './types.ts';

/**
 * Defaults for a turn without browser, attachments or saved things. The type leaves out rootDir
 * and message, which say adds.
 */
const QUIET_TURN: Omit<AgentTurnOptions, 'rootDir' | 'message'> = {
  threadId: 'thread-01',
  conversationMessages: [],
  personalAgentProfile: null,
  chatAttachments: [],
  conversationAttachments: [],
  pendingTask: null,
  waiting: [],
  evidenceCache: null,
  continuation: null,
  connectionSelection: null,
  nativeWorkspace: null,
  // A turn that asks for a browser fails loudly here unless the test passes its own
  // resolveRuntime.
  resolveRuntime: () => Promise.reject(new Error('There is no browser to drive.')),
  activeBrowserUrl: null,
  activeBrowserPage: null,
  activePageContext: false,
  sourceWebsiteUrl: null,
  screenContext: null,
  goalEffect: null,
  providerRouteChoice: null,
  responseMode: 'display',
  applicationFill: false,
  launchContext: null,
  preferredMusicService: null,
  savedApps: [],
  savedWorkflows: [],
  apiConnections: [],
  inlineJiraCredential: null,
  inlineExecutionContext: null,
  // The locks run their work at once and hold nothing back, so turns that overlap in a test are
  // not put in sequence.
  withBrowserProfileLock: (work) => work(),
  withBrowserPageLock: (_page, work) => work(),
  acquireBrowserPageLock: async () => () => {},
  captureStableBrowserPage: (_page, read) => read(),
  goOnWithRun: async () => null,
  replaySavedWorkflow: async () => null,
  resolveGenericBrowserTurn: null,
  resumeConnectedProviderTurn: null,
  canonicalActionRunner: null,
  endRefusedTasks: async () => {},
  onUnderstood: () => {},
};

/** A conversation with the core, whose planner says what the test has it say. */
export async function openTestCore({
  executors = {},
  ...areas
}: { executors?: ActionExecutors } & Partial<AgentTurnCoreTools> = {}) {
  const opened = await openTestAI();
  // onTestFinished needs a running test, so call openTestCore inside one, not at the top of a
  // module.
  for (const level of ['info', 'error'] as const) {
    const log = vi.spyOn(console, level).mockImplementation(() => {});
    onTestFinished(() => log.mockRestore());
  }
  const { service, productPolicy, root: rootDir } = opened;
  const siteAddresses = createSiteAddresses(productPolicy);
  const permissions = createPermissions(rootDir);
  // Later spreads win: the test's areas replace the vacant ones. Executors are taken out of areas
  // and merged one by one, so a test that replaces one keeps the rest.
  const core = createAgentTurnCore({
    ...opened,
    ...vacantAreas,
    ...areas,
    executors: {
      ...createActionExecutors({ siteAddresses, hasBrowser: true }),
      create_workspace_file: ({ parameters }) => createWorkspaceFile({ rootDir, permissions }, parameters),
      ...executors,
    },
  });
  let pendingTask: PendingTask | null = null;

  return {
    ...opened,
    core,
    permissions,
    /** Each plan serves one message, the last one all that follow. */
    plan: (...plans: ConversationPlan[]) =>
      service.reply(
        'planConversationTurn',
        ...plans.map((plan) => ({ result: { ok: true, data: conversationPlan(plan) } })),
      ),
    // The turn's members may override even rootDir and pendingTask, but message comes last and
    // stays as given.
    async say(message: string, turn: Partial<AgentTurnOptions> = {}) {
      const result = await core.runAgentTurn(null, { ...QUIET_TURN, rootDir, pendingTask, ...turn, message });
      // A chat leaves the waiting task alone. If a first message leaves task T, a chat in between
      // keeps T, and the next result of another mode without a pendingTask clears it.
      if (result.mode !== 'chat') pendingTask = result.pendingTask ?? null;
      return result;
    },
    /** What an operation was told, the oldest first. */
    told: (operation: string) =>
      opened.asked(operation).map(({ body }) => (body as { facts: JsonRecord }).facts),
  };
}
