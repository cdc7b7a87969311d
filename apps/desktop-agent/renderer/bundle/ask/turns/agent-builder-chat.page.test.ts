import { expect, test, vi } from 'vitest';
import type { UnsentFieldTexts } from '#shared/tasks/unsent-text.ts';
import { offerFeature } from '../../core/registry.ts';
import type { PageThreadSources } from '../conversations/page-threads.ts';
import { createThreadStore } from '../conversations/thread-store.ts';
import { createAgentBuilderChat } from './agent-builder-chat.ts';

test('what is typed, and what was sent and never answered, is in the field when the page is back', async () => {
  let kept: UnsentFieldTexts | undefined;
  vi.stubGlobal('orvanBrowser', {
    keepUnsentFields(_: string, fields: UnsentFieldTexts) {
      kept = fields;
    },
    readUnsentFields: async () => ({ ok: true, fields: kept ?? {} }),
  });
  const answers = [Promise.resolve({ status: 'ready', assistantMessage: 'Done.' }), new Promise(() => {})];
  offerFeature('personalAgents', () => ({
    snapshot: () => ({ activeDraft: { id: 'cook', messages: [] } }),
    turn: () => answers.shift(),
  }));
  function open() {
    const threads = createThreadStore();
    const chat = createAgentBuilderChat({ threads, view: { viewId: () => '' } } as PageThreadSources);
    return { chat, threads };
  }

  const { chat, threads } = open();
  chat.showAgentBuilderDraft('cook', []);
  await vi.waitFor(() => expect(kept).toEqual({}));
  await chat.runAgentBuilderAssistant('A cook');
  void chat.runAgentBuilderAssistant('without meat');
  threads.patch('', { draft: 'And cheap' });

  const next = open();
  next.chat.showAgentBuilderDraft('cook', []);
  await vi.waitFor(() => expect(next.threads.get('').draft).toBe('without meat\n\nAnd cheap'));
  // Its answer came after the page had gone.
  const last = open();
  kept = { asked: 'without meat', draft: 'And cheap' };
  last.chat.showAgentBuilderDraft('cook', [{ role: 'user', text: 'without meat' }]);
  await vi.waitFor(() => expect(last.threads.get('').draft).toBe('And cheap'));
  vi.unstubAllGlobals();
});

test('what is typed when the agent is saved is in the field when it is edited again', async () => {
  const kept = new Map<string, UnsentFieldTexts>();
  vi.stubGlobal('orvanBrowser', {
    keepUnsentFields: (form: string, fields: UnsentFieldTexts) => kept.set(form, fields),
    readUnsentFields: async (form: string) => ({ ok: true, fields: kept.get(form) ?? {} }),
  });
  function open(draftId: string, agentId?: string) {
    const threads = createThreadStore();
    const chat = createAgentBuilderChat({ threads, view: { viewId: () => '' } } as PageThreadSources);
    chat.showAgentBuilderDraft(draftId, [], agentId);
    return { chat, threads, typed: () => threads.get('').draft };
  }
  const { chat, threads, typed } = open('first');
  await vi.waitFor(() => expect(kept.size).toBe(1));
  threads.patch('', { draft: 'Also desserts' });
  chat.leaveAgentBuilderDraft('cook');
  expect(typed()).toBe('');
  // Spoken before, and written down only now.
  threads.patch('', { draft: 'and drinks' });
  for (const draftId of ['next', 'next again']) {
    const next = open(draftId, 'cook');
    await vi.waitFor(() => expect(kept.get(`agent-builder:${draftId}`)).toBeDefined());
    expect(next.typed()).toBe(draftId === 'next' ? 'Also desserts\n\nand drinks' : '');
  }
  vi.unstubAllGlobals();
});
