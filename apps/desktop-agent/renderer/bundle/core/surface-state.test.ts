import { expect, test, vi } from 'vitest';
import type { SurfaceStore } from '../../contracts/surface-state.ts';
import { surfaceState } from './surface-state.ts';

test('a control keeps what was written, whether or not anything shows it', () => {
  const store: SurfaceStore = surfaceState('music');
  expect(surfaceState('music')).toBe(store);
  expect(store.get('never')).toBe(store.get('written'));
  store.patch('written', { hidden: true });
  store.patch('written', { title: 'A' });
  expect(store.get('written')).toEqual({ hidden: true, title: 'A' });
  expect(store.get('written')).toSatisfy(Object.isFrozen);
  expect(() => store.patch('', {})).toThrow('A music control needs a stable id.');
});

test('listeners hear of changes of their own control only, and only of changes', () => {
  const store: SurfaceStore = surfaceState('agents');
  const listener = vi.fn();
  const stop = store.subscribe('one', listener);
  store.patch('one', {});
  store.patch('two', { hidden: true });
  expect(listener).not.toHaveBeenCalled();
  store.patch('one', { value: 'x' });
  store.patch('one', { value: 'x' });
  expect(listener).toHaveBeenCalledTimes(1);
  store.className('one', 'is-open', true);
  store.className('one', 'is-open', true);
  expect(listener).toHaveBeenCalledTimes(3);
  store.classNames('one', { 'is-busy': false });
  expect(store.get('one').classes).toEqual({ 'is-open': true, 'is-busy': false });
  stop();
  store.patch('one', { value: 'y' });
  expect(listener).toHaveBeenCalledTimes(4);
});

test('a control has one handler for each event, and any remover takes the one that is there', () => {
  const store: SurfaceStore = surfaceState('taskChatRecording');
  const event = new Event('click') as MouseEvent;
  const removeFirst = store.on('run', 'click', () => 'first');
  store.on('run', 'click', () => 'second');
  expect(store.dispatch('run', 'click', event)).toBe('second');
  removeFirst();
  expect(store.dispatch('run', 'click', event)).toBeUndefined();
});
