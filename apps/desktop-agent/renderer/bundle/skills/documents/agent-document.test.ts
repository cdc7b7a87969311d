import { expect, test, vi } from 'vitest';
import type { TaskTabRecord } from '../../../contracts/globals/task-tabs.ts';
import type { AgentDocumentRecord, AgentTabs } from '../../../contracts/skills/agent-document.ts';
import { createAgentDocumentLauncher } from './agent-document.ts';

const COOKIES = 'orvanta.cookies';
const entrypoint = { type: 'native', action: 'cookie_controls' };
const resolved = { agent: { id: COOKIES, entrypoint }, nativeAction: 'cookie_controls' };

function openLauncher(answer: object = resolved) {
  const open = new Map<string, TaskTabRecord>();
  const placeholder = { result: { execution: { action: 'agent_document' } } };
  const tabs = {
    get: (taskId: string) => open.get(taskId),
    async create(_agentId: string, documentFor: (taskId: string) => AgentDocumentRecord) {
      const taskId = `task-000${open.size}`;
      open.set(taskId, { agentDocument: documentFor(taskId), snapshot: placeholder } as never);
      return taskId;
    },
    restore: vi.fn(async () => {}),
    setDocument(taskId: string, document: AgentDocumentRecord) {
      Object.assign(open.get(taskId)?.agentDocument ?? {}, document);
    },
    save: async () => {},
    resolveAgent: vi.fn(async () => answer),
    run: vi.fn(async (_agent: object, taskId: string) => {
      Object.assign(open.get(taskId) ?? {}, { snapshot: { lastTurnId: 'turn' } });
    }),
    showFailure: vi.fn(async (_taskId: string, _message: string, _retry: () => unknown) => {}),
  };
  return {
    tabs,
    documents: () => [...open.values()].map((tab) => tab.agentDocument),
    launcher: createAgentDocumentLauncher(tabs as unknown as AgentTabs),
  };
}

test('each opening has a tab of its own, in which the agent is begun once', async () => {
  const { launcher, tabs, documents } = openLauncher();
  const isBeginning = () => launcher.isBeginning('task-0000');
  let wasBeginning = false;
  tabs.resolveAgent.mockImplementationOnce(async () => {
    wasBeginning = isBeginning();
    return resolved;
  });
  await Promise.all([
    launcher.open(`orvanta://agents/${COOKIES}`),
    launcher.open(`orvanta://agents/${COOKIES}`),
  ]);
  await launcher.activate('task-0000');
  await vi.waitFor(() => expect(tabs.run).toHaveBeenCalledTimes(2));
  expect([wasBeginning, isBeginning()]).toEqual([true, false]);
  await launcher.activate('task-0000');
  expect(tabs.resolveAgent).toHaveBeenCalledTimes(2);
  expect(documents()).toMatchObject([
    { started: true },
    { started: true, url: `orvanta://agents/${COOKIES}?task=task-0001` },
  ]);
});

test('the address of another agent’s tab is refused without touching it', async () => {
  const { launcher, tabs } = openLauncher();
  await launcher.open(`orvanta://agents/${COOKIES}`);
  const open = launcher.open('orvanta://agents/orvanta.other?task=task-0000');
  await expect(open).rejects.toThrow('This agent tab is unavailable.');
  expect(tabs.restore).not.toHaveBeenCalled();
});

test('an agent that was not prepared as it says is offered again, and waits for the user', async () => {
  const { launcher, tabs, documents } = openLauncher({ ...resolved, nativeAction: 'mcp_connection' });
  await launcher.open(`orvanta://agents/${COOKIES}`);
  await vi.waitFor(() => expect(tabs.showFailure).toHaveBeenCalledOnce());
  expect(documents()).toMatchObject([{ started: false, error: 'This agent is unavailable.' }]);
  expect(launcher.isBeginning('task-0000')).toBe(false);
  await launcher.activate('task-0000');
  expect(tabs.resolveAgent).toHaveBeenCalledOnce();
  tabs.resolveAgent.mockResolvedValue(resolved);
  await tabs.showFailure.mock.lastCall?.[2]();
  expect(tabs.run).toHaveBeenCalledOnce();
  expect(documents()).toMatchObject([{ started: true, error: undefined }]);
});

test('an opening that a reload has interrupted is not taken for a begun agent', async () => {
  const { launcher, tabs } = openLauncher();
  const document = { agentId: COOKIES, url: '', started: true };
  await tabs.create(COOKIES, (taskId) => ({ ...document, taskId }));
  await launcher.activate('task-0000');
  expect(tabs.showFailure.mock.lastCall?.[1]).toMatch('was interrupted');
  expect(tabs.run).not.toHaveBeenCalled();
});
