/*
 * Decides which look a task gets and carries that choice from one result to the next in a
 * versioned contract. Classes, route and status of the page go through deriveTaskPresentation;
 * createPresentationContract adds what the execution says and records the outcome. A saved
 * contract is then weighed against the live one, and its details can be written back into an
 * execution that lacks them. The functions share no mutable state and leave their inputs
 * unchanged.
 */
import { isRecord, membersOf, textOf } from '#shared/checks.ts';
import { actionFrom } from '#shared/turns/action-names.ts';
import type { TaskPresentationContract } from '#shared/turns/history.ts';
import type {
  ExecutionPresentationInputs,
  PresentationInputs,
  TaskPresentationGlobal,
  TaskPresentationKind,
} from '../../contracts/globals/task-presentation.ts';

/** Looks that the page itself shows, whatever the task is. */
const SHOWN_BY_PAGE: readonly unknown[] = ['approvalRequired', 'mcpConnection', 'historyTask'];
/**
 * Looks that a saved contract may impose, as long as the page shows none of its own.
 */
const KEPT_BY_TASK: readonly unknown[] = ['websiteQuestion', 'agentTask', 'normalChat'];
/** What a task stays although later results don't mention it. */
const LASTING: readonly unknown[] = ['mcpConnection', 'agentTask'];

/**
 * Serves both as the default signature while connecting and as the name to strip from other tasks.
 */
const CONNECTION_AGENT = 'MCP Connection Agent';

export const taskPresentation: TaskPresentationGlobal = {
  deriveTaskPresentation,

  resolveTaskPresentation({ contract, ...inputs }) {
    const shown = deriveTaskPresentation(inputs);
    const kept = readable(contract)?.kind;
    // With a saved 'agentTask', the route 'browser' still gives 'agentTask', while the class
    // 'is-history-task-chrome' gives 'historyTask'.
    return kept && KEPT_BY_TASK.includes(kept) && !SHOWN_BY_PAGE.includes(shown) ? kept : shown;
  },

  createPresentationContract,

  effectivePresentationContract({ contract, ...inputs }) {
    const live = createPresentationContract(inputs);
    const saved = readable(contract);
    // The order of these checks is the rule: a live approval, connection or agent beats anything
    // saved, and only then does a saved connection or agent hold. Of the rest, a saved
    // 'websiteQuestion' survives a live 'normalChat', but a saved 'approvalRequired' gives way,
    // since that request may be over.
    if (!saved || live.kind === 'approvalRequired' || LASTING.includes(live.kind)) return live;
    if (LASTING.includes(saved.kind)) return saved;
    return live.kind === 'websiteQuestion' || SHOWN_BY_PAGE.includes(saved.kind) ? live : saved;
  },

  applyPresentationContract(execution, given) {
    const contract = readable(given);
    const applied = { ...execution };
    if (!contract) return applied;

    const action = applied.action || actionFrom(contract.action);
    // Stands before the early return below, so this action gets its presentation under any
    // readable contract, even one whose kind isn't lasting.
    if (actionFrom(lowerCase(action)) === 'get_current_time') applied.presentation ||= 'conversation';
    // A task in a connected app has the look of a connection, but no agent of its own.
    const isOrdinary = contract.kind === 'mcpConnection' && !isConnecting(action);
    if (isOrdinary || !LASTING.includes(contract.kind)) return applied;
    // The execution's own values win. An empty string counts as lacking here and is replaced.
    return {
      ...applied,
      action,
      presentation: applied.presentation || textOf(contract.presentation) || 'conversation',
      agentName: applied.agentName || agentNameOf(contract),
      agentId: applied.agentId || textOf(contract.agentId),
    };
  },

  applyAgentDetails(result, { agentBrief: given, visibility, asked }) {
    if (!isRecord(result?.execution)) return result;
    // Taking the brief out by destructuring lets the hidden case return an execution without it
    // while the given result stays as it was.
    const { agentBrief: answering, ...execution } = result.execution;
    if (visibility === 'hidden') return { ...result, execution };
    // Only null or undefined moves on to the next source. Any other value that isn't a record ends
    // the search, and the result is returned unchanged.
    const agentBrief = given ?? answering ?? asked?.agentBrief;
    return isRecord(agentBrief) ? { ...result, execution: { ...execution, agentBrief } } : result;
  },
};

/**
 * The first match wins, so the order of the checks is the order of precedence; classes and status
 * both count before the route 'browser' is looked at.
 */
function deriveTaskPresentation({ classes, route, status }: PresentationInputs): TaskPresentationKind {
  const shown = new Set(classes);
  if (shown.has('is-inline-approval') || asksApproval(status)) return 'approvalRequired';
  if (shown.has('is-mcp-connection-form') || lowerCase(route) === 'mcp') return 'mcpConnection';
  if (shown.has('is-history-task-chrome')) return 'historyTask';
  if (shown.has('is-agent-conversation')) return 'agentTask';
  return lowerCase(route) === 'browser' ? 'websiteQuestion' : 'normalChat';
}

function createPresentationContract(inputs: ExecutionPresentationInputs): TaskPresentationContract {
  const execution = membersOf(inputs.execution);
  const kind = kindOfExecution(inputs);
  return {
    version: 1,
    kind,
    route: lowerCase(inputs.route),
    agentName: agentNameOf(execution),
    agentId: textOf(execution.agentId),
    action: textOf(execution.action),
    presentation: textOf(execution.presentation) || (kind === 'agentTask' ? 'conversation' : ''),
  };
}

function kindOfExecution(inputs: ExecutionPresentationInputs): TaskPresentationKind {
  const { reason, action, presentation, agentId, agentName, jobSearchState } = membersOf(inputs.execution);
  const classes = new Set(inputs.classes);
  const shown = deriveTaskPresentation({
    ...inputs,
    // A conversation with an agent, or one from history, is told by the execution itself.
    classes: ['is-inline-approval', 'is-mcp-connection-form'].filter((name) => classes.has(name)),
  });
  // An execution that asks for permission comes before a connection, even when the route is 'mcp'.
  if (shown === 'approvalRequired' || reason === 'permission_required') return 'approvalRequired';
  if (shown === 'mcpConnection' || isConnecting(action)) return 'mcpConnection';
  const isConversation =
    presentation === 'conversation' || actionFrom(lowerCase(action)) === 'get_current_time';
  // By now shown can only be 'websiteQuestion' or 'normalChat': the filter above removed the
  // history and conversation classes, and the other two kinds have returned.
  return isConversation || agentId || agentName || jobSearchState ? 'agentTask' : shown;
}

/** A task in a connected app looks like the work of the agent that connects apps, but is not signed by it. */
function agentNameOf(task: unknown): string {
  const { agentName, action } = membersOf(task);
  const name = textOf(agentName);
  if (isConnecting(action)) return name || CONNECTION_AGENT;
  // A saved contract may pair this name with another action; the name is then dropped rather than
  // shown.
  return name === CONNECTION_AGENT ? '' : name;
}

/**
 * A contract of another version is treated as if there were none.
 */
function readable(contract: TaskPresentationContract | null | undefined) {
  return contract?.version === 1 ? contract : null;
}

function asksApproval(status: unknown): boolean {
  return lowerCase(status).includes('approval');
}

function isConnecting(action: unknown): boolean {
  return actionFrom(lowerCase(action)) === 'mcp_connection_input';
}

function lowerCase(value: unknown): string {
  return textOf(value).toLowerCase();
}
