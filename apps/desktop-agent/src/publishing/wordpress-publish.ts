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
type Attempts = Pick<WordpressConnections, 'update' | 'listAttempts' | 'getWordpressConnection'>;

/** The blog has made no post when it answers so. */
const REJECTIONS = [400, 401, 403, 404, 422];
const SIGN_IN_REFUSED = [401, 403];

/** As long as a blog may still be at work on a request whose answer was lost. */
const AT_WORK_MS = 2 * 60_000;
/** Who tries again does so within this time. */
const RECENT_MS = 60 * 60_000;
/** How far the clocks of a blog and of this computer may lie apart. */
const CLOCKS_APART_MS = 60 * 60_000;

/** So many posts of a blog are looked through. It lists no more at once. */
const NEWEST = 100;

const UNCERTAIN =
  'A previous publishing attempt has an uncertain result. Check WordPress for the post before creating another copy.';

const MAY_BE_THERE = 'The post may already be on the blog.';

/**
 * The attempt is on record before anything is sent. While its result is unknown, the same text is sent there again only
 * when the blog itself shows that it has no such post, whichever draft holds the text and however the blog was connected
 * anew. An attempt that gave a post is only looked at again, unless that was deleted there.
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
  const connection = wordpressConnectionRevision(blog.descriptor);
  const id = createHash('sha256')
    .update(JSON.stringify({ connection, document: documentId, revision, status }))
    .digest('hex');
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

  /** A draft of this very text only has to be made public. */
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
  /** Sees the post. */
  let reader = blog;
  if (earlier?.state === 'sending') {
    const sender = earlier.connectionId ? await getWordpressConnection(earlier.connectionId) : blog;
    reader = sender ?? blog;
    try {
      postId = numberOf(await findPost(reader, earlier, (post) => isPostOf(document, status, post)));
    } catch {
      return unfinished('publish_outcome_unknown', UNCERTAIN);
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
    const isOurs =
      post.id === postId &&
      post.status === status &&
      matches(url, /^https?:\/\//) &&
      (await holdsText(post, title, html));
    if (!isOurs) {
      throw new Error('WordPress post verification is incomplete. Review the saved post before continuing.');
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
    const signIn = isOneOf(answered, SIGN_IN_REFUSED);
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

/**
 * Tells whoever is about to approve a text what became of posts whose answer was lost. One that was written anew for
 * another try is not recognised as the same post, so the blog is asked for the earlier one, and it is named once.
 */
export async function newsOfLostPosts(
  blogs: Attempts,
  blog: OpenedBlog,
  { revision, title }: Pick<SavedContentDocument, 'revision' | 'title'>,
  status: string,
  load: (documentId: string) => Promise<Text>,
): Promise<{ readonly news: string; readonly mayBeThere: boolean }> {
  const { apiBase } = blog.descriptor;
  const lost = Object.entries(await blogs.listAttempts()).filter(([, one]) => isLostPost(one, apiBase));
  if (lost.some(([, one]) => isLostPost(one, apiBase, revision, status))) {
    return { news: `${MAY_BE_THERE} That is checked before it is sent.`, mayBeThere: true };
  }
  const recent = lost.filter(([, one]) => one.postId === undefined && Date.now() - startOf(one) < RECENT_MS);
  const told = await Promise.all(
    recent.map(async ([id, attempt]) => {
      const found = await findLostPost(blogs, blog, attempt, load).catch(() => null);
      if (!found) return { news: UNCERTAIN, mayBeThere: true };
      const postId = numberOf(found.post);
      if (postId === undefined) {
        const isAtWork = Date.now() - startOf(attempt) < AT_WORK_MS;
        return { news: isAtWork ? UNCERTAIN : '', mayBeThere: isAtWork };
      }
      await blogs.update((store) => ({
        ...store,
        attempts: { ...store.attempts, [id]: { ...attempt, postId } },
      }));
      const news = `“${found.title}” is on the blog already (${textOf(found.post?.link)}): this would be another post.`;
      return { news, mayBeThere: found.title === title };
    }),
  );
  return {
    news: [...new Set(told.map(({ news }) => news))].filter(Boolean).join(' '),
    mayBeThere: told.some(({ mayBeThere }) => mayBeThere),
  };
}

async function findLostPost(
  { getWordpressConnection }: Attempts,
  blog: OpenedBlog,
  attempt: PublishAttempt,
  load: (documentId: string) => Promise<Text>,
) {
  const { documentId = '', connectionId = '', status } = attempt.state === 'sending' ? attempt : {};
  const document = await load(documentId);
  const sender = await getWordpressConnection(connectionId);
  const post = await findPost(sender ?? blog, attempt, (one) => isPostOf(document, status, one));
  return { title: document.title, post };
}

/** With a text only the attempts to publish that one. */
function isLostPost(attempt: PublishAttempt, apiBase: string, revision?: string, status?: string): boolean {
  return (
    attempt.state === 'sending' &&
    attempt.apiBase === apiBase &&
    (revision === undefined || (attempt.revision === revision && attempt.status === status))
  );
}

/** Whoever deleted the post on the blog may want it there again. */
async function isDeleted(blog: OpenedBlog, attempt: PublishAttempt): Promise<boolean> {
  const post = await findPost(blog, attempt, async () => false).catch(() => null);
  return post === undefined;
}

/** With an attempt go those that were begun before it, and with a post all that gave it. */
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
  isOurs: (post: JsonRecord) => Promise<boolean>,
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
    `posts?context=edit&status=any&orderby=id&order=desc&per_page=${NEWEST}&_fields=id,status,link,title,content,modified_gmt`,
  );
  if (!Array.isArray(listed)) throw new Error('The blog did not list its posts.');
  const isOlder = (post: JsonRecord) =>
    Date.parse(`${textOf(post.modified_gmt)}Z`) < startOf(attempt) - CLOCKS_APART_MS;
  const posts = listed.map(membersOf);
  const since = posts.filter((post) => !isOlder(post));
  for (const post of since) if (await isOurs(post)) return post;
  if (since.length === NEWEST) throw new Error('The post may lie further back.');
  return undefined;
}

const numberOf = (post: JsonRecord | undefined) => (post ? Number(post.id) : undefined);

async function isPostOf(
  { title, html }: Text,
  status: string | undefined,
  post: JsonRecord,
): Promise<boolean> {
  return !(status === 'publish' && post.status === 'draft') && holdsText(post, title, html);
}

async function holdsText(post: JsonRecord, title: string, html: string): Promise<boolean> {
  return (
    (await meansTheSame(membersOf(post.title).raw, escapeHtml(title))) &&
    (await meansTheSame(membersOf(post.content).raw, html))
  );
}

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

/** For an author WordPress writes a text anew, such as `&amp;` for `&`, and drops the last semicolon of a style. */
async function meansTheSame(saved: unknown, sent: string): Promise<boolean> {
  const { default: sanitize } = await import('sanitize-html');
  return sameForm(sanitize, textOf(saved)) === sameForm(sanitize, sent);
}

/** Drops nothing: the text is only written in one way. */
function sameForm(sanitize: typeof Sanitize, html: string): string {
  return sanitize(html, { allowedTags: false, allowedAttributes: false, allowVulnerableTags: true }).trim();
}
