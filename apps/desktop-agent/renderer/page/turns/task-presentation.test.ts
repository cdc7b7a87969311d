/*
 * Pins down which look wins when several signals compete, what a saved contract keeps when a later
 * result says less, and how missing details are filled into an execution. The tables name the
 * expected kind in their last column, and the tests work on plain inputs without a page.
 */
import { expect, it } from 'vitest';
import type { ActionName } from '#shared/turns/action-names.ts';
import type { TaskPresentationContract } from '#shared/turns/history.ts';
import { taskPresentation } from './task-presentation.ts';

const agentTask: TaskPresentationContract = {
  version: 1,
  kind: 'agentTask',
  agentName: 'Ada',
  agentId: 'ada',
  action: 'answer',
  presentation: 'conversation',
};
/**
 * Builds a contract with nothing but a version and a kind; version 2 serves as one that must be
 * ignored.
 */
const of = (kind: string, version = 1): TaskPresentationContract => ({ version, kind });

// The first four rows each offer two looks at once, which fixes the order: approval before
// conversation and connection, connection before history, and history before a saved agent
// contract. The mixed case in 'MCP' and 'Waiting for Approval' shows that case doesn't matter.
it.each([
  [{ classes: ['is-inline-approval', 'is-agent-conversation'] }, 'approvalRequired'],
  [{ status: 'Waiting for Approval', route: 'mcp' }, 'approvalRequired'],
  [{ route: 'MCP', classes: ['is-history-task-chrome'] }, 'mcpConnection'],
  [{ classes: ['is-history-task-chrome'], contract: agentTask }, 'historyTask'],
  [{ route: 'browser', contract: agentTask }, 'agentTask'],
  [{ route: 'browser', contract: of('agentTask', 2) }, 'websiteQuestion'],
  [{ route: 'browser', contract: of('approvalRequired') }, 'websiteQuestion'],
  [{}, 'normalChat'],
])('finds the look of the page %o', (inputs, kind) => {
  expect(taskPresentation.resolveTaskPresentation(inputs)).toBe(kind);
});

// No route is given, so an empty execution alone would come out as 'normalChat'. Where a row with
// {} expects another kind, that kind comes from the saved contract.
it.each([
  ['an agent that the result no longer names', agentTask, {}, 'agentTask'],
  [
    'an agent, unless the result asks for leave',
    agentTask,
    { reason: 'permission_required' as const },
    'approvalRequired',
  ],
  ['no approval that is over', of('approvalRequired'), {}, 'normalChat'],
  ['a question about a website', of('websiteQuestion'), {}, 'websiteQuestion'],
  ['nothing of a later version', of('agentTask', 2), {}, 'normalChat'],
])('keeps %s', (_what, contract, execution, kind) => {
  expect(taskPresentation.effectivePresentationContract({ contract, execution })).toMatchObject({ kind });
});

it('makes a connection of a result that comes over one, whoever its agent is', () => {
  // The agent's name alone would make this an 'agentTask'; the route is weighed first.
  const inputs = { route: 'mcp', execution: { agentName: 'Ada' } };
  expect(taskPresentation.createPresentationContract(inputs)).toMatchObject({
    kind: 'mcpConnection',
    agentName: 'Ada',
  });
});

it('signs only what the connection agent does with its name, also where that was saved with another task', () => {
  const { createPresentationContract: create, applyPresentationContract: apply } = taskPresentation;
  const nameIn = (action: ActionName) => create({ route: 'mcp', execution: { action } }).agentName;
  // Both actions run over the 'mcp' route, so only the action decides about the name.
  expect((['mcp_connection_input', 'connected_provider_action'] as const).map(nameIn)).toEqual([
    'MCP Connection Agent',
    '',
  ]);
  const saved = { ...of('mcpConnection'), agentName: 'MCP Connection Agent' };
  const execution = { action: 'connected_provider_action' as const };
  // The contract's kind is lasting, but the action isn't the connecting one, so neither the saved
  // name nor a presentation is added.
  expect(apply(execution, saved)).toEqual(execution);
});

it('fills in what an execution lacks and leaves what it has', () => {
  const { applyPresentationContract: apply } = taskPresentation;
  expect(apply({ ok: true, agentName: 'Grace' }, agentTask)).toEqual({
    ok: true,
    agentName: 'Grace',
    agentId: 'ada',
    action: 'answer',
    presentation: 'conversation',
  });
  // A 'normalChat' contract hands over no details; the presentation comes from the action that
  // asks for the time.
  expect(apply({ action: 'get_current_time' }, of('normalChat'))).toEqual({
    action: 'get_current_time',
    presentation: 'conversation',
  });
});

it('adds what describes the agent, or takes it away where it is hidden', () => {
  const agentBrief = { agentName: 'Ada', brief: { title: 'Ada', description: '', capabilities: [] } };
  const { applyAgentDetails: apply } = taskPresentation;
  const described = apply({ execution: { ok: true } }, { agentBrief });
  expect(described).toEqual({ execution: { ok: true, agentBrief } });
  // With no brief given and none in the result, the one from the asked side is used.
  expect(apply({ execution: { ok: true } }, { asked: { agentBrief } })).toEqual(described);
  expect(apply(described, { agentBrief, visibility: 'hidden' })).toEqual({ execution: { ok: true } });
});
