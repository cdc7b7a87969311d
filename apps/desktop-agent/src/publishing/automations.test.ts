import { expect, onTestFinished, test, vi } from 'vitest';

import type { JsonRecord } from '#shared/checks.ts';
import { isPendingApproval, type WorkflowRun } from '#shared/workflows/run.ts';
import { conversationPlan } from '../../../../services/hosted/ai/conversation-plan.ts';
import { openTestRuntime } from '../testing/open-test-runtime.ts';
import { type Answer, createBlog, play } from './testing/blog.ts';

const ADDRESS = 'https://blog.test/notes';

/** An automation that puts notes on a blog, which `answer` plays. It knows it by name, or as chosen from a list. */
async function openAutomation(answer: Answer, blogIs = 'named') {
  const { fetch } = globalThis;
  const blog = play(answer);
  const reach = vi
    .spyOn(globalThis, 'fetch')
    .mockImplementation((address, options) =>
      String(address).startsWith(ADDRESS) ? blog(address, options) : fetch(address, options),
    );
  onTestFinished(() => reach.mockRestore());
  const { post, get, service, services } = await openTestRuntime();
  await services.hostedServices.requestAccess();
  const connect = (applicationPassword: string) =>
    post('/api/publishing/wordpress/connections', {
      label: 'Notes',
      hosting: 'self_hosted',
      siteUrl: ADDRESS,
      username: 'ada',
      applicationPassword,
    });
  const connected = await connect('one two');
  const connectionId = blogIs === 'chosen' ? (connected.body.connection as JsonRecord).id : 'Notes';
  const written = { documentId: '$steps.draft.documentId', revision: '$steps.draft.revision' };
  const steps = [
    {
      id: 'draft',
      skillId: 'orvan.content.prepare',
      inputs: { mode: 'import', title: 'Prices', sourceText: '$inputs.notes' },
    },
    {
      id: 'preview',
      skillId: 'wordpress.post.preview',
      inputs: { connectionId, status: 'draft', ...written },
    },
    {
      id: 'post',
      skillId: 'wordpress.post.publish',
      // It saves the draft that was prepared, without saying so.
      inputs: { connectionId, ...written, connectionRevision: '$steps.preview.connectionRevision' },
    },
  ];
  const saved = await post('/api/workflows', { name: 'Publish notes', steps });
  const { id } = saved.body.workflow as JsonRecord;
  const runOf = async (reply: ReturnType<typeof post>) => {
    const { body } = await reply;
    if (!body.run) throw new Error(String(body.error));
    const run = body.run as WorkflowRun;
    return { run, card: isPendingApproval(run.pending) ? run.pending : undefined };
  };
  type Shown = Awaited<ReturnType<typeof runOf>>;
  return {
    post,
    service,
    connect,
    start: (notes: string) => runOf(post('/api/workflows/run', { id, inputs: { notes } })),
    look: ({ run }: Shown) => runOf(get(`/api/workflow-runs/${run.id}`)),
    goOn: ({ run }: Shown) => runOf(post('/api/workflows/resume', { runId: run.id })),
    approve: ({ run, card }: Shown) =>
      runOf(post('/api/workflows/resume', { runId: run.id, approved: true, approvalToken: card?.token })),
  };
}

test('an automation tells before its approval that the post of a lost answer is there', async () => {
  const { posts, answer } = createBlog();
  const { start, approve } = await openAutomation((request) => {
    const reply = answer(request);
    if (request.method === 'POST') throw new TypeError('fetch failed');
    return reply;
  });
  const first = await start('Tea is 3.50.');
  expect(first.card?.confirmation).toBeNull();
  expect((await approve(first)).run.failure).toMatchObject({ outcomeUnknown: true });
  expect((await start('A tea is 3.50.')).card?.confirmation?.message).toBe(
    '“Prices” is on the blog already (https://blog.test/notes/1): this would be another post.',
  );
  expect(posts).toHaveLength(1);
});

test('a post that went out while an automation waited for its approval is told of before another is made', async () => {
  const { posts, answer } = createBlog();
  const { start, approve, goOn } = await openAutomation(answer);
  const [first, second] = [await start('Tea is 3.50.'), await start('A tea is 3.50.')];
  await approve(first);
  const stopped = await approve(second);
  expect(stopped.run.pending).toMatchObject({ type: 'publish_review_changed' });
  const again = await goOn(stopped);
  expect(again.card?.confirmation?.message).toContain('this would be another post');
  expect(posts).toHaveLength(1);
  expect((await approve(again)).run.status).toBe('completed');
  expect(posts).toMatchObject([{ status: 'draft' }, { status: 'draft' }]);
});

test.each(['named', 'chosen'])('shows the post again once its %s blog is connected anew', async (blogIs) => {
  const { posts, answer } = createBlog();
  const refused = new Set<string>();
  const { start, approve, goOn, connect } = await openAutomation(
    (request) =>
      refused.has(request.login)
        ? Response.json({ code: 'incorrect_password', data: { status: 401 } }, { status: 401 })
        : answer(request),
    blogIs,
  );
  const started = await start('Tea is 3.50.');
  refused.add(`Basic ${btoa('ada:one two')}`);
  const stopped = await approve(started);
  expect(stopped.run.pending).toMatchObject({ type: 'integration_setup_required', integration: 'wordpress' });
  await connect('three four');
  const again = await goOn(stopped);
  expect([again.run.status, posts.length]).toEqual(['needs_approval', 0]);
  expect((await approve(again)).run.status).toBe('completed');
  expect(posts).toHaveLength(1);
});

test('a post that is corrected while its automation waits is shown and published as corrected', async () => {
  const { posts, answer } = createBlog();
  const { start, approve, look, post, service } = await openAutomation(answer);
  const started = await start('Tea is 3.50.\n\n- Cake is 4.');
  service.reply('planConversationTurn', ({ facts }) => {
    const source = { title: 'Prices', body: 'Tea is 3.50.\n\n- Cake is 4.' };
    expect(facts).toMatchObject({ pendingTask: { source } });
    const task = { source: { ...source, body: source.body.replace('3.50', '3.80') }, status: 'publish' };
    const details = { relationship: 'continue_pending' };
    const plan = { status: 'ready', effect: 'state_change', action: 'publish_wordpress_document' } as const;
    return { result: { ok: true, data: conversationPlan({ ...plan, task, details }) } };
  });
  const messages = [{ role: 'assistant', text: 'Approve it.', waitingRunId: started.run.id }];
  await post('/api/agent-turn', {
    message: 'Make it 3.80, and public',
    threadId: crypto.randomUUID(),
    messages,
  });
  const corrected = await look(started);
  expect(corrected.card?.review).toEqual([
    { label: 'Action', value: 'Publish a WordPress post' },
    { label: 'Blog', value: 'Notes' },
    { label: 'Status', value: 'Public' },
    { label: 'Title', value: 'Prices' },
    { label: 'Text', value: 'Tea is 3.80.\n\n- Cake is 4.' },
  ]);
  const { run: done } = await approve(corrected);
  expect(done.status).toBe('completed');
  // The text that was not published must not stand under the news that it was.
  expect(done.message).toContain('Tea is 3.80');
  expect(done.message).not.toContain('Tea is 3.50');
  expect(posts).toMatchObject([{ status: 'publish', content: { raw: expect.stringContaining('3.80') } }]);
});
