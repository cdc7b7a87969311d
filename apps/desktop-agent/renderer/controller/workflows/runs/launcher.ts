// Every "Run" of an automation ends here, and becomes a replay, a task for the agent or a run of its steps.
import { type JsonRecord, membersOf, pick, textOf, withoutAbsent } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { createStoppedTaskResult } from '#shared/tasks/stopped-result.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { TaskInteractionOwner } from '../../../contracts/tasks/conversation/task-output.ts';
import type { TaskTurnOptions } from '../../../contracts/tasks/task-turn.ts';
import type {
  LaunchContext,
  LaunchedWorkflow,
  WorkflowLaunchOperations,
} from '../../../contracts/workflows/operations.ts';
import { requestPolicy } from '../../../page/utilities/request-policy.ts';
import { urlFromOpenCommand } from '../../../page/workspace/page-addresses.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import { agentBriefForWorkflow } from '../../tasks/contract.ts';
import { ALREADY_RUNNING } from '../recording/replaying.ts';
import { collectWorkflowInputs, needsInputs } from './collect-inputs.ts';
import { findWorkflow } from './find-workflow.ts';
import { runExecutor } from './run-turns.ts';

interface Launch extends LaunchContext {
  readonly workflow: LaunchedWorkflow;
  /** Lets the same automation be launched again: this launch now waits for the user. */
  release(): void;
  /**
   * Worked out afresh at each call, so it may turn true while the inputs are still being
   * collected.
   */
  hasBeenLeft(): boolean;
}

const UNNAMED = 'Run automation';
const FIND_JOBS = 'Find jobs';
const BESIDE_PAGE = { preserveBrowser: true, activePageContext: true } as const;

/**
 * Leads a launch from an id to its start. `launchById` looks the automation up and `start` picks
 * one of four ways: a replay, the job search, a plain instruction, or a start with inputs. The
 * last one may first open a task that asks for the inputs, and ends in a turn that runs the steps
 * or hands the request to the agent.
 */
export function createLauncher(page: PageParts): WorkflowLaunchOperations {
  const { task, taskTabs, browser } = page.stores;
  // Launches under way. The symbol tells which launch holds an entry, since a later one may take
  // over the same key.
  const launching = new Map<string, symbol>();

  /** False when there is no such automation. */
  async function launchById(id: string, context: LaunchContext): Promise<boolean> {
    // An automation may be launched once per task at a time: `w` in task `t` has the key `w\0t`,
    // and without a task `w\0`. The separator keeps `a` with `bc` apart from `ab` with `c`.
    const [key, token] = [`${id}\0${context.taskId ?? ''}`, Symbol(id)];
    if (launching.has(key)) {
      feature('toast').show(ALREADY_RUNNING);
      // True although nothing was started: the automation exists, and a false would open the
      // dialog that calls it unavailable.
      return true;
    }
    launching.set(key, token);
    // Can be called repeatedly. After an early release a second launch may hold the key, and the
    // token keeps the `finally` of the first from deleting that entry.
    const release = () => void (launching.get(key) === token && launching.delete(key));
    const { browserPresentation: presentation } = page;
    // Taken before the first wait, so that a change of view during the lookup already counts as
    // leaving.
    const epoch = presentation.current();
    const hasBeenLeft = () =>
      context.isLeft === true ||
      presentation.current() !== epoch ||
      browser.snapshot().pendingAddressEntry !== null;
    try {
      await requestPolicy();
      const workflow = await findWorkflow(window.OrvanApi, id, context.workflow);
      // Used when the lookup finds nothing: a recorded automation among the promoted ones can
      // still be replayed by its id.
      const frequent = page.promotedWorkflows.getWorkflows().find((one) => one.id === id && one.recorded);
      if (workflow) await start({ ...context, workflow, release, hasBeenLeft });
      else if (frequent) await page.recording.runRecordedWorkflow(frequent, { startsUnseen: hasBeenLeft() });
      return Boolean(workflow ?? frequent);
    } finally {
      release();
    }
  }

  // The order matters. A recording is replayed whatever else the automation holds, and job search
  // comes before the test for an instruction, which it could pass as well. With just a command an
  // automation is an instruction; the same one with an `agentId` goes through the inputs.
  function start(launch: Launch): Promise<unknown> {
    const { workflow } = launch;
    if (workflow.recording)
      return page.recording.runRecordedWorkflow(workflow, {
        taskId: launch.taskId,
        startsUnseen: launch.hasBeenLeft(),
      });
    if (workflow.agentInteraction === 'job_search_chat') return startJobSearch(launch);
    const isInstruction = !workflow.steps?.length && workflow.launchMode !== 'agent' && !workflow.agentId;
    return isInstruction ? startInstruction(workflow) : startWithInputs(launch);
  }

  // A command that opens an address becomes a browser tab without a task. Other requests become a
  // task, on the home surface if that is what the assistant shows.
  function startInstruction({ command, name, contextUrl }: LaunchedWorkflow): Promise<unknown> {
    const request = command || name || '';
    const url = urlFromOpenCommand(request);
    if (url) return page.browser.openNewBrowserTab({ url, taskContext: false });
    const options = { displayMessage: name, taskTitle: name };
    if (!page.assistant.isDefaultHomeSurface())
      return page.turns.startNewTask(request, contextUrl ?? '', options);
    return page.home.runHomeTask(request, { ...options, contextUrl: contextUrl ?? '' });
  }

  // Throws when the agent is absent. Through `launchSavedWorkflow` that ends in a dialog, while a
  // direct call of `runComposedWorkflow` rejects.
  async function startJobSearch({ workflow, taskId }: Launch): Promise<unknown> {
    const { jobSearch } = page.localAgents;
    if (!jobSearch) throw new Error('This agent isn’t available yet.');
    const options: TaskTurnOptions = {
      taskTitle: FIND_JOBS,
      displayMessage: FIND_JOBS,
      pendingExecution: { ...identityOf(workflow).pendingExecution, ...page.jobSearch.pendingExecution() },
      execute: (signal, context) => jobSearch({}, signal, context),
    };
    if (taskId) return page.turns.runAgentTurn(FIND_JOBS, { ...options, taskId });
    if (page.assistant.isNewTaskComposerSurface()) return page.home.runHomeTask(FIND_JOBS, options);
    return page.turns.startNewTask(FIND_JOBS, '', options);
  }

  // Collects the inputs, then finds the task and page for the turn. It waits several times, and
  // the person may have moved on after each wait, so the checks in between end the launch quietly
  // instead of starting something in the wrong place.
  async function startWithInputs(launch: Launch): Promise<unknown> {
    const { workflow, taskId, pageUrl, resumeInput } = launch;
    const pageInput = workflow.browserContextInput?.trim() ?? '';
    // The page's address wins over a launch input of the same name. If either the address or the
    // input's name is empty, nothing is added.
    const presets = { ...launch.inputs, ...(pageUrl && pageInput && { [pageInput]: pageUrl }) };
    // Decided once, before anything is collected, because it also tells further down whether a
    // task for the questions is there to be continued.
    const asks = needsInputs(workflow, presets);
    // With `resumeInput` the questions were asked earlier, so no second task is opened for them.
    if (asks && !resumeInput && !(await beginWorkflowInputTask(workflow, taskId))) return;
    // Answers may take long. Without this, launching the automation again meanwhile would be
    // turned away as already running.
    if (asks) launch.release();

    const { taskLifecycle } = page;
    // Captured after the asking task has opened; earlier it would stand for whatever was current
    // before.
    const owner = taskLifecycle.captureTaskInteraction(taskId);
    const isCurrent = () =>
      taskId ? taskLifecycle.isTaskInteractionCurrent(owner) : taskLifecycle.isCurrentTaskInteraction(owner);
    const inputs = await collect(workflow, { owner, resumeInput, inputs: presets });
    if (!isCurrent()) return;
    // Without questions there is no asking task to bring to an end.
    if (!inputs) return asks && cancelQuestions(owner.taskId);

    const isAgentMode = workflow.launchMode === 'agent';
    const contextPage = textOf(inputs[pageInput]).trim();
    // An agent falls back on the automation's own page. A run of steps has a page only if an input
    // names one.
    const startPage = contextPage || (isAgentMode && workflow.contextUrl) || '';
    const isShowing = contextPage !== '' && isActivePage(launch, contextPage);
    const [command, work] = isAgentMode
      ? agentTask(workflow, inputs)
      : composedRun(launch, inputs, contextPage);
    const title = workflow.name?.trim() || (isAgentMode ? command : UNNAMED);
    const ownWords = textOf(inputs[workflow.inputCollection?.field ?? '']).trim();
    const options: TaskTurnOptions = {
      ...identityOf(workflow),
      ...work,
      launchedId: workflow.agentId ?? workflow.id,
      taskTitle: title,
      displayMessage: ownWords || `@${title}`,
      // The task that asked began with its name.
      suppressInitialUserMessage: asks && !ownWords,
      agentDetails: 'visible',
    };

    // Otherwise the task is there already: the caller's, the one that asked, or the one beside the page.
    if (!taskId && !asks && !startPage && launch.hasBeenLeft())
      return page.turns.runAgentTurn(command, { ...options, startsUnseen: true });
    // The new task opens the start page itself, which is why this comes before `openFor`.
    if (!taskId && !asks && !isShowing)
      return page.turns.startNewTask(command, startPage, { ...options, forceTaskChatOpen: true });
    // A page that was given as an input is needed, so the launch ends if it does not open. An
    // agent's own start page may fail, and the turn goes on.
    if (startPage && !isShowing && !(await openFor(owner, startPage)) && contextPage) return;
    if (!isCurrent()) return;
    const continueTaskId = asks ? owner.taskId : undefined;
    return page.turns.runAgentTurn(command, {
      ...options,
      ...(startPage && BESIDE_PAGE),
      taskId,
      continueTaskId,
    });
  }

  const openFor = ({ taskId }: TaskInteractionOwner, url: string) =>
    page.browser.openShortcutUrl(url, { taskContext: true, forceTaskChatOpen: true, taskOwnerId: taskId });

  function composedRun(launch: Launch, inputs: JsonRecord, contextPage: string): [string, TaskTurnOptions] {
    const { workflow, taskId } = launch;
    const { id, name, agentId, agentRevision } = workflow;
    // Read when the run starts, not when it is composed: the page may be opened in between, and an
    // early look would name the one before it.
    const pageId = () => (taskId ? taskTabs.get(taskId)?.nativeId : browser.snapshot().activeBrowserViewId);
    const execute = runExecutor(page, name, ({ start }) => {
      const activeBrowserPageId = (contextPage && pageId()) || undefined;
      // Lets go of the launch when the start settles, also with an error. If it was released
      // before, this does nothing.
      return start({ id, inputs, agentId, agentRevision, activeBrowserPageId }).finally(launch.release);
    });
    return [textOf(inputs.request).trim() || workflow.command || name || UNNAMED, { execute }];
  }

  /** Opens the task in which the inputs are asked for. False when something newer took its place. */
  async function beginWorkflowInputTask(
    workflow: LaunchedWorkflow,
    taskId: string | undefined,
  ): Promise<boolean> {
    if (taskId && !taskTabs.get(taskId)) return false;
    const title = workflow.name || workflow.command || UNNAMED;
    const { agentBrief, pendingExecution } = identityOf(workflow);
    // Set once the turn runs, as the id of a new task is not known before.
    let askingTaskId: string | undefined;
    const options: TaskTurnOptions = {
      taskId,
      agentBrief,
      // Runs nothing. It returns at once with a result that needs input, which puts the task into
      // the state of asking while `collect` opens the questions.
      execute(_signal, turn) {
        askingTaskId = turn.taskId;
        return {
          ok: false,
          mode: 'agent_turn',
          status: 'needs_input',
          assistantMessage: 'I need a few details before I can start.',
          execution: {
            ...pendingExecution,
            ok: false,
            action: 'workflow_input',
            workflowId: workflow.id,
            needsUserInput: true,
            presentation: 'conversation',
          },
        };
      },
    };
    const result = await (!taskId && page.assistant.isNewTaskComposerSurface()
      ? page.home.runHomeTask(title, { ...options, resetSession: true })
      : page.turns.startNewTask(title, '', options));
    // A given task must still exist. Without one, the current task must be the one that asked: if
    // the person has opened another meanwhile, the ids differ and the launch stops.
    return (
      Boolean(result) &&
      (taskId ? Boolean(taskTabs.get(taskId)) : task.snapshot().currentTaskId === askingTaskId)
    );
  }

  const collect: WorkflowLaunchOperations['collectWorkflowInputs'] = (workflow, settings = {}) => {
    // A caller that names no owner has the questions bound to the interaction that is current now.
    const { owner = page.taskLifecycle.captureTaskInteraction() } = settings;
    return collectWorkflowInputs(
      {
        api: window.OrvanApi,
        ask: (question) => page.taskQuestions.open(question, owner),
        getAddressSuggestions: (text) => page.addressBox.getAddressSuggestions(text),
        resumeInput: () => window.OrvanResumeInput,
      },
      workflow,
      settings,
    );
  };

  /** Ends the task's question, unless it asks something newer. */
  function cancelQuestions(taskId: string): true {
    if (feature('taskInput').describe(taskId)) return true;
    // Keeps the agent's identity from the stored question, so that the cancellation still belongs
    // to that agent.
    const asked = membersOf(taskTabs.get(taskId)?.snapshot?.result?.execution);
    const message = 'Automation cancelled. Nothing was started.';
    const result = createStoppedTaskResult({
      message,
      execution: pick(asked, ['agentId', 'agentName', 'agentBrief']) as Partial<TaskExecution>,
    });
    const output = page.outputs.capture(taskId);
    output.commitVisible(() => page.conversation.appendMessage('assistant', message, [], result));
    page.outputs.commitResult(output, result);
    return true;
  }

  async function runComposedWorkflow(workflowId: string, context: LaunchContext = {}): Promise<unknown> {
    // An internal page hands the launch over and starts nothing itself.
    if (page.document.isInternal)
      return window.orvanBrowser?.internalAction?.({ type: 'run-workflow', workflowId });
    if (await launchById(workflowId, context)) return;
    const detail = 'This agent could not be loaded. Check your connection and try again.';
    return page.dialogs.openOrvanDialog({ title: 'Automation unavailable', detail, confirmLabel: 'Close' });
  }

  // Resolves to true, so that a launch that failed counts as dealt with once the dialog has
  // closed.
  async function showFailure(failure: unknown): Promise<true> {
    const detail = errorMessage(failure) || 'Unknown automation error.';
    await page.dialogs.openOrvanDialog({
      title: 'Automation could not start',
      detail,
      confirmLabel: 'Close',
    });
    return true;
  }

  return {
    runComposedWorkflow,
    collectWorkflowInputs: collect,
    launchSavedWorkflow: ({ id }, context) => runComposedWorkflow(id, context).catch(showFailure),
    // An answer launches the automation anew, with a fresh lookup and the answer as `resumeInput`.
    // The task is passed on if it holds an agent document; otherwise the launch goes by the
    // current interaction.
    async resumeWorkflowInputs({ taskId, workflowId, promptKey, answer }) {
      if (!answer.confirmed) return cancelQuestions(taskId);
      return launchById(workflowId, {
        resumeInput: { promptKey, result: answer },
        taskId: taskTabs.get(taskId)?.agentDocument ? taskId : undefined,
      }).catch(showFailure);
    },
  };
}

function isActivePage(
  { activePageId, activePageUrl, isActivePageCurrent }: LaunchContext,
  url: string,
): boolean {
  // A context without `isActivePageCurrent` counts as current, since only an explicit false rules
  // the page out. The addresses must match exactly.
  return Boolean(activePageId) && activePageUrl === url && isActivePageCurrent?.() !== false;
}

/** Who answers in the task, where the automation belongs to an agent. */
function identityOf(workflow: LaunchedWorkflow): Pick<TaskTurnOptions, 'agentBrief' | 'pendingExecution'> {
  const { id: workflowId, agentId, agentRevision, launchMode } = workflow;
  const agentBrief = agentBriefForWorkflow(workflow, workflow.agent && { agents: [workflow.agent] });
  // An empty object adds nothing when it is spread into the options of a turn.
  if (launchMode !== 'agent' && !agentId) return {};
  const identity = withoutAbsent({ workflowId, agentId, agentRevision, agentName: agentBrief?.agentName });
  return { agentBrief, pendingExecution: { presentation: 'conversation', ...identity } };
}

/** The request of an automation that the agent works out by itself. The runtime looks the definition up again. */
function agentTask(workflow: LaunchedWorkflow, inputs: JsonRecord): [string, TaskTurnOptions] {
  const { id, name, command, agentId, agentRevision } = workflow;
  // `Plan {{topic}} for {{who}}` with `topic` set to `tea` and no `who` becomes `Plan tea for `. A
  // name with a space in it does not match and stays as written.
  const request = (command || name || '').replace(/\{\{(\w+)\}\}/g, (_, input) =>
    String(inputs[input] ?? ''),
  );
  return [
    request,
    { launchContext: withoutAbsent({ type: 'catalog_workflow', id, agentId, agentRevision }) },
  ];
}
