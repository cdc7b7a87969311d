// A task's source is what an earlier step gave or the user read. A planner refers to it as `$source.…` and never
// retypes it, so the provider gets it whole.
import {
  isFilledText,
  isRecord,
  type JsonRecord,
  listOf,
  membersOf,
  pick,
  textOf,
  type Unread,
  type UnreadMembers,
} from '#shared/checks.ts';
import { SOURCE } from '#shared/providers/tools.ts';
import type { ContentImageAsset, WrittenSource } from '#shared/publishing/contract.ts';
import type { ContentDocuments } from '../../neighbours.ts';
import { UNSAFE_KEYS } from './arguments.ts';
import { ownMember } from './results.ts';

const DOCUMENT_FIELDS = ['id', 'path', 'revision', 'title', 'body', 'html'] as const;

/**
 * A reference to the source, also one that is badly made. Code that begins with a variable of that name is
 * none.
 */
const REFERENCE = new RegExp(String.raw`^${RegExp.escape(SOURCE)}(?:[.[]\S*)?$`);

const isNested = (value: unknown): value is object => typeof value === 'object' && value !== null;

/** Whether a source is there. Not while a placeholder stands anywhere for what an earlier step was to give. */
export function isResolvedSource(value: unknown): boolean {
  if (typeof value === 'string') return !/^\$(?:steps|completedOutputs)(?:\.|$)/.test(value);
  return !isNested(value) || Object.values(value).every(isResolvedSource);
}

function assertResolvedSource(value: unknown): void {
  if (!isResolvedSource(value)) throw new Error('Unresolved task output reference');
}

/** A copy with each reference replaced by what it names. Its failures are written for the planner. */
export function bindProviderSourceArguments(value: unknown, source: unknown): unknown {
  if (Array.isArray(value)) return value.map((item) => bindProviderSourceArguments(item, source));
  if (isRecord(value)) {
    return Object.fromEntries(
      Object.entries(value).map(([name, member]) => [name, bindProviderSourceArguments(member, source)]),
    );
  }
  const bound = typeof value === 'string' && REFERENCE.test(value) ? referenced(value, source) : value;
  assertResolvedSource(bound);
  return bound;
}

function referenced(reference: string, source: unknown): unknown {
  const path = reference.replace(/\[(0|[1-9]\d*)\]/g, '.$1');
  if (!/^(?:\.[\w-]+)*$/.test(path.slice(SOURCE.length))) {
    throw new Error(
      'Invalid source reference. Use a whole field path with dot-separated names and numeric array indices.',
    );
  }
  let value = source;
  for (const segment of path.split('.').slice(1)) {
    const names = isNested(value) ? Object.keys(value) : [];
    if (!names.includes(segment) || UNSAFE_KEYS.includes(segment)) {
      const available = names.slice(0, 40).join(', ') || 'none';
      throw new Error(`Missing source field ${segment}. Available fields at this path: ${available}.`);
    }
    value = ownMember(value, segment);
  }
  if (value === null || value === undefined) throw new Error('Missing source value');
  return structuredClone(value);
}

/** The source with its content saved as a document, or with the document that it names loaded. */
export async function prepareProviderSource(documents: ContentDocuments, source: unknown): Promise<unknown> {
  assertResolvedSource(source);
  const members = membersOf(source as Unread<WrittenSource>);
  const { id, revision } = membersOf(members.document);
  if (id) {
    const loaded = await documents.loadContentDocument(textOf(id));
    if (loaded.revision !== revision) {
      throw new Error('The retained source changed. Read it again before continuing.');
    }
    return { ...members, document: pick(loaded, DOCUMENT_FIELDS) };
  }

  const body = typeof source === 'string' ? source : members.answer || members.body || members.content;
  if (!isFilledText(body)) return prepareMembers(documents, source);
  const saved = await documents.saveContentDocument({
    title: textOf(members.title) || 'Content draft',
    body,
    format: textOf(members.format) || 'markdown',
    sources: members.sources ?? [],
  });
  const loaded = await documents.loadContentDocument(saved.id);
  return { ...members, answer: loaded.body, document: pick(loaded, DOCUMENT_FIELDS) };
}

async function prepareMembers(documents: ContentDocuments, source: unknown): Promise<unknown> {
  if (!isNested(source)) return source;
  const prepared = await Promise.all(
    Object.values(source).map((member) =>
      isNested(member) ? prepareProviderSource(documents, member) : member,
    ),
  );
  if (Array.isArray(source)) return prepared;
  return Object.fromEntries(Object.keys(source).map((name, index) => [name, prepared[index]]));
}

export function providerSourceDocuments(source: unknown): JsonRecord[] {
  if (!isNested(source)) return [];
  const { id, revision, path, title } = membersOf(membersOf(source as Unread<WrittenSource>).document);
  if (id && revision && path) return [{ id, revision, path, title }];
  return Object.values(source).flatMap(providerSourceDocuments);
}

/** Whether its documents are still those that the user reviewed. It fails when one of them, or an image, is gone. */
export async function providerSourceIsCurrent(
  documents: ContentDocuments,
  source: unknown,
): Promise<boolean> {
  for (const { id, revision } of providerSourceDocuments(source)) {
    if ((await documents.loadContentDocument(textOf(id))).revision !== revision) return false;
  }
  for (const image of contentSourceImages(source)) await documents.loadContentImage(image);
  return true;
}

export function contentSourceImages(source: unknown): UnreadMembers<ContentImageAsset>[] {
  const { media } = membersOf(source as Unread<WrittenSource>);
  return listOf(media as Unread<readonly ContentImageAsset[]>)
    .map(membersOf)
    .filter(({ kind }) => kind === 'content_image');
}
