import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';

import type { PermissionQuestion } from '#shared/permissions/contract.ts';
import type { PromptDecision } from '#shared/permissions/decisions.ts';
import { createEmitter } from '#shell/engine/emitter.ts';
import type {
  Frame,
  MenuItem,
  MessageBoxOptions,
  Notifications,
  Partition,
  PermissionRequest,
  ShellWindow,
} from '#shell/types/index.ts';
import type { HostEvents } from '../bridge/host-events.ts';
import type { Tab } from '../tabs/contract.ts';
import { createNotificationPermissionStore } from './decision-store.ts';
import { createBrowserDevicePermissions, type DevicePermissions } from './devices.ts';
import { createExternalAppPermissionController, externalAppTarget } from './external-apps.ts';
import { createLocationPermissions } from './origin-permissions.ts';
import { createBrowserPageNotificationController } from './page-channels.ts';
import { type GetContext, pageOriginOf } from './page-context.ts';
import { configureRemoteMediaSession, type PermissionServices } from './partition-hooks.ts';
import { createSitePermissionPrompt } from './prompts.ts';
import { createBrowserSitePermissions } from './site-permissions.ts';
import { createSiteSignIn } from './site-sign-in.ts';
import { createBrowserNativeMedia, createNativeLocationPermission } from './system-consent.ts';

const SITE = 'https://site.example';
const EMBEDDED = 'https://embedded.example';
const CAMERA = { mediaTypes: ['video'], isMainFrame: true } as const;

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvanta-decisions-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

/** One window, with the test in the place of the person. */
function openWindow() {
  const window = { ...createEmitter(), page: createEmitter(), state: {} } as unknown as ShellWindow;
  const person = { selected: undefined as Tab | undefined, button: 0, isPutOff: false, meanwhile() {} };
  const questions: PermissionQuestion[] = [];
  const boxes: MessageBoxOptions[] = [];
  const opened: string[] = [];
  const getContext: GetContext = (tab) => {
    const active = tab === person.selected;
    return { owner: window, profile: 'one', top: pageOriginOf(tab), active, presented: active, revision: 0 };
  };
  const pushToWindow = (_: unknown, __: unknown, question: PermissionQuestion) =>
    question.origin && questions.push(question);
  const prompts = createSitePermissionPrompt({
    getContext,
    events: { pushToWindow } as unknown as HostEvents,
  });
  const [siteStore, locationStore] = ['site', 'location'].map((name) =>
    createNotificationPermissionStore(join(folder, name)),
  );
  const system = {
    getContext,
    platform: 'darwin' as const,
    openUrl: async (url: string) => ({ ok: opened.push(url) > 0 }) as { ok: true },
    dialogs: {
      async message(box: MessageBoxOptions) {
        boxes.push(box);
        person.meanwhile();
        const { button, isPutOff } = person;
        return { button, isPutOff, checked: false, texts: box.fields?.map(({ label }) => label) };
      },
    },
  };
  const ground = { getContext, prompt: prompts.request, changed() {}, onChange() {} };
  let views = 0;
  return {
    person,
    questions,
    boxes,
    opened,
    system,
    site: createBrowserSitePermissions({
      ...ground,
      getStore: () => siteStore,
      getLocationStore: () => locationStore,
      nativeMedia: createBrowserNativeMedia(system),
    }),
    location: createLocationPermissions({
      ...ground,
      getStore: () => locationStore,
      requestSystem: async () => true,
    }),
    openTab({ incognito = false } = {}) {
      const view = { ...createEmitter<Record<string, object>>(), id: ++views, window };
      const tab = {
        view,
        incognito,
        partition: incognito ? 'private' : 'persist:web',
        currentUrl: `${SITE}/`,
        loadState: { whileAnswering: (answer: Promise<unknown>) => answer },
      } as unknown as Tab;
      person.selected = tab;
      const startDownload = () => view.emit('navigation-started', { mainFrame: true, inPage: false });
      const navigate = ({ mainFrame = true } = {}) => {
        view.emit('navigation-started', { mainFrame, inPage: false });
        view.emit('committed', { mainFrame });
      };
      return { tab, navigate, startDownload };
    },
    async answer(decision: PromptDecision, meanwhile: () => unknown = () => {}) {
      await expect.poll(() => questions.length, { interval: 1 }).toBe(1);
      meanwhile();
      prompts.respond(questions.pop()?.requestId, decision);
    },
  };
}

test('a file keeps the newest 500 decisions, for its owner alone, and recovers from damage', () => {
  const file = join(folder, 'decisions');
  const store = createNotificationPermissionStore(file);
  const full = Object.fromEntries(Array.from({ length: 500 }, (_, index) => [`site${index}`, 'granted']));
  writeFileSync(file, JSON.stringify({ origins: { odd: 'prompt', ...full } }));
  store.set('site0', 'denied');
  store.set('new', 'granted');
  const keys = [...store.keys()];
  expect([keys.length, keys[0], ...keys.slice(-2)]).toEqual([500, 'site2', 'site0', 'new']);
  if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600);

  writeFileSync(file, '{');
  store.set('only', 'denied');
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ version: 1, origins: { only: 'denied' } });
  mkdirSync(join(folder, 'unreadable'));
  expect(() => createNotificationPermissionStore(join(folder, 'unreadable')).get('only')).toThrow();
});

test('a notification of a page names its site', async () => {
  const show = vi.fn(async () => ({ ok: true, value: { on() {}, close() {} } }));
  const notifications = { supported: true, show } as unknown as Notifications;
  const pages = createBrowserPageNotificationController(() => notifications, vi.fn());
  const { tab } = openWindow().openTab();
  await pages.show(tab, SITE, { id: '1', title: 'Your bank', body: 'Sign in again.' });
  await pages.show(tab, SITE, { id: '2', title: 'Your bank' });
  const bodies = ['Sign in again.\nsite.example', 'site.example'];
  expect(show.mock.calls).toMatchObject(bodies.map((body) => [{ title: 'Your bank', body }]));
});

test('a private tab inherits blocks but no grants, and leaves nothing behind', async () => {
  const { site, openTab, answer } = openWindow();
  const regular = openTab().tab;
  site.set(regular, 'camera', 'granted');
  site.set(regular, 'microphone', 'denied');
  const { tab } = openTab({ incognito: true });
  expect([site.state(tab, 'camera'), site.state(tab, 'microphone')]).toEqual(['default', 'denied']);

  const asking = site.request(tab, 'geolocation', SITE);
  await answer('granted');
  expect(await asking).toBe(true);
  expect([site.state(tab, 'geolocation'), site.state(regular, 'geolocation')]).toEqual([
    'granted',
    'default',
  ]);
  site.forgetPrivateSession(tab.partition);
  expect(site.state(tab, 'geolocation')).toBe('default');
});

test('identical requests share one question, and "this time" ends with the next document in any frame', async () => {
  const { site, openTab, answer, questions } = openWindow();
  const { tab, navigate, startDownload } = openTab();
  const both = { mediaTypes: ['audio', 'video'] } as const;
  const asking = [site.request(tab, 'media', SITE, both), site.request(tab, 'media', SITE, both)];
  await answer('once', () => {
    expect(questions[0]?.label).toBe('Camera and microphone');
    // The page stays where it is, and so does its question.
    startDownload();
  });
  expect(await Promise.all(asking)).toEqual([true, true]);
  startDownload();
  expect(site.check(tab, 'media', SITE, both)).toBe(true);
  navigate({ mainFrame: false });
  expect(site.check(tab, 'media', SITE, both)).toBe(false);
});

test.each(['navigation', 'another tab', 'site settings'] as const)(
  'a yes that is overtaken by %s is void',
  async (event) => {
    const { site, openTab, answer } = openWindow();
    const { tab, navigate } = openTab();
    const asking = site.request(tab, 'media', SITE, CAMERA);
    await answer(
      'granted',
      {
        navigation: navigate,
        'another tab': openTab,
        'site settings': () => site.set(tab, 'camera', 'default'),
      }[event],
    );
    expect([await asking, site.state(tab, 'camera')]).toEqual([false, 'default']);
  },
);

test('a tab in the background keeps what it was granted, and not even a waiting question of it is shown', async () => {
  const { site, location, openTab, answer, questions } = openWindow();
  const { tab } = openTab();
  site.set(tab, 'clipboard-read', 'granted');
  const asking = [site.request(tab, 'media', SITE, CAMERA), location.request(tab, SITE, true)];
  await answer('default', openTab);
  expect(
    await Promise.all([
      ...asking,
      site.request(tab, 'midi', SITE),
      site.request(tab, 'clipboard-read', SITE),
    ]),
  ).toEqual([false, false, false, true]);
  expect(questions).toEqual([]);
});

test("a site's block and its reset reach what it embeds", async () => {
  const { site, location, openTab, answer } = openWindow();
  const { tab } = openTab();
  for (const decision of ['granted', 'once'] as const) {
    const asking = site.request(tab, 'midi', EMBEDDED);
    await answer(decision);
    expect(await asking).toBe(true);
    site.set(tab, 'midi', 'default');
    expect(site.state(tab, 'midi', EMBEDDED)).toBe('default');
  }
  location.set(tab, EMBEDDED, 'granted');
  expect(await location.request(tab, EMBEDDED, false)).toBe(true);
  location.set(tab, SITE, 'denied');
  expect(await location.request(tab, EMBEDDED, false)).toBe(false);
});

test.each([
  ['storage-access', SITE, true],
  ['persistent-storage', SITE, false],
  ['sensors', SITE, true],
  ['sensors', 'null', false],
  ['sensors', 'http://plain.example', false],
  ['periodic-background-sync', SITE, false],
])('%s for %s is %s without a question', async (name, origin, allowed) => {
  const { site, openTab } = openWindow();
  expect(await site.request(openTab().tab, name, origin)).toBe(allowed);
});

test('a device is chosen one at a time, and its kind is never granted as a whole', async () => {
  const { site, system, openTab, answer } = openWindow();
  const { tab } = openTab();
  const asking = site.request(tab, 'hid', SITE);
  await answer('granted');
  expect([await asking, site.state(tab, 'hid'), site.set(tab, 'hid', 'granted').ok]).toEqual([
    true,
    'default',
    false,
  ]);

  const presses = ['Refresh devices', 'Scale'];
  const plugged: { id: string; name: string }[] = [];
  async function popup(items: readonly MenuItem[]): Promise<boolean> {
    const label = presses.shift();
    for (const item of items) if (item.kind === 'command' && item.label === label) item.choose?.(undefined);
    plugged.push({ id: 'scale', name: 'Scale' });
    return label !== undefined;
  }
  const typed = ['0420', '04\n20', ''];
  const devices = createBrowserDevicePermissions({
    ...system,
    tabOf: () => tab,
    permissions: site,
    menus: { popup },
    dialogs: { message: async () => ({ button: 0, checked: false, texts: [typed.shift() ?? ''] }) },
  });
  const request = {
    kind: 'usb',
    frame: { view: tab.view, origin: SITE } as Frame,
    devices: () => plugged,
  } as const;
  expect(await devices.choose(request)).toBe('scale');
  site.set(tab, 'usb', 'denied');
  presses.push('Scale');
  expect([await devices.choose(request), presses]).toEqual(['', ['Scale']]);

  const pair = () => devices.pair({ frame: request.frame, deviceId: 'scale', pairingKind: 'providePin' });
  expect([await pair(), await pair(), await pair()]).toEqual([
    { confirmed: true, pin: '0420' },
    { confirmed: false },
    { confirmed: false },
  ]);
});

test("a block of the system's is explained, but not one given just now", async () => {
  const { system, openTab, boxes, opened } = openWindow();
  const { tab } = openTab();
  const media = createBrowserNativeMedia({
    ...system,
    access: {
      getStatus: (kind) => (kind === 'camera' ? 'denied' : 'not-determined'),
      ask: async () => false,
    },
  });
  const locate = (state: 'not-determined' | 'disabled') =>
    createNativeLocationPermission({
      ...system,
      loadBinding: () => ({ getState: () => state, requestAuthorization: async () => 'denied' }),
    })(tab);
  expect([
    media.state(['audio']),
    await media.request(['audio'], tab),
    await locate('not-determined'),
    boxes,
  ]).toEqual(['default', false, false, []]);
  expect([await media.request(['video'], tab), await locate('disabled')]).toEqual([false, false]);
  expect(opened.map((url) => url.split('_').at(-1))).toEqual(['Camera', 'LocationServices']);
});

test.each([
  'javascript:1',
  'FILE:///a',
  'ms-msdt:x',
  'orvanta://x',
  'c:/a',
  'local+a:b',
  'mailto:a b',
  'app:"x',
  `app:${'x'.repeat(8192)}`,
])('address %# is never handed to another program', (url) => expect(externalAppTarget(url)).toBeUndefined());

test('another program is opened only on "Open app", for the document that asked', async () => {
  const { system, person, openTab, opened, boxes } = openWindow();
  const { tab, navigate } = openTab();
  const { request } = createExternalAppPermissionController({
    ...system,
    system: { ...system, applicationNameFor: async () => 'Mail' },
  });
  await request(tab, 'mailto:cancelled');
  person.button = 1;
  await Promise.all([request(tab, 'mailto:wanted'), request(tab, 'mailto:meanwhile')]);
  person.meanwhile = navigate;
  await request(tab, 'mailto:overtaken');
  expect([opened, boxes.length, boxes[0]?.message]).toEqual([['mailto:wanted'], 3, 'Open Mail?']);
});

test.each([
  ['hold the pointer, which it would lose at once', 'pointer-lock', 'pointerLock'],
  ['read the clipboard, which the engine would refuse', 'clipboard-read', 'clipboard-read'],
] as const)('a page has the keyboard back before it may %s', async (_, permission, capability) => {
  const { openTab, site, location, answer } = openWindow();
  const { tab } = openTab();
  let request: ((asked: PermissionRequest) => Promise<boolean>) | undefined;
  const permissions = {
    answerCheck() {},
    answerDeviceChoice() {},
    answerBluetoothPairing() {},
    answerRequest: (given: typeof request) => (request = given),
  };
  const comesBack = Promise.withResolvers<void>();
  configureRemoteMediaSession({ permissions } as unknown as Partition, {
    ...({ site, location } as PermissionServices),
    tabOf: () => tab,
    devices: {} as DevicePermissions,
    requestSystemLocation: async () => true,
    returnToTab: () => comesBack.promise,
  });
  const answered = vi.fn();
  const asked = { permission, origin: SITE, view: tab.view, frame: {} };
  const asking = request?.(asked as PermissionRequest).then(answered);
  await answer('granted');
  await expect.poll(() => site.state(tab, capability, SITE)).toBe('granted');
  expect(answered).not.toBeCalled();
  comesBack.resolve();
  await asking;
  expect(answered).toBeCalledWith(true);
});

test('whoever puts a login off for another tab finds what they had typed when they are asked again', async () => {
  const { openTab, system, boxes, person } = openWindow();
  const { tab } = openTab();
  const signIn = createSiteSignIn({ ...system, tabOf: () => tab, reload: async () => true });
  const ask = (realm: string) =>
    signIn.answer({ view: tab.view, url: `${SITE}/staff`, realm, scheme: 'basic', proxy: false });
  Object.assign(person, { button: 1, isPutOff: true });
  await ask('staff');
  person.isPutOff = false;
  await ask('staff');
  await ask('staff');
  person.isPutOff = true;
  await ask('staff');
  await ask('guests');
  const shown = boxes.map(({ fields }) => fields?.map(({ value }) => value).join());
  expect(shown).toEqual([',', 'Username,Password', ',', ',', ',']);
});

test('a server may ask for a login on the page that the person is visiting, not for what that embeds', async () => {
  const { openTab, system, boxes, person } = openWindow();
  const { tab } = openTab();
  const reload = vi.fn(async () => true);
  const signIn = createSiteSignIn({ ...system, tabOf: () => tab, reload });
  const ask = (origin: string) => {
    const request = { view: tab.view, url: `${origin}/staff`, realm: '', scheme: 'basic', proxy: false };
    return signIn.answer(request);
  };
  expect(await ask(EMBEDDED)).toBeUndefined();
  expect(boxes).toEqual([]);
  expect(await ask(SITE)).toEqual({ username: 'Username', password: 'Password' });
  person.button = 1;
  expect(await ask(SITE)).toBeUndefined();
  expect(await ask(SITE)).toBeUndefined();
  // Only the question right after an answer means that this was wrong.
  expect(boxes.map(({ detail }) => detail?.includes('not accepted'))).toEqual([false, true, false]);

  // Typed with an address, they answer once, and that site only.
  const typed = { username: 'ann', password: 'secret' };
  signIn.offer(EMBEDDED, typed);
  signIn.offer(SITE, typed);
  expect([await ask(SITE), boxes.length]).toEqual([typed, 3]);
  expect([await ask(SITE), boxes.pop()?.detail]).toEqual([
    undefined,
    expect.stringContaining('not accepted'),
  ]);

  // In the background nobody is asked, but whoever comes to the tab later is.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  person.selected = undefined;
  const unseen = ask(SITE);
  await vi.advanceTimersByTimeAsync(60_000);
  expect([await unseen, boxes.length]).toEqual([undefined, 3]);
  for (let visit = 0; visit < 2; visit++) signIn.shown(tab);
  expect(reload).toHaveBeenCalledExactlyOnceWith(tab);
});
