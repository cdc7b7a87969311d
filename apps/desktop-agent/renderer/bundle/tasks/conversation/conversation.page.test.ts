import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { CONTINUE_AFTER_CONNECTING } from '#shared/turns/request.ts';
import type {
  ConversationFeature,
  ConversationMessage,
} from '../../../contracts/tasks/conversation/conversation.ts';
import { flushSync } from '../../core/flush-sync.ts';
import { createConversation } from './conversation-feature.tsx';
import { savedConversation } from './messages/saved-conversation.ts';

let host: HTMLElement;
let conversation: ConversationFeature;

beforeEach(() => {
  const render = (text: string | null | undefined) => `<p>${text}</p>`;
  vi.stubGlobal('OrvanMarkdown', { render });
  vi.stubGlobal('matchMedia', () => ({ matches: false }));
  vi.useFakeTimers();
  host = document.createElement('div');
  document.body.append(host);
  conversation = createConversation(host);
});
afterEach(() => {
  conversation.dispose();
  host.remove();
  // The renderer must find its own frames done, or it asks for none again.
  vi.runAllTimers();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const user = (text: string): ConversationMessage => ({ id: 'question', role: 'user', text });
const answer = (text: string, more: Partial<ConversationMessage> = {}): ConversationMessage => ({
  id: 'answer',
  role: 'assistant',
  agentName: 'Orvanta Agent',
  text,
  ...more,
});
const shown = () => host.lastElementChild as HTMLElement;
const button = (name: string) => {
  const buttons = [...host.querySelectorAll('button')];
  return buttons.find(
    (one) => (one.getAttribute('aria-label') ?? one.textContent) === name,
  ) as HTMLButtonElement;
};

test('streamed text is drawn once per frame, anything else at once', () => {
  const live = { isLiveStreaming: true, state: 'streaming' } as const;
  const listener = vi.fn();
  conversation.subscribe(listener);
  for (const text of ['a', 'ab', 'abc']) conversation.setMessages([answer(text, live)]);
  expect(host.textContent).toBe('');
  vi.advanceTimersToNextFrame();
  expect(shown().querySelector('.message-markdown')?.textContent).toBe('abc');
  expect(listener).toHaveBeenCalledTimes(3);

  conversation.setMessages([answer('abcd', live)]);
  conversation.setMessages([answer('done')]);
  expect(shown().dataset.messageText).toBe('done');
  vi.advanceTimersToNextFrame();
  expect(shown().dataset.messageText).toBe('done');
});

test('an answer stands in the elements in which it was written', () => {
  const question = user('Why?');
  const draft = answer('Because', {
    id: 'draft',
    transient: true,
    isLiveStreaming: true,
    state: 'streaming',
  });
  conversation.setMessages([question, draft]);
  vi.advanceTimersToNextFrame();
  const paragraph = shown().querySelector('p');
  // The page takes the draft away first.
  conversation.setMessages([question]);
  conversation.setMessages([question, answer('Because')]);
  expect(shown().dataset.messageId).toBe('answer');
  expect(shown().querySelector('p')).toBe(paragraph);

  conversation.setMessages([question, draft]);
  vi.advanceTimersToNextFrame();
  conversation.setMessages([question]);
  vi.advanceTimersToNextFrame();
  expect(shown().dataset.messageId).toBe('question');
});

test('the card of a connection goes once its request was continued, or asked again', () => {
  const connectionSetup = { label: 'WordPress', integration: '', actions: [] };
  const card = { label: 'Connect WordPress', action: 'connect_service', connectionSetup } as const;
  const asked = answer('Choose the blog.', { actions: [card] });
  const cards = () => host.querySelectorAll('.connection-setup-card').length;
  const other = [user('How long is a title?'), answer('Short.', { id: 'other' })];
  conversation.setMessages([asked, ...other]);
  expect(cards()).toBe(1);
  conversation.setMessages([asked, ...other, { ...asked, id: 'again' }]);
  expect(cards()).toBe(1);
  conversation.setMessages([asked, ...other, { ...user(CONTINUE_AFTER_CONNECTING), id: 'on' }]);
  expect(cards()).toBe(0);
});

test('a sign-in is offered until its task has gone on, also below a side question', () => {
  const signIn = { label: 'Authorize Gmail', action: 'connect_google' } as const;
  const done = { label: 'I’ve authorized', continuation: 'login_complete', command: 'Delete the mail' };
  const asked = answer('Grant access below.', { actions: [signIn, done] });
  const other = answer('Lima.', { id: 'other' });
  conversation.setMessages([asked, user('What is the capital of Peru?'), { ...other, isAside: true }]);
  expect(button('Authorize Gmail')).toBeDefined();
  for (const again of [[], [user('Delete the mail')]]) {
    conversation.setMessages([asked, ...again, { ...other, text: 'Deleted.' }]);
    expect(button('Authorize Gmail')).toBeUndefined();
  }
  const working = answer('', { id: 'working', state: 'responding', transient: true });
  conversation.setMessages([asked, working]);
  expect(button('Authorize Gmail')).toBeUndefined();
  conversation.setMessages([asked, user('What is the capital of Peru?'), working]);
  expect(button('Authorize Gmail')).toBeDefined();
  const waiting = { ...asked, turnId: 'turn-1', signIns: ['turn-1'] };
  const beside = [waiting, user('Make a file'), { ...other, turnId: 'turn-2', signIns: ['turn-1'] }];
  conversation.setMessages(beside);
  expect(button('Authorize Gmail')).toBeDefined();
  expect(conversation.contextSnapshot((text) => text)[0]).toMatchObject({ retried: 'Delete the mail' });
  conversation.setMessages([...beside, { ...other, id: 'done', turnId: 'turn-3', signIns: [] }]);
  expect(button('Authorize Gmail')).toBeUndefined();
  expect(conversation.contextSnapshot((text) => text)[0]).not.toHaveProperty('retried');
});

test('an invitation cannot be edited while a message is answered, whose card would take the form away', () => {
  const event = {
    title: 'Picnic',
    startsAt: '2027-03-06T10:00',
    timeZone: 'Asia/Tokyo',
    durationMinutes: 60,
    attendees: [],
    accountEmail: '',
  };
  const review = {
    action: 'grant_permission',
    permission: { approvalToken: 'picnic' },
    approvalPreview: { kind: 'calendar_invitation', event },
  } as const;
  conversation.configure({ approvePermission: async () => true });
  const asked = answer('Review it.', { actions: [review] });
  const working = answer('', { id: 'working', state: 'responding', transient: true });
  conversation.setMessages([asked]);
  flushSync(() => button('Edit details').click());
  const isHeld = (...after: ConversationMessage[]) => {
    conversation.setMessages([asked, ...after]);
    const isTold = host.textContent?.includes('once your last message is answered');
    return [host.querySelector('textarea')?.disabled, isTold];
  };
  expect(isHeld(user('Add Carol'), working)).toEqual([true, true]);
  expect(isHeld(user('Add Carol'), answer('Who is that?', { id: 'other' }))).toEqual([false, false]);
  // Another step that was approved just now.
  expect(isHeld(working)).toEqual([false, false]);
});

test('a placeholder says what is being done, and nothing else', () => {
  expect(conversation.setWorkingActivity('Reading')).toBe(false);
  conversation.setMessages([user('Hi'), answer('', { state: 'responding', transient: true })]);
  expect(conversation.setWorkingActivity('Reading')).toBe(true);
  expect(shown().querySelector('.response-indicator-label')?.textContent).toBe('Reading');
  expect(shown().querySelector('button')).toBeNull();
  conversation.setWorkingActivity('');
  expect(shown().querySelector('.response-indicator-label')?.textContent).toBe('Working');
});

test('the steps of a task stand folded under its answer, also when it was saved', () => {
  const planSteps = [
    { title: 'Open the shop', detail: '', status: 'done' },
    { title: 'Order milk', detail: 'Sold out', status: 'blocked' },
    { title: 'Tell Ada', detail: 'No answer', status: 'blocked', isUnconfirmed: true },
  ] as const;
  const saved = savedConversation([answer('No milk.', { planSteps })]);
  conversation.setMessages([answer('No milk.', saved[0])]);
  const steps = shown().querySelector('details');
  expect([steps?.open, steps?.querySelector('summary')?.textContent]).toEqual([false, 'Steps · 3']);
  expect(steps?.textContent).toContain('Order milkNot doneSold outTell AdaUnconfirmedNo answer');
});

test('a long answer unrolls, and can be used once it is there', async () => {
  const text = 'word '.repeat(100).trim();
  conversation.setMessages([answer(text, { progressivelyReveal: true })]);
  expect(shown().querySelector('.message-markdown')?.textContent).toHaveLength(140);
  expect(shown().getAttribute('aria-busy')).toBe('true');
  expect(button('Copy response')).toBeUndefined();
  await vi.advanceTimersByTimeAsync(2000);
  expect(shown().querySelector('.message-markdown')?.textContent).toBe(text);
  expect(button('Copy response')).toBeDefined();
});

test('an answer is copied as it was written, and as it looks for where that can be pasted', () => {
  const writeClipboardText = vi.fn(async () => ({ ok: true }));
  vi.stubGlobal('orvanBrowser', { writeClipboardText });
  conversation.setMessages([answer('**tea**')]);
  button('Copy response').click();
  expect(writeClipboardText).toHaveBeenCalledWith(
    '**tea**',
    expect.stringMatching(/^<div><p.*>\*\*tea\*\*<\/p><\/div>$/),
  );
});

test('actions reach their handlers, and a handler that fails leaves its button as it was', async () => {
  let fail: (failure: Error) => void = () => {};
  const work = new Promise((_, reject) => {
    fail = reject;
  });
  const handlers = {
    runAction: vi.fn(async (_name: string, control: { disabled: boolean; textContent: string | null }) => {
      control.disabled = true;
      control.textContent = 'Connecting…';
      await work;
    }),
    approvePermission: vi.fn(),
    launchCommand: vi.fn(),
  };
  const launch = { label: 'Again', command: 'again' };
  conversation.configure(handlers);
  conversation.setMessages([
    answer('Done', {
      actions: [
        { label: 'Connect', action: 'open_jira_connection' },
        { label: 'Allow', action: 'grant_permission', command: 'send', permission: { approvalToken: 't 1' } },
        launch,
        { label: 'No effect' },
        { label: 'Feedback', action: 'report_task_feedback' },
      ],
    }),
  ]);
  const names = [...host.querySelectorAll('.message-actions button')].map((one) => one.textContent);
  expect(names).toEqual(['Discard', 'Allow', 'Connect', 'Again']);

  button('Connect').click();
  await vi.advanceTimersByTimeAsync(0);
  expect(button('Connecting…')?.disabled).toBe(true);
  fail(new Error('offline'));
  await vi.advanceTimersByTimeAsync(0);
  expect(button('Connect')?.disabled).toBe(false);
  expect(handlers.runAction).toHaveBeenCalledWith('open_jira_connection', expect.anything());

  button('Allow').click();
  const dataset = { permission: '%7B%22approvalToken%22%3A%22t%201%22%7D', command: 'send' };
  expect(handlers.approvePermission.mock.lastCall?.[0]).toMatchObject({
    dataset: { ...dataset, ownerMessageId: 'answer' },
  });
  button('Again').click();
  expect(handlers.launchCommand).toHaveBeenCalledWith(button('Again'), launch);
});

test('only actions that the page offers now are shown', () => {
  const actions = [{ label: 'Save', action: 'save_task_as_workflow' as const }];
  conversation.setMessages([answer('Done', { actions })]);
  let isOffered = false;
  conversation.setActionVisibility(() => isOffered);
  expect(button('Save')).toBeUndefined();
  isOffered = true;
  conversation.setMessages([...conversation.getMessages()]);
  expect(button('Save')).toBeDefined();
});

test('an answer that was given with a button is offered no longer', () => {
  const offered = ['Yes, replace it', 'Use another name'];
  const asking = answer('Replace it?', { actions: offered.map((label) => ({ label, command: label })) });
  const after = (said: string) => {
    conversation.setMessages([user(said), asking, { ...user(said), id: 'reply' }]);
    return offered.filter(button);
  };
  expect(after('What is in it?')).toEqual(offered);
  expect(after('Yes, replace it')).toEqual(['Use another name']);
});

test('what is left of a task is offered until the task has gone on, also below a side question', () => {
  const rest = { label: 'Send the rest', command: 'Send only the others.', risk: 'draft' };
  const stopped = answer('Gmail sent 1 of 3.', { actions: [rest] });
  const next = answer('It was busy.', { id: 'next' });
  conversation.setMessages([stopped, user('Why?'), { ...next, isAside: true }]);
  expect(button(rest.label)).toBeDefined();
  conversation.setMessages([stopped, user('Try the others again'), { ...next, text: 'Gmail sent 2.' }]);
  expect(button(rest.label)).toBeUndefined();
});

test('an automation that was tried again is not offered to be tried again above what came of it', () => {
  const stopped = answer('It stopped.', { actions: [{ label: 'Try again', action: 'retry_run' }] });
  conversation.setMessages([stopped]);
  expect(button('Try again')).toBeDefined();
  conversation.setMessages([stopped, user('Try again'), answer('Email sent.', { id: 'next' })]);
  expect(button('Try again')).toBeUndefined();
});

test('an answer without text has no tools, unless it can be printed or reported', () => {
  const tools = (more: Partial<ConversationMessage>) => {
    conversation.setMessages([answer(' ', { suppressCopy: true, ...more })]);
    return Boolean(host.querySelector('.response-utility-actions'));
  };
  expect(tools({})).toBe(false);
  expect(tools({ downloadPdf: true })).toBe(true);
  expect(tools({ actions: [{ action: 'report_task_feedback' }] })).toBe(true);
});

test('job applications open through the page', () => {
  const openJobApply = vi.fn();
  const render = () => '<p><a href="https://jobs.test/1" data-job-apply="true">Apply</a></p>';
  vi.stubGlobal('OrvanMarkdown', { render });
  conversation.configure({ openJobApply });
  conversation.setMessages([answer('Apply')]);
  const click = new MouseEvent('click', { bubbles: true, cancelable: true });
  host.querySelector('a')?.dispatchEvent(click);
  expect(openJobApply).toHaveBeenCalledWith('https://jobs.test/1');
  expect(click.defaultPrevented).toBe(true);
});

test('a conversation that ended stays empty', () => {
  conversation.setMessages([answer('Done')]);
  expect(conversation.messageElement('answer')).toBe(shown());
  conversation.dispose();
  conversation.setMessages([answer('Late')]);
  conversation.render({ messages: [answer('Late')] });
  expect([host.childElementCount, conversation.getMessages().length]).toEqual([0, 0]);
  expect(conversation.setWorkingActivity('Late')).toBe(false);
});

test('how jobs were searched for stays folded away in an answer from the history', () => {
  conversation.setMessages([answer('One job.\n\n### Search details\n\nSearched: Lists')]);
  expect(host.querySelector('details')?.textContent).toContain('Searched: Lists');
});
