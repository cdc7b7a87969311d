/*
 * Takes texts through preparing, reviewing and publishing against a blog played in memory, and at
 * the end against a real WordPress where one is available. Most tests open their own publishing
 * tools with one connected blog, obtain a plan from a review, and hand that plan to the publishing
 * step, often more than once. In between they disturb the blog: replies get lost, passwords are
 * refused, posts are changed or put in the trash. The array `posts` is the blog's own state, so a
 * test can both count what was made and alter it in place. The order of the calls is the point of
 * many tests, since a plan remembers what was known when it was reviewed.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';

import type { JsonRecord } from '#shared/checks.ts';
import { serveWordpress, wordpress } from '../../../../tests/peers/wordpress.ts';
import { withExecutionWatchdog } from '../execution/watchdog.ts';
import { loadContentDocument } from './content-document.ts';
import { createContentPublishing } from './content-publishing.ts';
import {
  executeWordpressPublish,
  prepareContentDocument,
  prepareWordpressPublish,
} from './publishing-steps.ts';
import { createBlog, play } from './testing/blog.ts';
import { createWordpressConnections, wordpressConnection } from './wordpress-connections.ts';
import { prepareWordpressTask } from './wordpress-task.ts';

const BLOG = { label: 'Notes', hosting: 'self_hosted', siteUrl: 'https://blog.test/notes/' };
/**
 * Some tests spell this login out as `ada:one two`, to refuse it or to own a post, so a change
 * here has to be made there as well.
 */
const LOGIN = { username: 'ada', applicationPassword: 'one two' };

/**
 * Opens publishing with one blog connected. The directory and the credentials are new for each
 * call, so no test sees the posts or connections of another. It has to be called while a test
 * runs, because it registers its cleanup with that test.
 */
async function openPublishing(fetch: typeof globalThis.fetch, blog: JsonRecord = { ...BLOG, ...LOGIN }) {
  const rootDir = await mkdtemp(join(tmpdir(), 'publishing-'));
  onTestFinished(() => rm(rootDir, { recursive: true, force: true }));
  const secrets = new Map<string, JsonRecord>();
  const credentials = {
    getExternalIntegrationCredential: async (id: string) => secrets.get(id) ?? null,
    saveExternalIntegrationCredential: async (id: string, value: JsonRecord) => void secrets.set(id, value),
    deleteExternalIntegrationCredential: async (id: string) => void secrets.delete(id),
  };
  const blogs = createWordpressConnections(rootDir, credentials, { fetch });
  // The AI fails by default. `prepare` imports finished text, so it gets by without one, and a
  // test that needs an answer brings its own.
  const ai = { createContentDocumentWithAI: async () => ({ ok: false }) };
  const tools = { rootDir, blogs, ai };
  const connection = await blogs.saveWordpressConnection(blog);
  const readers = { readConnectedApp: async () => ({ ok: false }) };

  // Saves the text as a new document and reviews it. Two calls with the same body therefore give
  // two document ids for one text, which is how the tests play somebody who starts over.
  async function prepare(body = '<p>Tom &amp; Jerry</p>', status = 'publish') {
    const inputs = { mode: 'import', title: 'Tom & Jerry', sourceText: body, format: 'html' };
    const { output } = await prepareContentDocument(tools, inputs, readers);
    const { documentId } = output as JsonRecord;
    const preview = await prepareWordpressPublish(tools, { connectionId: connection.id, documentId, status });
    return { documentId, preview, plan: preview.output as JsonRecord };
  }
  // Runs the plan exactly as given, so a test can also change single fields of it or withhold the
  // approval.
  const publish = (plan: JsonRecord, approved = true) => executeWordpressPublish(tools, plan, { approved });
  return { tools, connection, prepare, publish, content: createContentPublishing(rootDir) };
}

// The AI's title replaces the given "Notes", but its excerpt is emptied: a person approves only
// what the review shows, and the excerpt isn't part of it.
test('nothing of what the AI writes is kept for the blog that no review shows', async () => {
  const { tools } = await openPublishing(play(createBlog().answer));
  const data = JSON.parse('{ "title": "Bread", "body": "Rye.", "excerpt": "Never shown." }');
  const ai = { createContentDocumentWithAI: async () => ({ ok: true, data }) };
  const inputs = { request: 'Write about bread.', title: 'Notes', sourceText: 'Rye.' };
  const readers = { readConnectedApp: async () => ({ ok: false }) };
  const { output } = await prepareContentDocument({ ...tools, ai }, inputs, readers);
  const { documentId } = output as JsonRecord;
  expect(await loadContentDocument(tools.rootDir, String(documentId))).toMatchObject({
    title: 'Bread',
    excerpt: '',
  });
});

test('what was reviewed is published once, and not what has changed since', async () => {
  const { posts, answer } = createBlog();
  const { prepare, publish, content } = await openPublishing(play(answer));
  const { plan } = await prepare('<p style="color:red;">Tom &amp; Jerry</p>');
  expect(await publish(plan, false)).toMatchObject({ reason: 'approval_required' });
  // Whoever is asked for the blog may also name it, or give its address.
  for (const connectionId of [plan.connectionId, ' notes', 'https://blog.test/notes/']) {
    // All three rounds report the first post. The name matches despite the small letter and the
    // space before it.
    expect(await publish({ ...plan, connectionId })).toMatchObject({
      ok: true,
      message: 'WordPress post published: https://blog.test/notes/1',
    });
  }
  // Three successful calls left one post. The title is escaped for the blog, while the saved
  // document checked at the end keeps the plain `&`.
  expect(posts).toMatchObject([{ title: { raw: 'Tom &amp; Jerry' }, status: 'publish' }]);
  // A revision other than the saved one means that the text isn't the one that was approved, so
  // nothing is sent.
  expect(await publish({ ...plan, revision: 'older' })).toMatchObject({ reason: 'publish_review_changed' });
  expect((await content.loadContentDocument(String(plan.documentId))).title).toBe('Tom & Jerry');
});

test('a blog that is connected anew takes the place of the password that it refuses by now, and of no other', async () => {
  const refused = new Set<string>();
  const { tools, connection } = await openPublishing(
    play(({ login }) =>
      refused.has(atob(login.slice('Basic '.length)))
        ? Response.json({ code: 'incorrect_password', data: { status: 401 } }, { status: 401 })
        : [],
    ),
  );
  const connect = (login: JsonRecord) => tools.blogs.saveWordpressConnection({ ...BLOG, ...LOGIN, ...login });
  // A second user of the same blog. His password still works, so his connection has to survive
  // what follows.
  const bob = await connect({ username: 'bob' });
  // Only now is the first login refused. It had to work until here, or the blog couldn't have been
  // connected with it.
  refused.add('ada:one two');
  const renewed = await connect({ applicationPassword: 'three four' });
  // The renewed connection comes after Bob's, and the old id no longer finds anything: it is a new
  // connection, not an edited one.
  expect(await tools.blogs.listWordpressConnections()).toEqual([bob, renewed]);
  expect(await tools.blogs.getWordpressConnection(connection.id)).toBeNull();
});

test('a post that was deleted on the blog can be published again', async () => {
  const { posts, answer } = createBlog();
  const { prepare, publish } = await openPublishing(play(answer));
  const { plan } = await prepare();
  await publish(plan);
  // The blog answers from this same array, so the change is what the next request sees.
  Object.assign(posts[0]!, { status: 'trash' });
  expect(await publish(plan)).toMatchObject({ ok: true, output: { postId: 2 } });
  // The second press finds the new post 2 and makes no third.
  expect(await publish(plan)).toMatchObject({ ok: true, output: { postId: 2 } });
});

// Two failures that look alike to the user are told apart. After a lost reply the post may exist
// and has to be looked for; after a refusal it surely doesn't, and sending again is right.
test('a post whose reply was lost is never made again, and one that was refused can be', async () => {
  const { posts, answer } = createBlog();
  let isFirst = true;
  let mayPost = false;
  const { prepare, publish, tools, content } = await openPublishing(
    play((request) => {
      if (request.method !== 'POST') return answer(request);
      if (request.body.status === 'draft' && !mayPost) {
        // This answer is given before `answer` sees the request, so no post comes into being. Its
        // body has the form of a WordPress error, which makes it a refusal by WordPress itself.
        mayPost = true;
        return Response.json({ code: 'rest_forbidden', data: { status: 403 } }, { status: 403 });
      }
      // The blog handles the request first and the reply is lost afterwards. Thrown before this
      // line, the error would stand for a post that never arrived.
      const reply = answer(request);
      if (!isFirst) return reply;
      isFirst = false;
      throw new TypeError('fetch failed');
    }),
  );
  const { plan } = await prepare();
  expect(await publish(plan)).toMatchObject({
    reason: 'publish_outcome_unknown',
    outcomeUnknown: true,
    message: expect.stringContaining('may already be on the blog'),
  });
  // Whoever has changed the text once may do so again before approving it.
  for (const body of ['Written anew.', 'Written once more.']) {
    // The title is the same and the text is not, so the review has to warn that the first post may
    // be there.
    const source = { title: 'Tom & Jerry', body };
    expect(await prepareWordpressTask(tools, content, { source, status: 'publish' })).toMatchObject({
      message: expect.stringContaining('on the blog already (https://blog.test/notes/1)'),
      approvalPreview: { mayBeThere: true },
    });
  }
  const other = { title: 'Tea', body: 'Another post.' };
  const next = await prepareWordpressTask(tools, content, { source: other, status: 'publish' });
  // Neither the title nor the text is that of the lost post, so there is no suspicion to report.
  expect(next.approvalPreview).not.toHaveProperty('mayBeThere');
  // Whoever tries again gets a new draft of the same text.
  for (const again of [(await prepare()).plan, plan, plan]) {
    // The new draft and the old plan both lead to the post that the blog made at first.
    expect(await publish(again)).toMatchObject({ ok: true, output: { postId: 1 } });
  }
  expect(posts).toHaveLength(1);

  const { plan: draft } = await prepare(undefined, 'draft');
  // The answer names the connection that was refused, so that it can be renewed.
  expect(await publish(draft)).toMatchObject({
    reason: 'provider_connection_required',
    provider: 'WordPress',
    nativeSetup: { refused: plan.connectionId },
  });
  // The refusal left nothing uncertain behind, so the same plan goes through without any waiting.
  expect(await publish(draft)).toMatchObject({ ok: true });
});

test('a post whose reply was lost is named before others until one of them is published', async () => {
  const { answer } = createBlog();
  let isFirst = true;
  const { prepare, publish, tools, content } = await openPublishing(
    play((request) => {
      // Again the post is made before its reply is lost.
      const reply = answer(request);
      if (request.method !== 'POST' || !isFirst) return reply;
      isFirst = false;
      throw new TypeError('fetch failed');
    }),
  );
  await publish((await prepare()).plan);
  const review = (title: string) =>
    prepareWordpressTask(tools, content, { source: { title, body: `${title}.` }, status: 'publish' });
  const next = await review('Tea');
  // The sentence ends right after the link. "Tea" is a different text, so nothing says that it
  // would be another post beside the first.
  expect(next.message).toMatch(/is on the blog already \(\S+\)\.$/);
  await publish(next.wordpressPlan as JsonRecord);
  // Once "Tea" is published, the review of a third text no longer brings up the lost one.
  expect((await review('Cake')).message).not.toContain('on the blog already');
});

// Both cases lose the reply of a post made by Ada and then publish the same document as Bob. They
// differ only in whether Ada's connection is still there when the post is looked for.
test.for([
  ['is found through another user of the blog', true, { ok: true, output: { postId: 1 } }],
  ['is not made again by one who may not see it', false, { reason: 'publish_outcome_unknown' }],
] as const)('a post whose reply was lost %s', async ([, isConnected, result]) => {
  // Only the date is faked. Timers stay real, so file access and promises go on as usual.
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const { posts, answer } = createBlog();
  const { prepare, publish, tools, connection } = await openPublishing(
    play((request) => {
      const reply = answer(request);
      // Unlike in other tests, no reply to a POST ever arrives, so a success can only come from
      // finding the post.
      if (request.method === 'POST') throw new TypeError('fetch failed');
      return reply;
    }),
  );
  const { plan } = await prepare();
  await publish(plan);
  const other = await tools.blogs.saveWordpressConnection({ ...BLOG, ...LOGIN, username: 'bob' });
  const { documentId } = plan;
  const { output } = await prepareWordpressPublish(tools, { connectionId: other.id, documentId });
  // Three minutes are long enough for the blog to be done with the first request, so the result
  // doesn't merely reflect that it is too early to tell.
  vi.advanceTimersByTime(3 * 60_000);
  // Now only Bob's login is left to look with. Not finding the post proves nothing then, and the
  // outcome stays unknown instead of leading to a second post.
  if (!isConnected) await tools.blogs.deleteWordpressConnection(connection.id);
  expect(await publish(output as JsonRecord)).toMatchObject(result);
  expect(posts).toHaveLength(1);
});

test('an automation that calls a blog otherwise means the only one, and says which one it misses among others', async () => {
  const { prepare, tools, publish } = await openPublishing(play(createBlog().answer));
  const { plan } = await prepare();
  const reviewOf = (connectionId: string) => prepareWordpressPublish(tools, { ...plan, connectionId });
  // No blog has this name, but with a single connection there is no doubt which one is meant.
  expect(await reviewOf('my blog')).toMatchObject({ ok: true, output: { destination: 'Notes' } });
  expect(await publish({ ...plan, connectionId: 'my blog' })).toMatchObject({ ok: true });
  // An address is more definite than a name: one that belongs to another site isn't taken to mean
  // the only blog.
  expect(await reviewOf('https://other.test')).toMatchObject({ reason: 'integration_setup_required' });
  // With a second connection the loose name is no longer clear, so the same call now fails and
  // quotes the name it couldn't place.
  await tools.blogs.saveWordpressConnection({ ...BLOG, ...LOGIN, label: 'Recipes' });
  expect(await reviewOf('my blog')).toMatchObject({
    reason: 'integration_setup_required',
    message: expect.stringContaining('“my blog”'),
  });
});

// The lost post can't be recognised by its text, which somebody has corrected on the blog. The
// test checks that it is found all the same, that an old post with the same title isn't mistaken
// for it, and that only its deletion allows a new one.
test('a post whose reply was lost is not made again after its text was changed on the blog', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const { posts, answer } = createBlog();
  let isLost = true;
  let isRefused = false;
  const { prepare, publish } = await openPublishing(
    play((request) => {
      if (isRefused)
        return Response.json({ code: 'incorrect_password', data: { status: 401 } }, { status: 401 });
      const reply = answer(request);
      if (request.method === 'POST' && isLost) throw new TypeError('fetch failed');
      return reply;
    }),
  );
  // Another one of that title, from long ago, has nothing to do with it.
  const old = {
    id: 1,
    status: 'publish',
    title: { raw: 'Tom &amp; Jerry' },
    date_gmt: '2020-01-01T00:00:00',
  };
  const login = `Basic ${btoa('ada:one two')}`;
  // The old post belongs to the same user and has the same title, so neither of these can tell the
  // two apart; its date and text can. It takes index 0, so the lost post is `posts[1]` with id 2.
  posts.push({ ...old, login, link: 'https://blog.test/notes/1', content: { raw: 'Long ago.' } });
  const { plan } = await prepare();
  await publish(plan);
  Object.assign(posts[1]!, { content: { raw: '<p>Tom &amp; Jerry, corrected</p>' } });
  vi.advanceTimersByTime(3 * 60_000);
  isLost = false;
  // Without a new password nobody could ever look for it.
  isRefused = true;
  // The refused password doesn't settle the earlier question: the answer asks for a new connection
  // and still says that the outcome is unknown.
  expect(await publish(plan)).toMatchObject({
    reason: 'provider_connection_required',
    outcomeUnknown: true,
    nativeSetup: { refused: plan.connectionId },
  });
  isRefused = false;
  // In the first round the post still has its title. It is renamed at the end of that round, so
  // the second round passes only if its id was remembered.
  for (const again of [(await prepare()).plan, plan]) {
    expect(await publish(again)).toMatchObject({
      reason: 'publish_verification_required',
      output: { postId: 2 },
      message: expect.stringContaining('It is public: https://blog.test/notes/1'),
    });
    // It is known from now on.
    Object.assign(posts[1]!, { title: { raw: 'Cat and mouse' } });
  }
  expect(posts).toHaveLength(2);
  Object.assign(posts[1]!, { status: 'trash' });
  // The post in the trash keeps its place in the array, so the new one gets id 3.
  expect(await publish(plan)).toMatchObject({ ok: true, output: { postId: 3 } });
});

test('who stops while a post is on its way is told that it may be there, and gets no second one', async () => {
  const { posts, answer } = createBlog();
  const controller = new AbortController();
  const { prepare, publish, tools } = await openPublishing(
    play((request) => {
      // The stop comes while the request is under way, and the blog still carries it out. That is
      // the case in which the user must not be told that nothing happened.
      if (request.method === 'POST') controller.abort(new Error('Stopped by user'));
      return answer(request);
    }),
  );
  const { plan } = await prepare();
  // The watchdog gives up before the publishing has ended, so its promise is kept here to be
  // awaited later.
  let ended: Promise<unknown> = Promise.resolve();
  const stopped = withExecutionWatchdog(
    { rootDir: tools.rootDir, controller },
    () => (ended = publish(plan)),
  );
  await expect(stopped).rejects.toMatchObject({ outcomeUnknown: true });
  // Without this wait the next attempt could overlap the stopped one, and the directory might be
  // removed while it is still in use.
  await ended;
  expect(await publish((await prepare()).plan)).toMatchObject({ ok: true, output: { postId: 1 } });
  expect(posts).toHaveLength(1);
});

test('a draft is published as it stands, also when the conversation only calls it "it"', async () => {
  const { posts, answer } = createBlog();
  let isReachable = true;
  const { prepare, publish, tools, content } = await openPublishing(
    play((request) => {
      // `posts` leaves the id undefined, while `posts/1` gives "1". A POST with an id changes an
      // existing post, which this test handles itself.
      const [, id] = request.path.split('/');
      if (!isReachable) throw new TypeError('fetch failed');
      if (request.method !== 'POST' || !id) return answer(request);
      // Only the status is taken over. Ids start at 1 and the array at 0, hence the subtraction.
      return Object.assign(posts[Number(id) - 1] ?? {}, { status: request.body.status });
    }),
  );
  const { plan } = await prepare(undefined, 'draft');
  const { evidenceCache } = await publish(plan);
  // There is no source at all here. The document comes from the evidence of the last publishing,
  // and the review has to lead to the same document id.
  const review = await prepareWordpressTask(tools, content, { status: 'publish' }, evidenceCache);
  expect(review.wordpressPlan).toMatchObject({ documentId: plan.documentId });
  // Also when nothing came of the review.
  const again = await prepareWordpressTask(tools, content, { status: 'publish' }, review.evidenceCache);
  // The first review was never approved, yet its own evidence leads to an equal plan.
  expect(again.wordpressPlan).toEqual(review.wordpressPlan);
  isReachable = false;
  // With the blog out of reach the draft can't be compared, and that alone must not make the
  // review speak of another post.
  const offline = await prepareWordpressTask(tools, content, { status: 'publish' }, review.evidenceCache);
  isReachable = true;
  for (const { approvalPreview } of [again, offline]) expect(approvalPreview).not.toHaveProperty('isAnother');
  // One that somebody has changed there stays a draft.
  const { content: written } = posts[0]!;
  // The blog's version now differs from the saved text. Publishing it would put words online that
  // nobody has reviewed, so the review offers a separate post.
  Object.assign(posts[0]!, { content: { raw: '<p>Changed there.</p>' } });
  expect(
    await prepareWordpressTask(tools, content, { status: 'publish' }, review.evidenceCache),
  ).toMatchObject({
    approvalPreview: { isAnother: true },
    message: expect.stringContaining('changed there since'),
  });
  // The former text is put back, so the plan reviewed earlier fits again and turns draft 1 into
  // the public post.
  Object.assign(posts[0]!, { content: written });
  expect(await publish(review.wordpressPlan as JsonRecord)).toMatchObject({
    ok: true,
    output: { postId: 1 },
  });
  expect(posts).toMatchObject([{ status: 'publish' }]);
  const other = { source: { title: 'Other', body: 'Another text.' }, status: 'publish' };
  const changed = await prepareWordpressTask(tools, content, other, evidenceCache);
  // What was published can still be asked about.
  const published = { title: evidenceCache?.title, body: evidenceCache?.visibleText };
  // The evidence now describes the new text, though this one was merely reviewed. What was really
  // published is kept beside it under `published`.
  expect(changed.evidenceCache).toMatchObject({ visibleText: 'Another text.', extractedData: { published } });
  const once = await prepareWordpressTask(tools, content, { status: 'publish' }, review.evidenceCache);
  expect(once.approvalPreview).not.toHaveProperty('isAnother');
  // The old plan would save a draft, but its post is public by now. It is refused rather than
  // taken offline.
  expect(await publish(plan)).toMatchObject({
    ok: false,
    message: expect.stringContaining('public already'),
  });
});

test('who corrects a post is told that another one comes beside it, as long as the first is there', async () => {
  const { posts, answer } = createBlog();
  const { publish, tools, content } = await openPublishing(play(answer));
  const review = async (title: string, body: string, status = 'publish') => {
    const asked = await prepareWordpressTask(tools, content, { source: { title, body }, status });
    // The news is the last sentence of the message, so this works only while the news itself
    // contains no full stop followed by a space.
    return { plan: asked.wordpressPlan as JsonRecord, news: asked.message?.split('. ').at(-1), asked };
  };
  const beside = '“Fair” is on the blog already (https://blog.test/notes/1): this would be another post.';
  await publish((await review('Fair', 'On Monday.', 'draft')).plan);
  // That draft becomes the post.
  expect((await review('Fair', 'On Monday.')).asked.approvalPreview).not.toHaveProperty('isAnother');
  Object.assign(posts[0]!, { status: 'publish' });
  // Either likeness is enough: the first two rows share the title, the third shares only the text.
  for (const [title, body] of [
    ['Fair', 'On Tuesday.'],
    ['Fair', 'On Wednesday.'],
    ['Great Fair', 'On Monday.'],
  ] as const) {
    expect(await review(title, body)).toMatchObject({
      news: beside,
      asked: { approvalPreview: { isAnother: true } },
    });
  }
  // Neither the title nor the text is known to the blog, so nothing is said of another post.
  expect((await review('Tea', 'Every day.')).asked.approvalPreview).not.toHaveProperty('isAnother');
  // A post in the trash no longer counts, and the correction is treated as a first post.
  Object.assign(posts[0]!, { status: 'trash' });
  expect((await review('Fair', 'On Tuesday.')).asked.approvalPreview).not.toHaveProperty('isAnother');
});

test('a review that stood open while the same post went out elsewhere makes no second one', async () => {
  const { posts, answer } = createBlog();
  const { publish, tools, content } = await openPublishing(play(answer));
  const review = async () => {
    const source = { title: 'Fair', body: 'On Monday.' };
    const asked = await prepareWordpressTask(tools, content, { source, status: 'publish' });
    return asked.wordpressPlan as JsonRecord;
  };
  // Both reviews are made before anything is published, so neither tells of the other.
  const [first, second] = [await review(), await review()];
  await publish(first);
  // By now the blog holds a post that this person wasn't told about. The plan is sent back for a
  // new review, which can mention it.
  expect(await publish(second)).toMatchObject({
    reason: 'publish_review_changed',
    message: expect.stringContaining('“Fair” is on the blog already (https://blog.test/notes/1)'),
  });
  // Pressed twice, it is the same post; told of the first, somebody may want another.
  expect(await publish(first)).toMatchObject({ ok: true, output: { postId: 1 } });
  expect(posts).toHaveLength(1);
  // This review was made with the first post in view. Approving it is a clear wish for a second
  // one, so post 2 is made.
  expect(await publish(await review())).toMatchObject({ ok: true, output: { postId: 2 } });
});

// Nothing arrives at the blog at first, but the sender can't know that. It has to wait until a
// late arrival is ruled out before it may send the text again.
test('a post that never reached the blog is sent again once the blog cannot be at work on it', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const { posts, answer } = createBlog();
  let isDown = false;
  const { prepare, publish } = await openPublishing(
    play((request) => {
      if (isDown) throw new TypeError('fetch failed');
      return answer(request);
    }),
  );
  const { plan } = await prepare();
  // The review still reached the blog; from here on requests fail before `answer` sees them, so no
  // post is made.
  isDown = true;
  await publish(plan);
  expect(await publish((await prepare()).plan)).toMatchObject({ reason: 'publish_outcome_unknown' });
  isDown = false;
  const { plan: again } = await prepare();
  // The blog is reachable again and has no such post, but no time has passed. A request might
  // still be at work there, so nothing is sent yet.
  expect(await publish(again)).toMatchObject({ reason: 'publish_outcome_unknown' });
  expect(posts).toEqual([]);
  vi.advanceTimersByTime(3 * 60_000);
  // After three minutes without a post the same plan is sent for the first time with success.
  expect(await publish(again)).toMatchObject({ ok: true });
  // Said once more on purpose, the same text is a post of its own.
  expect(await publish((await prepare()).plan)).toMatchObject({ ok: true, output: { postId: 2 } });
  expect(posts).toHaveLength(2);
});

test('a reference to an image of ours reaches no blog, whichever way is taken', async () => {
  const { posts, answer } = createBlog();
  const { prepare, publish, tools, content, connection } = await openPublishing(play(answer));
  // The reference is refused already in the first review, before there is a plan that could be
  // approved.
  const { documentId, preview } = await prepare(`<p>a</p><img src="orvan-media:${'a'.repeat(64)}" />`);
  expect(preview.reason).toBe('publishing_media_unavailable');
  const { revision } = await content.loadContentDocument(String(documentId));
  const { plan } = await prepare();
  // The second way takes an approved plan of a clean text and puts the other document into it. The
  // revision fits the document, so only the check for images at publishing can stop it.
  expect(await publish({ ...plan, documentId, revision })).toMatchObject({
    reason: 'publishing_media_unavailable',
  });
  const source = { document: { id: documentId, revision, path: 'x' } };
  const task = { source, status: 'publish', connectionId: connection.id };
  // The third way hands the saved document to the task, with status and blog given, so that no
  // other question comes first.
  expect(await prepareWordpressTask(tools, content, task)).toMatchObject({
    reason: 'publishing_media_unavailable',
  });
  expect(posts).toEqual([]);
});

test('a task asks for the blog, for draft or post, and for leave to do exactly that', async () => {
  const { tools, content, connection } = await openPublishing(play(createBlog().answer));
  // The given task is spread last, so a case could replace the source as well.
  const ask = (task: JsonRecord) =>
    prepareWordpressTask(tools, content, { source: { title: 'Launch', body: 'In May.' }, ...task });
  // Without a source and without evidence there is nothing that "it" could mean.
  expect(await prepareWordpressTask(tools, content, {})).toMatchObject({
    reason: 'source_document_required',
  });
  // The only blog is found without being named, so the status is the first thing left to ask.
  expect(await ask({})).toMatchObject({ reason: 'publishing_status_required' });
  const review = await ask({ status: 'draft', destinationUrl: 'https://blog.test/notes/' });
  expect(review).toMatchObject({
    reason: 'permission_required',
    permission: { label: 'Save draft: Launch on Notes', domain: 'blog.test' },
    approvalPreview: { document: { html: '<p>In May.</p>\n' } },
  });
  // Each time the text is a new draft, yet it is the same post.
  expect((await ask({ status: 'draft' })).permission).toEqual(review.permission);
  // The status is part of the scope, so leave to save a draft is no leave to publish.
  expect((await ask({ status: 'publish' })).permission).not.toMatchObject({
    scope: review.permission?.scope,
  });
  // A blog is connected, only not at this address, so the user is asked to choose.
  expect(await ask({ destinationUrl: 'https://other.test' })).toMatchObject({
    nativeSetup: { state: 'choose_destination' },
  });
  await tools.blogs.deleteWordpressConnection(connection.id);
  // The wish for a draft is handed on to the setup, so it needn't be asked for again afterwards.
  expect(await ask({ status: 'draft' })).toMatchObject({
    nativeSetup: { state: 'setup_required', requestedStatus: 'draft' },
  });
});

// The rejected addresses are plain HTTP, one with a user name in it, and two that climb out of a
// directory, once written out and once percent-encoded. The last two rows have a malformed site ID
// and an unknown kind of hosting.
test.for([
  [{ hosting: 'self_hosted', siteUrl: 'http://blog.test' }, 'HTTPS site URL'],
  [{ hosting: 'self_hosted', siteUrl: 'https://ada@blog.test' }, 'HTTPS site URL'],
  [{ hosting: 'self_hosted', siteUrl: 'https://blog.test/a/../b' }, 'HTTPS site URL'],
  [{ hosting: 'self_hosted', siteUrl: 'https://blog.test/%2e%2e/b' }, 'HTTPS site URL'],
  [{ hosting: 'wordpress_com', siteId: 'blog-.' }, 'site ID or host name'],
  [{ hosting: 'elsewhere' }, 'Choose'],
] as const)('no blog: %o', ([input, message]) => {
  expect(() => wordpressConnection({ label: 'Notes', ...input })).toThrow(message);
});

// People copy the address from wherever they are in the blog. Admin and login pages, with query
// and fragment, are cut back to the blog itself, and `/notes` has to survive because it belongs to
// the address.
test.for([
  '',
  '/',
  '/wp-admin/profile.php#application-passwords-section',
  '/wp-login.php?redirect_to=https%3A%2F%2Fblog.test%2Fnotes%2Fwp-admin%2F&reauth=1',
])('a blog whose address ends in "%s"', (end) => {
  const siteUrl = `https://blog.test/notes${end}`;
  expect(wordpressConnection({ label: 'Notes', hosting: 'self_hosted', siteUrl })).toMatchObject({
    siteUrl: 'https://blog.test/notes',
  });
});

// Runs only where a WordPress can be started. Two roles are tried because WordPress filters the
// HTML of an author more strictly than that of an administrator, so the stored text may differ
// from what was sent.
test.runIf(wordpress)('a real blog, as administrator and as author', { timeout: 240_000 }, async () => {
  await using site = await serveWordpress();
  // The administrator has id 1 in a new installation, so this user gets id 2. The table below
  // relies on both.
  await site.php('wp_insert_user(["user_login" => "author", "user_pass" => "x", "role" => "author"]);');
  for (const [user, id] of [
    ['admin', 1],
    ['author', 2],
  ] as const) {
    // The function returns the readable password first, and this is the only moment at which it
    // can be had.
    const applicationPassword = await site.php(
      `echo WP_Application_Passwords::create_new_application_password(${id}, ["name" => "test"])[0];`,
    );
    // The blog speaks plain HTTP here, which no connection may.
    let isLost = true;
    // Requests go to the local site through `?rest_route=`. That already opens the query, so a
    // later `?context` has to become `&context`.
    const reach: typeof fetch = async (address, options) => {
      const reply = await fetch(
        String(address)
          .replace('https://blog.test/wp-json/', `${site.origin}/?rest_route=/`)
          .replace('?context', '&context'),
        options,
      );
      // The real blog has stored the post by now; only the first reply for each user is lost.
      if (options?.method !== 'POST' || !isLost) return reply;
      isLost = false;
      throw new TypeError('fetch failed');
    };
    const { prepare, publish } = await openPublishing(reach, {
      label: 'Blog',
      hosting: 'self_hosted',
      siteUrl: 'https://blog.test',
      username: user,
      applicationPassword,
    });
    // The text holds what WordPress may rewrite or strip when saving: a style, a script, a bare
    // `&` and curly quotes. The post has to be recognised nevertheless.
    const text =
      '<h2 style="color:red;">A & B</h2><script>alert(1)</script><p>“Done” <a href="https://a.test/?a=1&b=2">here</a></p>';
    const { plan } = await prepare(text);
    expect(await publish(plan)).toMatchObject({ reason: 'publish_outcome_unknown' });
    // A new draft of the same text finds the post whose reply was lost, and so does the old plan
    // after it.
    expect(await publish((await prepare(text)).plan)).toMatchObject({ ok: true });
    expect(await publish(plan)).toMatchObject({ ok: true });
    const found = await site.php(`echo json_encode(get_posts(["author" => ${id}]));`);
    const posts = JSON.parse(found) as { post_content: string }[];
    // The filter leaves out posts that came with the installation, so the count covers only the
    // text of this test.
    expect(posts.filter(({ post_content }) => post_content.includes('Done'))).toHaveLength(1);
    expect(found).not.toContain('alert(1)');
  }
});
