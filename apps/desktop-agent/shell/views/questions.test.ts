import { expect, test } from 'vitest';
import { createEmitter } from '../engine/emitter.ts';
import type { PageDialog, PageDialogAnswer } from '../types/index.ts';
import { answerDialogs, createLeaving, createPosts } from './questions.ts';

test('a question that an agent has answered is over, and what the person answers late is not sent to the next', async () => {
  const events = createEmitter<Record<string, object>>();
  const sent: unknown[] = [];
  const session = { on: events.on, send: async (_: string, choice: unknown) => sent.push(choice) };
  const posts = createPosts();
  const asked: { dialog: PageDialog; answer: (answer: PageDialogAnswer) => void }[] = [];
  posts.dialog.fill((dialog) => new Promise((answer) => asked.push({ dialog, answer })));
  answerDialogs(
    session as unknown as Parameters<typeof answerDialogs>[0],
    posts,
    createLeaving(posts.leave),
    () => undefined,
  );
  const ask = (message: string) => events.emit('Page.javascriptDialogOpening', { type: 'confirm', message });

  ask('Your name?');
  events.emit('Page.javascriptDialogClosed', {});
  ask('Delete the account?');
  expect(asked.map(({ dialog }) => dialog.closed.aborted)).toEqual([true, false]);
  asked[0]?.answer({ accept: true });
  asked[1]?.answer({ accept: false });
  await expect.poll(() => sent).toEqual([{ accept: false }]);
});
