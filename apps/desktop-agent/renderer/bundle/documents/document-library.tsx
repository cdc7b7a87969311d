import { RefreshCw, Upload } from 'lucide-preact';
import { useEffect, useRef, useState } from 'preact/hooks';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { ListedDocument } from '#shared/documents/contract.ts';
import {
  DOCUMENT_MAX_BYTES,
  type DocumentPurpose,
  extensionsFor,
  isDocumentPurpose,
} from '#shared/documents/file-types.ts';
import { DOCUMENT_LABELS } from '#shared/web/form-fields.ts';
import { Button } from '../core/controls/button.tsx';
import { Select } from '../core/controls/select.tsx';
import { askPerson, PreferencesPageHeader } from '../settings/contract.ts';
import './document-library.css';

/** The saved documents in Preferences. */
export function DocumentsPage() {
  return (
    <>
      <PreferencesPageHeader title="Documents" description="Your documents, ready for form filling." />
      <DocumentLibrary />
    </>
  );
}

/** The list of saved documents, which is always the runtime's last answer, never edited here. */
function DocumentLibrary() {
  const [documents, setDocuments] = useState<readonly ListedDocument[] | null>(null);
  const [purpose, setPurpose] = useState<DocumentPurpose>('resume');
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState('');
  const panel = useRef<HTMLElement>(null);
  const chooser = useRef<HTMLInputElement>(null);
  const isRunning = useRef(false);

  async function load(): Promise<void> {
    setDocuments((await window.OrvanApi.json('/api/documents', { cache: 'no-store' })).documents ?? []);
  }

  useEffect(() => {
    const sight = new IntersectionObserver((entries) => {
      if (entries.at(-1)?.isIntersecting)
        load().catch(() => setError('Could not load documents. Try Refresh.'));
    });
    if (panel.current) sight.observe(panel.current);
    return () => sight.disconnect();
  }, []);

  async function run(action?: () => Promise<unknown> | undefined): Promise<void> {
    if (isRunning.current) return;
    isRunning.current = true;
    setBusy(true);
    setError('');
    try {
      await action?.();
      await load();
    } catch (failure) {
      setError(errorMessage(failure) || 'Could not update documents.');
    }
    isRunning.current = false;
    setBusy(false);
  }

  return (
    <article ref={panel} className="document-library" aria-label="Saved documents">
      <div className="document-library-toolbar">
        <label className="visually-hidden" htmlFor="document-upload-type">
          Document type
        </label>
        <Select
          id="document-upload-type"
          value={purpose}
          disabled={isBusy}
          onChange={({ currentTarget: { value } }) => isDocumentPurpose(value) && setPurpose(value)}
        >
          {Object.entries(DOCUMENT_LABELS).map(([value, label]) => (
            <option key={value} value={value}>
              {label}
            </option>
          ))}
        </Select>
        <Button variant="primary" disabled={isBusy} onClick={() => chooser.current?.click()}>
          <Upload size={16} aria-hidden="true" />
          {isBusy ? 'Working…' : 'Upload document'}
        </Button>
        <input
          ref={chooser}
          type="file"
          hidden
          aria-label="Upload document"
          accept={extensionsFor(purpose).join(',')}
          disabled={isBusy}
          onChange={({ currentTarget }) => {
            const file = currentTarget.files?.[0];
            // The same file may be chosen again.
            currentTarget.value = '';
            if (file) void run(() => upload(file, purpose));
          }}
        />
        <span className="document-library-count" aria-live="polite">
          {documents ? `${documents.length} ${documents.length === 1 ? 'file' : 'files'}` : 'Loading…'}
        </span>
        <button
          type="button"
          className="ui-icon-button"
          aria-label="Refresh"
          title="Refresh files"
          disabled={isBusy}
          onClick={() => run()}
        >
          <RefreshCw size={16} aria-hidden="true" />
        </button>
      </div>
      <table aria-label="Uploaded documents">
        <thead>
          <tr>
            <th scope="col">Document type</th>
            <th scope="col">File</th>
            <th scope="col">
              <span className="visually-hidden">Actions</span>
            </th>
          </tr>
        </thead>
        <tbody>
          {documents?.map((listed) => (
            <DocumentRow key={listed.id} listed={listed} isBusy={isBusy} run={run} />
          ))}
        </tbody>
      </table>
      {documents?.length === 0 && <p className="document-library-empty">No documents uploaded.</p>}
      <p className="document-library-note">Application autofill uses your current resume.</p>
      {error && (
        <p className="document-library-error" role="alert">
          {error}
        </p>
      )}
    </article>
  );
}

interface RowProps {
  readonly listed: ListedDocument;
  readonly isBusy: boolean;
  readonly run: (action: () => Promise<unknown> | undefined) => Promise<void>;
}

function DocumentRow({ listed, isBusy, run }: RowProps) {
  const { id, documentType, filename, savedAt, size, fingerprint, current } = listed;
  const actOnFile = (action: 'view' | 'download') =>
    run(() => window.orvanBrowser?.documentFile?.({ id, action }));
  async function remove(): Promise<void> {
    const agreed = await askPerson({
      title: `Remove ${filename}?`,
      detail: `This permanently deletes the copy that ${BRAND_NAME} keeps on this device.`,
      confirmLabel: 'Remove',
      tone: 'danger',
    });
    if (!agreed) return;
    await run(() =>
      window.OrvanApi.json(`/api/documents?id=${encodeURIComponent(id)}`, { method: 'DELETE' }),
    );
  }
  const saved = savedAt ? new Date(savedAt).toLocaleString() : 'Saved on this device';

  return (
    <tr>
      <th scope="row">{DOCUMENT_LABELS[documentType]}</th>
      <td>
        <button
          type="button"
          className="document-library-name"
          aria-label={`View ${filename}`}
          aria-disabled={isBusy}
          onClick={() => actOnFile('view')}
        >
          {filename}
        </button>
        {current && <span className="pill">Current resume</span>}
        <small>{`${saved} · ${Math.ceil(size / 1024)} KB · Version ${fingerprint}`}</small>
      </td>
      <td className="document-library-actions">
        <Button
          variant="quiet"
          size="compact"
          aria-label={`Download ${filename}`}
          aria-disabled={isBusy}
          onClick={() => actOnFile('download')}
        >
          Download
        </Button>
        <Button
          variant="danger"
          size="compact"
          aria-label={`Remove ${filename}`}
          disabled={isBusy}
          onClick={remove}
        >
          Remove
        </Button>
      </td>
    </tr>
  );
}

async function upload(file: File, documentType: DocumentPurpose): Promise<void> {
  if (file.size > DOCUMENT_MAX_BYTES) throw new Error('Choose a file under 5 MB.');
  const bytes = await file.arrayBuffer().catch(() => {
    throw new Error('Could not read this file.');
  });
  const body = { documentType, filename: file.name, content: new Uint8Array(bytes) };
  await window.OrvanApi.json('/api/documents', { method: 'POST', body });
}
