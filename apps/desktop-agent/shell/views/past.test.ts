import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';

import type { ViewHistory } from '../types/index.ts';
import type { LiveView } from './live-view.ts';
import { createPast } from './past.ts';

test('what is kept with a place stays there when the page has gone on before the engine was asked', async () => {
  const url = 'https://example.com/list';
  let history: ViewHistory | undefined;
  const entries = [
    { id: 1, url, title: '' },
    { id: 2, url, title: '' },
  ];
  const live = {
    session: { send: async () => ({ entries, currentIndex: 1 }) },
    state: { change: (changed: { history: ViewHistory }) => (history = changed.history) },
    view: { call: () => pause(20) },
  };
  const past = createPast(() => live as unknown as LiveView);
  past.keep({ url, place: 0, isNew: false, state: 'first' });
  await pause(10);
  past.keep({ url, place: 1, isNew: true, state: 'second' });
  await expect.poll(() => history?.entries.map(({ state }) => state)).toEqual(['first', 'second']);
});

test('the way forward stays open when the engine is asked just as a history is taken over', async () => {
  const [first, second, third] = [1, 2, 3].map((id) => ({ id, url: `https://example.com/${id}`, title: '' }));
  let known = [first, second];
  let state = {};
  const live = {
    session: {
      async send(method: string) {
        if (method === 'Page.resetNavigationHistory') known = [second];
        const answer = { entries: known, currentIndex: known.length - 1 };
        await pause(5);
        return answer;
      },
    },
    state: { current: { url: second?.url }, change: (changed: object) => (state = changed) },
    events: { emit() {} },
  };
  const past = createPast(() => live as unknown as LiveView);
  const entries = [first, second, third].map((entry) => ({ url: entry?.url ?? '', title: '' }));
  await Promise.all([past.read(), past.inherit({ entries, current: 1 })]);
  expect(state).toEqual({ history: { entries, current: 1 }, canGoBack: true, canGoForward: true });
});

test('a step to a place of the same address is over only when the engine has moved on, too', async () => {
  const url = 'https://example.com/#/new';
  let known = [{ id: 1, url, title: '' }];
  const live = {
    session: {
      async send(method: string) {
        if (method === 'Page.resetNavigationHistory') known = known.slice(-1);
        return { entries: known, currentIndex: known.length - 1 };
      },
    },
    state: { current: { url }, change() {} },
    events: { emit() {} },
    view: {
      async load() {
        setTimeout(() => known.push({ id: 2, url, title: '' }), 20);
        return { ok: true, download: false };
      },
    },
  };
  const past = createPast(() => live as unknown as LiveView);
  const entries = [url, url, url].map((place) => ({ url: place, title: '' }));
  await past.inherit({ entries, current: 1 });
  await past.goBy(-1);
  expect(known).toMatchObject([{ id: 2 }]);
  expect(await past.read()).toEqual({ entries, current: 0 });
});

test('the history is there as soon as the engine has a page again', async () => {
  const failed = (message: string) => Object.assign(new Error(message), { code: 'failed' });
  const answers = [
    failed('Page.getNavigationHistory: Not attached to an active page'),
    { entries: [], currentIndex: -1 },
  ];
  const send = async () => {
    const answer = answers.shift() ?? failed('Page.getNavigationHistory: Not allowed');
    if (answer instanceof Error) throw answer;
    return answer;
  };
  const past = createPast(() => ({ session: { send }, state: { change() {} } }) as unknown as LiveView);
  expect(await past.read()).toMatchObject({ entries: [] });
  await expect(past.read()).rejects.toThrow('Not allowed');
});

test('Back never leads to the blank page by whose mark a view was found', async () => {
  const [first, mark, page] = ['about:blank#view-3', 'about:blank#found-by-this', 'https://example.com/'].map(
    (url, id) => ({ id, url, title: '' }),
  );
  let entries = [first, mark];
  const live = {
    session: { send: async () => ({ entries, currentIndex: entries.length - 1 }) },
    state: { change() {} },
  };
  const past = createPast(() => live as unknown as LiveView);
  expect(await past.read()).toMatchObject({ entries: [{ url: mark?.url }], current: 0 });
  entries = [first, mark, page];
  expect(await past.read()).toEqual({ entries: [{ url: page?.url, title: '' }], current: 0 });
});
