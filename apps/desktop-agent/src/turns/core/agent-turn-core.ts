/*
 * Runs one turn of the agent, from the user's message to the result that is shown. A retained plan
 * or a fresh one comes first. Then refused tasks are ended, a waiting run is taken up again or a
 * chosen saved workflow is replayed, and only when none of these has given a result is the plan
 * followed. What was carried out is then worded and made into a result, which keeps the task while
 * the user still has to act. Two further entries skip the planning: one runs a known action, the
 * other goes on with a task plan after one of its steps.
 */
import { isOneOf, listOf } from '#shared/checks.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import { ANY_MASK } from '#shared/secrets/typed-secrets.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { isPlainNo } from '#shared/turns/plain-no.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import type { HostedAI } from '../../hosted/ai/hosted-ai.ts';
import { resumeAITaskScope } from '../../hosted/ai/scope/task-scope.ts';
import {
  savedWorkflowCandidates,
  selectedSavedWorkflow,
} from '../../planner/conversation/saved-workflow-choice.ts';
import { plannedAction } from '../../planner/planned-action.ts';
import type { BrowserRuntime } from '../../runtime/browser-runtimes.ts';
import { type AnswerTools, createQuestionAnswering } from '../answers/answer-question.ts';
import { INCOMPLETE_TASK } from '../approvals/proposal-file.ts';
import { type ActionExecutors, findExecutor } from '../executors/action-executor.ts';
import { createActionWork, notAvailable } from '../executors/carry-out-action.ts';
import { plannerFailure } from '../results/ai-failure.ts';
import { incompleteTask } from '../results/incomplete-task.ts';
import { presentExecution } from '../results/present-execution.ts';
import { turnResult } from '../results/turn-result.ts';
import { keepTask, pendingTaskForExecution, waitsForUser } from '../results/waiting-task.ts';
import { followPlan } from './follow-plan.ts';
import {
  createTurnPlanning,
  isFailure,
  onMeantTask,
  type PlanningTools,
  type TurnPlan,
} from './planning/plan-turn.ts';
import { retainedPlan } from './planning/retained-plan.ts';
import { runTaskPlan } from './steps/run-task-plan.ts';
import { allSaid, createStepRunner } from './steps/step-runner.ts';
import { progressAfter } from './steps/task-plan-progress.ts';
import type { AgentTurnCore, AgentTurnOptions } from './types.ts';

export interface AgentTurnCoreTools extends PlanningTools, AnswerTools {
  readonly ai: HostedAI;
  /**
   * Both parents declare this field, so what is passed in must serve the planning and the answers
   * alike.
   */
  readonly browserAutomation: PlanningTools['browserAutomation'] & AnswerTools['browserAutomation'];
  readonly executors: ActionExecutors;
  /**
   * Without it `process.env` is used, but only in the local variable: the functions that are
   * handed `tools` itself do not get that default.
   */
  readonly env?: EnvironmentVariables;
}

/**
 * Whether a message lacks its secret. After a restart "Retry" can ask only what was kept: carried out, the
 * mark in the secret's place would be sent. The last message of the conversation may be the one that is asked
 * now.
 */
const lostItsSecret = ({ message, conversationMessages = [] }: AgentTurnOptions) =>
  ANY_MASK.test(message) &&
  conversationMessages
    .slice(0, -1)
    .some(({ role, text }) => role === 'user' && text.trim() === message.trim());

/**
 * Takes the place of a failed plan when the user plainly said no. It passes through the same steps
 * as a planned refusal, and brings its own words because no planner has written any.
 */
const REFUSAL: TurnPlan = {
  planned: { status: 'chat', refuses_pending: true, inline_answer: 'All right, that was not done.' },
};

export function createAgentTurnCore(tools: AgentTurnCoreTools): AgentTurnCore {
  const { ai, executors, executionRouting, productPolicy, env = process.env } = tools;
  const planTurn = createTurnPlanning(tools);
  // The same two workers serve a plan that is followed at once and one that is continued step by
  // step.
  const work = {
    answerQuestion: createQuestionAnswering(tools),
    carryOutAction: createActionWork(executors, executionRouting),
  };

  async function runAgentTurn(
    browserRuntime: BrowserRuntime | null,
    given: AgentTurnOptions,
  ): Promise<AgentTurnResult> {
    // Taken before the planning, so that the planner's time counts as part of the turn.
    const startedAt = new Date().toISOString();
    if (lostItsSecret(given)) return incompleteTask({});
    // `pageWhenAsked` holds a promise, not the text: the reading starts now and the planning does
    // not wait for it.
    const asked = { ...given, askedAt: Date.now(), pageWhenAsked: readPageWhenAsked(given) };
    const found = await planOf(browserRuntime, asked);
    // What was refused must not stay ready to be approved because the planner fails.
    const plan = isFailure(found) && asked.waiting.length > 0 && isPlainNo(asked.message) ? REFUSAL : found;
    if (isFailure(plan)) {
      // The access error is passed on only when there is no AI client. With a client, the failure
      // is told without it.
      const accessError = ai.getAIClient() ? undefined : env.ORVAN_HOSTED_ACCESS_ERROR;
      return resultOf(plannerFailure(plan, accessError), {}, asked, startedAt);
    }

    const { planned } = plan;
    const isContinued = planned.relationship === 'continue_pending';
    // Only two steps or more count as several; a plan with a single step is treated like one
    // without steps.
    const isOneStep = listOf(planned.task_plan?.steps).length < 2;
    // From here on `turn` has to be used and not `asked`, since it is narrowed to the task the
    // plan means.
    const turn = { ...onMeantTask(asked, planned), isContinued, isOneStep };
    // Awaited before anything is answered, so that the refusal stands even if the rest of the turn
    // is stopped or fails.
    if (planned.refuses_pending) await turn.endRefusedTasks(planned);
    turn.onUnderstood(planned);
    if (isContinued) {
      if (turn.pendingTask?.action === INCOMPLETE_TASK) return incompleteTask(planned);
      // The scope is resumed before the run goes on, so that both the run and a plan followed
      // after it come under the earlier task.
      resumeAITaskScope(turn.pendingTask?.aiTaskId);
      // When there is no run to go on with, this gives nothing and the turn falls through to
      // following the plan.
      const goneOn = await turn.goOnWithRun(planned);
      if (goneOn) return goneOn;
    }
    const replayed = await replayChosenWorkflow(planned, turn);
    if (replayed) return replayed;
    // Gives either a finished result or a bare execution that must still be worded. In a finished
    // result its own `details` are spread last, so a `data` it already has wins over the plan.
    const outcome = await followPlan({ ...plan, browserRuntime, turn }, work);
    // Whoever carried the plan out does not tell what it was.
    if ('result' in outcome)
      return { ...outcome.result, details: { data: planned, ...outcome.result.details } };
    const execution = await presentExecution(tools, outcome.execution, { message: turn.message, planned });
    return resultOf(execution, planned, turn, startedAt);
  }

  async function readPageWhenAsked({
    activePageContext,
    activeBrowserPage: page,
    activeBrowserUrl: url,
  }: AgentTurnOptions) {
    // Without a page, its address or its context there is nothing to read, and `null` says so.
    if (!activePageContext || !page || !url) return null;
    const { readPageText, watchOpenDocuments } = tools.browserAutomation;
    // Started before the read and awaited after it, so that both run side by side. The catch is
    // attached at once: a failed watch is ignored and cannot become an unhandled rejection
    // meanwhile.
    const isWatched = watchOpenDocuments(page).catch(() => {});
    // A page that cannot be read counts as no page; the turn goes on without it.
    const read = await readPageText(page, url).catch(() => null);
    await isWatched;
    return read;
  }

  async function planOf(browserRuntime: BrowserRuntime | null, turn: AgentTurnOptions) {
    const retained = await retainedPlan(turn, tools);
    if (!retained) return planTurn(browserRuntime, turn);
    // A retained plan has not passed through `planTurn`, so the execution policy is applied to it
    // here.
    return { planned: executionRouting.applyExecutionPolicy(retained) } satisfies TurnPlan;
  }

  // A falsy return means that no workflow was chosen, and the caller then follows the plan.
  async function replayChosenWorkflow(planned: PlannedTurn, turn: AgentTurnOptions) {
    if (turn.savedWorkflows.length === 0) return null;
    const candidates = savedWorkflowCandidates(productPolicy, turn.savedWorkflows);
    const chosen = selectedSavedWorkflow(planned, candidates);
    return chosen && turn.replaySavedWorkflow(chosen);
  }

  return Object.freeze({
    runAgentTurn,

    // An action without an executor gives a "not available" execution instead of throwing.
    async runKnownAction(browserRuntime, action, parameters, turn = {}) {
      const execute = findExecutor(executors, action);
      return execute ? execute({ parameters, browserRuntime, turn }) : notAvailable(action);
    },

    // Takes the execution of the step just done, adds it to the progress and runs what is left of
    // the plan. If there is no progress to go on from, the execution is returned unchanged.
    async runTaskPlanContinuation(browserRuntime, continuation, execution, options) {
      const progress = progressAfter(continuation, execution);
      if (!progress) return execution;
      const { resolveProviderTurn, ...page } = options;
      const { originalCommand: message } = progress;
      // What was said at another step is in this one's description where it changes this one, too. Told to its app as
      // such, "Make it Wednesday" would change the wrong thing.
      const askApp = async ({ planned }: { readonly planned: PlannedTurn }) =>
        resolveProviderTurn?.({
          planned,
          message,
          userRequest: planned.task?.originalCommand || message,
          completedOperations: Object.keys(progress.outputs),
          approvedCalls: execution.approvedCalls,
        }) ?? null;
      // Both hooks are the same function, so a step reaches its app in the same way whether it
      // starts there or is resumed.
      const turn: Partial<AgentTurnOptions> = {
        ...page,
        // A later step may lack what only the user's own words tell, such as when a meeting is to be.
        message: allSaid(progress),
        resolveGenericBrowserTurn: askApp,
        resumeConnectedProviderTurn: askApp,
      };
      return runTaskPlan(progress, createStepRunner({ ...work, browserRuntime, turn, progress }));
    },

    pendingTaskForExecution,
  } satisfies AgentTurnCore);
}

/** Turns what came of the work into the result, and keeps the task while it waits for the user. */
function resultOf(
  execution: TaskExecution,
  planned: PlannedTurn,
  turn: AgentTurnOptions,
  startedAt: string,
): AgentTurnResult {
  const { pendingTask: own, ...shown } = execution;
  const action = plannedAction(planned);
  // An execution that waits under no action, or under a plain answer, leaves no task to take up
  // again.
  const waits = waitsForUser(execution) && !isOneOf(action, ['', 'direct_answer']);
  // The execution's own pending task comes first, then the planned one, then an empty one. The
  // user's message is kept with it.
  const kept = waits ? keepTask(own ?? planned.task ?? {}, planned, turn.message) : own;
  // The task that was already pending is passed along too, so that it can be weighed against what
  // this turn left.
  const pendingTask = pendingTaskForExecution({ ...execution, pendingTask: kept }, turn.pendingTask);
  return turnResult({ execution: shown, planned, startedAt, pendingTask });
}
