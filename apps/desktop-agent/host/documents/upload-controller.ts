// One upload at a time: finds the saved documents that a file input asks for, has the person review one, and gives
// the page those very bytes only while the page and its form are still the ones that asked.
import { readFile, stat } from 'node:fs/promises';
import { type DocumentFile, fingerprintOf } from '#common/documents/saved-files.ts';
import { pause } from '#common/schedule.ts';
import { sha256 } from '#common/sha256.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { DocumentPreview, FormInspection, ListedDocument } from '#shared/documents/contract.ts';
import { acceptsFile, DOCUMENT_MAX_BYTES, DOCUMENT_MEDIA_TYPES } from '#shared/documents/file-types.ts';
import type { FormEvidence, FormField } from '#shared/web/form-evidence.in-page.ts';
import type { PageView, ShellWindow } from '#shell/types/index.ts';
import type { ReviewState } from './review-page.in-page.ts';
import type { CreateReview, Review } from './review-window.ts';
import type { UploadAnswer } from './upload-clicks.in-page.ts';

export interface UploadTarget {
  readonly window: ShellWindow;
  /** The folder of the profile that was open at the click. */
  readonly root: string;
  readonly sender: PageView;
  readonly url: string;
  readonly field: FormField;
  readonly evidence: FormEvidence;
  isCurrent(): boolean;
  /** Whether the person hasn't gone on to type elsewhere. */
  isAwaited(): Promise<boolean>;
  unchanged(): Promise<boolean>;
}

export interface UploadSources {
  enabled(): boolean;
  inspect(evidence: FormEvidence): Promise<FormInspection>;
  list(root: string): Promise<readonly ListedDocument[]>;
  resolve(root: string, id: string): Promise<DocumentFile>;
  preview(bytes: Buffer, mime: string): Promise<DocumentPreview>;
  readonly createReview: CreateReview;
}

export interface DocumentUploadController {
  open(target: UploadTarget): Promise<UploadAnswer>;
  /** Ends the pending request; with a sender, only if it is that page's. */
  cancel(sender?: PageView): void;
  /** Ends the pending request if its tab, address or profile has changed, or the assistance is off. */
  cancelIfStale(): void;
}

export const CANCELED = Object.freeze({ canceled: true } as const);
export const FALLBACK = Object.freeze({ fallback: true } as const);

/**
 * How long a press waits for the AI, and seems to do nothing. What the AI finds out later serves the next
 * press.
 */
const LONGEST_INSPECTION_MS = 5_000;

/** Purposes too vague to say that a saved file is the one that a form wants. */
const NEVER_OFFERED = ['other_document', 'photo'];

interface UploadRequest {
  readonly target: UploadTarget;
  isCurrent(): boolean;
  close(answer: UploadAnswer): void;
  review?: Review;
}

export function createDocumentUploadController(sources: UploadSources): DocumentUploadController {
  let pending: UploadRequest | undefined;

  function open(target: UploadTarget): Promise<UploadAnswer> {
    if (!sources.enabled() || pending || !target.isCurrent()) return Promise.resolve(FALLBACK);
    const { promise, resolve } = Promise.withResolvers<UploadAnswer>();
    const request: UploadRequest = {
      target,
      isCurrent: () => pending === request && target.isCurrent() && sources.enabled(),
      close(answer) {
        if (pending !== request) return;
        pending = undefined;
        request.review?.close();
        resolve(answer);
      },
    };
    pending = request;
    findCandidates(request, sources)
      .catch(() => [])
      .then(async (documents) => {
        const isAwaited = await target.isAwaited();
        if (!isAwaited || !request.isCurrent()) request.close(CANCELED);
        else if (documents.length === 0) request.close(FALLBACK);
        else request.review = openReview(request, documents, sources);
      })
      .catch(() => request.close(FALLBACK));
    return promise;
  }

  return Object.freeze({
    open,
    cancel(sender) {
      if (!sender || pending?.target.sender === sender) pending?.close(CANCELED);
    },
    cancelIfStale() {
      if (!pending?.isCurrent()) pending?.close(CANCELED);
    },
  } satisfies DocumentUploadController);
}

/**
 * Finds the saved files for a control. The form's labels go to the AI only when the library holds something
 * that it would take.
 */
async function findCandidates({ target, isCurrent }: UploadRequest, sources: UploadSources) {
  const { root, field, evidence } = target;
  const offerable = (await sources.list(root)).filter(
    ({ filename, documentType }) =>
      acceptsFile(field.accept, filename) && !NEVER_OFFERED.includes(documentType),
  );
  if (offerable.length === 0 || !isCurrent()) return [];
  const inspection = await Promise.race([sources.inspect(evidence), pause(LONGEST_INSPECTION_MS)]);
  const asked = inspection?.fields.find(
    ({ index, kind }) => index === field.index && kind === 'file',
  )?.documentType;
  return offerable.filter(({ documentType }) => documentType === asked);
}

function openReview(
  request: UploadRequest,
  documents: readonly ListedDocument[],
  sources: UploadSources,
): Review {
  const { target, isCurrent, close } = request;
  const { label, ariaLabel, labelledBy, placeholder, accept } = target.field;
  let state: ReviewState = {
    origin: new URL(target.url).origin,
    fieldLabel: label || ariaLabel || labelledBy || placeholder || 'File upload',
    documents,
    selected: null,
    error: '',
  };
  let selected: (DocumentFile & { readonly hash: string; readonly mime: string }) | undefined;
  let isBusy = false;

  function show(change: Partial<ReviewState>): void {
    state = { ...state, ...change };
    review.render(state);
  }

  /**
   * Does a step of the import, one at a time. What goes wrong stays in the window, so that the person can
   * choose again.
   */
  async function run(step: () => Promise<void>): Promise<void> {
    if (!isCurrent()) return close(CANCELED);
    if (isBusy) return;
    isBusy = true;
    const error = await step().then(() => '', errorMessage);
    isBusy = false;
    show({ error });
  }

  async function choose({ id, savedAt }: ListedDocument): Promise<void> {
    selected = undefined;
    show({ selected: null });
    const file = await sources.resolve(target.root, id);
    if (!acceptsFile(accept, file.filename)) throw new Error('This field does not accept that file format.');
    const isReviewable = (size: number) => size > 0 && size <= DOCUMENT_MAX_BYTES;
    if (!isReviewable((await stat(file.filePath)).size)) {
      throw new Error('This saved file is too large to review. Use the website picker instead.');
    }
    const bytes = await readFile(file.filePath);
    if (!isReviewable(bytes.length)) throw new Error('The file changed. Choose it again.');
    const mime = DOCUMENT_MEDIA_TYPES[file.extension];
    if (!mime) throw new Error('Use the website picker for this file format.');
    const preview = await sources.preview(bytes, mime).catch(() => ({}));
    if (!isCurrent()) return;
    const hash = sha256(bytes);
    selected = { ...file, hash, mime };
    const details = {
      filename: file.filename,
      size: bytes.length,
      savedAt,
      fingerprint: fingerprintOf(hash),
    };
    state = { ...state, selected: { id, ...details, mime, ...preview } };
  }

  async function approve(): Promise<void> {
    if (!selected) return;
    const { filePath, filename, hash, mime } = selected;
    const bytes = await readFile(filePath);
    if (!(await target.unchanged()) || !isCurrent()) {
      throw new Error('The form changed. Choose the file again on the current page.');
    }
    if (sha256(bytes) !== hash) {
      throw new Error('This file changed after the preview. Choose it again before sharing.');
    }
    close({ file: { name: filename, mime, content: bytes.toString('base64') } });
  }

  const review = sources.createReview({
    host: target.window,
    state,
    async onChoose(id) {
      const document = documents.find((candidate) => candidate.id === id);
      if (document) await run(() => choose(document));
    },
    onApprove: () => run(approve),
    onCancel: () => close(CANCELED),
    onFallback: () => close(FALLBACK),
  });
  return review;
}
