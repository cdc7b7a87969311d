import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';

import { createTabAssistants, type TabAssistants } from './tab-assistants.ts';

const conversationId = 'thread-1';
let rootDir: string;
let tabs: TabAssistants;
let now: number;

beforeEach(async () => {
  rootDir = await mkdtemp(join(tmpdir(), 'tabs-'));
  now = 0;
  tabs = createTabAssistants(rootDir, () => now);
});

afterEach(() => rm(rootDir, { recursive: true, force: true }));

test('a tab keeps its conversation until it is unbound from that one', async () => {
  await tabs.bindTabAssistantConversation({ tabId: 'tab', conversationId });
  await tabs.bindTabAssistantConversation({ tabId: ' tab ', conversationId });
  const bound = { tabId: 'tab', conversationId, revision: 2, updatedAt: '1970-01-01T00:00:00.000Z' };
  expect(await createTabAssistants(rootDir).getTabAssistantState('tab')).toEqual(bound);
  expect(await tabs.getTabAssistantState('toString')).toBeNull();

  expect(await tabs.deleteTabAssistantState('tab', 'thread-2')).toBe(false);
  expect(await tabs.deleteTabAssistantState('tab', conversationId)).toBe(true);
  expect(await tabs.deleteTabAssistantState('tab')).toBe(false);
  expect(await tabs.getTabAssistantState('tab')).toBeNull();
});

test('the tab bound longest ago makes room', async () => {
  const binding = { conversationId, revision: 1 };
  const updatedAt = (minute: number) => new Date(minute * 60_000).toISOString();
  const full = Array.from({ length: 200 }, (_, index) => [
    `tab-${index}`,
    { ...binding, updatedAt: updatedAt(index) },
  ]);
  await tabs.bindTabAssistantConversation({ tabId: 'tab-0', conversationId });
  const file = join(rootDir, 'data/tab-assistant-state.json');
  await writeFile(file, JSON.stringify({ version: 1, tabs: Object.fromEntries(full) }));

  now = 300 * 60_000;
  expect(await tabs.bindTabAssistantConversation({ tabId: 'new', conversationId })).toMatchObject({
    revision: 1,
  });
  expect(await tabs.getTabAssistantState('tab-0')).toBeNull();
  expect(await tabs.getTabAssistantState('tab-1')).not.toBeNull();
});

test('a turn binds the page it is about, unless it is private', async () => {
  const page = { activePageContext: true, activeBrowserPageId: 'tab' };
  const turn = { ...page, threadId: conversationId, privateSession: false };
  expect(await tabs.bindTabAssistantTurn({ ...turn, privateSession: true })).toBeNull();
  expect(await tabs.bindTabAssistantTurn({ ...turn, activePageContext: false })).toBeNull();
  expect(await tabs.bindTabAssistantTurn({ ...turn, activeBrowserPageId: null })).toBeNull();
  expect(await tabs.bindTabAssistantTurn(turn)).toMatchObject({ tabId: 'tab', conversationId });
});

test.each(['', '__proto__', 'constructor', 'x'.repeat(241), 'a\nb'])('%j names no tab', async (tabId) => {
  const binding = tabs.bindTabAssistantConversation({ tabId, conversationId });
  await expect(binding).rejects.toThrow('Invalid browser tab id.');
});

test.each(['short', 'thread/one', null])('%j names no conversation', async (id) => {
  const binding = tabs.bindTabAssistantConversation({ tabId: 'tab', conversationId: id });
  await expect(binding).rejects.toThrow('Invalid conversation id.');
  expect(await readdir(rootDir)).toEqual([]);
});

test.each([
  [[]],
  [{ tab: [] }],
  [{ tab: { conversationId, revision: 0, updatedAt: '2026-01-01' } }],
  [{ tab: { conversationId, revision: 1, updatedAt: 'today' } }],
])('a file that holds %j is set aside', async (stored) => {
  await tabs.bindTabAssistantConversation({ tabId: 'tab', conversationId });
  const file = join(rootDir, 'data/tab-assistant-state.json');
  await writeFile(file, JSON.stringify({ version: 1, tabs: stored }));
  expect(await tabs.getTabAssistantState('tab')).toBeNull();
  expect(await readdir(join(rootDir, 'data'))).toEqual([expect.stringContaining('.corrupt-')]);
});
