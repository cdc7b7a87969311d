/*
 * Runs the recording controls, with the real saving and telling code beneath them, against a faked
 * host, network, dialogs and page, and checks what the user would see and what is requested.
 * `record` sets all this up and returns with a recording already under way, so a test's first
 * `press` stops it and, if anything was captured, goes on to save and test it. The fakes write to
 * the shared object `seen`, and tests change its `viewId` to put another page on screen.
 */
import { afterEach, expect, test, vi } from 'vitest';

import type { RecordedStep } from '#shared/workflows/recording.ts';
import type { RecordingCard } from '../../../contracts/workflows/recording-card.ts';
import type { PageParts } from '../../page-parts.ts';
import { createRecordingControls } from './recording-controls.ts';

// The fakes are globals, so they would otherwise stay in place for the next test.
afterEach(() => vi.unstubAllGlobals());

const startUrl = 'https://shop.example/';
const verified = { ok: true, result: { answer: 'It works.' }, taskResult: { assistantMessage: 'It works.' } };

/** Records on a task's page; `steps` is what the host then has. What a test doesn't look at does nothing. */
async function record(steps: object[], kept: Record<string, string> = {}) {
  // Any member that is missing, null or undefined reads as a function that returns undefined.
  // Don't await such an object: its `then` would be one of these functions too, and the promise
  // would never settle.
  const idle = <Known extends object>(known: Known) =>
    new Proxy(known, { get: (own, name) => Reflect.get(own, name) ?? (() => undefined) });
  // `linked` names `page` as its opener, which makes it count as part of the recording. `other`
  // has no opener, and no task owns it.
  const seen = {
    card: null as RecordingCard | null,
    status: '',
    told: [] as string[],
    viewId: 'page',
    mayRecord: true,
    pages: { page: {}, other: {}, linked: { openerId: 'page' } } as Record<string, object>,
  };
  const replay = vi.fn(async (_signal?: AbortSignal): Promise<object> => verified);
  // Running the recorded steps is answered by `replay`, which tests can swap by itself. Any other
  // path, validating and saving included, gets the same successful reply.
  const request = vi.fn(async (path: string, { signal }: RequestInit) => {
    const reply = path.endsWith('run-recorded')
      ? await replay(signal ?? undefined)
      : { ok: true, workflow: { id: 'user-a' }, validation: {} };
    return { json: async () => reply };
  });
  // This one object serves as every feature, so a method name means the same whichever feature it
  // is called on. Toasts sent through `show` are not noted; those sent through `showLater` are.
  const features = idle({
    showCard: (card: RecordingCard | null) => Object.assign(seen, { card }),
    setRecordingText: (...texts: string[]) => Object.assign(seen, { status: texts.join(': ') }),
    showLater: (text: string) => seen.told.push(text),
    setRecordCurrentIdle: (mayRecord: boolean) => Object.assign(seen, { mayRecord }),
  });
  vi.stubGlobal('OrvanRenderer', { getFeature: () => features, surfaceState: () => idle({}) });
  vi.stubGlobal('OrvanApi', { request });
  vi.stubGlobal('orvanBrowser', {
    getAppInfo: async () => ({ workflowRecordingEnabled: true }),
    startWorkflowRecording: async () => ({ ok: true, startUrl, isFilledIn: true }),
    // The leading goto to the start address is not counted as an action. So `record([])` stops
    // with 0 actions and `record([click])` with 1.
    stopWorkflowRecording: async () => ({
      recording: { startUrl, steps: [{ action: 'goto', url: startUrl }, ...steps] },
    }),
    cancelWorkflowRecording: async () => ({ ok: true }),
    readUnsentFields: async () => ({ fields: { ...kept } }),
    // Changes `kept` in place instead of replacing it, so that a test can hand the same object to
    // several calls of `record`, as a host that outlives its pages.
    async keepUnsentFields(_form: string, fields: object) {
      for (const name of Object.keys(kept)) delete kept[name];
      Object.assign(kept, fields);
    },
  });
  vi.stubGlobal('OrvanShellPresentation', { ready: Promise.resolve() });
  const dialogs = {
    openOrvanDialog: vi.fn(async () => ({ confirmed: true, value: ' Orders ' })),
    confirmOrvanAction: vi.fn(async () => false),
  };
  // Holds one listener for each event name; a second one for the same name would replace the
  // first.
  const listeners = new Map<string, () => void>();
  const redraw = () => listeners.get('toolbarUpdated')?.();
  const controls = createRecordingControls({
    dialogs,
    document: {},
    lifetime: idle({}),
    assistant: idle({}),
    history: idle({}),
    stores: {
      browser: {
        snapshot: () => ({ directBrowseMode: true, activeBrowserViewId: seen.viewId }),
        listedPage: (id: string) => seen.pages[id],
      },
      workspace: { snapshot: () => ({}) },
      taskTabs: { ownerOfNative: (id: string) => (id === 'other' ? '' : 'task') },
    },
    browser: idle({
      updateBrowserToolbarActions: redraw,
      // Opening a page puts it on screen at once, as the controls read the shown page again right
      // afterwards.
      openExistingBrowserPage: (viewId: string) => void Object.assign(seen, { viewId }),
      openNewBrowserTab: ({ url }: { url: string }) => void Object.assign(seen, { viewId: `new ${url}` }),
    }),
    browserEvents: { on: listeners.set.bind(listeners) },
    taskLifecycle: {
      captureTaskOutput: () => idle({ append: (_role: string, text: string) => seen.told.push(text) }),
    },
  } as unknown as PageParts);
  // Availability is loaded asynchronously, and until then a press returns without doing anything.
  await vi.waitUntil(() => controls.getRecordingState().workflowRecordingAvailable);
  // Goes straight to teaching, from which the next press starts the recording. A task already owns
  // `page`, so no new one is begun for it.
  controls.prepareAuthenticatedWorkflowRecording({ ready: true });
  await controls.toggleWorkflowRecording();
  const goHome = () => listeners.get('browserClosing')?.();
  return { seen, replay, request, dialogs, redraw, goHome, press: controls.toggleWorkflowRecording };
}

const click = { action: 'click', selector: '#a' };

test('a recording tells that it leaves out what stood there before, and one of nothing is not saved', async () => {
  const { seen, press, request } = await record([]);
  expect(seen.card?.detail).toContain('already filled in here isn’t recorded');
  await press();
  expect(seen.card).toMatchObject({ title: 'No actions captured', primaryLabel: 'Try recording again' });
  expect(request).not.toHaveBeenCalled();
});

// Both dialogs are counted at the end: the name and the question about publishing are asked once,
// although the test runs twice.
test('a failed test is tried again without asking or saving again, and only on its own page', async () => {
  const typed = { action: 'fill', selector: '#b', value: 'Groceries' };
  const { seen, press, replay, request, dialogs, redraw } = await record([click, typed]);
  const shown: unknown[] = [];
  // Notes what is on screen in the middle of a press, as the card and status have changed again by
  // the time it ends.
  const look = () => shown.push([seen.status.split(':')[0], seen.card?.title]);
  dialogs.confirmOrvanAction.mockImplementationOnce(async () => {
    look();
    return false;
  });
  replay.mockImplementationOnce(async () => {
    look();
    return { ok: false, error: 'The button is gone.' };
  });
  await press();
  expect(shown).toEqual([
    ['Saving automation', 'Saving automation'],
    ['Testing recorded automation', 'Testing automation'],
  ]);
  expect(seen.card).toMatchObject({
    title: 'Replay needs attention',
    primaryLabel: 'Retry test',
    isBusy: false,
  });
  expect(seen.mayRecord).toBe(false);

  // No task owns `other`, so its place differs from the one where the recording waits.
  seen.viewId = 'other';
  redraw();
  // It is saved, so the next one may be recorded here.
  expect(seen.mayRecord).toBe(true);
  // From another page a press shows a toast and leaves the waiting recording alone, so the count
  // of tests stays at 1.
  await press();
  expect([seen.card, replay.mock.calls.length]).toEqual([null, 1]);

  // The test has opened another page beside the task.
  seen.viewId = 'new page';
  // Any page but `other` belongs to the task here, so this counts as the recording's own place
  // although its id is new.
  await press();
  // The first message, skipped here, told of the failed test.
  expect(seen.told.slice(1)).toEqual([
    'It works.',
    expect.stringContaining('Saved “Orders” to Automations.'),
  ]);
  expect(request.mock.calls.filter(([path]) => path === '/api/workflows')).toHaveLength(1);
  // Whoever is asked to publish it reads what goes along.
  expect(JSON.stringify(dialogs.confirmOrvanAction.mock.lastCall)).toContain('["Groceries"]');
  expect(Object.values(dialogs).map(({ mock }) => mock.calls.length)).toEqual([1, 1]);
});

/**
 * A control of a form that doesn't submit it, so pressing or clicking it isn't taken as adding an
 * entry.
 */
const inForm = { formMethod: 'post' };
// The steps follow a goto at 0 and a fill of “tea” at 1. Enter at 2 comes after the fill, so the
// warning is due. With `?q=tea` in a later address the fill counts as a search: no filled-in step
// is left, both positions are -1, and nothing is warned of.
test.each<[string, boolean, RecordedStep[]]>([
  ['what was entered may be there twice', true, [{ action: 'press', key: 'Enter' }]],
  ['what was added may be there twice', true, [{ action: 'click', role: 'button' }]],
  [
    'nothing, where it only looked something up',
    false,
    [
      { action: 'press', key: 'Enter' },
      { action: 'goto', url: `${startUrl}?q=tea` },
    ],
  ],
  [
    'nothing, where a form was filled in',
    false,
    [
      { action: 'press', key: 'Tab', control: inForm },
      { action: 'press', key: 'Space', control: inForm },
      { action: 'click', role: 'button', label: 'Choose a day', control: inForm },
      { action: 'click', role: 'button', label: 'Send', control: { ...inForm, submit: true } },
    ],
  ],
])('after the test the person is warned that %s', async (_what, isWarned, next) => {
  const typed = { action: 'fill', selector: '#b', value: 'tea' };
  const { seen, press, dialogs } = await record([typed, ...next]);
  // Declining the name once leaves the recording waiting, neither saved nor tested. The next press
  // gets the usual answer, “ Orders ”, which is trimmed.
  dialogs.openOrvanDialog.mockResolvedValueOnce({ confirmed: false, value: '' });
  await press();
  // It waits for a name.
  expect([seen.status, seen.card?.title]).toEqual([
    expect.stringContaining('Recording ready to verify: '),
    'Recording ready to verify',
  ]);
  await press();
  expect(seen.told.at(-1)?.includes('may be there twice')).toBe(isWarned);
});

test('a test that stops before what needs approval says that the automation is saved', async () => {
  const { seen, press, replay } = await record([click]);
  const error = 'Replay paused before “Order”.';
  replay.mockResolvedValueOnce({
    ok: false,
    error,
    errorCode: 'WORKFLOW_APPROVAL_REQUIRED',
    retryable: false,
  });
  await press();
  expect(seen.card).toMatchObject({ title: 'Review required', detail: error });
  // For a review the plain message is told, followed by the news that it was saved, instead of the
  // text that the recording was not verified.
  expect(seen.told).toEqual([error, expect.stringContaining('Saved “Orders” to Automations.')]);
});

test('another automation is replaced only by who says so', async () => {
  const { press, request, dialogs } = await record([click]);
  const nameIn = ({ body }: RequestInit) => (body as unknown as { name?: string }).name;
  // Fetched before the mock is replaced; afterwards it would return the replacement, which would
  // then call itself without end.
  const answer = request.getMockImplementation();
  request.mockImplementation(async (path, options) => {
    if (!path.endsWith('validate-recording') || nameIn(options) !== 'Orders') return answer!(path, options);
    return { json: async () => ({ ok: true, validation: { replaces: 'Orders' } }) };
  });
  // The first name is taken and the question about replacing is answered with no, so a name is
  // asked for again.
  dialogs.openOrvanDialog
    .mockResolvedValueOnce({ confirmed: true, value: 'Orders' })
    .mockResolvedValueOnce({ confirmed: true, value: 'Returns' });
  await press();
  expect(dialogs.confirmOrvanAction.mock.calls[0]).toMatchObject([{ title: 'Replace “Orders”?' }]);
  const saved = request.mock.calls.filter(([path]) => path === '/api/workflows');
  expect(saved.map(([, options]) => nameIn(options))).toEqual(['Returns']);
});

test.each([
  ['another tab', 'other', 'page'],
  ['a tab that the recorded page has opened', 'linked', 'linked'],
  ['another tab, once its own was closed', 'other', `new ${startUrl}`],
])('stopped from %s, it is tested where nothing else stands', async (_what, shown, expected) => {
  const { seen, press, request } = await record([click]);
  seen.viewId = shown;
  // With its page gone from the list, the recording can't return there and opens its start address
  // in a new tab.
  if (expected.startsWith('new')) delete seen.pages.page;
  await press();
  const run = request.mock.calls.find(([path]) => path.endsWith('run-recorded'));
  expect(run).toMatchObject([expect.any(String), { body: { activeBrowserPageId: expected } }]);
});

test('beside a page that isn’t recorded, it says so', async () => {
  const { seen, redraw } = await record([click]);
  // From `linked` the openers lead back to `page`, so it counts as recorded. From `other` they
  // lead nowhere.
  const titles = ['page', 'other', 'linked'].map((viewId) => {
    seen.viewId = viewId;
    redraw();
    return [seen.card?.title, seen.status.split(':')[0]];
  });
  const here = ['Recording in progress', 'Recording automation'];
  expect(titles).toEqual([here, ['Not recorded here', 'Not recorded here'], here]);
});

test('a recording that ended with its page is told as lost by the next one, unless it was saved', async () => {
  // The first recording is never stopped and leaves its mark in here. The second reads and clears
  // that mark, then sets its own, which saving clears again, so the third finds none.
  const kept = {};
  await record([click], kept);
  const next = await record([click], kept);
  expect(next.seen.told).toEqual([expect.stringContaining('is lost')]);
  await next.press();
  const last = await record([click], kept);
  expect(last.seen.told).toEqual([]);
});

test('what was recorded is tested and kept when the user goes elsewhere meanwhile', async () => {
  const { seen, press, replay, goHome } = await record([click]);
  // Leaving ends teaching but neither a recording nor one that is being tested; both moments are
  // tried here.
  goHome();
  replay.mockImplementation(async () => {
    goHome();
    return verified;
  });
  await press();
  expect(replay.mock.lastCall?.[0]?.aborted).toBe(false);
  expect(seen.told).toEqual(['It works.', expect.stringContaining('Saved “Orders” to Automations.')]);
});

test('Discard stops a running test, and says that nothing was saved only when that is true', async () => {
  const unsaved = await record([click]);
  unsaved.seen.card?.onDiscard();
  expect(unsaved.seen.status).toContain('Nothing was saved.');

  const saving = await record([click]);
  const answer = saving.request.getMockImplementation();
  saving.request.mockImplementation(async (path, options) => {
    // Discards while the save is on its way. That this stays the last request shows that no test
    // was started after it.
    if (path === '/api/workflows') saving.seen.card?.onDiscard();
    return answer!(path, options);
  });
  await saving.press();
  expect(saving.request.mock.lastCall).toMatchObject(['/api/workflows', { signal: { aborted: true } }]);

  const { seen, press, replay } = await record([click]);
  // By now the automation has been saved, so discarding can't claim that nothing was. The reply
  // that still arrives is dropped, which is why nothing is told.
  replay.mockImplementation(async () => {
    seen.card?.onDiscard();
    return verified;
  });
  await press();
  expect(replay.mock.lastCall?.[0]?.aborted).toBe(true);
  expect(seen).toMatchObject({
    card: null,
    told: [],
    status: expect.stringContaining('“Orders” stays in Automations'),
  });
});
