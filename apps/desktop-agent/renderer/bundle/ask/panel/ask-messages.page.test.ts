import { expect, test, vi } from 'vitest';
import { registerFeature } from '../../core/registry.ts';
import { proposals } from '../../tasks/contract.ts';
import { createAskMessages } from './ask-messages.tsx';

registerFeature('pageChatApproval', {} as never);

test('whoever reads further up stays there, and can go to a question that waited and was asked out of sight', () => {
  vi.stubGlobal(
    'ResizeObserver',
    class {
      observe() {}
    },
  );
  document.body.innerHTML = `<section id="browser-assistant-messages"><div id="browser-assistant-message-list"></div></section>
    <section id="browser-assistant-queue"></section><textarea id="browser-assistant-command"></textarea>`;
  const [area, queue] = ['messages', 'queue'].map(
    (name) => document.getElementById(`browser-assistant-${name}`)!,
  );
  // Nothing has a place here: all is below an area that ends at 0.
  const end = vi.spyOn(area!, 'getBoundingClientRect');
  const panel = createAskMessages(document);
  const say = (...texts: string[]) => {
    const messages = texts.map((text) => ({ role: 'user', text }) as const);
    const thread = {
      threadId: 'tea',
      startedAt: '',
      messages,
      task: null,
      draft: '',
      queue: [],
      chatKey: '',
    };
    return { thread, viewId: 'a', agentName: '', pageTitle: '', creditActions: [] };
  };
  panel.render(say('Green?'), { revealLatest: true });

  // Where somebody reads is found again in another document, which is shown at its top first.
  vi.spyOn(area!, 'scrollHeight', 'get').mockReturnValue(2000);
  const height = vi.spyOn(area!, 'clientHeight', 'get').mockReturnValue(500);
  const scrollTo = (place: number) => {
    area!.scrollTop = place;
    area!.dispatchEvent(new Event('scroll'));
  };
  scrollTo(300);
  height.mockReturnValue(0);
  panel.leaveDocument();
  scrollTo(0);
  height.mockReturnValue(500);
  panel.render(say('Green?'));
  expect(area!.scrollTop).toBe(300);

  expect(queue!.textContent).toBe('');
  panel.render(say('Green?', 'And milk?'));
  expect(queue!.textContent).toContain('And milk?');
  panel.render(say('Green?', 'And milk?', 'And sugar?'));
  expect(queue!.querySelectorAll('article')).toHaveLength(2);

  end.mockReturnValue(new DOMRect(0, 0, 300, 500));
  queue!.querySelector('button')?.click();
  expect(queue!.textContent).toBe('');
  expect(document.activeElement?.id).toBe('browser-assistant-command');
});

test('a step that waits cannot be decided while what was said after it is being answered, and says why', () => {
  document.body.innerHTML = `<section id="browser-assistant-messages"><div id="browser-assistant-message-list"></div></section>
    <section id="browser-assistant-queue"></section>`;
  const permission = { approvalToken: 'eggs' };
  const approvalPreview = { kind: 'text_file', name: 'eggs.txt', text: '6 eggs' };
  const execution = { reason: 'permission_required', permission, approvalPreview };
  const asked = { role: 'assistant', text: 'Ready.', askedStep: { command: 'Note it', execution } };
  const more = { role: 'user', text: 'No, 12' };
  const change = { approvalToken: 'eggs', threadId: 'chat', turnId: '', privateSession: false, note: null };
  proposals.hear({ ...change, state: 'waits' });
  vi.stubGlobal('OrvanMarkdown', { render: (text: string) => text });
  const panel = createAskMessages(document);
  const seen = [
    { status: 'working', messages: [asked, more] },
    { status: 'completed', messages: [asked, more] },
    // Once it is approved.
    { status: 'working', messages: [asked] },
  ].map(({ status, messages }) => {
    const task = { id: 'chat', command: 'No, 12', status, result: null };
    const thread = { threadId: 'chat', startedAt: '', messages, task, draft: '', queue: [], chatKey: '' };
    const view = { thread, viewId: 'a', agentName: '', pageTitle: '', creditActions: [] };
    panel.render(view as unknown as Parameters<typeof panel.render>[0]);
    const isHeld = document.querySelector('.action-review')?.closest('[inert]') !== null;
    return [isHeld, document.body.textContent?.includes('once your last message is answered')];
  });
  expect(seen).toEqual([
    [true, true],
    [false, false],
    [true, false],
  ]);
});

test('a step that was approved before this page was there is not offered again', async () => {
  document.body.innerHTML = `<section id="browser-assistant-messages"><div id="browser-assistant-message-list"></div></section>
    <section id="browser-assistant-queue"></section>`;
  const permission = { approvalToken: 'order', subject: { what: 'Press “Order”' } };
  const approvalPreview = { kind: 'text_file', name: 'eggs.txt', text: '6 eggs' };
  const execution = { reason: 'permission_required', permission, approvalPreview };
  const standing = { approvalToken: 'order', threadId: 'shop', turnId: '', note: null, state: 'runs' };
  vi.stubGlobal('OrvanApi', { json: async () => ({ proposals: [standing] }) });
  vi.stubGlobal('OrvanMarkdown', { render: (text: string) => text });
  const task = { id: 'shop', command: 'Order', status: 'needs_input', result: { execution } };
  const messages = [{ role: 'assistant', text: 'Ready.' }];
  const thread = { threadId: 'shop', startedAt: '', messages, task, draft: '', queue: [], chatKey: '' };
  const view = { thread, viewId: 'a', agentName: '', pageTitle: '', creditActions: [] };
  const panel = createAskMessages(document);
  panel.render(view as unknown as Parameters<typeof panel.render>[0]);
  await vi.waitFor(() => expect(document.body.textContent).toContain('Approved'));
  expect(document.body.textContent).not.toContain('Discard');
});
