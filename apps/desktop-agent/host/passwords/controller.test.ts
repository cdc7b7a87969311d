/*
 * Exercises the website password controller through the channels a page's script uses, with the
 * records, prompt, owner check, sealing and clock faked. Each test calls open, which returns
 * senders for one page and a mutable world that the fakes read at every call, so a test can change
 * the conditions between two steps. A page must be loaded first, because the document id is empty
 * until announce sets it. Prompts take their answers from a queue, and the models they were shown
 * are collected for the assertions.
 */
import { expect, onTestFinished, test, vi } from 'vitest';

import type { Messages, PageView, Sender } from '#shell/types/index.ts';
import { createAuthorizedIpcRegistrar } from '../bridge/authorized-ipc.ts';
import { createWebsitePasswordController } from './controller.ts';
import type { PasswordPageOwner } from './page-documents.ts';
import type { PasswordPromptAnswer, PasswordPromptModel } from './prompt/prompt-model.ts';
import type { SavedLogin, WebsitePasswordRecord } from './records.ts';

const origin = 'https://shop.test';
const loginOf = (username: string, password: string): SavedLogin => ({
  origin,
  username,
  password,
  createdAt: 1,
});
const [ada, bea] = [loginOf('ada', 'a'), loginOf('bea', 'b')];
/**
 * The report of a page on which the sign-in seems to have succeeded. Tests spread it and change
 * one field to get a doubtful case.
 */
const worked = { hasCredentialControls: false, rejected: false, hasAlerts: false };

/** A page that says what a website's script would, and a person who answers the prompts in this order. */
function open(records: readonly WebsitePasswordRecord[] = [], answers: readonly PasswordPromptAnswer[] = []) {
  const handlers = new Map<string, (sender: Sender, ...args: unknown[]) => unknown>();
  const messages = { handle: (channel: string, handler: never) => void handlers.set(channel, handler) };
  // The same object serves as the sender's frame and the page's main frame, because the controller
  // compares the two by identity and refuses other frames.
  const frame = { url: origin };
  const page = { mainFrame: frame, focus: async () => {} } as unknown as PageView;
  const asked: PasswordPromptModel[] = [];
  // Copied because show removes answers from it, while the caller's array stays as it was.
  const left = [...answers];
  const world = {
    records,
    now: 1_000_000,
    isOwner: true,
    isSealing: true,
    isWaiting: false,
    owner: { autoSignIn: false } as Partial<PasswordPageOwner>,
  };
  const controller = createWebsitePasswordController({
    // world.owner is spread last, so a test overrides a single field, such as active, and keeps
    // the willing defaults for the rest.
    ownerOf: () => ({
      origin,
      profileId: 'p',
      incognito: false,
      enabled: true,
      autoSignIn: false,
      offerSetup: false,
      secure: true,
      active: true,
      ...world.owner,
    }),
    records: {
      read: async () => world.records,
      change: async (_profile, update) => {
        world.records = update(world.records);
      },
    },
    prompt: {
      async show(_page, model) {
        asked.push(model);
        // Once the answers run out, each further prompt closes with null, as if the person had not
        // answered.
        return left.shift() ?? null;
      },
      enter: async () => {},
      close() {},
      isOfferingIn: () => false,
      isChoosingIn: () => false,
    },
    authorize: async () => world.isOwner,
    async seal(text) {
      if (!world.isSealing) throw new Error('Locked.');
      return Buffer.from(text);
    },
    unseal: async (sealed) => Buffer.from(sealed).toString(),
    onWaiting(_page, isWaiting) {
      world.isWaiting = isWaiting;
    },
    setup: () => {},
    onAuthentication: () => {},
    ipc: createAuthorizedIpcRegistrar(messages as unknown as Messages),
    // Time moves only when a test adds to world.now, so limits of minutes are reached without
    // waiting.
    now: () => world.now,
  });
  onTestFinished(() => controller.reset());

  let documentId = '';
  // details can replace the origin and document id in the message, and from the fields of the
  // sender. That allows a message that lies about its page as well as one that comes from
  // elsewhere.
  function send(name: string, details: object = {}, from: object = {}) {
    const sender = { view: page, frame, url: origin, origin, ...from } as unknown as Sender;
    return handlers.get(`orvan-browser-page:passwords-${name}`)?.(sender, { origin, documentId, ...details });
  }
  // The usual order: the host hears that the page leaves, then that the next one has come, and
  // then the new document speaks. Tests of other orders call these steps themselves.
  async function load(status = 200): Promise<void> {
    controller.navigating(page);
    controller.committed(page, status);
    await announce();
  }
  async function announce(): Promise<void> {
    // The id changes before configure is sent, since send reads it at the call.
    documentId = crypto.randomUUID();
    await send('configure');
  }
  const find = (details: object = {}) => send('find', { fieldId: '1', fieldKind: 'password', ...details });
  // A fresh attemptId makes each call a sign-in of its own.
  const save = (username: string, password: string) =>
    send('save', { username, password, attemptId: crypto.randomUUID() });
  const kinds = () => asked.map(({ kind }) => kind);
  return { world, controller, page, asked, kinds, send, load, announce, find, save };
}

test('only the page itself is answered, and only in its present document', async () => {
  const { world, controller, page, send, load, find, kinds } = open([ada], [0]);
  await load();
  await find({ documentId: crypto.randomUUID() });
  // Here the message claims another origin; in the next line the sender itself has one.
  await find({ origin: 'https://other.test' });
  await send('find', { fieldId: '1', fieldKind: 'password' }, { origin: 'https://other.test' });
  for (const owner of [{ incognito: true }, { enabled: false }, { secure: false }, { active: false }]) {
    world.owner = owner;
    await find();
  }
  world.owner = {};
  // The old document loses its right when the navigation starts, before anything has committed.
  controller.navigating(page);
  await find();
  expect(kinds()).toEqual([]);
  await load();
  expect(await find()).toEqual({ username: 'ada', password: 'a' });
});

test('a username from the step before chooses the account, for two minutes', async () => {
  const { world, asked, send, load, find } = open([ada, bea]);
  await load();
  await send('username', { username: 'bea' });
  await load();
  await find();
  // The limit is exclusive: exactly 120,000 ms after the username was sent it no longer counts,
  // and both accounts are offered.
  world.now += 120_000;
  await find();
  expect(asked).toMatchObject([{ usernames: ['bea'] }, { usernames: ['ada', 'bea'] }]);
});

test('nobody but the owner gets a password, and nobody whose page has gone meanwhile', async () => {
  const { world, controller, page, load, find, kinds } = open([ada], [0, 0, 0]);
  await load();
  world.isOwner = false;
  // A refusal looks like any empty reply to the page: the controller turns a missing result into
  // ok, and only the person sees the error prompt.
  expect(await find()).toEqual({ ok: true });
  expect(kinds()).toEqual(['fill', 'error']);

  world.isOwner = true;
  world.now += 1_000;
  // Left unawaited, so that the navigation happens while the request is still under way.
  const answer = find();
  controller.navigating(page);
  expect(await answer).toEqual({ ok: true });
});

test('a login is sent only with a fresh approval, once', async () => {
  const { world, send, load, find, kinds } = open([ada, bea], [{ action: 'login', index: 1 }]);
  world.owner = { autoSignIn: true };
  await load();
  const asking = { automatic: true, allowLogin: true };
  expect(await find(asking)).toEqual({ username: 'bea', password: 'b', submit: true });
  // Asking for the wrong field is refused without using up the approval, which the next line still
  // gets. The third request finds it spent.
  expect(await send('confirm-login', { fieldId: '2' })).toEqual({ allowed: false });
  expect(await send('confirm-login', { fieldId: '1' })).toEqual({ allowed: true });
  expect(await send('confirm-login', { fieldId: '1' })).toEqual({ allowed: false });
  world.now += 1_000;
  // A second automatic request in the same document gets neither a login nor another prompt, as
  // the single fill in kinds shows.
  expect(await find(asking)).toEqual({ ok: true });
  expect(kinds()).toEqual(['fill']);

  // With one account there is nothing to choose.
  world.records = [bea];
  await load();
  expect(await find(asking)).toMatchObject({ username: 'bea', submit: true });
  // The approval from the fill just before has lapsed after 15 seconds, though it was never used.
  world.now += 15_000;
  expect(await send('confirm-login', { fieldId: '1' })).toEqual({ allowed: false });
  expect(kinds()).toEqual(['fill']);
});

test('a generated password is kept before the page gets it, and goes when its account is saved', async () => {
  const { world, load, find, save, send } = open([], [{ action: 'save', username: 'new' }, 'save']);
  await load();
  const filled = (await find({ fieldKind: 'new-password' })) as { password: string };
  expect(filled).toMatchObject({ username: 'new', generated: true });
  // The draft is in the records by the time find has answered, so a password the site accepts
  // can't be lost if the page goes away before the sign-in is saved.
  expect(world.records).toMatchObject([{ generatedDraft: true, password: filled.password }]);
  await save('new', filled.password);
  await load();
  await send('loaded', worked);
  // Polled, because the reply to loaded doesn't wait for the save prompt and the change of the
  // records.
  await expect
    .poll(() => world.records)
    .toMatchObject([{ username: 'new', password: filled.password, updatedAt: 1_000_000 }]);
  expect(world.records).toHaveLength(1);
});

test.each<[string, number, object, boolean]>([
  ['a page without sign-in fields', 200, worked, true],
  ['an error page', 500, worked, false],
  ['a second factor', 200, { ...worked, hasCredentialControls: true }, false],
  ['an alert', 200, { ...worked, hasAlerts: true }, false],
])('after %s (%i) the sign-in is offered by itself or by the button', async (_, status, report, byItself) => {
  const { controller, page, load, save, send, kinds } = open();
  await load();
  await save('ada', 'secret');
  await load(status);
  expect(await send('loaded', report)).toEqual({ awaitsResult: true });
  // A status of 500 lies outside the controller's range of 200 to 299, so it holds the offer back
  // even with a good report. The sign-in is kept all the same, and reopen finds it in every row.
  expect(kinds()).toEqual(byItself ? ['save'] : []);
  expect(await controller.reopen(page)).toBe(true);
  await vi.waitFor(() => expect(kinds()).toEqual(byItself ? ['save', 'save'] : ['save']));
});

test('a sign-in counts that is heard of after its page has come', async () => {
  const { controller, page, load, announce, save, send, kinds } = open();
  await load();
  controller.navigating(page);
  controller.committed(page, 200);
  // Sent with the old document's id after the new page has committed. The controller accepts save
  // from a document that is leaving, since a form's last message can lose this race.
  await save('ada', 'secret');
  await announce();
  await send('loaded', worked);
  await vi.waitFor(() => expect(kinds()).toEqual(['save']));
});

test('a page that speaks before the host hears of its coming is offered its logins, and to save the last one', async () => {
  const { controller, page, load, announce, save, send, find, kinds } = open([ada], [null]);
  await load();
  await save('bea', 'secret');
  await announce();
  await send('loaded', worked);
  // With arrived set, the controller keeps the present document and its questions, because the one
  // that already spoke is the new one. The find below works only because of that.
  controller.navigating(page, true);
  expect(kinds()).toEqual([]);
  // The good report alone was not enough: the offer waits for the commit and its status.
  controller.committed(page, 200);
  await vi.waitFor(() => expect(kinds()).toEqual(['save']));
  await find();
  expect(kinds()).toEqual(['save', 'fill']);
});

test('a sign-in that failed, is known, is old or is never wanted is not offered', async () => {
  const marker = { origin: 'https://never.test', neverSave: true } as const;
  const { world, controller, page, load, save, send, kinds } = open([ada, marker]);
  await load();
  await save('bea', 'wrong');
  await load();
  expect(await send('loaded', { ...worked, rejected: true })).toEqual({ awaitsResult: false });
  expect(await controller.reopen(page)).toBe(false);

  // The same username and password are already stored, so there is nothing to save.
  await save('ada', 'a');
  expect(await controller.reopen(page)).toBe(false);
  await save('bea', 'old');
  await vi.waitFor(() => expect(world.isWaiting).toBe(true));
  controller.passwordTyped(page);
  expect(world.isWaiting).toBe(false);
  expect(await controller.reopen(page)).toBe(false);
  await save('bea', 'b');
  world.now += 120_000;
  expect(await controller.reopen(page)).toBe(false);
  // This marker carries the page's own origin, unlike the one above for another site, which had no
  // effect on it.
  world.records = [{ origin, neverSave: true }];
  await save('bea', 'b');
  expect(await controller.reopen(page)).toBe(false);
  expect(kinds()).toEqual([]);

  world.records = [];
  // A password that can't be sealed is not kept waiting; the person gets an error prompt instead.
  world.isSealing = false;
  await save('bea', 'b');
  expect(kinds()).toEqual(['error']);
});

/**
 * None of these is named ada, so saving that login would need a 5,001st record.
 */
const full = Array.from({ length: 5_000 }, (_, index) => ({ ...ada, username: `user ${index}` }));
// Columns are the title, the stored records, the answers in turn, the kinds of prompt expected and
// the records left at the end. Each row signs in as ada with the password new. In the fourth, ada
// is unknown, so the first prompt is a save; the person changes the name to bea, which exists, so
// an update prompt must confirm it. The fifth has no second answer, and bea keeps her password.
test.each<
  [string, readonly WebsitePasswordRecord[], readonly PasswordPromptAnswer[], readonly string[], object]
>([
  ['updates a login', [ada, bea], ['save'], ['update'], [bea, { ...ada, password: 'new' }]],
  ['never asks there again', [ada], ['never'], ['update'], [ada, { origin, neverSave: true }]],
  ['leaves it for later', [ada], ['dismiss'], ['update'], [ada]],
  [
    'replaces another login when told so',
    [bea],
    [{ action: 'save', username: 'bea' }, 'save'],
    ['save', 'update'],
    [{ ...bea, password: 'new' }],
  ],
  [
    'replaces no other login unasked',
    [bea],
    [{ action: 'save', username: 'bea' }],
    ['save', 'update'],
    [bea],
  ],
  ['has no room for more', full, ['save'], ['save', 'error'], full],
])('the answer %s', async (_, records, answers, questions, expected) => {
  const { world, controller, page, load, save, kinds } = open(records, answers);
  await load();
  await save('ada', 'new');
  await controller.reopen(page);
  // reopen answers before the prompts are through, so both expectations are retried together. The
  // order of the records matters too: an updated login moves to the end.
  await vi.waitFor(() => {
    expect(kinds()).toEqual(questions);
    expect(world.records).toMatchObject(expected);
  });
});
