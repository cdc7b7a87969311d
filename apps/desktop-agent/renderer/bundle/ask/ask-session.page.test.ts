/*
 * Runs the Ask session against a runtime that answers when the test says so, and checks what
 * becomes of conversations, drafts, waiting messages and files when pages are left, closed,
 * reopened or moved. `openSession` builds a session beside the page "a". `send` returns once the
 * turn's request has arrived, `answer` settles that request, and `done` resolves when the session
 * has dealt with the outcome. Each session has its own `turns` and `saved`, but the attachments
 * and the proposals are shared by the module. A second session in a test plays another window or a
 * restart.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import type { PageListEntry } from '#shared/tabs/pages.ts';
import { type TextBesidePage, unsentTextsFrom } from '#shared/tasks/unsent-text.ts';
import type { AgentTurnRequest } from '#shared/turns/request.ts';
import type { AskSessionPage } from '../../contracts/ask/session.ts';
import type { ApiRequestOptions } from '../../contracts/globals/api.ts';
import { offerFeature } from '../core/registry.ts';
import { createAttachmentPolicy } from '../tasks/composer/attachment-policy.ts';
import { createChatAttachmentStore } from '../tasks/composer/chat-attachments.ts';
import { proposals } from '../tasks/contract.ts';
import { openTestEngine } from '../tasks/engine/testing/open-test-engine.ts';
import { createAskSession } from './ask-session.ts';

const A = 'https://a.example/';
const B = 'https://b.example/';
const RECEIPT = { filename: 'receipt.png', mimeType: 'image/png', size: 1, dataUrl: 'data:,' };
const ON_PAGE = { assistantPane: true, activePageContext: true };

const toast = { show: vi.fn() };
offerFeature('toast', () => toast as never);
/**
 * One store serves the sessions of all tests here. A file that is put beside "b" in one session is
 * seen by the next session under the same id, until somebody takes it away.
 */
const attachments = createChatAttachmentStore({
  input: null,
  policy: createAttachmentPolicy(async () => ({})),
});
offerFeature('chatAttachments', () => attachments);
offerFeature('domainMcp', () => ({ routeChoiceFor: () => undefined }));
afterEach(() => vi.unstubAllGlobals());

/** A session beside the page "a". The runtime answers each turn when the test does. */
function openSession({ entry, execution }: { entry?: object; execution?: object | null } = {}) {
  const { page: engine, tabs } = openTestEngine(() => null);
  const browser = engine.browserSessionState;
  const turns: { body: AgentTurnRequest; headers: object; answer(body: object, status?: number): void }[] =
    [];
  const saved: { result: { status: string; assistantMessage: string } }[] = [];
  // Each session replaces this global, so with two sessions in one test the later one's API is in
  // place.
  vi.stubGlobal('OrvanApi', {
    // The path is not looked at: each call gets the same answer. With an `entry` there is a saved
    // conversation to be found, without one there is nothing.
    json: async () => ({ state: entry ? { conversationId: 'saved' } : null, task: entry, tasks: [] }),
    request: (_path: string, { body, headers = {}, signal }: ApiRequestOptions) =>
      new Promise((resolve, reject) => {
        // Rejects with the signal's reason, as `fetch` does, so a turn can be stopped without an
        // answer. A promise settles once, so an answer after that changes nothing.
        signal?.addEventListener('abort', () => reject(signal.reason));
        const answer = (result: object, status = 200) => resolve(Response.json(result, { status }));
        turns.push({ body: JSON.parse(String(body)), headers, answer });
      }),
  });
  // A failure that the session reports instead of throwing would otherwise go unnoticed by the
  // test.
  vi.stubGlobal('reportError', (failure: unknown) => expect.unreachable(String(failure)));
  const same = <Value>(value: Value) => value;
  const session = createAskSession({
    stores: { browser, taskTabs: tabs, scopes: engine.taskExecutionScopes, task: engine.taskSessionState },
    assistant: { presentPageChat() {}, browserConversationOwner: () => ({ kind: 'page' }) },
    conversation: {
      // One word counts as the secret, so a test can tell where the raw text goes and where "My
      // password is …" stands in its stead.
      redactSensitiveMessage: (text: string) => text.replace('hunter2', '…'),
      redactSensitiveTaskText: same,
      userFacingAssistantMessage: same,
      finalMessage: (_: unknown, text: string) => text,
      resultConversationMessage: ({ assistantMessage = '' }) => assistantMessage,
    },
    history: {
      createTaskHistoryId: () => crypto.randomUUID(),
      titleFromCommand: same,
      historySafeResult: same,
      saveTaskHistory: async (kept: never) => saved.push(kept),
    },
    streaming: { startAgentResponseStream: () => () => true, getServiceExecution: async () => execution },
    billing: {
      resolveAskBillingResult: async (result: object) => result,
      isCreditExhaustionError: () => false,
    },
    resultFormat: {
      normalizeUserFacingResult: same,
      assistantTurnErrorMessage: ({ message }: Error) => message,
    },
    taskView: { taskRouteForResult: () => '' },
    turns: { cancelServiceExecution() {}, stopApprovedWork: () => false },
  } as unknown as AskSessionPage);

  function show(id: string, url: string, incognito = false): void {
    // The browser's state is set first, so that the new address and privacy are there when the
    // page's thread is activated.
    browser.patch({ browserPanelVisible: true, currentBrowserUrl: url, activeBrowserIncognito: incognito });
    session.activateBrowserAssistantThread(id, { url });
  }
  /** Sends a message, and gives its request once the runtime has it. */
  async function send(message: string, options: object = ON_PAGE) {
    // Counted before the call, so that `turns[count]` is the request of this message: with two
    // requests so far it waits for a third and takes index 2. A message that is queued makes no
    // request, and waiting here for one would time out. Such messages go straight to
    // `runAssistantTask`.
    const count = turns.length;
    // Not awaited, because it resolves after the answer, which the caller still has to give.
    const done = session.runAssistantTask(message, options);
    await vi.waitUntil(() => turns.length > count, { interval: 1 });
    return { ...turns[count]!, done };
  }
  show('a', A);
  return {
    session,
    browser,
    show,
    send,
    turns,
    saved,
    // Reads the thread at the time of the call, so it follows the page that is on screen by then.
    said: () => session.thread().messages.map(({ text }) => text),
  };
}

test('a conversation counts its turns, keeps the site where it began, and shows no secret', async () => {
  const { session, show, send, said } = openSession();
  const first = await send('My password is hunter2');
  first.answer({ ok: true, assistantMessage: 'Noted.' });
  await first.done;
  show('a', `${A}next`);
  // A continuation is no message of the person's. It adds nothing to the conversation, is marked
  // `withoutQuestion`, and goes without the header that carries the id of a user message.
  const second = await send('Go on', {
    ...ON_PAGE,
    continuation: 'login_complete',
    suppressInitialUserMessage: true,
  });

  // The runtime gets the words as they were written. The conversation, and the `messages` that go
  // along with the second turn, have the redacted ones.
  expect(first.body).toMatchObject({
    message: 'My password is hunter2',
    messages: [],
    taskHistory: { revision: 1 },
  });
  expect(second.body).toMatchObject({
    threadId: session.thread().threadId,
    activeBrowserUrl: `${A}next`,
    sourceWebsiteUrl: A,
    messages: [{ text: 'My password is …' }, { text: 'Noted.' }],
    withoutQuestion: true,
    taskHistory: { revision: 2 },
  });
  expect([first, second].map(({ headers }) => 'x-orvan-user-message-id' in headers)).toEqual([true, false]);
  expect(said()).toEqual(['My password is …', 'Noted.']);
});

test('who asks the same twice has both answers in the conversation', async () => {
  const { send, said } = openSession();
  for (const _ of [1, 2]) {
    const turn = await send('One more');
    turn.answer({ ok: true, assistantMessage: 'Sent.' });
    await turn.done;
  }
  // Leaving out repeated texts would make two entries of these four.
  expect(said()).toEqual(['One more', 'Sent.', 'One more', 'Sent.']);
});

// A turn can end early in three ways. A stop by the person and a 499 with `request_cancelled` both
// count as completed and get the same note. Any other refusal, here a 400, leaves the turn blocked
// and calls the text an incomplete draft, with the reason behind it.
test.each([
  ['stopped', 'completed', 'Half\n\n_Response stopped at your request._'],
  ['stopped elsewhere', 'completed', 'Half\n\n_Response stopped at your request._'],
  ['refused', 'blocked', 'Half\n\n---\n\n**Incomplete draft — not verified.** Too long.'],
])('a turn that is %s keeps what it had written', async (how, status, text) => {
  const { session, send, said } = openSession();
  const turn = await send('Write');
  // The half answer is written into the turn by hand, since the stream of this session delivers
  // nothing.
  session.threads.updateTurn(session.thread().task!, { streamingText: 'Half' });
  if (how === 'stopped') session.stopAssistantGeneration();
  else if (how === 'stopped elsewhere')
    turn.answer({ reason: 'request_cancelled', error: 'Cancelled.' }, 499);
  else turn.answer({ error: 'Too long.' }, 400);
  await turn.done;
  expect([session.thread().task?.status, said()]).toEqual([status, ['Write', text]]);
});

test('a no that is written while an approved step runs ends the step, and other words wait', async () => {
  const { session, send } = openSession();
  const turn = await send('Order mugs');
  const { threadId } = session.thread();
  const step = { approvalToken: 't', threadId, turnId: 'asked', privateSession: false, note: null };
  // The step belongs to the conversation by its `threadId`; that is how the session can tell that
  // an approved step is at work here.
  proposals.hear({ ...step, state: 'runs' });
  // The proposals outlive the session. Without this the step would still be running for the tests
  // that follow.
  onTestFinished(() => proposals.hear({ ...step, state: 'done' }));
  // These words are no refusal, so they are queued and the turn works on.
  await session.runAssistantTask('Then tell Kim', ON_PAGE);
  expect(session.thread().task?.status).toBe('working');
  await session.runAssistantTask('Stop, not the red ones', ON_PAGE);
  // Resolves although the test has given no answer: the refusal has ended the turn itself.
  await turn.done;
  expect(session.thread().task?.result?.execution?.reason).toBe('request_cancelled');
});

test('an answer to a page that was left is saved, and what waited behind it waits in that conversation, not beside the next page', async () => {
  const { session, send, said, saved, turns } = openSession();
  const turn = await send('About A');
  // A message behind a turn at work resolves at once with `queued`, without waiting for its own
  // answer.
  expect(await session.runAssistantTask('And then', ON_PAGE)).toEqual({ queued: true });
  // The tab goes to another site while the turn is still at work, so the answer comes when its
  // page is no longer there.
  session.followNavigation('a', B);
  turn.answer({ ok: true, status: 'completed', assistantMessage: 'A it is.' });
  await turn.done;
  // The conversation beside the new page is empty, nothing is drained into it, and the first
  // request is still the only one.
  expect([said(), session.drainBrowserAssistantFollowUps(), turns.length]).toEqual([[], false, 1]);
  expect(session.thread().draft).toBe('');
  // The waiting text is now filed under the thread of the first turn and no longer under the tab.
  const closed = { url: '', threadId: turn.body.threadId };
  expect(session.unsentTexts()).toMatchObject([{ text: 'And then', closed }]);
  expect(saved.at(-1)).toMatchObject({
    browserContext: { url: A },
    result: { assistantMessage: 'A it is.' },
  });
});

test('a follow-up that waits is not asked about the next page, unless the agent has led there', async () => {
  const { session, show, send, turns } = openSession();
  const drain = () => [session.drainBrowserAssistantFollowUps(), session.thread().draft];
  const first = await send('One');
  await session.runAssistantTask('Two', ON_PAGE);
  // The address changes within the same site, and nothing says that the agent did it.
  show('a', `${A}next`);
  first.answer({ ok: true, assistantMessage: 'First.' });
  await first.done;
  // "Two" was written about the earlier address, so it is not sent. It goes back into the field,
  // where the person can decide, and a toast tells of it.
  expect([drain(), toast.show.mock.calls.length]).toEqual([[false, 'Two'], 1]);

  // Empties the field of "Two"; otherwise the draft at the end would not show what became of
  // "Four".
  session.threads.patch('a', { draft: '' });
  const second = await send('Three');
  await session.runAssistantTask('Four', ON_PAGE);
  // With this the turn says that the agent works in the tab "a". The next change of address then
  // counts as its doing, and the follow-up goes out.
  const browserState = { id: 'a', progress: null, isApplyingApproval: false };
  session.threads.updateTurn(session.thread().task!, { browserState });
  show('a', A);
  second.answer({ ok: true, assistantMessage: 'Second.' });
  await second.done;
  expect(drain()).toEqual([true, '']);
  // The three requests are "One", "Three" and "Four"; "Two" went back to the field.
  await vi.waitUntil(() => turns.length === 3, { interval: 1 });
});

test('a follow-up is asked about its own page while another one is on screen, but not once that page has moved on', async () => {
  const { session, browser, show, send, turns } = openSession();
  // The list of open pages is where the address of a page that is not on screen can be found.
  const list = (url: string) => browser.patch({ openBrowserPageState: [{ id: 'a', url } as PageListEntry] });
  list(A);
  const first = await send('One');
  await session.runAssistantTask('Two', ON_PAGE);
  await session.runAssistantTask('Three', ON_PAGE);
  show('b', B);
  first.answer({ ok: true, assistantMessage: 'First.' });
  await first.done;
  // Beside "b" the session still sends what waits beside "a". One call sends one message: "Two"
  // goes, with the address and the id of its own page, and "Three" waits on.
  expect(session.drainBrowserAssistantFollowUps()).toBe(true);
  await vi.waitUntil(() => turns.length === 2, { interval: 1 });
  expect(turns[1]!.body).toMatchObject({ message: 'Two', activeBrowserUrl: A, activeBrowserPageId: 'a' });

  // The page moves on while "Two" is being answered. "Three" then stays in the queue of "a", so
  // the drain gives false and the length is 1.
  list(`${A}next`);
  turns[1]!.answer({ ok: true, assistantMessage: 'Second.' });
  await vi.waitUntil(() => session.threads.get('a').task?.status === 'completed', { interval: 1 });
  expect([session.drainBrowserAssistantFollowUps(), session.threads.get('a').queue.length]).toEqual([
    false,
    1,
  ]);
});

test('an order whose page waits for an approval is sent again after the decision, and a "no" before it', async () => {
  const { session, send, turns } = openSession();
  const order = await send('Order 7 for Kim');
  const { threadId } = session.thread();
  const proposal = { approvalToken: 'bob', threadId, turnId: '', privateSession: false, note: null };
  proposals.hear({ ...proposal, state: 'waits' });
  // The order's turn is still at work, so the "No" is queued and not sent at once.
  await session.runAssistantTask('No', ON_PAGE);
  // As the panel does, at the first moment.
  session.threads.subscribe(() => void session.drainBrowserAssistantFollowUps());
  // This reason marks an order that was held up by a proposal and not refused for good. It is what
  // brings the order back into the queue.
  const execution = { ok: false, reason: 'browser_page_awaits_approval' };
  order.answer({ ok: false, status: 'blocked', assistantMessage: 'This has to wait.', execution });
  await order.done;
  // The second request is the "No". It must not wait for the decision, as it may be the decision
  // itself.
  await vi.waitUntil(() => turns.length === 2, { interval: 1 });
  turns[1]!.answer({ ok: true, status: 'completed', assistantMessage: 'All right.' });
  await vi.waitUntil(() => session.thread().task?.status === 'completed', { interval: 1 });
  // The proposal still waits, so the order stays: nothing is drained and one message is left in
  // the queue.
  expect([session.drainBrowserAssistantFollowUps(), session.thread().queue.length]).toEqual([false, 1]);

  // Any decision frees the page, a refusal too, and the order goes out a second time. Three
  // requests in all: the order, the "No", the order.
  proposals.hear({ ...proposal, state: 'refused' });
  expect(session.drainBrowserAssistantFollowUps()).toBe(true);
  await vi.waitUntil(() => turns.length === 3, { interval: 1 });
  expect(turns.map(({ body }) => body.message)).toEqual(['Order 7 for Kim', 'No', 'Order 7 for Kim']);
});

test('a follow-up is no answer to a question that came after it', async () => {
  const { session, send, turns } = openSession();
  const asking = await send('Make a list');
  await session.runAssistantTask('Then a poem', ON_PAGE);
  // "Then a poem" was written before this question was asked. Sent now, it would be taken for the
  // answer, so it stays in the queue.
  asking.answer({ ok: true, status: 'needs_input', assistantMessage: 'What should it say?' });
  await asking.done;
  expect([session.drainBrowserAssistantFollowUps(), session.thread().queue.length]).toEqual([false, 1]);

  // A message sent by hand while the question is open passes the queue and answers it. Once that
  // turn is completed, the poem has its turn.
  const answered = await send('Milk');
  answered.answer({ ok: true, status: 'completed', assistantMessage: 'Made.' });
  await answered.done;
  expect(session.drainBrowserAssistantFollowUps()).toBe(true);
  await vi.waitUntil(() => turns.length === 3, { interval: 1 });
  expect(turns[2]!.body).toMatchObject({ message: 'Then a poem' });
});

test('what is written and not sent waits in its conversation while a new chat begins, and until that is opened again', async () => {
  const { session, send, browser } = openSession();
  browser.patch({ openBrowserPageState: [{ id: 'a', incognito: false } as PageListEntry] });
  const turn = await send('One');
  turn.answer({ ok: true, status: 'completed', assistantMessage: 'First.' });
  await turn.done;
  const { threadId: id, messages } = session.thread();
  session.threads.patch('a', { draft: 'Half a thought' });
  // The page already shows this conversation. Opening it again must leave the draft in the field
  // alone.
  session.showPageChat('a', { id, messages: [...messages] }, { url: A, duration: 0, wasOpen: true });
  expect([session.thread().draft, session.thread().threadId]).toEqual(['Half a thought', id]);
  attachments.putBack([RECEIPT], 'a');
  // A new chat starts with an empty field. The draft and the file are put away with the
  // conversation that they were written in, not thrown away.
  session.restoreBrowserAssistantThread('a', { fresh: true });
  expect([session.thread().draft, session.thread().threadId, attachments.files('a')]).toEqual(['', '', []]);
  session.threads.patch('a', { draft: 'New' });
  // The chat is new already, so a second request for a new one keeps what has been typed in it.
  session.restoreBrowserAssistantThread('a', { fresh: true });
  expect(session.thread().draft).toBe('New');
  // Opened beside another page, the conversation brings its draft and its file along. The last
  // check then finds nothing put away any more, so there is no second copy.
  session.showPageChat('b', { id, messages: [...messages] }, { url: A, duration: 0, wasOpen: true });
  expect([session.threads.get('b').draft, attachments.files('b')]).toEqual(['Half a thought', [RECEIPT]]);
  expect(session.unsentTexts().filter(({ closed }) => closed)).toEqual([]);

  // Another one that is chosen from the history has its own.
  const choose = (chosen: string) => {
    session.showPageChat(
      'b',
      { id: chosen, messages: [...messages] },
      { url: A, duration: 0, wasOpen: true },
    );
    return [session.threads.get('b').draft, attachments.files('b')];
  };
  // The other conversation starts with an empty field, while "Half a thought" is put away. Going
  // back and forth, each finds its own text again.
  expect(choose('other')).toEqual(['', []]);
  session.threads.patch('b', { draft: 'For the other' });
  expect(choose(id)).toEqual(['Half a thought', [RECEIPT]]);
  expect(choose('other')).toEqual(['For the other', []]);
  choose(id);
  // Takes the file off, so that from here on the text alone is put away and brought back.
  attachments.forget('b');

  // So has the new chat, also after a restart.
  session.restoreBrowserAssistantThread('b', { fresh: true });
  // "New" was typed in the new chat beside "a" and does not turn up in the one beside "b".
  expect(session.threads.get('b').draft).toBe('');
  session.threads.patch('b', { draft: 'For a new chat' });
  expect(choose(id)).toEqual(['Half a thought', []]);
  // Goes through JSON as it would on its way to the disk, so whatever cannot be written down is
  // lost here, as it would be after a restart.
  const left = unsentTextsFrom(JSON.parse(JSON.stringify(session.unsentTexts())));
  const { session: next, show } = openSession();
  for (const unsent of left) next.putBackText(unsent as TextBesidePage);
  show('c', A);
  // Text for a new chat does not appear by itself beside the first page that is shown. It waits
  // until a new chat is begun there.
  expect(next.thread().draft).toBe('');
  next.restoreBrowserAssistantThread('c', { fresh: true });
  expect(next.thread().draft).toBe('For a new chat');
});

test('what was written beside a page that is closed stands in the field when its conversation is opened by itself', async () => {
  const { session, send, browser } = openSession();
  const turn = await send('One');
  turn.answer({ ok: true, status: 'completed', assistantMessage: 'First.' });
  await turn.done;
  const { threadId: id, messages } = session.thread();
  // `wasOpen` is false: the conversation is opened by itself, after its page has gone. Draft and
  // files are read back for that page.
  const openAt = (pageId: string) => {
    session.showPageChat(pageId, { id, messages: [...messages] }, { url: A, duration: 0, wasOpen: false });
    return [session.threads.get(pageId).draft, attachments.files(pageId)];
  };
  session.threads.patch('a', { draft: 'Half a thought' });
  attachments.putBack([RECEIPT], 'a');
  // With `keepForUrl` the page can be reopened later, so its text and file are kept and not
  // dropped.
  session.releasePageChat('a', { keepForUrl: A });
  expect(openAt('b')).toEqual(['Half a thought', [RECEIPT]]);
  // The tab comes back later, without a second copy.
  session.reopenPageChat('c', A);
  expect(session.threads.get('c')).toMatchObject({ draft: '', threadId: id });

  // These pages were closed with another window, which has left their text to this one.
  const listed = ['b', 'c', 'd'].map((pageId) => ({ id: pageId, incognito: false }) as PageListEntry);
  browser.patch({ openBrowserPageState: listed });
  const { chatKey } = session.threads.get('b');
  // Two texts from the same site: one for a new chat, which has no thread, and one for the
  // conversation `id`.
  const left = { 'A new chat': '', 'And?': id };
  for (const [text, threadId] of Object.entries(left))
    session.putBackText({ viewId: `of ${text}`, chatKey, spaceId: null, threadId, text });
  session.threads.patch('d', { draft: 'More' });
  // What was left, "And?", comes before the "More" that is in the field already, with a blank line
  // between them. The second opening adds nothing, because the text was used up by the first.
  expect(openAt('d')).toEqual(['And?\n\nMore', []]);
  expect(openAt('d')).toEqual(['And?\n\nMore', []]);
  expect(session.unsentTexts()).toContainEqual(
    expect.objectContaining({ viewId: 'of A new chat', threadId: '', text: 'A new chat' }),
  );
});

test('what is typed while an address leads to a tab that is open already stands in its field', () => {
  const { session, browser, show } = openSession();
  session.threads.patch('a', { draft: 'Half a thought', open: true });
  // No tab is active while the address is on its way. What is typed meanwhile belongs to the id
  // that `viewId()` gives at that moment.
  browser.patch({ activeBrowserViewId: null, currentBrowserUrl: A });
  session.threads.patch(session.viewId(), { draft: 'and more' });
  show('a', A);
  // The older draft of the tab stays in front, and the newer words follow after a blank line.
  expect(session.thread().draft).toBe('Half a thought\n\nand more');
});

test('what waits beside a page can be handed to the next page of the window, which finds the conversation all the same', async () => {
  const { session, show, send, browser } = openSession();
  const listed = ['a', 'p'].map((id) => ({ id, incognito: id === 'p' }) as PageListEntry);
  browser.patch({ openBrowserPageState: listed });
  // As the window does, which looks at every change.
  session.threads.subscribe(session.unsentTexts);
  // `send` calls the session before it first waits, so the turn has begun by the next line and
  // "Two" is queued behind it. The turn is left without an answer on purpose.
  void send('One');
  await session.runAssistantTask('Two', ON_PAGE);
  session.threads.patch('a', { draft: 'Three' });
  show('p', A, true);
  session.threads.patch('p', { draft: 'Nobody’s business' });
  // The list of pages is empty, as when the window closes, but "a" is still the active id.
  browser.patch({ openBrowserPageState: [], activeBrowserViewId: 'a', activeBrowserIncognito: false });
  const left = session.unsentTexts();
  // Waiting messages come first and the draft after them: "Two", a blank line, "Three". Of the
  // private page "p" nothing is handed on.
  expect(left).toMatchObject([{ viewId: 'a', text: 'Two\n\nThree' }]);

  const entry = { id: 'saved', result: { ok: true }, browserContext: { kind: 'page_chat', url: A } };
  const next = openSession({ entry: { ...entry, messages: [{ role: 'user', text: 'One' }] } });
  next.session.putBackText(left[0]!);
  // The text is put back before the conversation is found. Finding it must neither wipe the draft
  // nor be held up by it.
  await next.session.findConversation();
  await expect.poll(next.said).toEqual(['One']);
  expect(next.session.thread().draft).toBe('Two\n\nThree');
  // The tab is now at another site. The same text, put back for the same id, belongs to the
  // conversation beside the first site and must not show here.
  next.show('a', B);
  next.session.putBackText(left[0]!);
  expect(next.session.thread().draft).toBe('');
});

test('what waited beside a closed tab stands in the field again when the tab is reopened, with its files', async () => {
  const { session, show, send } = openSession();
  void send('One');
  await session.runAssistantTask('Two', ON_PAGE);
  session.threads.patch('a', { draft: 'Three' });
  attachments.showConversation('a');
  // Without an id the files go to the conversation on show. That is why "a" is shown before and
  // put away after.
  attachments.putBack([RECEIPT]);
  attachments.showConversation('');
  session.releasePageChat('a', { keepForUrl: A });
  session.threads.patch('same', { draft: 'Four' });
  session.releasePageChat('same', { keepForUrl: A });
  session.reopenPageChat('same again', A);
  // Two tabs of one address have been closed. The one that was closed last comes back first, with
  // "Four"; the text of "a" waits for the next one.
  expect(session.threads.get('same again').draft).toBe('Four');
  // The window may go with its last tab.
  expect(session.unsentTexts()).toMatchObject([
    { viewId: 'a', text: 'Two\n\nThree', attachments: [RECEIPT] },
  ]);
  session.reopenPageChat('b', A);
  show('b', A);
  expect([session.thread().draft, attachments.files('b')]).toEqual(['Two\n\nThree', [RECEIPT]]);

  // Without `keepForUrl` the page is gone for good, and its files go with it.
  session.releasePageChat('b');
  expect(attachments.hasAttachments('b')).toBe(false);
});

test('a tab that is closed before anybody has looked at it since a restart is reopened with its conversation', async () => {
  const entry = { id: 'saved', result: { ok: true }, messages: [{ role: 'user', text: 'One' }] };
  const { session, show, said } = openSession({
    entry: { ...entry, browserContext: { kind: 'page_chat', url: A } },
  });
  // The key of the conversations beside this site, taken from the page "a". The text for "b" needs
  // it, since "b" was never shown.
  const chatKey = session.thread().chatKey;
  session.putBackText({ viewId: 'b', chatKey, spaceId: null, threadId: 'saved', text: 'Half' });
  // Closed with nothing but a text that was put back. Its thread id has to be kept too, or the
  // reopened tab could not find "saved" again.
  session.releasePageChat('b', { keepForUrl: A });
  session.reopenPageChat('c', A);
  show('c', A);
  await session.findConversation();
  expect([session.thread().draft, session.thread().threadId, said()]).toEqual(['Half', 'saved', ['One']]);
});

test('what was written beside closed tabs is there after a restart, in the conversation that it was for', async () => {
  const before = openSession();
  const turn = await before.send('One');
  turn.answer({ ok: true, status: 'completed', assistantMessage: 'First.' });
  await turn.done;
  const { threadId: id, messages } = before.session.thread();
  // Two tabs now share one conversation, and each has a draft of its own.
  before.session.shareConversation('a', 'b');
  for (const [pageId, draft] of Object.entries({ a: 'Half', b: 'a thought', c: 'A new chat' })) {
    before.session.threads.patch(pageId, { draft });
    before.session.releasePageChat(pageId, { keepForUrl: A });
  }
  const left = unsentTextsFrom(JSON.parse(JSON.stringify(before.session.unsentTexts())));

  const entry = { id, result: { ok: true }, messages, browserContext: { kind: 'page_chat', url: A } };
  const { session, show } = openSession({ entry });
  // Put back in reverse, yet listed in the order in which they were closed: the order must not
  // depend on who comes first.
  for (const unsent of left.toReversed()) session.putBackText(unsent as TextBesidePage);
  expect(session.unsentTexts()).toMatchObject(left);
  session.reopenPageChat('d', A);
  show('d', A);
  await session.findConversation();
  // The tab that was closed last had "A new chat" in it. It comes back as a new chat, without a
  // thread, although a saved conversation for this address is there to be found.
  expect(session.thread()).toMatchObject({ draft: 'A new chat', threadId: '' });
  session.showPageChat('e', { id, messages: [...messages] }, { url: A, duration: 0, wasOpen: true });
  // Both drafts belonged to the shared conversation, so they come together in its field, in the
  // order of closing, and nothing is left over.
  expect(session.threads.get('e')).toMatchObject({ draft: 'Half\n\na thought', threadId: id });
  expect(session.unsentTexts().filter(({ closed }) => closed)).toEqual([]);
});

test('text and files go with their page to another window; a page stays whose queue or private file could not', async () => {
  const { session, browser, send } = openSession();
  const listed = ['a', 'p'].map((id) => ({ id, incognito: id === 'p' }) as PageListEntry);
  browser.patch({ openBrowserPageState: listed });
  session.threads.patch('a', { draft: 'Half a thought' });
  session.threads.patch('p', { draft: 'Nobody’s business' });
  for (const id of ['a', 'p']) attachments.putBack([RECEIPT], id);
  // "a" may go with its text and file. "p" has to stay, because the file of a private page is not
  // handed on.
  expect(['a', 'p'].map(session.canMove)).toEqual([true, false]);
  // For the private page the file is replaced by a line that asks for it again, while the text
  // itself is passed on.
  expect(session.unsentTexts()).toMatchObject([
    { viewId: 'a', text: 'Half a thought', attachments: [RECEIPT] },
    { viewId: 'p', text: 'Nobody’s business\n\n(Attach again: receipt.png)', isPrivate: true },
  ]);
  attachments.forget('p');
  expect(session.canMove('p')).toBe(true);
  void send('One');
  await session.runAssistantTask('Two', ON_PAGE);
  // A message now waits behind a turn at work in this window, and that queue keeps the page here.
  expect(session.canMove('a')).toBe(false);

  // Taken after "Two" was queued, so the text is "Two" and "Half a thought" together, and the file
  // is with it.
  const [left] = session.unsentTexts();
  // Leaving the text takes it out of this window, so it cannot stand in two places. The turn
  // itself works on.
  for (const id of ['a', 'p']) session.leaveText(id);
  expect([session.unsentTexts(), session.thread().task?.status]).toEqual([[], 'working']);

  // The other window has closed, and the page with it.
  const heir = openSession();
  // It had the page before, and its conversation.
  heir.session.threads.patch('gone', { threadId: 'One', chatKey: left!.chatKey! });
  heir.session.putBackText({ ...left!, viewId: 'gone' });
  // The first is another tab of the site.
  heir.session.reopenPageChat('b', A, 'closed here');
  // The third argument is the id that the tab had before. "closed here" matches no text and "b"
  // stays empty; "gone" does, and "c" gets the text although both have the same address.
  heir.session.reopenPageChat('c', A, 'gone');
  heir.show('c', A);
  expect(['b', 'c', 'gone'].map((id) => heir.session.threads.get(id).draft)).toEqual([
    '',
    'Two\n\nHalf a thought',
    '',
  ]);
  // The file is looked up under the new id, so it has moved along with the text.
  expect(attachments.files('c')).toEqual([RECEIPT]);
});

test('a private conversation goes with its page to another window, which tells the runtime when it ends', async () => {
  const { session, browser, show, send, said } = openSession();
  const openBrowserPageState = [{ id: 'p', url: A, spaceId: null, incognito: true } as PageListEntry];
  browser.patch({ openBrowserPageState });
  show('p', A, true);
  const turn = await send('What is this?');
  turn.answer({ ok: true, status: 'completed', assistantMessage: 'A page.' });
  await turn.done;
  expect(said()).toEqual(['What is this?', 'A page.']);
  // The text is empty, since nothing is unsent, yet the entry is not left out: it carries the
  // private conversation, which has been saved nowhere.
  const [left] = unsentTextsFrom(JSON.parse(JSON.stringify(session.unsentTexts())));
  expect(left).toMatchObject({ viewId: 'p', text: '', isPrivate: true });

  const heir = openSession();
  // Dropped there, it belongs to the Space of that window.
  heir.browser.patch({ openBrowserPageState: [{ ...openBrowserPageState[0]!, spaceId: 'work' }] });
  heir.session.putBackText(left as TextBesidePage);
  heir.show('p', A, true);
  expect(heir.said()).toEqual(['What is this?', 'A page.']);
  const next = await heir.send('And that?');
  // Same thread as in the first window, with the two earlier messages. For the runtime it is one
  // conversation.
  expect(next.body).toMatchObject({ threadId: session.thread().threadId, messages: [{}, {}] });
  next.answer({ ok: true, status: 'completed', assistantMessage: 'Another.' });
  await next.done;
  // A private conversation is not written to the history by the window that took it over either.
  expect(heir.saved).toEqual([]);
  // Releasing the page gives back the thread id, by which the runtime can be told that the private
  // conversation has ended.
  expect(heir.session.releasePageChat('p')).toBe(session.thread().threadId);
});

test('what waits behind a turn is asked in the window to which its page has gone, unless it has been changed there', async () => {
  const { session, browser, send } = openSession();
  const openBrowserPageState = [{ id: 'a', url: A, incognito: false } as PageListEntry];
  browser.patch({ openBrowserPageState });
  void send('One');
  await session.runAssistantTask('Two', ON_PAGE);
  session.threads.patch('a', { draft: 'Three' });
  const [left] = session.unsentTexts();

  const browserContext = { kind: 'page_chat', url: A };
  // Has the id of the thread that the queued message belongs to, so the new window finds that very
  // conversation.
  const entry = { id: left!.queued!.threadId, result: { ok: true }, browserContext, messages: [] };
  // The first round leaves the text alone, the second puts "Not " in front of it.
  for (const change of ['', 'Not ']) {
    const heir = openSession({ entry });
    heir.browser.patch({ openBrowserPageState });
    heir.session.putBackText(left!);
    heir.session.threads.patch('a', { draft: change + heir.session.thread().draft });
    // Draining has to wait until the saved conversation is found, as the message is to go out in
    // its thread.
    await vi.waitUntil(() => heir.session.thread().threadId, { interval: 1 });
    // Unchanged, "Two" is still known as a queued message: it is sent, and "Three" stays as the
    // draft. Once changed, the two cannot be told apart any more, so nothing is sent and the whole
    // text stays in the field.
    expect(heir.session.drainBrowserAssistantFollowUps()).toBe(change === '');
    expect(heir.session.thread().draft).toBe(change ? 'Not Two\n\nThree' : 'Three');
    expect(heir.session.thread().task).toMatchObject(
      change ? { id: entry.id } : { id: entry.id, command: 'Two' },
    );
  }
});

test('a question for leave that was answered in words is saved with what was decided', async () => {
  const { send, saved } = openSession();
  const permission = { approvalToken: 'no in words', subject: { what: 'Create x.txt' } };
  const execution = { reason: 'permission_required', permission };
  const asked = await send('Save it');
  asked.answer({ status: 'needs_input', assistantMessage: 'Review it.', execution });
  await asked.done;
  const refused = await send('No');
  const note = 'Nothing was saved.';
  // The decision arrives while the turn with the "No" is still at work. It is matched by the
  // approval token, since the `threadId` here is not that of the conversation.
  proposals.hear({
    ...permission,
    threadId: 'any',
    turnId: '',
    privateSession: false,
    state: 'refused',
    note,
  });
  refused.answer({ ok: true, assistantMessage: 'All right.' });
  await refused.done;
  // The second message, which asked for leave, now carries the decision and what it was about. A
  // later reader of the history sees that it was settled.
  expect(saved.at(-1)).toMatchObject({
    messages: [{}, { decision: { text: 'Discarded', what: 'Create x.txt' } }, {}, { text: 'All right.' }],
  });
});

test('what others add to a conversation is there with the next question, but never takes the place of a turn at work', async () => {
  const { session, send, said } = openSession();
  const first = await send('One');
  const { threadId: id } = session.thread();
  const result = { ok: true, status: 'completed', assistantMessage: 'Second.' } as const;
  const talk = ['One', 'First.', 'Two', 'Second.'];
  const messages = talk.map((text, index) => ({ role: index % 2 ? 'assistant' : 'user', text }) as const);
  const entry = { id, revision: 2, messages, result };
  const change = { taskId: id, revision: 2, updatedAt: '' };
  // The first turn is still at work here, so the newer entry is not taken in. `isOlderThan` stays
  // true, which tells the caller to try again.
  session.catchUp(entry);
  expect([said(), session.isOlderThan(change)]).toEqual([['One'], true]);
  first.answer({ ok: true, assistantMessage: 'First.' });
  await first.done;

  // The same entry, after the turn has ended: now its four messages take the place of the two that
  // were here.
  session.catchUp(entry);
  expect([said(), session.isOlderThan(change)]).toEqual([talk, false]);
  // The next revision is counted from the one that was caught up with, 2, and so becomes 3.
  expect((await send('Three')).body).toMatchObject({
    messages: talk.map((text) => ({ text })),
    taskHistory: { revision: 3 },
  });
});

test('a view that watches the turn of another window goes on to the next one', async () => {
  const saying = (revision: number, ...texts: string[]) => ({
    id: 'saved',
    lastTurnId: `turn ${revision}`,
    revision,
    result: { ok: true, status: 'working' as const },
    messages: texts.map((text) => ({ role: 'user', text }) as const),
    browserContext: { kind: 'page_chat', url: A } as const,
  });
  // Saved as working, and the runtime says that the turn still runs. So this view watches a turn
  // that it has not started.
  const { session, said } = openSession({ entry: saying(1, 'One'), execution: { state: 'running' } });
  await session.findConversation();
  await expect.poll(said).toEqual(['One']);
  expect(session.isOlderThan({ taskId: 'saved', revision: 2, updatedAt: '' })).toBe(true);
  // Taken in even though the status is working, because the turn is not this view's own.
  session.catchUp(saying(2, 'One', 'Two'));
  expect(said()).toEqual(['One', 'Two']);
});

test('whoever asks for the saved conversation while it is looked for waits until it is there', async () => {
  const entry = {
    id: 'saved',
    result: { ok: true, status: 'completed' },
    messages: [{ role: 'user', text: 'One' }],
    browserContext: { kind: 'page_chat', url: A },
  };
  const { session, said, send } = openSession({ entry });
  void session.findConversation();
  // The second call must wait for the search that the first has begun. If it returned at once, the
  // next line would find no messages.
  await session.findConversation();
  expect(said()).toEqual(['One']);
  const { body } = await send('Two');
  // The next question goes on in the saved conversation and does not start a new thread.
  expect(body.threadId).toBe('saved');
});

test('a document on this machine has its conversation again after a restart', async () => {
  const url = 'file:///home/me/Invoice.pdf';
  const messages = [{ role: 'user', text: 'When is it due?' }];
  const entry = { id: 'saved', result: { ok: true }, messages, browserContext: { kind: 'page_chat', url } };
  const { session, show, said } = openSession({ entry });
  // The address has no website in it, yet the conversation is found by it, even from a tab with
  // another id.
  show('b', url);
  await session.findConversation();
  expect(said()).toEqual(['When is it due?']);
});

test('a turn whose conversation is closed before it is sent does not stay at work in the history', async () => {
  const { session, saved, turns } = openSession();
  // Not awaited, so the page is released before the request has gone out.
  const done = session.runAssistantTask('Never mind');
  session.releasePageChat('a');
  await done;
  // The turn had already been saved as working. A second save as blocked has to follow, or the
  // history would show it at work for good.
  expect([turns.length, saved.map(({ result }) => result.status)]).toEqual([0, ['working', 'blocked']]);
});

test('a private tab without a readable page is private all the same', async () => {
  const { session, show, send, saved } = openSession();
  // The page has no content to read, so only the tab's own flag can say that it is private.
  show('p', 'about:blank', true);
  const turn = await send('Secret');
  turn.answer({ ok: true });
  await turn.done;
  // The message was sent with `activePageContext` on, but there is no page to give, so the request
  // says false. The private flag holds all the same.
  expect(turn.body).toMatchObject({ privateSession: true, activePageContext: false });
  expect([saved, session.releasePageChat('p')]).toEqual([[], turn.body.threadId]);
});

// In the first case the runtime knows nothing of the turn, so it counts as interrupted. In the
// second it has ended with a result that the history has not got yet, and the session takes the
// text from there.
test.each([
  [null, 'This task was interrupted before it finished. Try it again to continue.'],
  [{ state: 'terminal', historyPersisted: false, result: { ok: true, assistantMessage: 'Sent.' } }, 'Sent.'],
])('a conversation saved at work, whose turn is %j, ends with "%s"', async (execution, text) => {
  const entry = {
    id: 'saved',
    lastTurnId: 'turn',
    result: { status: 'working' },
    messages: [{ role: 'user', text: 'Send it' }],
    browserContext: { kind: 'page_chat', url: A },
  };
  const { session, said, saved } = openSession({ entry, execution });
  await session.findConversation();
  await expect.poll(said).toEqual(['Send it', text]);
  // Exactly one save, so the conversation is no longer at work when it is opened the next time.
  expect(saved).toMatchObject([{ result: { assistantMessage: text } }]);
});
