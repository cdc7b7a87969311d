// Puts a reviewed document on a blog once, whatever happens on the way.
import { isIntegerWithin, isOneOf, type JsonRecord, matches, membersOf, textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { escapeHtml } from '#shared/text/html-text.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import { getRequestCancellationSignal } from '../execution/request-cancellation.ts';
import { currentExecution } from '../execution/scope.ts';
import type { SavedContentDocument } from './content-document.ts';
import type { OpenedBlog, PublishAttempt } from './wordpress-connections.ts';
import {
  AT_WORK_MS,
  type Attempts,
  attemptId,
  findLostPost,
  holdsText,
  isDeleted,
  isLostPost,
  RECENT_MS,
  startOf,
} from './wordpress-posts.ts';
import { WordpressRequestError, wordpressRequest } from './wordpress-request.ts';

export const POST_STATUSES = ['draft', 'publish'] as const;
export type PostStatus = (typeof POST_STATUSES)[number];

/** The answers with which a blog says that it has made no post. */
const REJECTIONS = [400, 401, 403, 404, 422];
const SIGN_IN_REFUSED = [401, 403];

export const UNCERTAIN =
  'A previous publishing attempt has an uncertain result. Check WordPress for the post before creating another copy.';

export const MAY_BE_THERE = 'The post may already be on the blog.';

/** A text that is to be on a blog. */
interface WantedPost {
  readonly blog: OpenedBlog;
  readonly document: SavedContentDocument;
  readonly status: PostStatus;
}

type LostAttempt = PublishAttempt & { readonly state: 'sending' };

/**
 * Publishes a document on a blog. The attempt is on record before anything is sent. While its result is
 * unknown, the same text is sent there again only when the blog itself shows that it has no such post,
 * whichever draft holds the text and however the blog was connected anew. An attempt that gave a post is only
 * looked at again, unless that was deleted there.
 */
export async function publishWordpressDocument(
  blogs: Attempts,
  blog: OpenedBlog,
  document: SavedContentDocument,
  status: unknown,
): Promise<TaskExecution> {
  if (!isOneOf(status, POST_STATUSES)) throw new Error('Choose draft or publish.');
  const wanted: WantedPost = { blog, document, status };
  const attempt = openAttempt(blogs, wanted);
  let earlier = await attempt.claim();
  if (earlier?.state === 'verified' && (await isDeleted(blog, earlier))) {
    earlier = await attempt.claim(earlier);
  }
  const found =
    earlier?.state === 'sending'
      ? await lookForPost(blogs, wanted, attempt, earlier)
      : { postId: earlier?.postId, reader: blog };
  if ('refusal' in found) return found.refusal;

  let { postId } = found;
  let takeBackAttempt = () => {};
  try {
    if (postId === undefined) {
      const draftId = await findDraft(blogs, wanted);
      // Whoever stops from here on is told that the post may be there.
      takeBackAttempt = currentExecution()?.attemptMutation() ?? takeBackAttempt;
      postId = await send(wanted, draftId);
      await attempt.record({ ...attempt.started, postId });
    }
    return await verify(wanted, attempt, postId, found.reader);
  } catch (error) {
    const answered = error instanceof WordpressRequestError ? error.status : undefined;
    const wasRejected = postId === undefined && isOneOf(answered, REJECTIONS);
    if (wasRejected) {
      takeBackAttempt();
      await attempt.forget();
    }
    return failed(error, wasRejected, postId);
  }
}

type Attempt = ReturnType<typeof openAttempt>;

/** An attempt to publish, as it is on record. */
function openAttempt({ update }: Pick<Attempts, 'update'>, { blog, document, status }: WantedPost) {
  const { apiBase, id: connectionId } = blog.descriptor;
  const { id: documentId, revision } = document;
  const id = attemptId(blog, document, status);
  const started = {
    state: 'sending',
    startedAt: new Date().toISOString(),
    apiBase,
    revision,
    status,
    documentId,
    connectionId,
  } as const;
  const isOpen = (attempt: PublishAttempt) => isLostPost(attempt, apiBase, revision, status);

  return {
    started,

    /** Puts this attempt on record, or returns the earlier one that stands in its way. */
    async claim(givenUp?: PublishAttempt): Promise<PublishAttempt | undefined> {
      let earlier: PublishAttempt | undefined;
      await update((store) => {
        const { [id]: own, ...others } = store.attempts;
        earlier = [own, ...Object.values(others).filter(isOpen)].find(
          (one) => one && !(givenUp && isGivenUp(one, givenUp)),
        );
        return earlier ? store : { ...store, attempts: { ...store.attempts, [id]: started } };
      });
      return earlier;
    },

    /** Notes what has come of it. That holds for every attempt of the same post: whichever is made again finds it. */
    record: (attempt: PublishAttempt) =>
      update(({ attempts, ...store }) => {
        const open = Object.entries(attempts).flatMap(([key, one]) => (isOpen(one) ? [key] : []));
        const same = Object.fromEntries([id, ...open].map((key) => [key, attempt]));
        return { ...store, attempts: { ...attempts, ...same } };
      }),

    forget: () =>
      update((store) => {
        const { [id]: _forgotten, ...attempts } = store.attempts;
        return { ...store, attempts };
      }),
  };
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

/**
 * Looks on the blog for the post of an attempt whose answer was lost. `reader` is the connection that sees it. Without a
 * post the text may be sent, unless the earlier attempt may still be under way.
 */
async function lookForPost(
  blogs: Attempts,
  { blog, document }: WantedPost,
  attempt: Attempt,
  earlier: LostAttempt,
): Promise<
  { readonly postId: number | undefined; readonly reader: OpenedBlog } | { readonly refusal: TaskExecution }
> {
  const sender = earlier.connectionId ? await blogs.getWordpressConnection(earlier.connectionId) : blog;
  const reader = sender ?? blog;
  try {
    const post = await findLostPost(blogs, blog, earlier, document);
    if (post) {
      const postId = Number(post.id);
      // From now on it is known also when somebody gives it another title there.
      if (earlier.postId === undefined) await attempt.record({ ...earlier, postId });
      return { postId, reader };
    }
  } catch (error) {
    const isRefused = isSignInRefused(error) && reader.descriptor.id === blog.descriptor.id;
    if (!isRefused) return { refusal: unfinished('publish_outcome_unknown', UNCERTAIN) };
    const message = `${errorMessage(error)} ${UNCERTAIN}`;
    const rest = { integration: 'wordpress', outcomeUnknown: true };
    return { refusal: unfinished('integration_setup_required', message, rest) };
  }
  // Nobody is left who is sure to see it: the user has to look.
  const [wait, inWords] = sender ? [AT_WORK_MS, 'a few minutes'] : [RECENT_MS, 'an hour'];
  const isOver = Date.now() - startOf(earlier) > wait;
  if (isOver && !(await attempt.claim(earlier))) return { postId: undefined, reader };
  const message = `${UNCERTAIN} You can try again in ${inWords}.`;
  return { refusal: unfinished('publish_outcome_unknown', message) };
}

/** Finds a draft of this very text on the blog, which only has to be made public. */
async function findDraft(
  { listAttempts }: Pick<Attempts, 'listAttempts'>,
  { blog, document: { revision, title, html }, status }: WantedPost,
): Promise<number | undefined> {
  if (status !== 'publish') return undefined;
  const saved = Object.values(await listAttempts()).findLast(
    (one) =>
      one.state === 'verified' &&
      one.apiBase === blog.descriptor.apiBase &&
      one.output.revision === revision &&
      one.output.status === 'draft',
  );
  if (!saved) return undefined;
  const post = membersOf(
    await wordpressRequest(blog, `posts/${saved.postId}?context=edit`).catch(() => null),
  );
  return post.status === 'draft' && (await holdsText(post, title, html)) ? saved.postId : undefined;
}

/** Sends the text, as a new post or in place of a draft. Gives the post's id. */
async function send({ blog, document, status }: WantedPost, draftId: number | undefined): Promise<number> {
  const { title, html, excerpt } = document;
  const place = ['posts', draftId].filter(Boolean).join('/');
  const body = { title: escapeHtml(title), content: html, excerpt: escapeHtml(excerpt), status };
  const { id } = membersOf(await wordpressRequest(blog, place, { method: 'POST', body }));
  if (isIntegerWithin(id, 1, Number.MAX_SAFE_INTEGER)) return id;
  throw new Error('WordPress did not return a post ID.');
}

/** Looks at the post on the blog: only one that is there as it was reviewed counts as done. */
async function verify(
  { blog, document, status }: WantedPost,
  attempt: Attempt,
  postId: number,
  reader: OpenedBlog,
): Promise<TaskExecution> {
  const { id: documentId, revision, title, html } = document;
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
  if (!getRequestCancellationSignal()?.aborted) {
    await attempt.record({ state: 'verified', postId, output, apiBase: blog.descriptor.apiBase });
  }
  const done = status === 'publish' ? 'WordPress post published' : 'WordPress draft saved';
  return { ok: true, output, message: `${done}: ${url}` };
}

function failed(error: unknown, wasRejected: boolean, postId: number | undefined): TaskExecution {
  const signIn = isSignInRefused(error);
  const reason = reasonFor(wasRejected, signIn, postId);
  const isUnknown = reason === 'publish_outcome_unknown';
  const message = errorMessage(error);
  return unfinished(
    reason,
    isUnknown ? `${message} ${MAY_BE_THERE} If you try again, that is checked first.` : message,
    { ...(signIn && { integration: 'wordpress' }), ...(postId !== undefined && { output: { postId } }) },
  );
}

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
