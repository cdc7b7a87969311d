/*
 * Runs the voice overlay page in a real browser and checks what a person sees there and what the
 * page asks of its surroundings. `host` replaces the overlay host, the runtime's API, the
 * microphone and the speech output inside the page, and `desk()` hands the tests their shared log
 * and answers. A test opens a page, sets answers before the call that needs them, sends in states,
 * shortcuts or proposals as the host would, and then reads the page and the log. Much of this
 * happens asynchronously, so tests poll or wait for a visible sign before they go on.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { accessibilityFindings } from '../../../testing/accessibility.ts';
import { type PagesInBrowser, startPagesInBrowser } from '../../../testing/pages-in-browser.ts';

const IDLE = { expanded: false, layout: 'ready', shortcutActive: false, targetName: null, canDictate: false };
/**
 * With an empty command the page has to listen first. Tests that fill in `command` get their
 * question asked without any microphone.
 */
const START = { action: 'start', mode: 'ask', targetName: null, command: '' };
const DICTATE = { ...START, mode: 'dictate', targetName: 'Editor' };

/**
 * One set of pages serves the whole file, but every `openOverlay` installs `host` anew, so no test
 * sees the log or the answers of another.
 */
let pages: PagesInBrowser;
beforeAll(async () => {
  pages = await startPagesInBrowser();
});
afterAll(() => pages.close());

interface Desk {
  /** What the page asked of the host and of the runtime, in order. */
  readonly asked: (readonly [name: string, value?: unknown])[];
  /**
   * One stream for each time the page opened a microphone. Closed ones stay in the list, so its
   * length counts the openings.
   */
  readonly microphones: MediaStream[];
  /** How many seconds of sound the latest microphone has heard. */
  heard(): number;
  /** By route or method of the host; a promise lets it wait. */
  readonly answers: Record<string, unknown>;
  /** What the latest call is told before its answer. */
  progress(record: object): void;
  hear(kind: 'state' | 'shortcut' | 'proposal', message: object): void;
}

/** Stands in for the host, with a microphone in which a tone is heard. */
function host(): void {
  // This function runs in the page, where the constants of this module don't exist. Whatever it
  // needs at run time must be declared inside it or belong to the browser.
  const asked: [string, unknown][] = [];
  const microphones: MediaStream[] = [];
  let context: AudioContext;
  // There is no context until the page has opened a microphone, so this may only be called after
  // that. Each opening makes a new context, and the time begins at zero again.
  const heard = () => context.currentTime;
  const listeners: Record<string, (message: object) => void> = {};
  // Host methods and API routes share this one table. A test replaces a whole entry, so an
  // override has to bring every member that the page needs.
  const answers: Record<string, unknown> = {
    duckMediaPlayback: 1,
    captureScreen: { ok: false, privateSession: false, error: 'No screen.' },
    insertText: { ok: true, targetName: 'Editor' },
    submitText: { ok: true, targetName: 'Editor' },
    '/api/voice/transcribe': { ok: true, text: 'What time is it?' },
    '/api/voice/dictation-command': { ok: true, action: 'insert_text' },
    '/api/agent-turn': { ok: true, status: 'completed', assistantMessage: 'It is **noon**.' },
    '/api/task-history': { ok: true },
  };
  // The proxy answers to every method name, so a host method needs an entry in `answers` only when
  // its result matters.
  const orvanVoiceOverlay = new Proxy(
    {},
    {
      // Registrations are kept as listeners and stay out of the log. Every other call is logged
      // with its first argument only.
      get: (_, name: string) => async (value: unknown) => {
        if (name === 'onState') listeners.state = value as never;
        else if (name === 'onShortcutDictation') listeners.shortcut = value as never;
        else if (name === 'onProposalChanged') listeners.proposal = value as never;
        else asked.push([name, value]);
        // The entry is looked up at the time of the call. If it is a promise, the page waits until
        // the test settles it.
        return answers[name] ?? { ok: true };
      },
    },
  );
  let progress: Desk['progress'] = () => {};
  // A call without a progress callback keeps the previous one. Saving the history or stopping a
  // turn therefore doesn't take away the callback of the question.
  const call = async (route: string, { body }: { body: unknown }, onProgress = progress) => {
    progress = onProgress;
    // The call is logged before its answer is awaited, so a test can see a request that is still
    // open. JSON bodies are parsed to let tests compare their members.
    asked.push([route, typeof body === 'string' ? JSON.parse(body) : 'a recording']);
    // The status is 200 even for a refusal: a test expresses failure through `ok: false` in the
    // body. A route without an entry, such as the one that cancels a turn, gets an undefined body.
    return { status: 200, body: await answers[route] };
  };
  // A message of a kind for which the page has not registered a listener is dropped silently.
  const hear = (kind: string, message: object) => listeners[kind]?.(message);
  Object.assign(window, {
    orvanVoiceOverlay,
    __orvanApiBridge: { call },
    // This is a function because `progress` changes with the calls. Each `desk()` reads the
    // callback of that moment, where a fixed object would keep the first one.
    desk: () => ({ asked, microphones, heard, answers, progress, hear }),
  });
  // An answer that has been said goes away by itself. This one stays for as long as the test looks at it.
  speechSynthesis.speak = ({ text }) => void asked.push(['speak', text]);
  // The tone gives the recorder real sound, and the tracks are real too: they report `ended` once
  // the page stops them, which is how the tests see a closed microphone.
  navigator.mediaDevices.getUserMedia = async () => {
    context = new AudioContext();
    const tone = new OscillatorNode(context);
    const output = context.createMediaStreamDestination();
    tone.connect(output);
    tone.start();
    microphones.push(output.stream);
    return output.stream;
  };
}

async function openOverlay(answers: Record<string, unknown> = {}) {
  const page = await pages.open({ path: '/voice-overlay.html', before: host });
  // Without a click a page makes no sound, and has no tone for its microphone.
  await page.mouse.click(1, 1);
  // These answers arrive after the page has been opened and clicked. Calls that the page makes
  // before that still get the defaults from `host`.
  await page.evaluate((more) => void Object.assign(desk().answers, more), answers);
  return page;
}

/** Both only exist in the page. */
declare function desk(): Desk;

const hear = (page: Page, kind: 'state' | 'shortcut' | 'proposal', message: object) =>
  page.evaluate(([to, what]) => desk().hear(to, what), [kind, message] as const);
/**
 * Gives the argument of each call by that name, in order. The extra brackets are needed because
 * `flatMap` removes one level: an argument that is itself a list would otherwise fall apart into
 * several calls.
 */
const asked = (page: Page, name: string) =>
  page.evaluate((wanted) => desk().asked.flatMap(([one, value]) => (one === wanted ? [value] : [])), name);
/**
 * Holds for calls made from now on. One that is already waiting keeps the answer it was given.
 */
const answer = (page: Page, answers: Record<string, unknown>) =>
  page.evaluate((more) => void Object.assign(desk().answers, more), answers);

/** Waits until the page has recorded enough to be worth sending. */
async function speak(page: Page): Promise<void> {
  // The class appears once the microphone is open, so `heard()` has a context to read from the
  // next line on.
  await page.locator('body.is-listening').waitFor();
  const start = await page.evaluate(() => desk().heard());
  // Counts in time of the audio context, not of the test. If the microphone had heard 0.4 seconds
  // at the start, this waits until it has heard more than 1.4. A recording below 1000 bytes would
  // be refused as too short.
  await page.waitForFunction((from) => desk().heard() > from + 1, start);
}

async function expectClosedMicrophones(page: Page, count: number): Promise<void> {
  const open = () =>
    page.evaluate(() => desk().microphones.map((stream) => stream.getTracks()[0]?.readyState));
  // The comparison covers the number as well: an additional microphone fails the test even if it
  // is closed.
  await expect.poll(open).toEqual(Array(count).fill('ended'));
  const [ducked, restored] = [
    await asked(page, 'duckMediaPlayback'),
    await asked(page, 'restoreMediaPlayback'),
  ];
  // Each lowering of other sound must be followed by a restoring with the same argument, in the
  // same order.
  expect(restored).toEqual(ducked);
}

test('a question is asked from the bar and answered there, and the next one knows of it', async () => {
  const page = await openOverlay();
  await hear(page, 'shortcut', START);
  await speak(page);
  await page.getByRole('button', { name: 'Stop listening and ask' }).click();
  await page.getByText('It is noon.').waitFor();
  await expectClosedMicrophones(page, 1);
  expect(await accessibilityFindings(page, '#voice-shortcut')).toEqual([]);
  await page.getByRole('button', { name: 'Dismiss answer' }).click();
  expect(await page.locator('#voice-shortcut').isVisible()).toBe(false);
  expect((await asked(page, 'finishShortcut')).at(-1)).toEqual({ hide: true });

  // The panel is ready then, whatever the bar did.
  await hear(page, 'state', { ...IDLE, expanded: true });
  expect(await page.locator('#voice-status').innerText()).toBe('Ask anything');
  await page.getByRole('button', { name: 'Start listening' }).waitFor();

  // The wake phrase brings its question along.
  await hear(page, 'shortcut', { ...START, command: 'And in Rome?' });
  await page.getByText('It is noon.').waitFor();
  const turns = (await asked(page, '/api/agent-turn')) as Record<string, unknown>[];
  // Lists are compared with their length here, so the first question really goes out with nothing
  // before it and the second with exactly two messages. The history keeps the Markdown of the
  // answer, though the bar shows it without the asterisks.
  expect(turns).toMatchObject([
    { message: 'What time is it?', messages: [], privateSession: false, responseMode: 'voice' },
    { message: 'And in Rome?', messages: [{ role: 'user' }, { text: 'It is **noon**.' }] },
  ]);
  expect(turns[0]?.threadId).toBe(turns[1]?.threadId);
  await page.getByRole('button', { name: 'Open full task' }).click();
  expect(await asked(page, 'openTask')).toEqual([turns[0]?.threadId]);
});

// Each row gives the surface, the way to ask there, and the element in which the growing answer
// must appear.
test.each([
  [
    'bar',
    async (page: Page) => {
      await hear(page, 'shortcut', { ...START, command: 'And in Rome?' });
    },
    '#voice-shortcut-help',
  ],
  [
    'panel',
    async (page: Page) => {
      await hear(page, 'state', { ...IDLE, expanded: true });
      await page.getByRole('button', { name: 'Start listening' }).click();
      await speak(page);
      await page.getByRole('button', { name: 'Stop listening and run task' }).click();
    },
    '#voice-result',
  ],
] as const)('an answer can be read in the %s while it is written', async (_, ask, text) => {
  const page = await openOverlay();
  await page.evaluate(() => {
    // Keeps the resolver on `window`, so that a later `evaluate` can end the turn. Until then the
    // answer counts as still being written.
    const answer = new Promise((finish) => Object.assign(window, { finish }));
    Object.assign(desk().answers, { '/api/agent-turn': answer });
  });
  await ask(page);
  // Once the call is in the log, its progress callback has been stored too, so the next line
  // reaches this turn and no earlier call.
  await expect.poll(() => asked(page, '/api/agent-turn')).toHaveLength(1);
  await page.evaluate(() => desk().progress({ type: 'answer_delta', text: 'It is **noon** in' }));
  expect(await page.locator(text).innerText()).toBe('It is noon in');
  await page.evaluate(() => {
    const finish = Reflect.get(window, 'finish') as (answer: object) => void;
    finish({ ok: true, status: 'completed', assistantMessage: 'It is **noon** in Rome.' });
  });
  await page.getByText('It is noon in Rome.').waitFor();
});

test('the bar tells the lines of an answer apart', async () => {
  const assistantMessage = '1. Spoons of flour: 6\n2. Eggs: 2';
  const page = await openOverlay({ '/api/agent-turn': { ok: true, status: 'completed', assistantMessage } });
  await hear(page, 'shortcut', { ...START, command: 'What goes into pancakes?' });
  // Line breaks become semicolons in the bar. Without them the 6 of the first line would run into
  // the 2 of the second.
  await page.getByText('1. Spoons of flour: 6; 2. Eggs: 2').waitFor();
});

test('a question that is cancelled while it is answered is stopped', async () => {
  const page = await openOverlay();
  // This promise never settles, so the request is certainly still open when the cancel button is
  // pressed.
  await page.evaluate(() => void Object.assign(desk().answers, { '/api/agent-turn': new Promise(() => {}) }));
  await hear(page, 'shortcut', { ...START, command: 'And in Rome?' });
  await expect.poll(() => asked(page, '/api/agent-turn')).toHaveLength(1);
  await page.getByRole('button', { name: 'Cancel voice request' }).click();
  const [turn] = (await asked(page, '/api/agent-turn')) as Record<string, string>[];
  // The route names the thread and the body names the turn, by the `streamTurnId` that the page
  // made up when it sent the question.
  const stopped = await asked(page, `/api/agent-executions/${turn?.threadId}/cancel`);
  expect(stopped).toEqual([{ turnId: turn?.streamTurnId }]);
});

test('a question that could not be written down is kept, and need not be said again', async () => {
  const page = await openOverlay({ '/api/voice/transcribe': { ok: false, error: 'Out of order.' } });
  await hear(page, 'shortcut', START);
  await speak(page);
  await page.getByRole('button', { name: 'Stop listening and ask' }).click();
  await page.getByText('Out of order.').first().waitFor();
  await answer(page, { '/api/voice/transcribe': { ok: true, text: 'What time is it?' } });
  await page.getByRole('button', { name: 'Try again' }).click();
  await page.getByText('It is noon.').waitFor();
  // A count of one shows that the second try used the kept recording and did not open the
  // microphone again.
  await expectClosedMicrophones(page, 1);
});

test('a question over a private tab leaves no trace, in other questions either', async () => {
  const page = await openOverlay({ captureScreen: { ok: false, privateSession: true, error: '' } });
  await hear(page, 'shortcut', { ...START, command: 'A secret' });
  await page.getByRole('button', { name: 'Dismiss answer' }).waitFor();
  expect(await page.getByRole('button', { name: 'Open full task' }).isVisible()).toBe(false);
  expect(await asked(page, '/api/task-history')).toEqual([]);

  await answer(page, { captureScreen: { ok: false, privateSession: false, error: '' } });
  await hear(page, 'shortcut', { ...START, command: 'No secret' });
  await expect.poll(() => asked(page, '/api/task-history')).toHaveLength(1);
  const turns = await asked(page, '/api/agent-turn');
  // The empty `messages` of the second turn show that the private question was not carried over
  // into the ordinary conversation.
  expect(turns).toMatchObject([{ privateSession: true }, { privateSession: false, messages: [] }]);
});

test('the bar names the step that waits for approval, and leads to it', async () => {
  // The empty `toWhom` adds nothing to the line in the bar, not even a separator: only the other
  // two parts are joined.
  const subject = { what: 'Create list.txt', where: 'Orvanta workspace', toWhom: [] };
  const execution = {
    reason: 'permission_required',
    permission: { subject },
    message: 'Review and approve.',
  };
  const page = await openOverlay({ '/api/agent-turn': { ok: false, status: 'needs_input', execution } });
  await hear(page, 'shortcut', { ...START, command: 'Write a list' });
  await page.getByText('Create list.txt · Orvanta workspace').waitFor();
  expect(await accessibilityFindings(page, '#voice-shortcut')).toEqual([]);
  await page.getByRole('button', { name: 'Review' }).click();
  expect(await asked(page, 'openTask')).toHaveLength(1);
  // There it can be approved, also when something else was asked since.
  expect(await asked(page, '/api/task-history')).toMatchObject([
    { task: { messages: [{}, { askedStep: { execution } }] } },
  ]);
});

// Of the three proposal messages only the last may close the bar. The first has the right token
// but the step still waits, and the second belongs to another step.
test('the bar goes away once its step is decided in the task, and not for another one', async () => {
  const execution = { reason: 'permission_required', permission: { approvalToken: 'list' } };
  const page = await openOverlay({ '/api/agent-turn': { ok: false, status: 'needs_input', execution } });
  await hear(page, 'shortcut', { ...START, command: 'Write a list' });
  await page.getByText('Input needed').waitFor();
  await hear(page, 'proposal', { approvalToken: 'list', state: 'waits' });
  await hear(page, 'proposal', { approvalToken: 'letter', state: 'runs' });
  expect(await page.getByText('Input needed').isVisible()).toBe(true);
  await hear(page, 'proposal', { approvalToken: 'list', state: 'runs' });
  expect(await page.locator('#voice-shortcut').isVisible()).toBe(false);
  expect(await asked(page, 'finishShortcut')).toEqual([{ hide: true }]);
});

// The second column lists the stop requests expected for the running step: a refusal stops it,
// while a mere change of mind leaves it to finish. In both cases the new question waits for its
// end.
test.each([
  ['No, do not send it', [{ turnId: 'turn-of-mail' }]],
  ['Make it two instead', []],
])('“%s” is asked once the approved step has ended that it is said beside', async (words, stopped) => {
  const execution = { reason: 'permission_required', permission: { approvalToken: 'mail' } };
  const page = await openOverlay({ '/api/agent-turn': { ok: false, status: 'needs_input', execution } });
  await hear(page, 'shortcut', { ...START, command: 'Write to Tom' });
  await page.getByText('Input needed').waitFor();
  const [{ threadId }] = (await asked(page, '/api/agent-turn')) as [{ threadId: string }];
  // The thread must be the one the page chose itself, since the conversation counts only steps of
  // its own thread as under way.
  const step = { approvalToken: 'mail', threadId, turnId: 'turn-of-mail' };
  await hear(page, 'proposal', { ...step, state: 'runs' });
  await answer(page, { '/api/agent-turn': { ok: true, assistantMessage: 'It was sent already.' } });
  await hear(page, 'shortcut', { ...START, command: words });
  // The second capture shows that the new question has begun. Without this wait, finding only one
  // turn below could simply mean that the page had not got that far.
  await expect.poll(() => asked(page, 'captureScreen')).toHaveLength(2);
  await expect.poll(() => asked(page, `/api/agent-executions/${threadId}/cancel`)).toEqual(stopped);
  // Of another task's step nothing is waited for, and its end is not the one.
  await hear(page, 'proposal', { ...step, approvalToken: 'other', threadId: 'other', state: 'done' });
  expect(await asked(page, '/api/agent-turn')).toHaveLength(1);
  // Only now does the thread have no step under way, and the waiting question is sent as a further
  // turn of the same task.
  await hear(page, 'proposal', { ...step, state: 'done' });
  await page.getByText('It was sent already.').waitFor();
  expect(await asked(page, '/api/agent-turn')).toMatchObject([{}, { threadId, message: words }]);
});

test('the panel asks, and shows what it could not see', async () => {
  const refusal = {
    ok: false,
    privateSession: false,
    reason: 'screen_permission_required',
    canOpenSettings: true,
  };
  const page = await openOverlay({ captureScreen: refusal });
  await hear(page, 'state', { ...IDLE, expanded: true });
  expect(await accessibilityFindings(page, '#voice-panel')).toEqual([]);
  await page.getByRole('button', { name: 'Start listening' }).click();
  await speak(page);
  await page.getByRole('button', { name: 'Stop listening and run task' }).click();
  // A refused screen doesn't hold up the question. It is answered without a picture, and the panel
  // says what was lacking.
  await page.locator('#voice-result').getByText('It is noon.').waitFor();
  expect(await page.locator('#voice-status').innerText()).toBe('What time is it?');
  expect(await page.locator('#voice-help').innerText()).toBe('Couldn’t read the screen.');
  expect(await page.getByRole('button', { name: 'Enable screen access' }).isVisible()).toBe(true);
  await expectClosedMicrophones(page, 1);
});

/**
 * Returns a function because the table below is built before any page is open. The button is
 * looked up only when the test runs it.
 */
const PRESS = (name: string) => (page: Page) => page.getByRole('button', { name }).click();

test.each([
  ['the bar’s close control', START, PRESS('Cancel voice request')],
  ['a second press of the shortcut', START, (page: Page) => hear(page, 'shortcut', { action: 'cancel' })],
  ['the panel, opened meanwhile', START, (page: Page) => hear(page, 'state', { ...IDLE, expanded: true })],
  ['the end of a dictation', DICTATE, PRESS('Finish dictation')],
] as const)('the microphone is closed by %s', async (_, start, end) => {
  const page = await openOverlay();
  await hear(page, 'shortcut', start);
  await speak(page);
  await end(page);
  await expectClosedMicrophones(page, 1);
  await expect.poll(() => asked(page, 'finishShortcut')).toHaveLength(1);
});

test('a shortcut closes the microphone that the panel had open', async () => {
  const page = await openOverlay();
  await hear(page, 'state', { ...IDLE, expanded: true });
  await page.getByRole('button', { name: 'Start listening' }).click();
  await speak(page);
  await hear(page, 'shortcut', START);
  // Waits for the second microphone first, because `speak` could otherwise still find the panel
  // listening and measure the time of the old context.
  await expect.poll(() => page.evaluate(() => desk().microphones.length)).toBe(2);
  await speak(page);
  await page.getByRole('button', { name: 'Cancel voice request' }).click();
  await expectClosedMicrophones(page, 2);
  // The panel's recording was dropped when the shortcut took over, and the bar's when it was
  // cancelled, so neither became a question.
  expect(await asked(page, '/api/agent-turn')).toEqual([]);
});

test('an answer that comes while somebody dictates is not said into their microphone', async () => {
  const page = await openOverlay();
  await page.evaluate(() => {
    const answer = new Promise((finish) => Object.assign(window, { finish }));
    Object.assign(desk().answers, { '/api/agent-turn': answer });
  });
  await hear(page, 'state', { ...IDLE, expanded: true });
  await page.getByRole('button', { name: 'Start listening' }).click();
  await speak(page);
  await page.getByRole('button', { name: 'Stop listening and run task' }).click();
  await expect.poll(() => asked(page, '/api/agent-turn')).toHaveLength(1);
  // The panel is folded away while its question is still open, and the dictation then begins
  // beside the unanswered turn.
  await hear(page, 'state', IDLE);
  await hear(page, 'shortcut', DICTATE);
  await speak(page);
  await page.evaluate(() => {
    const finish = Reflect.get(window, 'finish') as (answer: object) => void;
    finish({ ok: true, status: 'completed', assistantMessage: 'It is noon.' });
  });
  // The history is saved after the answer has been read, so this shows that the answer has come
  // while the microphone is still open.
  await expect.poll(() => asked(page, '/api/task-history')).toHaveLength(1);
  await hear(page, 'shortcut', { action: 'stop' });
  await expect.poll(() => asked(page, 'insertText')).toEqual(['What time is it?']);
  // Checked after the dictation has ended as well, so the answer has not been spoken between its
  // arrival and this point.
  expect(await asked(page, 'speak')).toEqual([]);
});

test('dictated words are inserted or sent, and kept in the panel when neither works', async () => {
  const page = await openOverlay();
  const dictate = async () => {
    await hear(page, 'shortcut', DICTATE);
    await speak(page);
    await hear(page, 'shortcut', { action: 'stop' });
  };
  await dictate();
  await expect.poll(() => asked(page, 'insertText')).toEqual(['What time is it?']);
  // Waiting for the shortcut to finish keeps the next dictation from starting while this one is
  // still being dealt with.
  await expect.poll(() => asked(page, 'finishShortcut')).toHaveLength(1);

  await answer(page, { '/api/voice/dictation-command': { ok: true, action: 'submit' } });
  await dictate();
  await expect.poll(() => asked(page, 'submitText')).toHaveLength(1);
  await expect.poll(() => asked(page, 'finishShortcut')).toHaveLength(2);

  const gone = { ok: false, error: 'Editor is no longer available.' };
  // The command is refused although it names `submit`. The words must then be inserted as plain
  // text, and since that fails too, the panel is the last place to keep them.
  await answer(page, { '/api/voice/dictation-command': { ok: false, action: 'submit' }, insertText: gone });
  await dictate();
  await page.locator('#voice-panel').getByText(gone.error).waitFor();
  // The overlay must stay in view this time, or the words in the panel would vanish with it.
  expect((await asked(page, 'finishShortcut')).at(-1)).toEqual({ hide: false });
  // Still the one call from the second dictation: the action of a refused command was not carried
  // out.
  expect(await asked(page, 'submitText')).toHaveLength(1);
});
