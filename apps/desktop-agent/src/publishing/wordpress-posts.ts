// What the record of attempts and the blog itself tell of the posts that were sent there.

import type Sanitize from 'sanitize-html';

import { sha256 } from '#common/sha256.ts';
import { type JsonRecord, membersOf, textOf } from '#shared/checks.ts';
import { escapeHtml } from '#shared/text/html-text.ts';
import type { SavedContentDocument } from './content-document.ts';
import {
  type OpenedBlog,
  type PublishAttempt,
  type WordpressConnections,
  wordpressConnectionRevision,
} from './wordpress-connections.ts';
import { WordpressRequestError, wordpressRequest } from './wordpress-request.ts';

/** What a post is made of. */
export type PostText = Pick<SavedContentDocument, 'title' | 'html'>;
export type Attempts = Pick<WordpressConnections, 'update' | 'listAttempts' | 'getWordpressConnection'>;

/** How long a blog may still be at work on a request whose answer was lost. */
export const AT_WORK_MS = 2 * 60_000;
/** How long an attempt counts as recent. Who tries again does so within this time. */
export const RECENT_MS = 60 * 60_000;
/** How far the clocks of a blog and of this computer may lie apart. */
const CLOCKS_APART_MS = 60 * 60_000;

/** How many posts of a blog are looked through. It lists no more at once. */
export const NEWEST = 100;

/** The name under which an attempt is on record. */
export function attemptId(
  { descriptor }: OpenedBlog,
  { id: document, revision }: Pick<SavedContentDocument, 'id' | 'revision'>,
  status: string,
): string {
  const connection = wordpressConnectionRevision(descriptor);
  return sha256(JSON.stringify({ connection, document, revision, status }));
}

export const documentOf = (attempt: PublishAttempt) =>
  textOf(attempt.state === 'verified' ? attempt.output.documentId : attempt.documentId);

/**
 * Whether an attempt may have made a post that nobody has seen. With a text, only the attempts to publish
 * that one count.
 */
export function isLostPost(
  attempt: PublishAttempt,
  apiBase: string,
  revision?: string,
  status?: string,
): boolean {
  return (
    attempt.state === 'sending' &&
    attempt.apiBase === apiBase &&
    (revision === undefined || (attempt.revision === revision && attempt.status === status))
  );
}

/** When an attempt was begun. One that has given its post is never too old. */
export function startOf(attempt: PublishAttempt): number {
  return attempt.state === 'sending' ? Date.parse(attempt.startedAt) : Number.POSITIVE_INFINITY;
}

/** Whether the post of an attempt is gone. Whoever deleted it on the blog may want it there again. */
export async function isDeleted(blog: OpenedBlog, attempt: PublishAttempt): Promise<boolean> {
  const post = await findPost(blog, attempt, async () => undefined).catch(() => null);
  return post === undefined;
}

/**
 * The post that an attempt has made although its answer was lost. Its text tells it; where the blog has changed that while
 * saving, or somebody since, a new post with its title that no other attempt has made.
 */
export async function findLostPost(
  { listAttempts, getWordpressConnection }: Omit<Attempts, 'update'>,
  blog: OpenedBlog,
  attempt: PublishAttempt,
  { title, html }: PostText,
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

/** The post that an attempt has made, also one whose answer was lost. It fails where the blog leaves that open. */
export async function findPost(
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

/** Whether a post on the blog has this very text. */
export async function holdsText(post: JsonRecord, title: string, html: string): Promise<boolean> {
  return (await holdsTitle(post, title)) && (await meansTheSame(membersOf(post.content).raw, html));
}

const holdsTitle = (post: JsonRecord, title: string) =>
  meansTheSame(membersOf(post.title).raw, escapeHtml(title));

/**
 * Whether a saved text is the one that was sent. For an author WordPress writes it anew, such as `&amp;` for `&`, and
 * drops the last semicolon of a style.
 */
async function meansTheSame(saved: unknown, sent: string): Promise<boolean> {
  const { default: sanitize } = await import('sanitize-html');
  return sameForm(sanitize, textOf(saved)) === sameForm(sanitize, sent);
}

/** HTML in the one form in which it is compared. Nothing of it is dropped. */
function sameForm(sanitize: typeof Sanitize, html: string): string {
  return sanitize(html, { allowedTags: false, allowedAttributes: false, allowVulnerableTags: true }).trim();
}
