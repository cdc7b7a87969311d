import { expect, test, vi } from 'vitest';
import { createAskMessages } from './ask-messages.tsx';

test('a question that waited and was asked out of sight can be gone to, and is told of until it is reached', () => {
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
