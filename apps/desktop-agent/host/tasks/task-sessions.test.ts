import { expect, it } from 'vitest';
import { createTaskSessionStore } from './task-sessions.ts';

function handedOver() {
  const store = createTaskSessionStore();
  store.claim('task', 'first', { privateSession: true });
  store.handOff('task', 'first', 'second', { type: 'task-input' });
  return store;
}

it('a task that was handed over is shown by one window and run by the other', () => {
  const store = handedOver();
  expect(store.claim('task', 'first')).toEqual({
    ok: false,
    reason: 'owned_by_another_window',
    ownerWindowId: 'second',
  });
  expect(store.claim('task', 'second', { privateSession: false }).ok).toBe(true);
  expect(store.get('task')).toMatchObject({ executionWindowId: 'first', privateSession: true });
  expect(store.handOff('task', 'first', 'third').reason).toBe('not_owner');
  expect(store.setState('task', 'second', {}).reason).toBe('not_execution_owner');
  expect(['first', 'second'].map(store.executesForAnotherWindow)).toEqual([true, false]);
});

it.each([
  ['first', { ownerWindowId: 'second', executionWindowId: 'second' }],
  ['second', { ownerWindowId: null, executionWindowId: 'first' }],
])('when the %s window closes, the other keeps the task', (closed, session) => {
  const store = handedOver();
  store.removeWindow(closed);
  expect(store.get('task')).toMatchObject(session);
});

it.each([
  ['third', {}, { ok: false, reason: 'not_owner' }],
  ['first', {}, { ok: true, interactionEpoch: 2 }],
  ['second', { expectedEpoch: 0 }, { ok: false, reason: 'stale_interaction', interactionEpoch: 1 }],
  ['second', { draftEpoch: 1 }, { ok: true, interactionEpoch: 1 }],
  ['second', { draftEpoch: 0 }, { ok: false, interactionEpoch: 0 }],
])('a question from the %s window with %o', (window, epochs, result) => {
  expect(handedOver().setInteraction('task', window, { type: 'task-input' }, epochs)).toEqual(result);
});
