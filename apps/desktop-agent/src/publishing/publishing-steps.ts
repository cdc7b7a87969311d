// The three steps with which an automation writes a document and puts it on a blog.
import { isRandomUuid, membersOf, textOf } from '#shared/checks.ts';
import type { PostFacts, PreparedPost } from '#shared/publishing/contract.ts';
import type { SkillInputs, SkillOutputs } from '#shared/skills/skill-values.ts';
import type { EvidenceCache, TaskExecution } from '#shared/turns/execution.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import type { PageContent } from '../browser/contract.ts';
import type { HostedAI } from '../hosted/ai/hosted-ai.ts';
import type { ActionRequest } from '../turns/executors/action-executor.ts';
import { readWorkspaceFile } from '../workspace/contract.ts';
import {
  type GivenDocument,
  loadContentDocument,
  type SavedContentDocument,
  saveContentDocument,
} from './content-document.ts';
import { type WordpressConnections, wordpressConnectionRevision } from './wordpress-connections.ts';
import { newsOfEarlierPost, newsOfPosts } from './wordpress-news.ts';
import { publishWordpressDocument } from './wordpress-publish.ts';

export const PUBLISH = 'publish_wordpress_document';

export interface PublishingTools {
  readonly rootDir: string;
  readonly blogs: WordpressConnections;
  readonly ai: Pick<HostedAI, 'createContentDocumentWithAI'>;
}

export interface SourceReaders {
  /** Absent without a browser. */
  readonly capturePage?: (url: string) => Promise<PageContent>;
  readonly readConnectedApp: (request: SkillInputs) => Promise<TaskExecution>;
}

interface Source {
  readonly title: string;
  readonly body: string;
  readonly sources: readonly { readonly title: string; readonly url: string }[];
}

/** Writes a new draft from a source, or takes the source over as it reads. */
export async function prepareContentDocument(
  { rootDir, ai }: PublishingTools,
  inputs: ActionRequest['parameters'],
  readers: SourceReaders,
): Promise<TaskExecution> {
  if (inputs.documentId) {
    const draft = await loadContentDocument(rootDir, textOf(inputs.documentId));
    return {
      ok: true,
      output: draftOutput(draft),
      message: `Local draft ready: ${draft.path}\n\n${draft.body}`,
    };
  }
  const source = await readSource(rootDir, inputs, readers);
  if ('refusal' in source) return source.refusal;

  let content: GivenDocument = { ...source, format: inputs.format || 'markdown' };
  if (inputs.mode !== 'import') {
    const { title, body: text, sources } = source;
    const request = textOf(inputs.request);
    const reply = await ai.createContentDocumentWithAI({ request, source: { title, text, sources } });
    if (reply.ok !== true) {
      return { ok: false, message: textOf(reply.error) || 'Content generation is unavailable.' };
    }
    // Only what a review shows of a post: anything else would be published unseen.
    const written = membersOf(reply.data);
    content = { title: written.title, body: written.body, format: 'markdown', sources };
  }
  const draft = await saveContentDocument(rootDir, content);
  const message = `Draft saved locally: ${draft.path}\n\n# ${draft.title}\n\n${draft.body}`;
  return { ok: true, output: draftOutput(draft), message };
}

/**
 * Reads what a document is made from. There is one source at most: a file, else an app, else a page, else the
 * text that was given.
 */
async function readSource(
  rootDir: string,
  inputs: ActionRequest['parameters'],
  { capturePage, readConnectedApp }: SourceReaders,
): Promise<Source | { readonly refusal: TaskExecution }> {
  const title = textOf(inputs.title).trim();
  const given = { title, body: textOf(inputs.sourceText).trim(), sources: [] };
  if (inputs.sourcePath) {
    const read = await readWorkspaceFile({ rootDir }, { path: inputs.sourcePath });
    return read.ok ? { ...given, body: textOf(read.content) } : { refusal: read };
  }
  if (inputs.sourceApp) {
    const read = await readConnectedApp({
      service: inputs.sourceApp,
      instructions: inputs.sourceInstructions,
    });
    return read.ok ? { ...given, body: (read.outputText || read.message || '').trim() } : { refusal: read };
  }
  const url = textOf(inputs.sourceUrl);
  if (!url) return given;
  if (!capturePage) {
    return { refusal: waiting('browser_runtime_required', 'Open the source page to read its content.') };
  }
  const page = await capturePage(url);
  if (!page.ok) return { refusal: page };
  const named = title || page.title || '';
  return {
    title: named,
    body: (page.documentText || page.visibleText || '').trim(),
    sources: [{ title: named, url: page.url || url }],
  };
}

/** Shows what would be published where. An approval holds for exactly this. */
export async function prepareWordpressPublish(
  { rootDir, blogs }: PublishingTools,
  inputs: ActionRequest['parameters'],
): Promise<TaskExecution> {
  const named = textOf(inputs.connectionId);
  const blog = (await blogs.getMeantConnection(named)) ?? (await blogs.getConnectedAnew(named));
  if (!blog) {
    return disconnected(
      named && !isRandomUuid(named) && (await blogs.listWordpressConnections()).length > 0
        ? `“${named}” is none of your connected blogs, or more than one. Connect it under this name in Connections, or name another one in the instructions of the automation.`
        : 'Connect the destination blog in Connections and choose its connection ID.',
    );
  }
  const draft = await loadContentDocument(rootDir, textOf(inputs.documentId));
  if (inputs.revision && inputs.revision !== draft.revision) {
    return waiting(
      'content_changed',
      'The local draft changed. Prepare it again to review the current revision.',
    );
  }
  if (holdsImages(draft)) return imagesRefused();
  const { id: connectionId, label } = blog.descriptor;
  const status = textOf(inputs.status) || 'publish';
  const question =
    status === 'publish'
      ? `Review publishing “${draft.title}” to ${label}.`
      : `Review uploading a draft of “${draft.title}” to ${label}.`;
  const load = (documentId: string) => loadContentDocument(rootDir, documentId);
  const { told, toldOf } = await newsOfPosts(blogs, blog, draft, status, load);
  return {
    ok: true,
    output: {
      connectionId,
      connectionRevision: wordpressConnectionRevision(blog.descriptor),
      status,
      destination: label,
      told,
      toldOf,
      ...draftOutput(draft),
      format: draft.format,
    } satisfies PreparedPost,
    message: `${[question, told].filter(Boolean).join(' ')}\n\nLocal draft: ${draft.path}\n\n${draft.body}`,
  };
}

/** Publishes a post, once it is approved. `toldOf` is what the review has said of an earlier one like it. */
export async function executeWordpressPublish(
  { rootDir, blogs }: Pick<PublishingTools, 'rootDir' | 'blogs'>,
  inputs: ActionRequest['parameters'] & { readonly toldOf?: unknown },
  { approved, inAutomation = false }: { readonly approved: boolean; readonly inAutomation?: boolean },
): Promise<TaskExecution> {
  if (!approved) {
    return waiting('approval_required', 'Review the content and destination before publishing.');
  }
  const named = textOf(inputs.connectionId);
  const anew = await blogs.getConnectedAnew(named);
  // What was reviewed before that was for the old connection.
  const isReviewed = anew && wordpressConnectionRevision(anew.descriptor) === inputs.connectionRevision;
  const blog = isReviewed ? anew : await blogs.getMeantConnection(named);
  if (!blog) return disconnected('Reconnect the destination WordPress blog.');
  const draft = await loadContentDocument(rootDir, textOf(inputs.documentId));
  if (
    draft.revision !== inputs.revision ||
    wordpressConnectionRevision(blog.descriptor) !== inputs.connectionRevision
  ) {
    return waiting(
      'publish_review_changed',
      'The draft or destination changed. Prepare a new publishing preview and approve it again.',
    );
  }
  if (holdsImages(draft)) return imagesRefused();
  if (inputs.toldOf === '') {
    // Somebody may have asked for the same post elsewhere, and it went out while this review stood open.
    const load = (documentId: string) => loadContentDocument(rootDir, documentId);
    const news = await newsOfEarlierPost(blogs, blog, draft, textOf(inputs.status), load);
    if (news) return waiting('publish_review_changed', `${news} Ask again if you want both.`);
  }
  const done = await publishWordpressDocument(blogs, blog, draft, inputs.status);
  if (done.ok) return { ...done, evidenceCache: postEvidence(draft, textOf(done.message), draft) };
  // An automation asks for the connection itself.
  if (done.reason !== 'integration_setup_required' || inAutomation) return done;
  const nativeSetup = {
    integration: 'wordpress',
    state: 'setup_required',
    requestedStatus: inputs.status,
    refused: blog.descriptor.id,
  };
  return { ...done, reason: 'provider_connection_required', provider: 'WordPress', nativeSetup };
}

/**
 * What the conversation knows of a post from then on: "publish it now" means this document. The text that stands on the
 * blog is kept beside one that was only put forward.
 */
export function postEvidence(
  { id, revision, path, title, body }: Omit<SavedContentDocument, 'format' | 'html' | 'excerpt'>,
  summary: string,
  published: { readonly title?: unknown; readonly body?: unknown },
): EvidenceCache {
  const extractedData: PostFacts = {
    document: { id, revision, path, title },
    ...(published.body !== undefined && {
      published: { title: textOf(published.title), body: textOf(published.body) },
    }),
  };
  return { action: PUBLISH, title, summary, visibleText: body, extractedData };
}

/** Whether a document has images of ours. A reference to one means nothing to a blog. */
export function holdsImages({ html }: Pick<SavedContentDocument, 'html'>): boolean {
  return /orvan-media:/i.test(html);
}

export function imagesRefused(): TaskExecution {
  return waiting(
    'publishing_media_unavailable',
    'This document contains images that this WordPress connection cannot upload yet. Use a connection that supports document images or prepare a text-only version before reviewing the post.',
  );
}

export function waiting(reason: Reason, message: string): TaskExecution {
  return { ok: false, needsUserInput: true, reason, message };
}

function disconnected(message: string): TaskExecution {
  return { ...waiting('integration_setup_required', message), integration: 'wordpress' };
}

function draftOutput({
  id: documentId,
  revision,
  title,
  path,
  body,
}: SavedContentDocument): SkillOutputs['prepare_content_document'] {
  return { documentId, revision, title, path, body };
}
