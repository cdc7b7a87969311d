// What a person hears of earlier posts before they approve another one.
import { textOf } from '#shared/checks.ts';
import type { SavedContentDocument } from './content-document.ts';
import type { OpenedBlog } from './wordpress-connections.ts';
import {
  AT_WORK_MS,
  type Attempts,
  attemptId,
  documentOf,
  findLostPost,
  findPost,
  holdsText,
  isDeleted,
  isLostPost,
  NEWEST,
  type PostText,
  RECENT_MS,
  startOf,
} from './wordpress-posts.ts';
import { MAY_BE_THERE, UNCERTAIN } from './wordpress-publish.ts';

/** A text that the person is about to approve. */
export type ReviewedPost = Pick<SavedContentDocument, 'id' | 'revision' | 'title' | 'html'>;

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
  draft: ReviewedPost,
  status: string,
  load: (documentId: string) => Promise<PostText>,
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
  draft: ReviewedPost,
  status: string,
  load: (documentId: string) => Promise<PostText>,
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

const isThere = ({ title }: PostText, link: unknown) => `“${title}” is on the blog already (${textOf(link)})`;
const beside = (text: PostText, link: unknown) => `${isThere(text, link)}: this would be another post.`;

const CHANGED_THERE = ' The draft was changed there since, and can be published there as it is now.';

const isAlike = (one: PostText, other: PostText) => one.title === other.title || one.html === other.html;
