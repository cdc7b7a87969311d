// Puts a reviewed document on a blog once, whatever happens on the way.
import { createHash } from 'node:crypto';
import type Sanitize from 'sanitize-html';

import { isIntegerWithin, isOneOf, type JsonRecord, matches, membersOf, textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { escapeHtml } from '#shared/text/html-text.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import { getRequestCancellationSignal } from '../execution/request-cancellation.ts';
import { currentExecution } from '../execution/scope.ts';
import type { SavedContentDocument } from './content-document.ts';
import {
  type OpenedBlog,
  type PublishAttempt,
  type WordpressConnections,
  wordpressConnectionRevision,
} from './wordpress-connections.ts';
import { WordpressRequestError, wordpressRequest } from './wordpress-request.ts';

export const POST_STATUSES = ['draft', 'publish'] as const;

/** What a post is made of. */
type Text = Pick<SavedContentDocument, 'title' | 'html'>;
type Reviewed = Pick<SavedContentDocument, 'id' | 'revision' | 'title' | 'html'>;
type Attempts = Pick<WordpressConnections, 'update' | 'listAttempts' | 'getWordpressConnection'>;

/** The answers with which a blog says that it has made no post. */
const REJECTIONS = [400, 401, 403, 404, 422];
const SIGN_IN_REFUSED = [401, 403];

/** How long a blog may still be at work on a request whose answer was lost. */
const AT_WORK_MS = 2 * 60_000;
/** How long an attempt counts as recent. Who tries again does so within this time. */
const RECENT_MS = 60 * 60_000;
/** How far the clocks of a blog and of this computer may lie apart. */
const CLOCKS_APART_MS = 60 * 60_000;

/** How many posts of a blog are looked through. It lists no more at once. */
const NEWEST = 100;

const UNCERTAIN =
  'A previous publishing attempt has an uncertain result. Check WordPress for the post before creating another copy.';

const MAY_BE_THERE = 'The post may already be on the blog.';

/**
 * Publishes a document on a blog. The attempt is on record before anything is sent. While its result is
 * unknown, the same text is sent there again only when the blog itself shows that it has no such post,
 * whichever draft holds the text and however the blog was connected anew. An attempt that gave a post is only
 * looked at again, unless that was deleted there.
 */
export async function publishWordpressDocument(
  { update, listAttempts, getWordpressConnection }: Attempts,
  blog: OpenedBlog,
  document: SavedContentDocument,
  status: unknown,
): Promise<TaskExecution> {
  if (!isOneOf(status, POST_STATUSES)) throw new Error('Choose draft or publish.');
  const { id: documentId, revision, title, html, excerpt } = document;
  const { apiBase } = blog.descriptor;
  const id = attemptId(blog, document, status);
  const started = {
    state: 'sending',
    startedAt: new Date().toISOString(),
    apiBase,
    revision,
    status,
    documentId,
    connectionId: blog.descriptor.id,
  } as const;
  const isOpen = (attempt: PublishAttempt) => isLostPost(attempt, apiBase, revision, status);
  /** Holds for every attempt of the same post: whichever of them is made again finds it. */
  const record = (attempt: PublishAttempt) =>
    update(({ attempts, ...store }) => {
      const open = Object.entries(attempts).flatMap(([key, one]) => (isOpen(one) ? [key] : []));
      const same = Object.fromEntries([id, ...open].map((key) => [key, attempt]));
      return { ...store, attempts: { ...attempts, ...same } };
    });

  /** Puts this attempt on record, or returns the earlier one that stands in its way. */
  async function claim(givenUp?: PublishAttempt): Promise<PublishAttempt | undefined> {
    let earlier: PublishAttempt | undefined;
    await update((store) => {
      const { [id]: own, ...others } = store.attempts;
      earlier = [own, ...Object.values(others).filter(isOpen)].find(
        (one) => one && !(givenUp && isGivenUp(one, givenUp)),
      );
      return earlier ? store : { ...store, attempts: { ...store.attempts, [id]: started } };
    });
    return earlier;
  }

  /** Finds a draft of this very text on the blog, which only has to be made public. */
  async function findDraft(): Promise<number | undefined> {
    if (status !== 'publish') return undefined;
    const saved = Object.values(await listAttempts()).findLast(
      (one) =>
        one.state === 'verified' &&
        one.apiBase === apiBase &&
        one.output.revision === revision &&
        one.output.status === 'draft',
    );
    if (!saved) return undefined;
    const post = membersOf(
      await wordpressRequest(blog, `posts/${saved.postId}?context=edit`).catch(() => null),
    );
    return post.status === 'draft' && (await holdsText(post, title, html)) ? saved.postId : undefined;
  }

  let takeBackAttempt = () => {};
  let earlier = await claim();
  if (earlier?.state === 'verified' && (await isDeleted(blog, earlier))) earlier = await claim(earlier);
  let postId = earlier?.postId;
  /** The connection that sees the post. */
  let reader = blog;
  if (earlier?.state === 'sending') {
    const sender = earlier.connectionId ? await getWordpressConnection(earlier.connectionId) : blog;
    reader = sender ?? blog;
    try {
      postId = numberOf(
        await findLostPost({ listAttempts, getWordpressConnection }, blog, earlier, document),
      );
      // From now on it is known also when somebody gives it another title there.
      if (postId !== undefined && earlier.postId === undefined) await record({ ...earlier, postId });
    } catch (error) {
      const isRefused = isSignInRefused(error) && reader.descriptor.id === blog.descriptor.id;
      if (!isRefused) return unfinished('publish_outcome_unknown', UNCERTAIN);
      const message = `${errorMessage(error)} ${UNCERTAIN}`;
      return unfinished('integration_setup_required', message, {
        integration: 'wordpress',
        outcomeUnknown: true,
      });
    }
    if (postId === undefined) {
      // Nobody is left who is sure to see it: the user has to look.
      const [wait, inWords] = sender ? [AT_WORK_MS, 'a few minutes'] : [RECENT_MS, 'an hour'];
      if (Date.now() - startOf(earlier) > wait) earlier = await claim(earlier);
      if (earlier) {
        return unfinished('publish_outcome_unknown', `${UNCERTAIN} You can try again in ${inWords}.`);
      }
    }
  }

  try {
    if (postId === undefined) {
      const place = ['posts', await findDraft()].filter(Boolean).join('/');
      const body = { title: escapeHtml(title), content: html, excerpt: escapeHtml(excerpt), status };
      // Whoever stops from here on is told that the post may be there.
      takeBackAttempt = currentExecution()?.attemptMutation() ?? takeBackAttempt;
      const created = membersOf(await wordpressRequest(blog, place, { method: 'POST', body }));
      if (!isIntegerWithin(created.id, 1, Number.MAX_SAFE_INTEGER)) {
        throw new Error('WordPress did not return a post ID.');
      }
      postId = created.id;
      await record({ ...started, postId });
    }
    const post = membersOf(await wordpressRequest(reader, `posts/${postId}?context=edit`));
    const url = textOf(post.link);
    if (post.id === postId && status === 'draft' && post.status === 'publish') {
      const message = `“${title}” is public already: ${url}. You can make it a draft again in WordPress.`;
      return unfinished('publish_request_rejected', message, { output: { postId } });
    }
    const isOurs =
      post.id === postId &&
      post.status === status &&
      matches(url, /^https?:\/\//) &&
      (await holdsText(post, title, html));
    if (!isOurs) {
      const place = post.status === 'publish' && url ? ` It is public: ${url}` : '';
      throw new Error(
        `WordPress post verification is incomplete. Review the saved post before continuing.${place}`,
      );
    }
    const output = { provider: 'wordpress', postId, status, url, documentId, revision };
    // What was stopped has told nobody of the post: whoever tries again finds it as after a lost answer.
    if (!getRequestCancellationSignal()?.aborted)
      await record({ state: 'verified', postId, output, apiBase });
    const done = status === 'publish' ? 'WordPress post published' : 'WordPress draft saved';
    return { ok: true, output, message: `${done}: ${url}` };
  } catch (error) {
    const answered = error instanceof WordpressRequestError ? error.status : undefined;
    const wasRejected = postId === undefined && isOneOf(answered, REJECTIONS);
    if (wasRejected) {
      takeBackAttempt();
      await update((store) => {
        const { [id]: _rejected, ...attempts } = store.attempts;
        return { ...store, attempts };
      });
    }
    const signIn = isSignInRefused(error);
    const reason = reasonFor(wasRejected, signIn, postId);
    const message = errorMessage(error);
    const isUnknown = reason === 'publish_outcome_unknown';
    return unfinished(
      reason,
      isUnknown ? `${message} ${MAY_BE_THERE} If you try again, that is checked first.` : message,
      {
        ...(signIn && { integration: 'wordpress' }),
        ...(postId !== undefined && { output: { postId } }),
      },
    );
  }
}

/** What whoever is about to approve a text hears of posts like it. `toldOf` is the part about one that has arrived. */
export async function newsOfPosts(...asked: Parameters<typeof newsOfLostPosts>) {
  const [{ news, mayBeThere }, toldOf] = await Promise.all([
    newsOfLostPosts(...asked),
    newsOfEarlierPost(...asked),
  ]);
  const told = [!news.includes(toldOf) && toldOf, news].filter(Boolean).join(' ');
  return { told, toldOf, mayBeThere };
}

/**
 * Tells whoever is about to approve a text what became of posts whose answer was lost. One that was written anew for
 * another try is not recognised as the same post, so the blog is asked for the earlier one. It is named as long as
 * somebody may try again, which is over with the next post, and as long as it is there when the text is like it.
 */
async function newsOfLostPosts(
  blogs: Attempts,
  blog: OpenedBlog,
  draft: Reviewed,
  status: string,
  load: (documentId: string) => Promise<Text>,
): Promise<{ readonly news: string; readonly mayBeThere: boolean }> {
  const { apiBase } = blog.descriptor;
  const attempts = await blogs.listAttempts();
  const lost = Object.entries(attempts).filter(([, one]) => isLostPost(one, apiBase));
  if (lost.some(([, one]) => isLostPost(one, apiBase, draft.revision, status))) {
    return { news: `${MAY_BE_THERE} That is checked before it is sent.`, mayBeThere: true };
  }
  // First what the person may be trying again.
  const told = (await Promise.all(lost.map(tell))).sort((a, b) => Number(b.isLike) - Number(a.isLike));
  return {
    news: [...new Set(told.map(({ news }) => news))].filter(Boolean).join(' '),
    mayBeThere: told.some(({ news, isLike }) => news !== '' && isLike),
  };

  async function tell([id, attempt]: (typeof lost)[number]) {
    const age = Date.now() - startOf(attempt);
    const document = await load(documentOf(attempt)).catch(() => null);
    if (!document) return { news: age < RECENT_MS ? UNCERTAIN : '', isLike: true };
    const isLike = isAlike(document, draft);
    if (!isLike && age > RECENT_MS) return { news: '', isLike };
    const post = await findLostPost(blogs, blog, attempt, document).catch(() => null);
    if (!post) {
      const isOpen = post === null || age < AT_WORK_MS;
      const news = `“${document.title}” may be on the blog already. Check WordPress before you make another copy of it.`;
      return { news: isOpen ? news : '', isLike };
    }
    if (attempt.postId === undefined) {
      // From now on it is known also when somebody corrects it there.
      const known = { ...attempt, postId: Number(post.id) };
      await blogs.update((store) => ({ ...store, attempts: { ...store.attempts, [id]: known } }));
    }
    if (isLike) return { news: beside(document, post.link), isLike };
    return {
      news: hasLaterPost(Number(post.id)) ? '' : `The earlier post ${isThere(document, post.link)}.`,
      isLike,
    };
  }

  function hasLaterPost(id: number): boolean {
    return Object.values(attempts).some(
      (one) => one.state === 'verified' && one.apiBase === apiBase && one.postId > id,
    );
  }
}

/** What there is to say of posts like it that have arrived: whoever wants one corrected gets another beside it. */
export async function newsOfEarlierPost(
  { listAttempts }: Pick<Attempts, 'listAttempts'>,
  blog: OpenedBlog,
  draft: Reviewed,
  status: string,
  load: (documentId: string) => Promise<Text>,
): Promise<string> {
  const { [attemptId(blog, draft, status)]: same, ...others } = await listAttempts();
  // That one is only looked at again.
  if (same?.state === 'verified' && !(await isDeleted(blog, same))) return '';
  const arrived = Object.values(others).flatMap((one) =>
    one.state === 'verified' && one.apiBase === blog.descriptor.apiBase ? [one] : [],
  );
  for (const attempt of arrived.slice(-NEWEST).reverse()) {
    const document = await load(documentOf(attempt)).catch(() => null);
    if (!document || !isAlike(document, draft)) continue;
    const { url, revision, status: wasSavedAs } = attempt.output;
    // Null where the blog doesn't say: then it counts as left as it was.
    const post = await findPost(blog, attempt, async () => undefined).catch(() => null);
    if (post === undefined) continue;
    // The same that publishing will find: a draft that was changed there stays as it is.
    const isDraft = (post ? post.status : wasSavedAs) === 'draft';
    const isUnchanged = !post || (await holdsText(post, draft.title, draft.html));
    const isItsDraft = status === 'publish' && revision === draft.revision && isDraft;
    if (isItsDraft && isUnchanged) continue;
    return beside(document, post?.link ?? url) + (isItsDraft ? CHANGED_THERE : '');
  }
  return '';
}

const isThere = ({ title }: Text, link: unknown) => `“${title}” is on the blog already (${textOf(link)})`;
const beside = (text: Text, link: unknown) => `${isThere(text, link)}: this would be another post.`;

const CHANGED_THERE = ' The draft was changed there since, and can be published there as it is now.';

const isAlike = (one: Text, other: Text) => one.title === other.title || one.html === other.html;

/**
 * The post that an attempt has made although its answer was lost. Its text tells it; where the blog has changed that while
 * saving, or somebody since, a new post with its title that no other attempt has made.
 */
async function findLostPost(
  { listAttempts, getWordpressConnection }: Omit<Attempts, 'update'>,
  blog: OpenedBlog,
  attempt: PublishAttempt,
  { title, html }: Text,
): Promise<JsonRecord | undefined> {
  const { connectionId = '', status } = attempt.state === 'sending' ? attempt : {};
  const sender = await getWordpressConnection(connectionId);
  const others = Object.values(await listAttempts()).map(({ postId }) => postId);
  return findPost(sender ?? blog, attempt, async (posts) => {
    const possible = posts.filter((post) => !(status === 'publish' && post.status === 'draft'));
    for (const post of possible) if (await holdsText(post, title, html)) return post;
    for (const post of possible) {
      const isNew = !isBefore(post.date_gmt, attempt) && !others.includes(Number(post.id));
      if (isNew && (await holdsTitle(post, title))) return post;
    }
    return undefined;
  });
}

function attemptId(
  { descriptor }: OpenedBlog,
  { id: document, revision }: Pick<Reviewed, 'id' | 'revision'>,
  status: string,
): string {
  const connection = wordpressConnectionRevision(descriptor);
  return createHash('sha256')
    .update(JSON.stringify({ connection, document, revision, status }))
    .digest('hex');
}

const documentOf = (attempt: PublishAttempt) =>
  textOf(attempt.state === 'verified' ? attempt.output.documentId : attempt.documentId);

/**
 * Whether an attempt may have made a post that nobody has seen. With a text, only the attempts to publish
 * that one count.
 */
function isLostPost(attempt: PublishAttempt, apiBase: string, revision?: string, status?: string): boolean {
  return (
    attempt.state === 'sending' &&
    attempt.apiBase === apiBase &&
    (revision === undefined || (attempt.revision === revision && attempt.status === status))
  );
}

/** Whether the post of an attempt is gone. Whoever deleted it on the blog may want it there again. */
async function isDeleted(blog: OpenedBlog, attempt: PublishAttempt): Promise<boolean> {
  const post = await findPost(blog, attempt, async () => undefined).catch(() => null);
  return post === undefined;
}

/**
 * Whether an attempt is given up with another one. With one go those that were begun before it, and with a
 * post all that gave it.
 */
function isGivenUp(attempt: PublishAttempt, givenUp: PublishAttempt): boolean {
  return givenUp.state === 'verified'
    ? attempt.postId === givenUp.postId
    : startOf(attempt) <= startOf(givenUp);
}

function startOf(attempt: PublishAttempt): number {
  return attempt.state === 'sending' ? Date.parse(attempt.startedAt) : Number.POSITIVE_INFINITY;
}

/** The post that an attempt has made, also one whose answer was lost. It fails where the blog leaves that open. */
async function findPost(
  blog: OpenedBlog,
  attempt: PublishAttempt,
  choose: (posts: readonly JsonRecord[]) => Promise<JsonRecord | undefined>,
): Promise<JsonRecord | undefined> {
  if (attempt.postId !== undefined) {
    const post = await wordpressRequest(blog, `posts/${attempt.postId}?context=edit`).catch((error) => {
      if (error instanceof WordpressRequestError && error.status === 404) return { status: 'trash' };
      throw error;
    });
    return membersOf(post).status === 'trash' ? undefined : { ...membersOf(post), id: attempt.postId };
  }
  const listed = await wordpressRequest(
    blog,
    `posts?context=edit&status=any&orderby=id&order=desc&per_page=${NEWEST}&_fields=id,status,link,title,content,date_gmt,modified_gmt`,
  );
  if (!Array.isArray(listed)) throw new Error('The blog did not list its posts.');
  const since = listed.map(membersOf).filter((post) => !isBefore(post.modified_gmt, attempt));
  const chosen = await choose(since);
  if (chosen) return chosen;
  if (since.length === NEWEST) throw new Error('The post may lie further back.');
  return undefined;
}

const isBefore = (time: unknown, attempt: PublishAttempt) =>
  Date.parse(`${textOf(time)}Z`) < startOf(attempt) - CLOCKS_APART_MS;

const numberOf = (post: JsonRecord | undefined) => (post ? Number(post.id) : undefined);

async function holdsText(post: JsonRecord, title: string, html: string): Promise<boolean> {
  return (await holdsTitle(post, title)) && (await meansTheSame(membersOf(post.content).raw, html));
}

const holdsTitle = (post: JsonRecord, title: string) =>
  meansTheSame(membersOf(post.title).raw, escapeHtml(title));

const isSignInRefused = (error: unknown): boolean =>
  error instanceof WordpressRequestError && isOneOf(error.status, SIGN_IN_REFUSED);

function reasonFor(wasRejected: boolean, signIn: boolean, postId: number | undefined): Reason {
  if (wasRejected) return signIn ? 'integration_setup_required' : 'publish_request_rejected';
  return postId === undefined ? 'publish_outcome_unknown' : 'publish_verification_required';
}

function unfinished(reason: Reason, message: string, rest: JsonRecord = {}): TaskExecution {
  const outcomeUnknown = isOneOf(reason, ['publish_outcome_unknown', 'publish_verification_required']);
  return {
    ok: false,
    needsUserInput: true,
    reason,
    message,
    ...(outcomeUnknown && { outcomeUnknown }),
    ...rest,
  };
}

/**
 * Whether a saved text is the one that was sent. For an author WordPress writes it anew, such as `&amp;` for `&`, and
 * drops the last semicolon of a style.
 */
async function meansTheSame(saved: unknown, sent: string): Promise<boolean> {
  const { default: sanitize } = await import('sanitize-html');
  return sameForm(sanitize, textOf(saved)) === sameForm(sanitize, sent);
}

/** Drops nothing: the text is only written in one way. */
function sameForm(sanitize: typeof Sanitize, html: string): string {
  return sanitize(html, { allowedTags: false, allowedAttributes: false, allowVulnerableTags: true }).trim();
}
