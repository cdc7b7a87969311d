import { expect, test, vi } from 'vitest';

import { createEmitter } from '#shell/engine/emitter.ts';
import type { ApplicationEvents, InstanceLock, ShellWindow } from '#shell/types/index.ts';
import { runningBuild } from '../../app/newer-install.ts';
import { followLaunches } from './follow-launches.ts';
import { createLaunchQueue, routeBrowserDeepLink } from './launch-queue.ts';

const OLD_PROGRAM = '/Applications/Old/Orvanta';

function open(commandLine: readonly string[] = [], isUnseen = false) {
  const sent: unknown[][] = [];
  const page = { ready: false };
  const queue = createLaunchQueue({
    readyWindow: () => (page.ready ? ({} as ShellWindow) : undefined),
    events: { pushToWindow: (_window, ...message) => void sent.push(message) },
    delivered() {},
  });
  const system = createEmitter<ApplicationEvents>();
  const start = Promise.withResolvers<void>();
  const [quit, relaunch, reopenOrvanWindow] = [vi.fn(), vi.fn(), vi.fn()];
  const windows = { ending: false };
  let hear: Parameters<InstanceLock['onLaunch']>[0] | undefined;
  const installation = { version: '1.3.0', packaged: true } as Parameters<typeof runningBuild>[0];
  followLaunches(
    {
      commandLine,
      started: start.promise,
      instance: {
        onLaunch(listener) {
          hear = listener;
          return () => {};
        },
      },
    },
    {
      build: {
        ...runningBuild(installation),
        platform: 'darwin',
        executablePath: OLD_PROGRAM,
        fileExists: () => true,
        relaunch,
      },
      application: { on: system.on, quit },
      queue,
      reopenOrvanWindow,
      isEnding: () => windows.ending,
      isUnseen,
    },
  );
  return {
    sent,
    queue,
    system,
    start,
    quit,
    relaunch,
    reopenOrvanWindow,
    windows,
    launch: (args: string[], data = {}) => hear?.({ arguments: args, workingFolder: '/', data }),
    becomeReady() {
      page.ready = true;
      queue.flushStartupNavigations();
    },
  };
}

test('what launches name during the start waits for the page, and comes once, kind by kind', async () => {
  const first = ['node', '/app/start.html', 'orvanta://agents/orvanta.a', '/a b.PDF', 'https://one.example'];
  const { sent, launch, becomeReady, start, reopenOrvanWindow } = open([...first, 'orvanta://home']);
  const refused = ['/my/notes.txt', 'file://server/a.pdf', 'orvanta://preferences/agents', '--flag', ''];
  launch(['node', 'app', 'orvanta://referral/abc', 'orvanta://workflows/w', 'orvanta://home', ...refused]);
  expect(sent).toEqual([]);

  becomeReady();
  becomeReady();
  expect(sent).toEqual([
    ['orvan-browser:external-url', 'https://one.example/'],
    ['orvan-browser:external-url', 'file:///a%20b.PDF'],
    ['orvan-browser:open-home'],
    ['orvan-workflow:deep-link', { slug: 'w', url: 'orvanta://workflows/w' }],
    ['orvan-agent:deep-link', { id: 'orvanta.a', url: 'orvanta://agents/orvanta.a' }],
    ['orvan-referral:deep-link', { code: 'abc' }],
    [
      'orvan-window:notice',
      expect.stringMatching(/HTML and PDF files.* “notes.txt”, “a.pdf”, “orvanta:..preferences.agents”\.$/),
    ],
  ]);

  // A second window would open beside the one that the start is making.
  expect(reopenOrvanWindow).not.toHaveBeenCalled();
  start.resolve();
  await start.promise;
  expect(reopenOrvanWindow).toHaveBeenCalledOnce();
});

test('the system may hand over referrals and web addresses; a page may not', async () => {
  const { sent, queue, system, becomeReady, start, reopenOrvanWindow } = open();
  becomeReady();
  start.resolve();
  const links = ['orvanta://referral/abc', 'https://one.example/', 'orvanta://unknown'];
  expect(links.filter((link) => routeBrowserDeepLink(link, queue))).toEqual([]);

  for (const link of links) system.emit('open-url', link);
  await start.promise;
  expect(sent.map(([channel]) => channel)).toEqual([
    'orvan-referral:deep-link',
    'orvan-browser:external-url',
  ]);
  expect(reopenOrvanWindow).toHaveBeenCalledTimes(2);
});

test('a link that comes while the last window closes is left to the start that brings it', () => {
  const { sent, launch, windows, becomeReady } = open();
  becomeReady();
  windows.ending = true;
  expect(launch(['node', 'app', 'https://one.example/'])).toBe('later');
  expect(sent).toEqual([]);
  windows.ending = false;
  expect(launch(['node', 'app', 'https://one.example/'])).toBe('taken');
  expect(sent).toHaveLength(1);
});

test('an application that was started without a display gives way to a launch that has one', () => {
  const { sent, launch, quit, becomeReady } = open([], true);
  becomeReady();
  expect(launch(['node', 'app', 'https://one.example/'], { orvanCanBeSeen: false })).toBe('taken');
  expect(sent).toHaveLength(1);
  expect(quit).not.toHaveBeenCalled();
  expect(launch(['node', 'app', 'https://two.example/'], { orvanCanBeSeen: true })).toBe('later');
  expect(quit).toHaveBeenCalledOnce();
  expect(sent).toHaveLength(1);
  expect(open().launch(['node', 'app'], { orvanCanBeSeen: true })).toBe('taken');
});

test('a launch from a newer build makes this one restart into it', () => {
  const { sent, launch, becomeReady, quit, relaunch } = open();
  becomeReady();
  const orvanExecutablePath = '/Applications/New/Orvanta';
  launch(['x', 'https://one.example/'], { orvanVersion: '1.4.0', orvanPackaged: true, orvanExecutablePath });
  expect(relaunch).toHaveBeenCalledWith(orvanExecutablePath);
  expect(quit).toHaveBeenCalledOnce();
  expect(sent).toEqual([]);
});
