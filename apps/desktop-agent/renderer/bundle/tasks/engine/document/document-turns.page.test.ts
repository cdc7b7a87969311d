import { expect, it, vi } from 'vitest';
import { taskPresentation } from '../../../../page/turns/task-presentation.ts';
import { openTestEngine } from '../testing/open-test-engine.ts';

const done = { ok: true, status: 'completed', assistantMessage: 'Answer' };

function openDocument(answer: () => unknown, given?: Parameters<typeof openTestEngine>[1]) {
  const opened = openTestEngine(answer, given);
  opened.tabs.open('task', 'Agent');
  opened.tabs.setSnapshot('task', { messages: [] });
  const texts = () => opened.tabs.get('task')?.snapshot?.messages?.map(({ text }) => text);
  return { ...opened, texts };
}

it('answers in the tab of the task, one turn at a time, and lets what waits go on', async () => {
  const { engine, texts, saved, drained } = openDocument(() => done);
  const turn = engine.runAgentTurn('Ask', { taskId: 'task' });
  await expect(engine.runAgentTurn('Again', { taskId: 'task' })).rejects.toThrow(
    'already has a running turn',
  );
  expect(await turn).toMatchObject(done);
  expect(texts()).toEqual(['Ask', 'Answer']);
  expect(saved.at(-1)).toMatchObject({ result: done, revision: 1 });
  await Promise.resolve();
  expect(drained).toHaveBeenCalledWith('task');
  expect(await engine.runAgentTurn('Ask', { taskId: 'unknown' })).toBeNull();
});

it('keeps the name of the agent whose tab it is, answer after answer', async () => {
  const execution = { ok: true, action: 'direct_answer', presentation: 'conversation' };
  const { engine, tabs } = openDocument(() => ({ ...done, execution }), { presentation: taskPresentation });
  const pendingExecution = {
    presentation: 'conversation',
    agentId: 'orvanta.films',
    agentName: 'Movie night',
  };
  for (const options of [{ pendingExecution }, {}]) {
    await engine.runAgentTurn('Pick a film', { taskId: 'task', ...options });
    expect(tabs.get('task')?.snapshot?.result).toMatchObject({ execution: { agentName: 'Movie night' } });
  }
});

it('asks nothing for a document that was closed before, and keeps the answer for one closed after', async () => {
  const answer = vi.fn(() => done);
  const { engine, tabs, saved } = openDocument(answer);
  const early = engine.runAgentTurn('Ask', { taskId: 'task' });
  tabs.close('task');
  expect(await early).toBeNull();
  expect(answer).not.toHaveBeenCalled();

  tabs.open('task', 'Agent');
  tabs.setSnapshot('task', { messages: [] });
  answer.mockImplementation(() => {
    tabs.close('task');
    return done;
  });
  expect(await engine.runAgentTurn('Ask', { taskId: 'task' })).toMatchObject(done);
  expect(saved.at(-1)).toMatchObject({ result: done });
});

it('gives back an answer that could not be saved', async () => {
  const { engine, page, tabs } = openDocument(() => {
    page.history.saveTaskHistory = async () => Promise.reject(new Error('Disk full'));
    return done;
  });
  const log = vi.spyOn(console, 'error').mockReturnValue(undefined);
  expect(await engine.runAgentTurn('Ask', { taskId: 'task' })).toMatchObject(done);
  expect(tabs.get('task')?.snapshot).toMatchObject({ settlementFailure: { phase: 'saving' }, result: done });
  expect(log.mock.lastCall?.[0]).toContain('"phase":"saving"');
});
