import { tmpdir } from 'node:os';
import { expect, test, vi } from 'vitest';

import { createCodexHandoff, createCodexRepositoryPicker } from './codex.ts';

const SAVED = { taskId: 'task-0001', threadId: '0199a213-81c0-7800-8aa1-bbab2a035a53' };
const openProfile = () => ({ activeLocalProfileId: 'ada', activeProfileRoot: () => '/nowhere' });

test('only the conversation that a task has saved is opened in the editor', async () => {
  const openUrl = vi.fn(async () => ({ ok: true }) as const);
  const open = createCodexHandoff({ openUrl }, openProfile(), async ({ taskId }) => taskId === SAVED.taskId);
  for (const change of [{ threadId: `${SAVED.threadId}?prompt=x` }, { taskId: 'task-0002' }]) {
    expect(await open({ ...SAVED, ...change })).toMatchObject({ ok: false });
  }
  expect(await open(SAVED)).toEqual({ ok: true });
  expect(openUrl.mock.calls).toEqual([[`vscode://openai.chatgpt/local/${SAVED.threadId}`]]);
});

test('one folder dialog is open at a time, and its answer does not go to another profile', async () => {
  const dialog = Promise.withResolvers<string>();
  const profile = openProfile();
  const choose = createCodexRepositoryPicker({ openFolder: () => dialog.promise }, profile);
  const caller = { state: { closed: false } } as never;
  const first = choose(caller);
  expect(await choose(caller)).toEqual({ ok: false, message: 'Finish choosing a repository first.' });
  profile.activeLocalProfileId = 'bob';
  dialog.resolve(tmpdir());
  expect(await first).toEqual({ ok: false, canceled: true });
});
