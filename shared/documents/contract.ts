import type { JsonRecord } from '../checks.ts';
import type { AreaContract, Done, Ok } from '../contracts/area-contract.ts';
import type { FormEvidence, FormField } from '../web/form-evidence.in-page.ts';
import type { DocumentType, FormFieldType } from '../web/form-fields.ts';
import type { DocumentPurpose } from './file-types.ts';

export interface DocumentSummary {
  readonly id: string;
  readonly documentType: DocumentPurpose;
  readonly filename: string;
  readonly savedAt: string;
  readonly size?: number;
}

export interface ListedDocument extends DocumentSummary {
  readonly size: number;
  /** The beginning of the file's SHA-256, by which a person tells versions apart. */
  readonly fingerprint: string;
  /** For résumés: whether application autofill uses this one. */
  readonly current?: boolean;
}

/** A picture as a data URL, or text, or neither. */
export interface DocumentPreview {
  readonly preview?: string;
  readonly text?: string;
}

export interface ClassifiedField extends FormField {
  readonly fieldType: FormFieldType;
  readonly documentType: DocumentType;
}

/** What a form asks for. It holds only while the form's evidence keeps its `fingerprint`. */
export interface FormInspection {
  /** Whether it is a job application, beyond doubt. */
  readonly eligible: boolean;
  readonly fields: readonly ClassifiedField[];
  readonly hasResumeUpload: boolean;
  readonly fillableFieldCount: number;
  readonly formType?: string;
  readonly fingerprint?: string;
  readonly pageUrl?: string;
  readonly reason?: string;
}

export interface DocumentsContract extends AreaContract {
  methods: {
    /** Opens a saved document with the system's program, or saves a copy where the person chooses. */
    documentFile(options: {
      readonly id: string;
      readonly action: 'view' | 'download';
    }): Done & { readonly canceled?: boolean };
    /** Opens a file that the agent has written into its workspace, or shows it in its folder. */
    writtenFile(options: {
      readonly path: string;
      readonly action: 'open' | 'show';
    }): Done & { readonly message?: string };
  };
  routes: {
    'GET /api/documents?': { result: Ok<{ documents: readonly ListedDocument[] }> };
    'POST /api/documents?': {
      /** `content` is the bytes, or their base64. */
      body: { documentType: DocumentPurpose; filename: string; content: Uint8Array | string };
      result: Ok<{ document: DocumentSummary }>;
    };
    'DELETE /api/documents?': { query: 'id'; result: Done };
    'POST /api/documents/inspect-form?': { body: FormEvidence; result: Ok<{ inspection: FormInspection }> };
    /** Makes the preview of a file for the host, which parses no documents itself. `content` is base64. */
    'POST /api/documents/preview': {
      body: { mime: string; content: string };
      result: Ok<{ shown: DocumentPreview }>;
    };
    'GET /api/generated-images/:assetId': { result: Ok<{ mimeType: string; imageBase64: string }> };
  };
  execution: {
    /** Of the answer with which a service refused, or of the run of a workflow. */
    status?: number | string;
    generatedImage?: JsonRecord | null;
  };
}
