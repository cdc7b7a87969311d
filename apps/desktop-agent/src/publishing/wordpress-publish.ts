// Puts a reviewed document on a blog once, whatever happens on the way.
import { createHash } from 'node:crypto';
import type Sanitize from 'sanitize-html';

import { isIntegerWithin, isOneOf, type JsonRecord, matches, membersOf, textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { escapeHtml } from '#shared/text/html-text.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { SavedContentDocument } from './content-document.ts';
import {
  type OpenedBlog,
  type PublishAttempt,
  type WordpressConnections,
  wordpressConnectionRevision,
} from './wordpress-connections.ts';
import { WordpressRequestError, wordpressRequest } from './wordpress-request.ts';

export const POST_STATUSES = ['draft', 'publish'] as const;

/** The blog has made no post when it answers so. */
const REJECTIONS = [400, 401, 403, 404, 422];
const SIGN_IN_REFUSED = [401, 403];

/**
 * The attempt is on record before anything is sent. One whose answer was lost is never made again by itself; one that
 * gave a post is only looked at again.
 */
export async function publishWordpressDocument(
  { update }: Pick<WordpressConnections, 'update'>,
  blog: OpenedBlog,
  document: SavedContentDocument,
  status: unknown,
): Promise<TaskExecution> {
  if (!isOneOf(status, POST_STATUSES)) throw new Error('Choose draft or publish.');
  const { id: documentId, revision, title, html, excerpt } = document;
  const connection = wordpressConnectionRevision(blog.descriptor);
  const id = createHash('sha256')
    .update(JSON.stringify({ connection, document: documentId, revision, status }))
    .digest('hex');
  const record = (attempt: PublishAttempt) =>
    update((store) => ({ ...store, attempts: { ...store.attempts, [id]: attempt } }));

  const startedAt = new Date().toISOString();
  let earlier: PublishAttempt | undefined;
  await update((store) => {
    earlier = store.attempts[id];
    if (earlier) return store;
    return { ...store, attempts: { ...store.attempts, [id]: { state: 'sending', startedAt } } };
  });
  let postId = earlier?.postId;
  if (earlier && postId === undefined) {
    return unfinished(
      'publish_outcome_unknown',
      'A previous publishing attempt has an uncertain result. Check WordPress for the post before creating another copy.',
    );
  }

  try {
    if (postId === undefined) {
      const body = { title: escapeHtml(title), content: html, excerpt: escapeHtml(excerpt), status };
      const created = membersOf(await wordpressRequest(blog, 'posts', { method: 'POST', body }));
      if (!isIntegerWithin(created.id, 1, Number.MAX_SAFE_INTEGER)) {
        throw new Error('WordPress did not return a post ID.');
      }
      postId = created.id;
      await record({ state: 'sending', startedAt, postId });
    }
    const post = membersOf(await wordpressRequest(blog, `posts/${postId}?context=edit`));
    const url = textOf(post.link);
    const isOurs =
      post.id === postId &&
      post.status === status &&
      matches(url, /^https?:\/\//) &&
      (await meansTheSame(membersOf(post.title).raw, escapeHtml(title))) &&
      (await meansTheSame(membersOf(post.content).raw, html));
    if (!isOurs) {
      throw new Error('WordPress post verification is incomplete. Review the saved post before continuing.');
    }
    const output = { provider: 'wordpress', postId, status, url, documentId, revision };
    await record({ state: 'verified', postId, output });
    const done = status === 'publish' ? 'WordPress post published' : 'WordPress draft saved';
    return { ok: true, output, message: `${done}: ${url}` };
  } catch (error) {
    const answered = error instanceof WordpressRequestError ? error.status : undefined;
    const wasRejected = postId === undefined && isOneOf(answered, REJECTIONS);
    if (wasRejected) {
      await update((store) => {
        const { [id]: _rejected, ...attempts } = store.attempts;
        return { ...store, attempts };
      });
    }
    const signIn = isOneOf(answered, SIGN_IN_REFUSED);
    return unfinished(reasonFor(wasRejected, signIn, postId), errorMessage(error), {
      ...(signIn && { integration: 'wordpress' }),
      ...(postId !== undefined && { output: { postId } }),
    });
  }
}

function reasonFor(wasRejected: boolean, signIn: boolean, postId: number | undefined): string {
  if (wasRejected) return signIn ? 'integration_setup_required' : 'publish_request_rejected';
  return postId === undefined ? 'publish_outcome_unknown' : 'publish_verification_required';
}

function unfinished(reason: string, message: string, rest: JsonRecord = {}): TaskExecution {
  return { ok: false, needsUserInput: true, reason, message, ...rest };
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
