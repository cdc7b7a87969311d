import { isRecord, type JsonRecord, membersOf, textOf } from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import { beginsWithNo } from '#shared/turns/plain-no.ts';
import {
  isPendingApproval,
  type RunProgress,
  type RunReply,
  type WorkflowDefinition,
  type WorkflowRun,
} from '#shared/workflows/contract.ts';
import { withRequestCancellation } from '../../execution/request-cancellation.ts';
import type { Home } from '../../home/contract.ts';
import { withResponseDeltaHandler } from '../../hosted/ai/scope/answer-snapshots.ts';
import { type BodyOf, readJsonRequest } from '../../runtime/body-readers.ts';
import type { BrowserPage } from '../../runtime/browser-runtimes.ts';
import type { RouteRequest } from '../../runtime/route.ts';
import type { RouteTable } from '../../runtime/route-table.ts';
import { runtimeLog } from '../../runtime/runtime-log.ts';
import { sendJson } from '../../runtime/send-json.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import { replyDecision } from '../../turns/permissions/voice-approval.ts';
import type { Authoring } from '../authoring/authoring.ts';
import type { WorkflowLibrary } from '../library/library.ts';
import { found } from '../library/user-store.ts';
import type { Replays } from '../replay/replays.ts';
import { prepareWorkflowInputs } from '../runs/calendar-approval.ts';
import type { RunEngine } from '../runs/run-engine.ts';
import { syncTodoWithWorkflowRun, type TodoServices } from '../runs/run-todo.ts';
import { boundedLockWait, createSkillCalls, type SkillCallTools } from '../runs/skill-calls.ts';
import type { ReplayOptions } from '../saved-workflows.ts';
import { recordedWorkflowTaskResult } from '../turns/replay-results.ts';
import { answer, nameIn } from './library-routes.ts';

type Services = SkillCallTools &
  TodoServices &
  Pick<RuntimeServices, 'ai' | 'hostedServices' | 'proposals' | 'taskUsage'> & {
    readonly areas: { readonly home: Pick<Home, 'addTodo'> };
  };

export interface RunParts {
  readonly library: WorkflowLibrary;
  readonly engine: RunEngine;
  readonly authoring: Authoring;
  readonly replays: Replays;
}

/** Running and resuming composed workflows. */
export function runRoutes(services: Services, { library, engine }: RunParts): RouteTable {
  const { ai, hostedServices, agentsAndSkills, googleApps } = services;

  async function findRunnable({
    id,
    agentId,
    agentRevision,
  }: BodyOf<'POST /api/workflows/run'>): Promise<WorkflowDefinition> {
    const workflow = found(
      agentId
        ? (await agentsAndSkills.resolveInstalledAgent(textOf(agentId))).workflow
        : await library.getWorkflow(textOf(id)),
    );
    if (agentId && (workflow.id !== id || workflow.agentRevision !== agentRevision)) {
      throw new Error('Agent definition changed. Reopen the agent and try again.');
    }
    if (!workflow.steps?.length)
      throw new Error('This saved workflow does not contain composed skill steps.');
    return workflow;
  }

  async function decisionIn({ message, pending }: WorkflowRun, written: string) {
    if (!isPendingApproval(pending)) return 'other';
    // "No, not the second one" is for whoever knows the steps.
    const no = pending.steps.length > 1 && written.includes(' ') ? 'other' : 'reject';
    // To take it for a no by mistake does nothing that can't be done again.
    if (beginsWithNo(written)) return no;
    const decision = await plainDecisionIn({ message, pending }, written);
    return decision === 'reject' ? no : decision;
  }

  /** The decision in a message that says nothing else. "No, Eva instead" is none: it asks for something. */
  async function plainDecisionIn(
    { message, pending }: Pick<WorkflowRun, 'message' | 'pending'>,
    written: string,
  ) {
    const { steps = [], review = [] } = isPendingApproval(pending) ? pending : {};
    const shown = review.map(({ label, value }) => `${label}: ${value}`);
    const names = steps.map(({ name }) => name).join(', ');
    const proposal = [message, names, ...shown].filter(Boolean).join('\n');
    return replyDecision(written, await ai.interpretVoiceApproval({ message: written, proposal }));
  }

  return {
    async 'GET /api/workflow-runs'(_request, reply) {
      sendJson(reply, 200, { ok: true, runs: await engine.listWorkflowRuns() });
    },
    async 'GET /api/workflow-runs/*'(_request, reply, rest) {
      const run = await engine.getWorkflowRun(nameIn(rest));
      if (run) sendJson(reply, 200, { ok: true, run, interrupted: engine.isInterrupted(run) });
      else sendJson(reply, 404, { ok: false, error: 'Workflow run was not found.' });
    },

    'POST /api/workflows/run'(request, reply) {
      const body = readJsonRequest(request);
      const work = async () => {
        await hostedServices.requestAccess();
        const workflow = await findRunnable(body);
        const prepared = await prepareWorkflowInputs(
          workflow,
          membersOf(body.inputs),
          googleApps.calendarInvites,
        );
        if (prepared.ok) {
          const title = workflow.name || workflow.command || 'Workflow run';
          const pageId = textOf(body.activeBrowserPageId).trim();
          return startWithTodo(services, engine, { workflow, inputs: prepared.inputs, title, pageId });
        }
        const { message: error, needsUserInput, clarification = null, retryable } = prepared;
        const inputPreparation = {
          needsUserInput: needsUserInput === true,
          clarification,
          retryable: retryable === true,
        };
        return { ok: false, error, inputPreparation } as const;
      };
      return answer(
        reply,
        null,
        () => onBehalfOf(request, work),
        ({ ok }) => (ok ? 200 : 422),
      );
    },

    'POST /api/workflows/resume'(request, reply) {
      const { runId, inputs, approved, approvalToken, retry, reply: written } = readJsonRequest(request);
      const { refused, threadId } = readJsonRequest(request);
      const words = textOf(written).trim();
      const work = async (): Promise<RunReply & { isAnswer?: boolean }> => {
        await hostedServices.requestAccess();
        const stored = await engine.getWorkflowRun(textOf(runId));
        const decision = stored && words ? await decisionIn(stored, words) : null;
        const isNo = refused === true || decision === 'reject';
        if (stored && words && !isNo)
          return { ok: true, run: stored, todo: null, isAnswer: decision === 'approve' };
        const run = await engine.resumeWorkflowRun(textOf(runId), {
          ...createSkillCalls(services),
          areWordsWaiting: () => services.proposals.isAnyExpected(textOf(threadId)),
          inputs: isRecord(inputs) ? inputs : undefined,
          approved: approved === true,
          approvalToken: textOf(approvalToken),
          refused: isNo,
          retry: retry === true,
          // A run has its own copy of the workflow, and goes on without the catalog.
          workflowDefinition: stored && (await library.getWorkflow(stored.workflowId).catch(() => null)),
        });
        const todo = await syncTodoWithWorkflowRun(services, run);
        const mayAskMore = beginsWithNo(words) && words.includes(' ');
        const isAnswer = !mayAskMore || (stored && (await plainDecisionIn(stored, words))) === 'reject';
        return { ok: true, run, todo, ...(words && { isAnswer }) };
      };
      return answer(reply, null, () => onBehalfOf(request, work));
    },
    async 'POST /api/workflows/draft'(request, reply) {
      const { runId, approvalToken, draft } = readJsonRequest(request);
      await engine.keepDraft(textOf(runId), textOf(approvalToken), membersOf(draft));
      sendJson(reply, 200, { ok: true });
    },
    'POST /api/workflows/stop'(request, reply) {
      const { runId } = readJsonRequest(request);
      sendJson(reply, 200, { ok: true, stopped: engine.stopWorkflowRun(textOf(runId)) });
    },
  };
}

/** Compiling instructions into a draft, testing that, and saving it. */
export function authoringRoutes(services: Services, { authoring, engine }: RunParts): RouteTable {
  async function withAccess<Result>(work: () => Promise<Result>): Promise<Result> {
    await services.hostedServices.requestAccess();
    return work();
  }
  const draftIdOf = (request: RouteRequest) => textOf(readJsonRequest(request).draftId);

  return {
    'POST /api/workflows/author'(request, reply) {
      const { instructions, workflowId } = readJsonRequest(request);
      return answer(reply, null, () => withAccess(() => authoring.prepare(instructions, textOf(workflowId))));
    },
    'POST /api/workflows/author/draft': (request, reply) =>
      answer(reply, null, async () => ({ ok: true, workflow: authoring.get(draftIdOf(request)) })),
    'POST /api/workflows/author/save': (request, reply) =>
      answer(reply, null, async () => ({
        ok: true,
        workflow: await withAccess(() => authoring.save(draftIdOf(request))),
      })),
    'POST /api/workflows/author/run'(request, reply) {
      const test = async () => {
        const workflow = authoring.get(draftIdOf(request));
        const inputs = membersOf(readJsonRequest(request).inputs);
        const started = await startWithTodo(services, engine, {
          workflow,
          inputs,
          title: `Test: ${workflow.name}`,
        });
        authoring.recordTest(draftIdOf(request), started.run);
        return started;
      };
      return answer(reply, null, () => withAccess(() => onBehalfOf(request, test)));
    },
  };
}

/** Replaying recorded workflows. A caller that gives up stops the replay. */
export function replayRoutes(services: Services, { library, replays }: RunParts): RouteTable {
  const { browser, browserAutomation, hostedServices, taskUsage } = services;

  /** Fails when that tab is gone: the user watches it, and no other stands in. */
  async function pageOf(tabId: string): Promise<BrowserPage | null> {
    if (!tabId) return null;
    const { resolveNativeBrowserPage, requireBrowserTarget } = browserAutomation;
    return requireBrowserTarget(await resolveNativeBrowserPage(await browser.getRuntime(), tabId));
  }

  async function replay(
    signal: AbortSignal,
    workflow: WorkflowDefinition,
    {
      tabId = '',
      ...options
    }: Pick<ReplayOptions, 'submitForReview' | 'startsAnew'> & { readonly tabId?: string },
  ) {
    await hostedServices.requestAccess();
    return withRequestCancellation(signal, async () =>
      replays.replayRecordedWorkflow(workflow, {
        ...options,
        page: await pageOf(tabId),
        acquireBrowserPageLock: (page) =>
          browserAutomation.browserPageOperations.acquire(page, boundedLockWait()),
      }),
    );
  }

  return {
    'POST /api/workflows/run-recorded'(request, reply) {
      const { id, submitForReview, startsAnew, activeBrowserPageId } = readJsonRequest(request);
      return answer(reply, 'WORKFLOW_REPLAY_FAILED', async () => {
        const workflow = await library.getWorkflow(textOf(id));
        if (!workflow)
          throw codedError('WORKFLOW_NOT_FOUND', 'Workflow was not found.', { retryable: false });
        taskUsage.recordAcceptedTask();
        const started = new Date();
        const result = await replay(request.signal, workflow, {
          submitForReview: submitForReview === true,
          startsAnew: startsAnew === true,
          tabId: textOf(activeBrowserPageId).trim(),
        });
        const timing = { startedAt: started.toISOString(), totalMs: Date.now() - started.getTime() };
        return { ok: true, result, taskResult: recordedWorkflowTaskResult(workflow, result, timing) };
      });
    },
    'POST /api/workflows/submit-recorded'(request, reply) {
      const { id } = readJsonRequest(request);
      return answer(reply, null, async () => {
        const workflow = found(await library.getUserWorkflow(textOf(id)));
        return { ok: true, result: await replay(request.signal, workflow, { submitForReview: true }) };
      });
    },
  };
}

/**
 * Does work for a request. The caller sees the answers that steps write, and stops the work by giving the
 * call up.
 */
function onBehalfOf<Result>(
  request: RouteRequest<unknown, RunProgress>,
  work: () => Promise<Result>,
): Promise<Result> {
  const show = (text: string) => request.onProgress?.({ type: 'answer_delta', text });
  return withRequestCancellation(request.signal, () => withResponseDeltaHandler(show, work));
}

async function startWithTodo(
  services: Services,
  engine: RunEngine,
  launch: { workflow: WorkflowDefinition; inputs: JsonRecord; title: string; pageId?: string },
): Promise<RunReply> {
  const { workflow, inputs, title, pageId } = launch;
  services.taskUsage.recordAcceptedTask();
  const todo = await services.areas.home.addTodo({ title });
  const run = await engine.startWorkflowRun(workflow, inputs, {
    ...createSkillCalls(services, pageId),
    todoId: todo.id,
    // Should the runtime end meanwhile, the to-do is the way back to the run.
    onCreated: (created) => syncTodoWithWorkflowRun(services, created),
  });
  if (workflow.id === 'default.market-scout') {
    const durationMs = Date.now() - Date.parse(run.createdAt);
    runtimeLog.info('market-scout:run', {
      workflowId: workflow.id,
      runId: run.id,
      todoId: todo.id,
      status: run.status,
      durationMs,
    });
  }
  return { ok: true, run, todo: (await syncTodoWithWorkflowRun(services, run)) ?? todo };
}
