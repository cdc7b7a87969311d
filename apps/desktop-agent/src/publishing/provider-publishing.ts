// What is checked, shown and read back when a connected app publishes a saved document.

import { isRecord, type JsonRecord, membersOf, textOf, type Unread } from '#shared/checks.ts';
import type { ContentPublishing as PublishingRule } from '#shared/policy/execution/content-writes.ts';
import type { ProviderConnection } from '#shared/providers/connection.ts';
import type { Transcript } from '#shared/providers/plan.ts';
import type { WrittenSource } from '#shared/publishing/contract.ts';
import type { ApprovalPreview } from '#shared/turns/proposal.ts';
import {
  type ContentCall,
  dataOfEntry,
  isErrorEntry,
  type PlannerFeedback,
  providerInputChoices,
} from '../providers/contract.ts';
import { invalidArguments } from './provider-media.ts';

function publishingRule({ connection, tool, arguments: args }: ContentCall): PublishingRule | null {
  const rule = connection.reviewedCapabilities?.contentPublishing;
  const applies =
    rule &&
    tool.name === rule.tool &&
    args[rule.actionField] === rule.executionAction &&
    rule.operations.includes(textOf(args[rule.operationField]));
  return applies ? rule : null;
}

/**
 * What is wrong with a call that publishes. Also asked again right before an approved one is sent, so that a document
 * which has changed stops it.
 */
export function providerPublishingFeedback(call: ContentCall): PlannerFeedback | null {
  const rule = publishingRule(call);
  if (!rule) return null;
  const params = membersOf(call.arguments[rule.paramsField]);
  const sources = call.connection.reviewedCapabilities?.inputChoiceSources;
  const author = params[rule.authorField];
  if (author !== undefined && sources?.some(({ field }) => field === rule.authorField)) {
    const site = call.arguments[rule.siteField];
    const authors = providerInputChoices(sources, call.transcript ?? [], site).get(rule.authorField) ?? [];
    if (!authors.some(({ value }) => value === String(author))) {
      return invalidArguments(
        "Resolve the requested author through the reviewed author-list read on the selected site. Use its exact account ID; never invent or copy a document owner's ID.",
      );
    }
  }

  const { kind, formattingAvailable, document } = membersOf(call.source as Unread<WrittenSource>);
  if (kind !== 'document') return null;
  if (formattingAvailable === false) return { kind: 'source_format_unavailable' };
  const { html, title } = membersOf(document);
  if (!html) return null;
  if (params[rule.contentField] !== html) {
    return invalidArguments(
      'Publish the complete current source.document.html exactly, including every image at its original position. Reuse the whole-value source reference; do not rewrite or abbreviate the document.',
    );
  }
  if (params[rule.titleField] !== title) {
    return invalidArguments(
      'The publication title must match source.document.title. Keep the title separate from the document body.',
    );
  }
  return null;
}

export function providerPublishingReview(call: ContentCall): Pick<ApprovalPreview, 'fields' | 'document'> {
  const { document: saved, formattingAvailable } = membersOf(call.source as Unread<WrittenSource>);
  const { title, html } = membersOf(saved);
  const document = html && formattingAvailable !== false ? { document: { title, html } } : {};
  const rule = publishingRule(call);
  if (!rule) return document;

  const params = membersOf(call.arguments[rule.paramsField]);
  const given = (field: string, otherwise: string) => params[field] || otherwise;
  const fields = [
    { label: 'Destination', value: call.arguments[rule.siteField] || call.connection.label },
    { label: 'Title', value: params[rule.titleField] || title },
    { label: 'Slug', value: given(rule.slugField, rule.defaultSlugLabel) },
    { label: 'Author', value: given(rule.authorField, rule.defaultAuthorLabel) },
  ];
  const shown = fields
    .filter(({ value }) => value)
    .map(({ label, value }) => ({ label, value: String(value) }));
  return { fields: shown, ...document };
}

/** The publication that the newest successful write or read has told of. */
export function providerPublicationContext(
  connection: ProviderConnection,
  transcript: Transcript,
): JsonRecord | null {
  const rule = connection.reviewedCapabilities?.contentPublishing;
  if (!rule) return null;
  const entry = transcript.findLast((one) => {
    const given = membersOf(one.arguments);
    return (
      one.tool === rule.tool &&
      given[rule.actionField] === rule.executionAction &&
      rule.resultOperations.includes(textOf(given[rule.operationField])) &&
      !isErrorEntry(one)
    );
  });
  if (!entry) return null;
  const held = dataOfEntry(entry);
  for (const path of rule.resultRecordPaths) {
    const record = path
      .split('.')
      .filter(Boolean)
      .reduce<unknown>((value, name) => (isOwn(value, name) ? value[name] : undefined), held);
    if (!isRecord(record)) continue;
    const id = rule.resultIdFields
      .map((name) => record[name])
      .find((value) => typeof value === 'string' || typeof value === 'number');
    const status = record[rule.resultStatusField] ?? null;
    if (id === undefined || status === null) continue;
    const urls = new Set((rule.resultUrlFields ?? []).map((name) => textOf(record[name])).filter(Boolean));
    return {
      isDraft: rule.draftStates.includes(String(status)),
      id: String(id),
      site: String(membersOf(entry.arguments)[rule.siteField] ?? ''),
      ...(urls.size === 1 && { url: [...urls][0] }),
    };
  }
  return null;
}

function isOwn(value: unknown, name: string): value is JsonRecord {
  return isRecord(value) && Object.hasOwn(value, name);
}
