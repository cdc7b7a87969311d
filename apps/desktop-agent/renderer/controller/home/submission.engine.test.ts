import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type PagesInBrowser, startPagesInBrowser } from '../../testing/pages-in-browser.ts';

let pages: PagesInBrowser;
beforeAll(async () => {
  pages = await startPagesInBrowser();
});
afterAll(() => pages.close());

/** A runtime whose turns end when the test says so, on a device that reads its files when the test says so. */
function runtime(): void {
  const { readAsDataURL } = FileReader.prototype;
  const reading: (() => void)[] = [];
  FileReader.prototype.readAsDataURL = function (file) {
    reading.push(() => readAsDataURL.call(this, file));
  };
  const limits = { count: 4, totalBytes: 1_000, textChars: 100 };
  const asked: { message: string; entrySurface: string; privateSession: boolean }[] = [];
  const saved: unknown[] = [];
  const expected: string[] = [];
  const waiting: (() => void)[] = [];
  const writing: ((text: string) => void)[] = [];
  const call = async (
    path: string,
    options: { body?: string } = {},
    onProgress = (_progress: object) => {},
  ) => {
    const body = options.body ? JSON.parse(options.body) : null;
    if (path === '/api/task-history' && body) saved.push(body.task);
    // A disk that takes for ever.
    if (path === '/api/task-history' && body?.task.result.status === 'needs_input')
      return new Promise(() => {});
    if (path === '/api/config/chat-attachments') {
      return { status: 200, body: { ok: true, policy: limits, expiresAt: Date.now() + 3_600_000 } };
    }
    if (path === '/api/workflows/match-recorded' && body.command === 'slow to begin')
      return new Promise(() => {});
    if (path === '/api/workflows') {
      const workflows = [{ id: 'daily', name: 'Daily report', source: 'user', steps: [] }];
      return { status: 200, body: { ok: true, groups: [{ workflows }] } };
    }
    if (path === '/api/agent-turn/expect') expected.push(path);
    if (path !== '/api/agent-turn') return { status: 200, body: { ok: true } };
    asked.push(body);
    const { threadId, streamTurnId } = body;
    writing.push((text) => onProgress({ type: 'answer_delta', threadId, streamTurnId, text }));
    await new Promise<void>((resolve) => waiting.push(resolve));
    const nextActions = [
      { label: 'Work magic', action: 'offered_by_nobody' },
      { label: 'Attach files', action: 'attach_files' },
    ];
    if (body.message === 'my meetings') {
      const reason = 'google_calendar_login_required';
      const execution = { ok: false, action: 'get_calendar_meetings', needsLogin: true, reason };
      return {
        status: 200,
        body: { ok: true, status: 'needs_input', assistantMessage: 'May I?', execution },
      };
    }
    if (body.message === 'fail') {
      const execution = { ok: false, retryable: true };
      return {
        status: 200,
        body: { ok: false, status: 'failed', assistantMessage: 'No answer.', execution },
      };
    }
    const execution = body.message === 'what next' ? { ok: true, nextActions } : undefined;
    const assistantMessage = body.message.startsWith('write') ? written : `To: ${body.message}`;
    const details = { requestTimings: { totalMs: 65_000 } };
    return { status: 200, body: { ok: true, status: 'completed', assistantMessage, execution, details } };
  };
  const OrvanStartup = { status: async () => ({ state: 'ready' }) };
  /** False while there is nothing that waits for it. */
  const next = <Args extends unknown[]>(steps: ((...args: Args) => void)[], ...args: Args) => {
    const step = steps.shift();
    step?.(...args);
    return step !== undefined;
  };
  const written = 'A paragraph of a long answer.\n\n'.repeat(99);
  const __orvanApiBridge = { call };
  Object.assign(window, {
    OrvanStartup,
    __orvanApiBridge,
    asked,
    saved,
    expected,
    answer: () => next(waiting),
    startWriting: () => next(writing, written),
    readFile: () => next(reading),
  });
}

async function openHome(host = () => {}): Promise<Page> {
  const page = await pages.open({ before: `(${runtime})(); (${host})()` });
  await page.locator('#start-command:focus').waitFor();
  return page;
}

const told = <Value>(page: Page, name: string) =>
  page.evaluate((key) => Reflect.get(window, key), name) as Promise<Value>;
/** Lets the runtime or the device go on, as soon as the page has asked it. */
const letGo = (page: Page, name: 'answer' | 'startWriting' | 'readFile') =>
  page.waitForFunction((key) => Reflect.get(window, key)(), name);
const answer = (page: Page) => letGo(page, 'answer');
const messages = (page: Page) =>
  page
    .locator('#messages article')
    .evaluateAll((articles) => articles.map((article) => article.getAttribute('data-message-text')));

async function type(page: Page, text: string): Promise<void> {
  await page.keyboard.type(text);
  await page.keyboard.press('Enter');
}

test('follow-ups typed while a turn runs are answered in order, each after the one before', async () => {
  const page = await openHome();
  await type(page, 'first');
  await page.locator('#command:focus').waitFor();
  await type(page, 'second');
  await type(page, 'third');
  const field = page.locator('#command');
  await expect.poll(() => field.getAttribute('placeholder')).toBe('2 follow-ups queued');
  const height = () => field.evaluate((element: HTMLElement) => element.offsetHeight);
  const oneLine = await height();
  await field.fill('What waits above the field takes none of its room. '.repeat(4));
  expect(await height()).toBeGreaterThan(oneLine);
  await field.fill('');

  for (const text of ['first', 'second', 'third']) {
    await expect
      .poll(async () => (await told<{ message: string }[]>(page, 'asked')).at(-1)?.message)
      .toBe(text);
    await answer(page);
  }
  await expect
    .poll(() => messages(page))
    .toEqual(['first', 'To: first', 'second', 'To: second', 'third', 'To: third']);
  const surfaces = (await told<{ entrySurface: string }[]>(page, 'asked')).map((turn) => turn.entrySurface);
  expect(surfaces).toEqual(['home', 'task_follow_up', 'task_follow_up']);
});

/** A browser that takes its time to tell whether another window asks the same task something. */
function slowLine(): void {
  const told = Promise.withResolvers<void>();
  const { request } = LockManager.prototype;
  LockManager.prototype.request = async function (this: LockManager, ...given: unknown[]) {
    await told.promise;
    return Reflect.apply(request, this, given);
  };
  Object.assign(window, { tellLine: told.resolve });
}

test('what is sent before it is known whether another window asks is kept, and asked in order', async () => {
  const page = await openHome(slowLine);
  await type(page, 'first');
  await answer(page);
  await expect.poll(() => messages(page)).toEqual(['first', 'To: first']);
  const field = page.locator('#command:focus');
  for (const text of ['second', 'third']) {
    await field.waitFor();
    await type(page, text);
    await expect.poll(() => field.inputValue()).toBe('');
  }
  expect(await page.evaluate(() => window.name)).toMatch(/second.*third/);
  await page.evaluate(() => Reflect.get(window, 'tellLine')());
  for (const text of ['second', 'third']) {
    await expect
      .poll(async () => (await told<{ message: string }[]>(page, 'asked')).at(-1)?.message)
      .toBe(text);
    await answer(page);
  }
  await expect.poll(() => messages(page)).toHaveLength(6);
  await expect.poll(() => page.evaluate(() => window.name)).toBe('[]');
});

test('from Enter on, what is typed and sent on Home belongs to the task that begins, in order', async () => {
  const page = await openHome();
  const messagesSent = ['slow to begin', 'second', 'third'];
  for (const text of messagesSent) await type(page, text);
  await page.keyboard.type('not sent yet');
  await page.locator('#command:focus').waitFor();
  await expect.poll(() => page.locator('#command').inputValue()).toBe('not sent yet');
  expect(await page.locator('#start-command').inputValue()).toBe('');

  for (const text of messagesSent) {
    await expect
      .poll(async () => (await told<{ message: string }[]>(page, 'asked')).at(-1)?.message)
      .toBe(text);
    await answer(page);
  }
  await expect.poll(() => messages(page)).toEqual(messagesSent.flatMap((text) => [text, `To: ${text}`]));
});

test('a new task asked for right after sending one waits until that has begun', async () => {
  const page = await openHome(() => {
    const onNewTask = (newTask: () => void) => void Object.assign(window, { newTask });
    const beginSurfacePresentation = async () => ({ token: '' });
    Object.assign(window, { orvanBrowser: { beginSurfacePresentation, onNewTask } });
  });
  const file = { name: 'notes.txt', mimeType: 'text/plain', buffer: Buffer.from('notes') };
  const composer = page.locator('#start-command:focus');
  await page.locator('#chat-attachment-input').setInputFiles(file);
  await page.locator('#start-command').focus();
  await type(page, 'first');
  await page.evaluate(() => void Reflect.get(window, 'newTask')());
  // The host keeps what is typed until there is a field for it.
  expect(await composer.count()).toBe(0);
  await letGo(page, 'readFile');
  await composer.waitFor();
  await page.keyboard.type('second');
  expect(await told(page, 'asked')).toMatchObject([{ message: 'first' }]);
  expect(await composer.inputValue()).toBe('second');
});

/** A host whose new tabs never come, and which changes the view when the test says so. */
function slowHost(): void {
  const change = Promise.withResolvers<void>();
  const orvanBrowser = {
    create: () => new Promise(() => {}),
    async beginSurfacePresentation({ documentKind }: { documentKind: string }) {
      if (documentKind === 'home' && Reflect.get(window, 'asked').length > 0) await change.promise;
      return { token: '' };
    },
  };
  Object.assign(window, { orvanBrowser, changeView: change.resolve });
}

test('a follow-up leaves the screen to a tab that is opening, and runs meanwhile', async () => {
  const page = await openHome(slowHost);
  await type(page, 'first');
  await page.locator('#command:focus').waitFor();
  await type(page, 'second');
  await page.getByPlaceholder('Follow-up queued').waitFor();
  await page.locator('#browser-tab-new').click();
  await answer(page);
  await expect.poll(async () => (await told<unknown[]>(page, 'asked')).length).toBe(2);
  expect(await page.locator('#command').isVisible()).toBe(false);
  await answer(page);

  await page.getByRole('tab', { name: 'first' }).click();
  await expect.poll(() => messages(page)).toEqual(['first', 'To: first', 'second', 'To: second']);
});

test('the name that started an automation is not left on Home', async () => {
  const page = await openHome();
  await type(page, '@Daily report');
  // The first Enter has chosen it from the list.
  await page.keyboard.press('Enter');
  await expect.poll(() => page.locator('#start-command').inputValue()).toBe('');
  expect(await told(page, 'asked')).toEqual([]);
});

test('a retry that another window has begun in the same instant is not asked twice', async () => {
  const page = await openHome();
  await type(page, 'fail');
  await answer(page);
  const retry = page.getByRole('button', { name: 'Retry' });
  await retry.waitFor();
  const count = async () => (await told<unknown[]>(page, 'asked')).length;
  // The other window has the line, and nothing of its question is known here.
  await page.evaluate(() => {
    const { request } = LockManager.prototype;
    const refuse = async (_name: string, _options: object, use: (lock: null) => unknown) => {
      LockManager.prototype.request = request;
      Object.assign(window, { hasAsked: true });
      return use(null);
    };
    Object.assign(LockManager.prototype, { request: refuse });
  });
  await retry.click();
  await page.waitForFunction(() => Reflect.get(window, 'hasAsked'));
  expect(await count()).toBe(1);
  await retry.click();
  await expect.poll(count).toBe(2);
});

test.each([
  ['is asked, and what follows is the next message', '', ['why tides'], ' and when'],
  ['is not, when a draft is there that it would send along', 'Buy milk', [], 'Buy milk why tides\n and when'],
])('what was sent before the first screen is there %s', async (_, draft, sent, left) => {
  const page = await pages.open({ path: '/brand-mark.svg', before: runtime });
  const loaded = Promise.withResolvers<void>();
  await page.route('**/scripts/app.js*', async (route) => {
    await loaded.promise;
    await route.continue();
  });
  await page.addInitScript((text) => {
    const texts = text ? [{ taskId: null, text }] : [];
    Object.assign(window, { orvanBrowser: { takeUnsentTexts: async () => ({ ok: true, texts }) } });
  }, draft);
  await page.goto(pages.origin, { waitUntil: 'commit' });
  await page.locator('html.is-runtime-pending').waitFor();
  await type(page, 'why tides');
  await page.keyboard.type(' and when');
  loaded.resolve();
  const field = page.locator(sent.length > 0 ? '#command:focus' : '#start-command:focus');
  await expect.poll(() => field.inputValue()).toBe(left);
  expect(await told(page, 'asked')).toMatchObject(sent.map((message) => ({ message })));
});

test.each([
  ["Home's tab", '[role=tab]:has-text("New tab")'],
  ['Home in the sidebar', '#sidebar-brand-home'],
  ['Home above a task', '.task-header button:has-text("Home")'],
])('what is typed right after a click on %s is in its composer', async (_, home) => {
  const page = await openHome(slowHost);
  await type(page, 'first');
  await page.locator('#command:focus').waitFor();
  await page.locator(home).click();
  await page.keyboard.type('why tides');
  await page.evaluate(() => Reflect.get(window, 'changeView')());
  const composer = page.locator('#start-command:focus');
  await composer.waitFor();
  await page.keyboard.type(' come');
  expect(await composer.inputValue()).toBe('why tides come');
});

test.each([
  { of: 'another task', name: 'first' },
  { of: 'another task, while Home still opens,', name: 'first', isAfterHome: true },
  { of: 'the task on screen', name: 'second' },
])('what is typed right after a click on the tab of $of is its next message', async (given) => {
  const { name, isAfterHome = false } = given;
  const page = await openHome(slowHost);
  await page.evaluate('changeView()');
  for (const question of ['first', 'second']) {
    await page.getByRole('tab', { name: 'New tab' }).click();
    await page.locator('#start-command:focus').waitFor();
    await type(page, question);
    await answer(page);
    await expect.poll(() => messages(page)).toEqual([question, `To: ${question}`]);
    await page.locator('#command:focus').fill(`More of the ${question}: `);
  }
  await page.evaluate(() => {
    const { promise, resolve } = Promise.withResolvers<object>();
    Object.assign(window.orvanBrowser!, { beginSurfacePresentation: () => promise });
    Object.assign(window, { changeView: () => resolve({ token: '' }) });
  });
  if (isAfterHome) await page.getByRole('tab', { name: 'New tab' }).click();
  for (const typed of ['why ', 'tides']) {
    await page.getByRole('tab', { name }).click();
    await page.keyboard.type(typed);
  }
  await page.evaluate('changeView()');
  await expect.poll(() => messages(page)).toEqual([name, `To: ${name}`]);
  await expect.poll(() => page.inputValue('#command:focus')).toBe(`More of the ${name}: why tides`);
});

test('Enter in an empty field stops nothing; the button does, whatever the answer says then', async () => {
  const page = await openHome();
  await type(page, 'something long');
  const stop = page.getByRole('button', { name: 'Stop generating' });
  await stop.waitFor();
  await page.keyboard.press('Enter');
  expect(await stop.isVisible()).toBe(true);

  await stop.click();
  await page.locator('#command:focus').waitFor();
  await answer(page);
  await expect.poll(() => messages(page)).toEqual(['something long', 'Response stopped at your request.']);

  await type(page, 'something longer');
  await stop.waitFor();
  await page.keyboard.type('and then');
  await stop.click();
  await answer(page);
  await expect.poll(async () => (await messages(page)).at(-1)).toBe('Response stopped at your request.');
  expect(await page.locator('#command:focus').inputValue()).toBe('and then');
});

test('the stop button sends nothing that another window has left in the field', async () => {
  const page = await openHome(() => {
    let hear = () => {};
    let texts: object[] = [];
    const orvanBrowser = {
      onUnsentTextsLeft: (listener: () => void) => {
        hear = listener;
      },
      takeUnsentTexts: async () => ({ ok: true, texts: texts.splice(0) }),
    };
    const leaveText = (taskId: string) => {
      texts = [{ taskId, text: 'half a thought' }];
      hear();
    };
    Object.assign(window, { orvanBrowser, leaveText });
  });
  await type(page, 'something long');
  const stop = page.getByRole('button', { name: 'Stop generating' });
  await stop.waitFor();
  const [{ threadId } = { threadId: '' }] = await told<{ threadId: string }[]>(page, 'asked');
  await page.evaluate((id) => Reflect.get(window, 'leaveText')(id), threadId);
  await page.getByRole('button', { name: 'Queue follow-up' }).waitFor();
  await stop.click();
  await answer(page);
  await expect.poll(() => messages(page)).toEqual(['something long', 'Response stopped at your request.']);
  expect(await page.locator('#command').inputValue()).toBe('half a thought');
});

test('a task goes on while the user is at Home, and a private one is never saved', async () => {
  const page = await openHome();
  await type(page, 'open');
  await page.locator('#header-new-task').click();
  await page.locator('#start-command:focus').waitFor();
  await answer(page);
  const lastSaved = async () =>
    (await told<{ result: { status: string } }[]>(page, 'saved')).at(-1)?.result.status;
  await expect.poll(lastSaved).toBe('completed');
  expect(await messages(page)).toEqual([]);

  const { length } = await told<unknown[]>(page, 'saved');
  const choosePrivacy = async () => {
    await page.getByRole('button', { name: 'Add to prompt' }).click();
    await page.getByRole('menuitem', { name: 'Private task' }).click();
  };
  await choosePrivacy();
  await page.getByRole('button', { name: 'Turn off private task' }).click();
  await page.getByPlaceholder('Open a website').waitFor();
  await choosePrivacy();
  await page.locator('#start-command:focus').waitFor();
  await type(page, 'secret');
  await answer(page);
  await expect.poll(() => messages(page)).toEqual(['secret', 'To: secret']);
  expect(await told<unknown[]>(page, 'saved')).toHaveLength(length);
  expect((await told<{ privateSession: boolean }[]>(page, 'asked')).at(-1)?.privateSession).toBe(true);

  await type(page, 'first this');
  await type(page, 'then that');
  await page.keyboard.type('and');
  expect(await page.evaluate(() => window.name)).toBe('[]');
});

test('what is not sent yet stays with its task, with its files and in private', async () => {
  const page = await openHome();
  const goHome = async () => {
    await page.locator('#header-new-task').click();
    await page.locator('#start-command:focus').waitFor();
  };
  const isPrivate = () => page.getByRole('button', { name: 'Turn off private task' }).isVisible();
  const file = { name: 'notes.txt', mimeType: 'text/plain', buffer: Buffer.from('notes') };
  const chips = () => page.locator('#chat-attachments .chat-attachment-name').allTextContents();

  for (const [index, task] of ['apples', 'pears'].entries()) {
    await type(page, task);
    await answer(page);
    await expect.poll(() => messages(page)).toEqual([task, `To: ${task}`]);
    await page.locator('#command').fill(`more ${task}`);
    if (index === 0) await page.locator('#chat-attachment-input').setInputFiles(file);
    await goHome();
    expect(await page.locator('#start-chat-attachments .chat-attachment-name').count()).toBe(0);
  }
  await page.keyboard.type('half a secret');
  await page.getByRole('button', { name: 'Add to prompt' }).click();
  await page.getByRole('menuitem', { name: 'Private task' }).click();

  for (const [task, files] of [
    ['apples', ['notes.txt']],
    ['pears', []],
    ['apples', ['notes.txt']],
  ] as const) {
    await page.getByRole('tab', { name: task }).click();
    await expect.poll(() => page.locator('#command').inputValue()).toBe(`more ${task}`);
    expect(await chips()).toEqual(files);
    expect(await page.evaluate(() => window.name)).not.toContain('secret');
  }
  await goHome();
  expect(await page.locator('#start-command').inputValue()).toBe('half a secret');
  expect(await isPrivate()).toBe(true);
});

test('an address typed on Home is opened, not asked about; a message has its turn expected while it is typed', async () => {
  const page = await openHome();
  await page.keyboard.type('example.com');
  await page.getByRole('button', { name: 'Open example.com' }).waitFor();
  await page.keyboard.press('Enter');
  await page.getByText('The embedded browser is unavailable in this app build.').waitFor();
  expect(await page.locator('#start-command').inputValue()).toBe('');
  expect(await told(page, 'expected')).toEqual([]);

  await page.getByRole('tab', { name: 'New tab' }).click();
  await page.locator('#start-command:focus').waitFor();
  await type(page, 'what is example.com');
  await page.locator('#command:focus').waitFor();
  await answer(page);
  await expect.poll(() => messages(page)).toHaveLength(2);
  const asked = await told<{ threadId: string }[]>(page, 'asked');
  expect(asked).toHaveLength(1);
  expect(await told(page, 'expected')).toHaveLength(1);

  // The time that the agent took, however long the task has been there.
  const took = page.locator('#duration').getByText('Took 1m 5s');
  await took.waitFor();

  await page.locator('#header-new-task').click();
  await page.locator('#start-command:focus').waitFor();
  await type(page, `orvanta://tasks/${asked[0]?.threadId}`);
  await expect.poll(() => messages(page)).toEqual(['what is example.com', 'To: what is example.com']);
  await took.waitFor();
});

test('an answer has no button for what nothing in the page does', async () => {
  const page = await openHome();
  await type(page, 'what next');
  await page.locator('#command:focus').waitFor();
  await answer(page);
  const buttons = page.locator('.message.assistant .message-actions').getByRole('button');
  await buttons.first().waitFor();
  expect(await buttons.allTextContents()).toEqual(['Attach files']);
});

test('"Retry" asks once, and what is typed next is a message', async () => {
  const page = await openHome();
  await type(page, 'fail');
  await page.locator('#command:focus').waitFor();
  await answer(page);
  await page.getByRole('button', { name: 'Retry' }).dblclick();
  await type(page, 'and where is it');
  await answer(page);
  await answer(page);
  const asked = (await told<{ message: string }[]>(page, 'asked')).map(({ message }) => message);
  expect(asked).toEqual(['fail', 'fail', 'and where is it']);
});

test('what an answer offers can be taken up while the answer is still being saved', async () => {
  const page = await openHome();
  await type(page, 'my meetings');
  await page.locator('#command:focus').waitFor();
  await answer(page);
  await page.getByRole('button', { name: 'Connect Calendar' }).click();
  await page.getByRole('button', { name: 'Continue to Google' }).waitFor();
});

test('a message waits for its file once, as it was at the last Enter', async () => {
  const page = await openHome();
  const file = { name: 'notes.txt', mimeType: 'text/plain', buffer: Buffer.from('notes') };
  const asked = async () =>
    (await told<{ message: string; attachments: unknown[] }[]>(page, 'asked')).map((turn) => [
      turn.message,
      turn.attachments.length,
    ]);
  for (const [index, field] of ['#start-command', '#command'].entries()) {
    await page.locator('#chat-attachment-input').setInputFiles(file);
    await page.locator(field).focus();
    await type(page, 'read');
    await type(page, ` ${index}`);
    await page.keyboard.type('next');
    await letGo(page, 'readFile');
    await expect.poll(asked).toHaveLength(index + 1);
    await answer(page);
    await expect.poll(() => messages(page)).toHaveLength(2 * index + 2);
    expect(await page.locator('#command').inputValue()).toBe('next');
    await page.locator('#command').fill('');
  }
  expect(await asked()).toEqual([
    ['read 0', 1],
    ['read 1', 1],
  ]);
});

test('an answer rises while it is written, and its end moves nobody who reads it', async () => {
  const page = await openHome();
  const scroller = page.locator('#main-surface');
  const place = () => scroller.evaluate(({ scrollTop }) => Math.round(scrollTop));
  for (const message of ['write a lot', 'write more']) {
    await type(page, message);
    await page.getByRole('button', { name: 'Stop generating' }).waitFor();
    await letGo(page, 'startWriting');
    const written = page.locator('.message.is-live-streaming p').nth(98);
    await written.waitFor({ state: 'attached' });
    await expect
      .poll(async () => (await page.locator('.is-live-streaming').boundingBox())?.y)
      .toBeLessThan(((await scroller.boundingBox())?.y ?? 0) + 190);
    await page.locator('.is-live-streaming p').first().click({ clickCount: 3 });
    await scroller.evaluate((element) => element.scrollBy(0, 700));
    const selected = () => page.evaluate(() => getSelection()?.toString());
    const before = [await place(), await selected()];
    await answer(page);
    await page.getByRole('button', { name: 'Send follow-up' }).waitFor();
    await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 300)));
    expect([await place(), await selected()]).toEqual(before);
    await page.locator('#command').click();
  }
});

test('a long draft neither covers the end of the conversation nor moves who reads further up', async () => {
  const page = await openHome();
  await page.locator('#start-command').fill(Array(40).fill('a long list').join('\n'));
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Stop generating' }).waitFor();
  await answer(page);
  await page.getByRole('button', { name: 'Send follow-up' }).waitFor();
  const scroller = page.locator('#main-surface');
  const place = () => scroller.evaluate(({ scrollTop }) => Math.round(scrollTop));
  const edge = async (selector: string) =>
    (await page.locator(selector).last().boundingBox()) ?? { y: 0, height: 0 };
  await scroller.evaluate((element) => element.scrollTo(0, element.scrollHeight));
  await page.locator('#command').fill('1\n2\n3\n4\n5\n6');
  const { y, height } = await edge('#messages article');
  expect(y + height).toBeLessThanOrEqual((await edge('#command-form')).y);

  await scroller.evaluate((element) => element.scrollBy(0, -60));
  const before = await place();
  await page.locator('#command').press('End');
  await page.keyboard.type('7');
  expect(await place()).toBe(before);
});

test('a message whose file is still read when the task before it begins follows in that task, with its file', async () => {
  const page = await openHome();
  await type(page, 'slow to begin');
  await page.locator('#start-command').evaluate(async (field: HTMLTextAreaElement) => {
    while (field.value) await new Promise(requestAnimationFrame);
    const chooser = document.querySelector<HTMLInputElement>('#chat-attachment-input');
    const chosen = new DataTransfer();
    chosen.items.add(new File(['notes'], 'notes.txt'));
    if (chooser) chooser.files = chosen.files;
    chooser?.dispatchEvent(new Event('change'));
  });
  await type(page, 'second');
  await page.locator('#command:focus').waitFor();
  await letGo(page, 'readFile');
  await page.getByPlaceholder('Follow-up queued').waitFor();
  await answer(page);
  await expect
    .poll(() => told<unknown[]>(page, 'asked'))
    .toMatchObject([
      { message: 'slow to begin' },
      { message: 'second', attachments: [{ filename: 'notes.txt' }] },
    ]);
});
