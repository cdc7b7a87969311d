/*
 * Serves the document library over local routes: listing, saving, removing and previewing
 * documents, and inspecting a form. Bodies are read with a size limit and handed to the library or
 * to the form inspector, which do the checking. Inspection has a route table of its own, tried
 * first, so that its failures get their own wording. Errors end as a 400 reply with a message for
 * the person.
 */
import { listDocuments } from '#common/documents/saved-files.ts';
import { textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { DocumentPreview } from '#shared/documents/contract.ts';
import { DOCUMENT_MEDIA_TYPES } from '#shared/documents/file-types.ts';
import { readJsonRequest } from '../../runtime/body-readers.ts';
import type { RouteHandler } from '../../runtime/route.ts';
import { createRouteTable } from '../../runtime/route-table.ts';
import { queryOf } from '../../runtime/route-target.ts';
import { sendJson } from '../../runtime/send-json.ts';
import type { InspectForm } from '../forms/form-inspection.ts';
import { extractDocxText, previewPdfPage } from '../text-extraction/document-text.ts';
import { removeDocument, saveDocument } from './document-library.ts';
import type { ResumePolicy } from './resume-evidence.ts';

const EVIDENCE_LIMIT = 128 * 1024;
/**
 * Base64 makes 4 characters of 3 bytes, so a file of 5 MiB takes about 6.7 MiB, which leaves room
 * for the JSON around it.
 */
const UPLOAD_LIMIT = 7 * 1024 * 1024;
const PREVIEW_CHARS = 20_000;

export function createDocumentLibraryRouteHandler({
  rootDir,
  productPolicy,
  requestPolicy,
  inspectForm,
}: {
  readonly rootDir: string;
  readonly productPolicy: ResumePolicy;
  /**
   * Asks for the product policy: a résumé needs its limits, and no document is offered to a form without hosted
   * access.
   */
  readonly requestPolicy: () => Promise<void>;
  readonly inspectForm: InspectForm;
}): RouteHandler {
  const inspection = createRouteTable({
    async 'POST /api/documents/inspect-form?'(request, reply) {
      const evidence = readJsonRequest(request, EVIDENCE_LIMIT);
      sendJson(reply, 200, { ok: true, inspection: await inspectForm(evidence) });
    },
  });
  const library = createRouteTable({
    async 'GET /api/documents?'(_request, reply) {
      sendJson(reply, 200, { ok: true, documents: await listDocuments(rootDir) });
    },
    async 'POST /api/documents?'(request, reply) {
      // Must come before saving, because `saveDocument` reads the résumé limits from the product
      // policy. If it fails, nothing is stored.
      await requestPolicy();
      const document = await saveDocument(rootDir, readJsonRequest(request, UPLOAD_LIMIT), productPolicy);
      sendJson(reply, 200, { ok: true, document });
    },
    async 'DELETE /api/documents?'(request, reply) {
      await removeDocument(rootDir, queryOf(request).get('id'));
      sendJson(reply, 200, { ok: true });
    },
    async 'POST /api/documents/preview'(request, reply) {
      const { mime, content } = readJsonRequest(request, UPLOAD_LIMIT);
      // The bytes are only read for display; a preview stores nothing.
      sendJson(reply, 200, {
        ok: true,
        shown: await previewOf(Buffer.from(textOf(content), 'base64'), mime),
      });
    },
  });

  return async (request, reply) => {
    const refuse = (error: string) => Boolean(sendJson(reply, 400, { ok: false, error }));
    // The library table is asked only when the inspection table gives a falsy result. Its errors
    // already speak to the person, so their message is passed on where there is one.
    return (
      (await inspection(request, reply).catch(() => refuse('Could not inspect this upload field.'))) ||
      library(request, reply).catch((error) => refuse(errorMessage(error) || 'Could not update documents.'))
    );
  };
}

async function previewOf(bytes: Buffer, mime: unknown): Promise<DocumentPreview> {
  if (mime === DOCUMENT_MEDIA_TYPES['.pdf']) {
    const preview = await previewPdfPage(bytes);
    // A PDF without a preview gives an empty object and is still a successful reply.
    return preview ? { preview } : {};
  }
  // Any type other than PDF and DOCX is shown as UTF-8 text.
  const text = mime === DOCUMENT_MEDIA_TYPES['.docx'] ? await extractDocxText(bytes) : bytes.toString();
  // Shortens only what is shown: of 25,000 characters the first 20,000 are sent.
  return { text: text.slice(0, PREVIEW_CHARS) };
}
