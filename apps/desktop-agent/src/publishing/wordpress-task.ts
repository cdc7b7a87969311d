// The task "put this document on my blog", up to the question whether it may be done.

import { sha256 } from '#common/sha256.ts';
import { isOneOf, membersOf, textOf, type Unread } from '#shared/checks.ts';
import type { PostFacts, WordpressConnection, WrittenSource } from '#shared/publishing/contract.ts';
import type { EvidenceCache, TaskExecution } from '#shared/turns/execution.ts';
import type { PlannedTask } from '#shared/turns/plan.ts';
import {
  type ContentDocuments,
  contentSourceImages,
  prepareProviderSource,
  providerSourceIsCurrent,
} from '../providers/contract.ts';
import {
  holdsImages,
  imagesRefused,
  PUBLISH,
  type PublishingTools,
  postEvidence,
  waiting,
} from './publishing-steps.ts';
import { wordpressConnectionRevision } from './wordpress-connections.ts';
import { newsOfPosts, type ReviewedPost } from './wordpress-news.ts';
import { POST_STATUSES, type PostStatus } from './wordpress-publish.ts';

/**
 * The same value marks the tasks made here and tells `factsOf` which evidence belongs to them.
 */
const action = PUBLISH;

/** Prepares the post of a saved or written text, and asks for what is missing before it can be approved. */
export async function prepareWordpressTask(
  { blogs }: Pick<PublishingTools, 'blogs'>,
  documents: ContentDocuments,
  params: PlannedTask & { readonly command?: string },
  evidence: EvidenceCache | null = null,
): Promise<TaskExecution> {
  // An earlier post wins only if the request brings no text of its own; otherwise the source stays
  // as it was given.
  const meant = publishedBefore(params.source, evidence) ?? params.source;
  const isSaved = Boolean(membersOf(membersOf(meant).document).id);
  // Text without a document id is first saved as a document, since the review and the later
  // publishing refer to it by id and revision.
  const source = isSaved ? meant : await prepareProviderSource(documents, meant ?? {});
  const saved = membersOf(membersOf(source as Unread<WrittenSource>).document);
  const documentId = textOf(saved.id);
  // A check that fails counts as "not current", so the user is asked to read the source again
  // instead of getting an error.
  if (!documentId || !(await providerSourceIsCurrent(documents, source).catch(() => false))) {
    const message = 'Read the source document before preparing the WordPress post.';
    // The only answer without a `pendingTask`: there is no usable source yet with which the task
    // could go on.
    return { ...waiting('source_document_required', message), action };
  }

  const { command, connectionId = null, destinationUrl = null } = params;
  const description = params.description || command;
  // It holds the prepared source, not the given one. Whoever continues with it after a question
  // finds a document id and doesn't save the text a second time.
  const pendingTask: PlannedTask = {
    action,
    source,
    status: params.status,
    description,
    originalCommand: params.originalCommand || command || description,
    connectionId,
    destinationUrl,
    approvedStateChange: false,
  };
  // An unknown status becomes null rather than a default. The question about it comes last, after
  // the blog and the images, though `askForBlog` is already given what is known.
  const status = isOneOf(params.status, POST_STATUSES) ? params.status : null;

  const connections = await blogs.listWordpressConnections();
  const candidates = destinationUrl
    ? connections.filter((one) => placeOf(addressOf(one)) === placeOf(textOf(destinationUrl)))
    : connections;
  const blog = await blogs.getMeantConnection(textOf(connectionId), candidates);
  // This counts all connections, not the candidates: with one blog connected and an address that
  // matches none, the user is asked to choose and not to set up a blog again.
  if (!blog) return { ...askForBlog(connections.length > 0, status), action, pendingTask };

  const draft = await documents.loadContentDocument(documentId);
  // Both are looked at, because the source and the saved document may each name images. No answer
  // about the status could help such a post, so this is settled first.
  if (contentSourceImages(source).length > 0 || holdsImages(draft)) {
    return { ...imagesRefused(), action, pendingTask };
  }
  if (!status) {
    const message = 'Should this be a WordPress draft or a published post?';
    return { ...waiting('publishing_status_required', message), action, pendingTask };
  }

  const post = { ...draft, id: documentId };
  // What is known of earlier posts goes into the message and, as `toldOf`, into the plan, which
  // thus records what the person was told when approving.
  const news = await newsOfPosts(blogs, blog, post, status, documents.loadContentDocument);
  const review = reviewOf(post, blog.descriptor, status, news);
  // Whatever becomes of this review, "try again" means the same text.
  const told = { ...post, path: textOf(saved.path) };
  // The facts of what was published before are carried along, so a review that comes to nothing
  // doesn't erase them.
  const evidenceCache = postEvidence(told, textOf(review.message), membersOf(factsOf(evidence).published));
  return { ...review, action, pendingTask, evidenceCache };
}

function askForBlog(hasBlogs: boolean, requestedStatus: PostStatus | null) {
  const message = hasBlogs
    ? 'Choose the blog for this post. Your document is ready; you’ll review the post before anything is uploaded.'
    : 'Your document is ready. Connect the WordPress blog you want to use, then review the post before publishing.';
  const state = hasBlogs ? 'choose_destination' : 'setup_required';
  return {
    ...waiting('provider_connection_required', message),
    provider: 'WordPress',
    nativeSetup: { integration: 'wordpress', state, requestedStatus },
  } as const;
}

/** A post as the person approves it. */
function reviewOf(
  { id: documentId, revision, title, html }: ReviewedPost,
  blog: WordpressConnection,
  status: PostStatus,
  { told, toldOf, mayBeThere }: Awaited<ReturnType<typeof newsOfPosts>>,
) {
  const { label, siteUrl, siteId } = blog;
  const destination = siteUrl ?? siteId ?? '';
  const isPublic = status === 'publish';
  // These fields are hashed into the scope of the permission. The document id stays out: the same
  // text saved twice has two ids but one scope. Another revision, connection or status gives a new
  // scope, and so would another order of the keys.
  const reviewed = {
    revision,
    connectionId: blog.id,
    connectionRevision: wordpressConnectionRevision(blog),
    status,
  };
  const outcome = isPublic ? 'Publishing makes the post public.' : 'The post will be saved as a draft.';
  // Without news `told` leaves a space at the end, which `trim` removes.
  const message = `Review “${title}” for ${label} (${destination}). ${outcome} ${told}`.trim();
  return {
    ...waiting('permission_required', message),
    wordpressPlan: { documentId, ...reviewed, toldOf },
    permission: {
      action,
      risk: 'state_change',
      domain: new URL(blog.apiBase).hostname,
      // Whoever is asked again about the same post is told so, also when its text was saved as another draft.
      scope: sha256(JSON.stringify(reviewed)),
      label: `${isPublic ? 'Publish' : 'Save draft'}: ${title} on ${label}`,
    },
    subject: {
      what: isPublic ? `Publish “${title}”` : `Save “${title}” as a draft`,
      where: `${label} (${destination})`,
      toWhom: [],
    },
    approvalPreview: {
      kind: 'wordpress_post',
      title,
      destination,
      destinationLabel: label,
      status,
      document: { title, html },
      ...(mayBeThere && { mayBeThere }),
      ...(toldOf && { isAnother: true }),
    },
  } satisfies TaskExecution;
}

/**
 * The post that a request means. Without a text of its own, that is the one that the conversation was last
 * about.
 */
function publishedBefore(source: unknown, evidence: EvidenceCache | null): unknown {
  const { title, answer, body, content, document } = membersOf(source as Unread<WrittenSource>);
  // A title alone can point back: after a post called "Fair", a request with only that title means
  // this post, while "Tea" doesn't.
  const isNamed = !title || title === evidence?.title;
  // Any text or document in the request makes it a source of its own, even under the title of the
  // last post.
  const isText = Array.isArray(source) || Boolean(answer || body || content || document);
  const { document: last } = factsOf(evidence);
  return last && isNamed && !isText ? { document: last } : undefined;
}

/**
 * Evidence of another action yields no facts, so its document is never taken for a post.
 */
const factsOf = (evidence: EvidenceCache | null) =>
  membersOf((evidence?.action === action ? evidence.extractedData : undefined) as Unread<PostFacts>);

const addressOf = ({ siteUrl, siteId }: WordpressConnection) => siteUrl ?? `https://${siteId}`;

/** A blog's address in one form. Undefined for what is no address, which matches no blog. */
function placeOf(address: string): string | undefined {
  if (!URL.canParse(address)) return undefined;
  const { origin, pathname } = new URL(address);
  return origin + pathname.replace(/\/+$/, '');
}
