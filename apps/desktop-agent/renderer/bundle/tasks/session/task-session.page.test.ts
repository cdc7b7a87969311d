import { expect, it } from 'vitest';
import { claimPreTaskLaunch, finishPreTaskLaunch, isCurrentPreTaskLaunch } from './pre-task-launch.ts';
import { setTaskPresentation } from './presentation-flags.ts';
import { taskPhaseSnapshot } from './task-phase.ts';
import { createTaskSessionState } from './task-session-state.ts';

const select = (taskId: string) => ({ taskId, initialCommand: taskId, startedAt: 1, sessionEpoch: 0 });

it('lets only the newest launch create a task', () => {
  const session = createTaskSessionState();
  const first = claimPreTaskLaunch(session);
  const second = claimPreTaskLaunch(session);
  expect(isCurrentPreTaskLaunch(session, first)).toBe(false);
  expect(session.beginSelectedTask({ ...select('a'), lease: first })).toBeNull();
  expect(finishPreTaskLaunch(session, first)).toBe(false);

  expect(session.beginSelectedTask({ ...select('b'), sessionEpoch: 7 })).toBeNull();
  expect(session.beginSelectedTask({ ...select('b'), lease: second })).toMatchObject({
    currentTaskId: 'b',
    preTaskLaunchLease: null,
  });
});

it('shows the flags of the task on screen and keeps those of the others', () => {
  const session = createTaskSessionState();
  const app = document.createElement('main');
  setTaskPresentation(session, app, { directAnswer: true });
  expect(app.className).toBe('is-direct-answer');

  session.beginSelectedTask(select('shown'));
  setTaskPresentation(session, app, { awaitingLogin: true }, 'hidden');
  setTaskPresentation(session, app, { threadHistory: true });
  expect(app.className).toBe('has-thread-history');
  expect(session.presentation('hidden').awaitingLogin).toBe(true);

  session.suspendPresentation('shown');
  setTaskPresentation(session, app, { threadHistory: false });
  expect(app.className).toBe('has-thread-history');
  const unknown = { sideways: true, directAnswer: true };
  expect(() => setTaskPresentation(session, app, unknown)).toThrow(
    'Unknown task presentation flag: sideways',
  );
});

it('counts a turn as over once its result is stored, although the turn still holds its task', () => {
  const { workspaceTurns } = createTaskSessionState().resources;
  const phase = (status: string, lastTurnId = 'turn') => {
    const execution = { turnId: 'turn' };
    const tab = { snapshot: { lastTurnId, result: { status } } };
    return taskPhaseSnapshot('task', {
      taskTabs: { get: () => tab },
      executionScopes: { current: () => execution },
      workspaceTurns,
    } as unknown as Parameters<typeof taskPhaseSnapshot>[1]);
  };
  expect(phase('working')).toMatchObject({ phase: 'working', pending: true });
  expect(phase('completed')).toMatchObject({ phase: 'complete', pending: true });
  expect(phase('completed', 'older')).toMatchObject({ phase: 'working' });
  expect(phase('needs_input')).toMatchObject({ phase: 'needs_input' });
});
