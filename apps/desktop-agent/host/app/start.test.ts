import { expect, test, vi } from 'vitest';

import { createShutDown } from './shut-down.ts';
import { startDesktopApplication } from './start.ts';

function tellers() {
  const told: string[] = [];
  const tell = (what: string) => () => void told.push(what);
  const ends = {
    report: tell('report'),
    flushReports: async (limit: number) => void told.push(`flush ${limit}`),
    giveUp: async (title: string, message: string) => void told.push(`${title}: ${message}`),
  };
  return { told, tell, ends };
}

test('waits for each step, and tells the person when one fails', async () => {
  const { told, tell, ends } = tellers();
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const fail = (message: string) => () => Promise.reject(new Error(message));
  await startDesktopApplication({
    steps: [
      { run: () => Promise.resolve().then(tell('first')) },
      { run: fail('no login item'), warning: 'Launch at login is unavailable.' },
      { run: tell('second') },
      { run: fail('No runtime.') },
      { run: tell('never') },
    ],
    quitting: () => false,
    ...ends,
  });
  expect(warn.mock.calls).toEqual([['[Orvanta] Launch at login is unavailable.']]);
  warn.mockRestore();
  expect(told).toEqual(['first', 'second', 'report', 'flush 2000', 'Orvanta could not start: No runtime.']);
});

test('a quit during the start is no failure', async () => {
  const { told, tell, ends } = tellers();
  let quitting = false;
  const interrupted = async () => {
    quitting = true;
    throw new Error('The page was closed.');
  };
  await startDesktopApplication({
    steps: [{ run: interrupted }, { run: tell('never') }],
    quitting: () => quitting,
    ...ends,
  });
  expect(told).toEqual([]);
});

test('everything stops once, in order, whatever fails on the way', async () => {
  const { told, tell } = tellers();
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  let childGone = (): void => expect.fail('It is not asked to finish yet.');
  const shutDown = createShutDown(() => ({
    saveTabs: () => {
      told.push(`save ${shutDown.quitting}`);
      throw new Error('disk full');
    },
    stop: [tell('monitor'), tell('updates')],
    takeLastKeys: () => Promise.reject(new Error('no page')),
    finish: [
      () => new Promise<void>((resolve) => (childGone = resolve)),
      () => Promise.reject(new Error('gone')),
    ],
  }));
  const first = shutDown.shutDownDesktopApplication().then(tell('first'));
  const second = shutDown.shutDownDesktopApplication().then(tell('second'));
  expect(told).toEqual(['save false', 'monitor', 'updates']);
  await vi.waitFor(() => childGone());
  await Promise.all([first, second]);
  expect(told).toEqual(['save false', 'monitor', 'updates', 'first', 'second']);
  expect(warn.mock.calls).toEqual([['[Orvanta] Could not save browser tabs before quitting: disk full']]);
  warn.mockRestore();
});
