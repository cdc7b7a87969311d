import { afterEach, expect, test, vi } from 'vitest';
import { createEmitter } from '../engine/emitter.ts';
import type { ViewEvents } from '../types/index.ts';
import { watchLife } from './life.ts';
import type { LiveView } from './live-view.ts';

afterEach(() => void vi.useRealTimers());

test('news of a navigation that had to wait for the history says when its document is there already', async () => {
  const session = createEmitter<Record<string, object>>();
  const events = createEmitter<ViewEvents>();
  const history = Promise.withResolvers<void>();
  const live = {
    events,
    targetId: 'main',
    historyKnown: history.promise,
    frames: { byId: () => ({ url: 'https://a.example/' }) },
    state: { current: { responsive: true, url: 'https://a.example/next' }, change: () => true },
    past: { arrive: async () => true, setsOut: () => undefined, isReturning: false },
  };
  watchLife(live as unknown as LiveView, session as unknown as Parameters<typeof watchLife>[1]);
  const told: unknown[] = [];
  events.on('navigation-started', ({ arrived }) => told.push(arrived));

  const url = 'https://a.example/next';
  const begin = () =>
    session.emit('Page.frameStartedNavigating', {
      frameId: 'main',
      url,
      navigationType: 'differentDocument',
    });
  const arrive = () => session.emit('Page.frameNavigated', { frame: { id: 'main', url, loaderId: '1' } });
  begin();
  arrive();
  begin();
  history.resolve();
  await expect.poll(() => told).toEqual([true, false]);
  arrive();
});

test.for([
  { before: '', ended: [] },
  { before: 'https://a.example/', ended: ['Runtime.terminateExecution'] },
])('a late document ends scripts of the page before it, not its own ($before)', ({ before, ended }) => {
  vi.useFakeTimers();
  const sent: string[] = [];
  const session = {
    ...createEmitter<Record<string, object>>(),
    send: async (method: string) => void sent.push(method),
  };
  const live = {
    events: createEmitter<ViewEvents>(),
    targetId: 'main',
    past: { setsOut: () => undefined, isReturning: false },
    frames: { byId: () => ({ url: before }) },
    state: { current: { responsive: true, closed: false, url: before }, change: () => true },
  };
  watchLife(live as unknown as LiveView, session as unknown as Parameters<typeof watchLife>[1]);
  const url = 'https://a.example/next';
  session.emit('Page.frameStartedNavigating', { frameId: 'main', url, navigationType: 'differentDocument' });
  session.emit('Network.responseReceived', {
    frameId: 'main',
    loaderId: '1',
    type: 'Document',
    response: { status: 200 },
  });
  vi.advanceTimersByTime(5_100);
  expect(sent).toEqual(ended);
});
