// A document's images on their way to a site that a connected app publishes to. The planner and the stored plan only ever
// see references; the bytes join the one upload that the user has approved, right before it is sent.

import {
  isRecord,
  type JsonRecord,
  listOf,
  matches,
  membersOf,
  textOf,
  type Unread,
} from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { MediaUpload } from '#shared/policy/execution/content-writes.ts';
import type { ProviderConnection } from '#shared/providers/connection.ts';
import type { Transcript } from '#shared/providers/plan.ts';
import type { McpToolResult } from '#shared/providers/tools.ts';
import type { ContentImageAsset, WrittenSource } from '#shared/publishing/contract.ts';
import {
  type ContentCall,
  type ContentDocuments,
  contentSourceImages,
  dataOfEntry,
  type PlannerFeedback,
  prepareProviderSource,
} from '../providers/contract.ts';

const REFERENCE = /^orvan-media:([\da-f]{64})$/;
const MEDIA_SCHEME = 'orvan-media:';
const DEEPEST_RECORD = 6;

/** An upload or a content write, as the connection's reviewed rule describes it. */
interface MediaCall {
  readonly rule: MediaUpload;
  readonly operation: unknown;
  readonly site: string;
  readonly params: JsonRecord;
  /** The site of this connection, by whichever name it was called. */
  readonly target: string;
}

export const invalidArguments = (validationError: string): PlannerFeedback => ({
  kind: 'invalid_arguments',
  validationError,
});

const mentionsMedia = (value: unknown) => (JSON.stringify(value) ?? '').includes(MEDIA_SCHEME);

const referenceId = (value: unknown) => (matches(value, REFERENCE) ? REFERENCE.exec(value)?.[1] : undefined);

function mediaCall({ connection, tool, arguments: args, transcript = [] }: ContentCall): MediaCall | null {
  const rule = connection.reviewedCapabilities?.mediaUpload;
  if (!rule || tool.name !== rule.tool || args[rule.actionField] !== rule.executionAction) return null;
  const site = textOf(args[rule.siteField]).trim() || numberText(args[rule.siteField]);
  return {
    rule,
    site,
    operation: args[rule.operationField],
    params: membersOf(args[rule.paramsField]),
    target: `${connection.connectionId || connection.id}:${siteIdentity(connection, site, transcript)}`,
  };
}

const numberText = (value: unknown) => (typeof value === 'number' ? String(value) : '');

/**
 * What tells one site from another. It may be named by its address or by its id: what the discovery has
 * listed links the two.
 */
function siteIdentity(connection: ProviderConnection, site: string, transcript: Transcript): string {
  const selected = normalizedSite(site);
  const contract = connection.reviewedCapabilities?.resourceDiscovery;
  if (!contract) return selected;
  const fields = [...contract.contextFields, ...(contract.bindingFields ?? [])];

  function find(value: unknown, depth: number): string | undefined {
    if (typeof value !== 'object' || value === null || depth > DEEPEST_RECORD) return undefined;
    const isIt = fields.some(
      (name) => Object.hasOwn(value, name) && normalizedSite(Reflect.get(value, name)) === selected,
    );
    if (isIt) {
      const identity = contract?.contextFields
        .map((name) => membersOf(value)[name])
        .find((one) => typeof one === 'string' || typeof one === 'number');
      if (identity !== undefined) return String(identity);
    }
    for (const member of Object.values(value)) {
      const found = find(member, depth + 1);
      if (found !== undefined) return found;
    }
    return undefined;
  }

  for (const entry of transcript) {
    if (entry.tool !== contract.tool) continue;
    const found = find(dataOfEntry(entry), 0);
    if (found !== undefined) return found;
  }
  return selected;
}

function normalizedSite(value: unknown): string {
  const text = typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '';
  return URL.canParse(text) ? new URL(text).href.replace(/\/$/, '') : text;
}

/** What the planner needs to know to place the images, without their bytes. */
export function providerMediaContext(connection: ProviderConnection, source: unknown): JsonRecord | null {
  const rule = connection.reviewedCapabilities?.mediaUpload;
  if (!rule) return null;
  const assets = contentSourceImages(source).map((image, index) => ({
    index,
    uploaded: Boolean(image.remoteUrl),
    fields: Object.fromEntries(
      ['fileContentBase64', 'filename', 'mimeType', 'alt'].map((name) => [
        name,
        `$source.media.${index}.${name}`,
      ]),
    ),
  }));
  return { ...rule, assets };
}

/**
 * The upload that has to come before content is written: the first of its images that the site lacks takes the call's
 * place.
 */
export function providerMediaPrerequisite(
  call: ContentCall,
): { arguments: JsonRecord; summary: string } | null {
  const media = mediaCall(call);
  if (!media?.site || membersOf(call.source as Unread<WrittenSource>).formattingAvailable === false)
    return null;
  const { rule, operation, target } = media;
  const images = contentSourceImages(call.source);
  const index = images.findIndex(({ uploadedTo }) => uploadedTo !== target);
  const image = images[index];
  if (!image || !rule.contentOperations.includes(textOf(operation))) return null;
  return {
    arguments: {
      [rule.actionField]: rule.executionAction,
      [rule.operationField]: rule.operation,
      [rule.siteField]: call.arguments[rule.siteField],
      [rule.paramsField]: {
        [rule.contentField]: image.fileContentBase64,
        [rule.filenameField]: image.filename,
        [rule.mimeField]: image.mimeType,
        ...(rule.altField && { [rule.altField]: image.alt }),
      },
    },
    summary: `Upload document image ${index + 1} of ${images.length} (${image.filename}) to ${call.connection.label}`,
  };
}

/** What is wrong with an upload. Null when the call may go on as it is. */
export function providerMediaFeedback(call: ContentCall): PlannerFeedback | null {
  const media = mediaCall(call);
  if (!media) return mentionsMedia(call.arguments) ? { kind: 'media_adapter_unavailable' } : null;
  const { rule, operation, params, site, target } = media;
  const images = contentSourceImages(call.source);

  if (rule.contentOperations.includes(textOf(operation))) {
    const { kind, formattingAvailable } = membersOf(call.source as Unread<WrittenSource>);
    if (kind === 'document' && formattingAvailable === false) return { kind: 'source_format_unavailable' };
    if (images.some(({ uploadedTo }) => uploadedTo !== target)) {
      return invalidArguments('Source images have not been uploaded to the selected site.');
    }
    return mentionsMedia(call.arguments)
      ? invalidArguments(
          'The content contains unresolved image references. Use the current source.document.html with verified image URLs.',
        )
      : null;
  }

  const id = referenceId(params[rule.contentField]);
  if (operation !== rule.operation || !id) return null;
  if (!site) return invalidArguments('The image upload must identify the selected destination site.');
  const image = images.find((one) => one.id === id);
  if (!image) return invalidArguments("The upload is not one of this source document's saved images.");
  if (image.uploadedTo === target) {
    return invalidArguments(
      'This source image is already uploaded to the selected site. Its verified URL is bound in source.document.html.',
    );
  }
  if (params[rule.filenameField] !== image.filename || params[rule.mimeField] !== image.mimeType) {
    return invalidArguments(
      'Copy the source image filename and MIME type exactly; the local file is already losslessly optimized.',
    );
  }
  return null;
}

/** Which of our images a call uploads, if it does. */
function uploadedImage(call: ContentCall): (MediaCall & { readonly id: string }) | null {
  const media = mediaCall(call);
  const id =
    media?.operation === media?.rule.operation && referenceId(media?.params[media.rule.contentField]);
  return media && id ? { ...media, id } : null;
}

/** Puts the images into an approved call, right before it is sent. */
export async function expandApprovedMediaArguments(
  { loadContentImage }: Pick<ContentDocuments, 'loadContentImage'>,
  call: ContentCall,
): Promise<JsonRecord> {
  const upload = uploadedImage(call);
  if (!upload) {
    if (!mentionsMedia(call.arguments)) return call.arguments;
    throw new Error('Document images must be uploaded before submitting article content.');
  }
  const image = contentSourceImages(call.source).find(({ id }) => id === upload.id);
  if (!image) throw new Error('The reviewed image is unavailable.');
  const { paramsField, contentField } = upload.rule;
  const bytes = Buffer.from(await loadContentImage(image)).toString('base64');
  return { ...call.arguments, [paramsField]: { ...upload.params, [contentField]: bytes } };
}

/** The source with the image at its new address, saved as a new document. Null when the call was no upload. */
export async function sourceAfterMediaUpload(
  documents: ContentDocuments,
  call: ContentCall,
  result: McpToolResult,
): Promise<unknown> {
  const upload = uploadedImage(call);
  if (!upload) return null;
  const { id: remoteId, url: remoteUrl } = uploadIn(result);
  const { document: saved, ...source } = membersOf(call.source as Unread<WrittenSource>);
  const images = contentSourceImages(call.source);
  const image = images.find(({ id }) => id === upload.id);
  const previous = textOf(image?.remoteUrl) || `${MEDIA_SCHEME}${upload.id}`;
  const body = textOf(membersOf(saved).body).replaceAll(
    `src="${asAttribute(previous)}"`,
    () => `src="${asAttribute(remoteUrl)}"`,
  );
  const uploaded: Partial<ContentImageAsset> = { remoteId, remoteUrl, uploadedTo: upload.target };
  const media = images.map((one) => (one === image ? { ...one, ...uploaded } : one));
  return prepareProviderSource(documents, {
    ...source,
    answer: body,
    body,
    content: body,
    format: 'html',
    media,
  });
}

const asAttribute = (address: string) => address.replaceAll('&', '&amp;').replaceAll('"', '&quot;');

function uploadIn({ structuredContent, content }: McpToolResult): { id: string; url: string } {
  const text = content.map((item) => (item.type === 'text' ? item.text : '')).join('\n');
  const record = membersOf(structuredContent ?? parseJson(text));
  const data = membersOf(record.data);
  const candidates = [
    ...[record, data, listOf(record.media)[0], record.media, record.media_item],
    ...[listOf(data.media)[0], data.media, data.media_item],
  ];
  const [found] = candidates
    .filter(isRecord)
    .map((one) => ({ id: one.id ?? one.ID, url: one.source_url ?? one.url ?? one.URL }))
    .filter(({ id, url }) => id && url);
  const id = String(found?.id ?? '');
  const address = new URL(textOf(found?.url));
  const isSafe = address.protocol === 'https:' && address.username + address.password === '';
  if (!/^[1-9]\d*$/.test(id) || !isSafe) {
    throw new Error('WordPress did not return a verified media ID and HTTPS image URL.');
  }
  return { id, url: address.href };
}

/** Arguments as the user is shown them: what each image is, in place of its reference. */
export function mediaApprovalBody(value: unknown, source: unknown): unknown {
  const images = contentSourceImages(source);
  function shown(one: unknown): unknown {
    if (Array.isArray(one)) return one.map(shown);
    if (isRecord(one)) {
      return Object.fromEntries(Object.entries(one).map(([name, member]) => [name, shown(member)]));
    }
    const id = referenceId(one);
    const image = id && images.find((asset) => asset.id === id);
    if (!image) return one;
    const { filename: file, mimeType, bytes, width, height, originalBytes, savedBytes } = image;
    return { file, mimeType, bytes, width, height, lossless: true, originalBytes, savedBytes };
  }
  return shown(value);
}
