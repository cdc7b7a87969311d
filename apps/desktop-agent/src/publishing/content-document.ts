// Drafts of the agent, kept in the user's workspace until they are published somewhere, and afterwards too.
import { randomUUID } from 'node:crypto';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type Sanitize from 'sanitize-html';

import { sha256 } from '#common/sha256.ts';
import { isOneOf, listOf, matches, membersOf, textOf, type Unread } from '#shared/checks.ts';
import { escapeHtml, unescapeHtml } from '#shared/text/html-text.ts';
import type { AnswerSource } from '#shared/turns/history.ts';
import { resolveWorkspacePath } from '../workspace/contract.ts';
import { contentStyles } from './content-media.ts';

export interface ContentDocument {
  readonly title: string;
  readonly body: string;
  readonly format: ContentFormat;
  /** What is published: the body without anything that could do harm. */
  readonly html: string;
  readonly excerpt: string;
  /** Of exactly this title, text and excerpt. An approval holds for one revision. */
  readonly revision: string;
}

export interface SavedContentDocument extends ContentDocument {
  readonly id: string;
  /** Of the draft's file. */
  readonly path: string;
}

/** One to be saved, with where its text is from. */
export type GivenDocument = { readonly [Name in keyof ContentDocument | 'sources']?: unknown };

type ContentFormat = keyof typeof DRAFT_NAMES;

const DRAFT_NAMES = { markdown: 'draft.md', html: 'draft.html', text: 'draft.txt' } as const;
const FORMATS = ['markdown', 'html', 'text'] as const;
const LARGEST_BODY = 512 * 1024;

/** A document as it is saved. Fails when there is no title, no text, or too much of either. */
export async function normalizeContentDocument(input: GivenDocument): Promise<ContentDocument> {
  const [{ default: Markdown }, { default: sanitize }] = await Promise.all([
    import('markdown-it'),
    import('sanitize-html'),
  ]);
  // A blog shows each line break of a paragraph, so the review has to show it, too.
  const markdown = new Markdown({ html: false, linkify: true, breaks: true });
  const withoutMarkup = (value: unknown) =>
    unescapeHtml(sanitize(textOf(value), { allowedTags: [], allowedAttributes: {} })).trim();
  const title = withoutMarkup(input.title);
  const body = textOf(input.body).trim();
  const format = input.format || 'markdown';
  if (
    !title ||
    title.length > 300 ||
    !body ||
    Buffer.byteLength(body) > LARGEST_BODY ||
    !isOneOf(format, FORMATS)
  ) {
    throw new Error('Provide a title and content of at most 512 KB in Markdown, HTML, or text.');
  }
  const rendered = { markdown: () => markdown.render(body), text: () => paragraphs(body), html: () => body };
  const html = sanitize(rendered[format](), rendering(sanitize));
  const excerpt = withoutMarkup(input.excerpt).slice(0, 2000);
  const revision = sha256(JSON.stringify({ title, html, excerpt }));
  return { title, body, format, html, excerpt, revision };
}

/** What stands beside a draft's text. */
interface DocumentRecord {
  readonly schemaVersion: 1;
  readonly id: string;
  readonly title: string;
  readonly excerpt: string;
  readonly format: ContentFormat;
  readonly filename: string;
  readonly sources: readonly AnswerSource[];
  readonly createdAt: string;
}

/** Saves a draft. Every save is a new one, so nothing changes what somebody has reviewed. */
export async function saveContentDocument(
  rootDir: string,
  input: GivenDocument,
): Promise<SavedContentDocument> {
  const document = await normalizeContentDocument(input);
  const { title, excerpt, format, body } = document;
  const id = randomUUID();
  const { path: folder } = await resolveWorkspacePath(`content/${id}`, { rootDir });
  await mkdir(dirname(folder), { recursive: true, mode: 0o700 });
  await mkdir(folder, { mode: 0o700 });

  const filename = DRAFT_NAMES[format];
  const path = join(folder, filename);
  const sources = listOf(input.sources)
    .slice(0, 30)
    .map((source) => membersOf(source as Unread<AnswerSource>))
    .map((source) => ({ title: textOf(source.title).slice(0, 300), url: textOf(source.url).slice(0, 2000) }));
  const createdAt = new Date().toISOString();
  const record: DocumentRecord = {
    schemaVersion: 1,
    id,
    title,
    excerpt,
    format,
    filename,
    sources,
    createdAt,
  };
  const once = { flag: 'wx', mode: 0o600 };
  await writeFile(path, body, once);
  await writeFile(join(folder, 'document.json'), `${JSON.stringify(record, null, 2)}\n`, once);
  return { ...document, id, path };
}

/** A saved draft. One that was edited in the workspace comes back with another revision. */
export async function loadContentDocument(rootDir: string, id: string): Promise<SavedContentDocument> {
  if (!matches(id, /^[0-9a-f-]{36}$/)) throw new Error('Choose a saved content document.');
  const { path: folder } = await resolveWorkspacePath(`content/${id}`, { rootDir });
  const stored: Unread<DocumentRecord> = JSON.parse(await readFile(join(folder, 'document.json'), 'utf8'));
  const { schemaVersion, title, excerpt, format, ...named } = membersOf(stored);
  const filename = isOneOf(format, FORMATS) ? DRAFT_NAMES[format] : undefined;
  if (schemaVersion !== 1 || named.id !== id || !filename || named.filename !== filename) {
    throw new Error('Invalid content document.');
  }
  const path = join(folder, filename);
  const body = await readFile(path, 'utf8');
  return { ...(await normalizeContentDocument({ title, excerpt, format, body })), id, path };
}

/** A text as paragraphs. Blank lines part them; other line breaks stay. */
function paragraphs(text: string): string {
  return text
    .split(/\r?\n\s*\r?\n/)
    .map((part) => escapeHtml(part).replace(/\r?\n/g, '<br>'))
    .map((part) => `<p>${part}</p>`)
    .join('');
}

const rendering = (sanitize: typeof Sanitize): Sanitize.IOptions => ({
  allowedTags: [...new Set([...sanitize.defaults.allowedTags, 'img', 'h1', 'h2'])],
  allowedAttributes: {
    '*': ['style'],
    a: ['href', 'title'],
    img: ['src', 'alt', 'title', 'width', 'height'],
    td: ['colspan', 'rowspan'],
    th: ['colspan', 'rowspan'],
    ol: ['start'],
    li: ['value'],
  },
  allowedStyles: { '*': contentStyles },
  allowedSchemes: ['https', 'http', 'mailto'],
  allowedSchemesByTag: { img: ['https', 'http', 'orvan-media'] },
  allowProtocolRelative: false,
});
