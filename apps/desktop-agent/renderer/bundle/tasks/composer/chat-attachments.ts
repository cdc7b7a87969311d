import { createEpoch } from '#shared/epoch.ts';
import type { ChatAttachmentPolicy } from '#shared/policy/chat-attachment-policy.ts';
import type {
  AttachmentItem,
  AttachmentState,
  ChatAttachment,
  ChatAttachmentsFeature,
} from '../../../contracts/tasks/composer/chat-attachments.ts';
import { focusWhenUsable } from '../../core/keep-focus.ts';
import { createObservableStore } from '../../core/observable-store.ts';
import type { AttachmentPolicySource } from './attachment-policy.ts';
import { attachmentMimeType } from './attachment-types.ts';
import { readDataUrl } from './read-data-url.ts';

const LONGEST_NAME = 160;
const REFRESH_FIRST = 'Refresh attachment settings and try again.';

export interface ChatAttachmentSources {
  /** The page's file chooser. */
  readonly input: HTMLInputElement | null;
  readonly policy: AttachmentPolicySource;
  /** For a pick that finds no limits: the profile may never have had any. */
  readonly requestPolicy?: () => Promise<void>;
  readonly read?: typeof readDataUrl;
}

let lastId = 0;

/** Holds what is attached to the message being written, and reads it while the user goes on typing. */
export function createChatAttachmentStore({
  input,
  policy,
  requestPolicy,
  read = readDataUrl,
}: ChatAttachmentSources): ChatAttachmentsFeature {
  const store = createObservableStore<AttachmentState>({
    attachments: Object.freeze([]),
    error: '',
  });
  const reads = new Map<string, Promise<ChatAttachment | null>>();
  const picks = new Set<Promise<void>>();
  const contents = createEpoch();
  /** Why nothing of the last pick was accepted. Until that is settled, no message goes without its files. */
  let refusal = '';
  let removeElsewhere: ((id: string) => void) | undefined;
  let composer: HTMLElement | null = null;
  let onChange: ((state: AttachmentState) => void) | undefined;

  store.subscribe(() => onChange?.(store.snapshot()));
  if (input) takeChoices(input);
  void policy.refresh();

  const items = () => store.snapshot().attachments;
  const setError = (error: string) => {
    store.patch({ error });
  };

  function takeChoices(chooser: HTMLInputElement): HTMLInputElement {
    chooser.addEventListener('change', () => {
      const files = [...(chooser.files ?? [])];
      // The same file may be chosen again.
      chooser.value = '';
      void pick(files);
    });
    return chooser;
  }

  /** A chooser opens only in the window where the person pressed, which may be the floating Ask panel. */
  function chooserOf(page: Document | undefined): HTMLElement | null {
    if (!input || !page || page === input.ownerDocument) return input;
    return page.getElementById(input.id) ?? page.body.appendChild(takeChoices(page.importNode(input)));
  }

  function update(id: string, change: Partial<AttachmentItem>): boolean {
    const isHere = items().some((item) => item.id === id);
    if (isHere) {
      const changed = items().map((item) => (item.id === id ? Object.freeze({ ...item, ...change }) : item));
      store.patch({ attachments: Object.freeze(changed) });
    }
    return isHere;
  }

  function select(files: Iterable<File>): number {
    const limits = policy.current();
    if (!limits) {
      setError(REFRESH_FIRST);
      return 0;
    }
    removeElsewhere = undefined;
    const { accepted, error } = checkFiles([...files], items(), limits);
    const added = accepted.map((file) => ({ file, item: createItem(file) }));
    store.patch({ attachments: Object.freeze([...items(), ...added.map(({ item }) => item)]), error });
    for (const { file, item } of added) startReading(file, item);
    if (added.length > 0) focusWhenUsable(composer);
    composer = null;
    return added.length;
  }

  function startReading(file: File, item: AttachmentItem): void {
    const reading = readItem(file, item).finally(() => reads.delete(item.id));
    reads.set(item.id, reading);
  }

  async function readItem(file: File, item: AttachmentItem): Promise<ChatAttachment | null> {
    try {
      // A part of a file has the type it is given; the file itself has the one that the system reports.
      const dataUrl = await read(file.slice(0, file.size, item.mimeType), (share) => {
        update(item.id, { progress: share === null ? 20 : Math.min(99, Math.round(share * 100)) });
      });
      return update(item.id, { dataUrl, progress: 100 }) ? toSend({ ...item, dataUrl }) : null;
    } catch (failure) {
      const reason = failure instanceof Error ? failure.message : '';
      if (items().some(({ id }) => id === item.id)) setError(reason || `Could not read ${item.filename}.`);
      return null;
    }
  }

  function pick(chosen: Iterable<File>): Promise<void> {
    const files = [...chosen];
    const isCurrent = contents.watch();
    const picking = takePicked(files, isCurrent).finally(() => {
      picks.delete(picking);
      onChange?.(store.snapshot());
    });
    picks.add(picking);
    return picking;
  }

  async function takePicked(files: readonly File[], isCurrent: () => boolean): Promise<void> {
    if (!policy.current()) await policy.refresh();
    if (!policy.current() && files.length > 0) await requestPolicy?.().then(policy.refresh);
    if (!isCurrent() || files.length === 0) return;
    refusal = select(files) === 0 ? store.snapshot().error : '';
  }

  const replace: ChatAttachmentsFeature['replace'] = (attachments = [], error = '', onRemove) => {
    contents.begin();
    picks.clear();
    refusal = '';
    removeElsewhere = typeof onRemove === 'function' ? onRemove : undefined;
    store.patch({ attachments: Object.freeze([...attachments]), error });
  };

  async function resolve(): Promise<readonly ChatAttachment[] | null> {
    const isCurrent = contents.watch();
    await Promise.all(picks);
    if (!isCurrent()) return null;
    if (refusal) {
      setError(refusal);
      return null;
    }
    const ready = await Promise.all(
      items().map((item) => reads.get(item.id) ?? (item.dataUrl ? toSend(item) : null)),
    );
    const found = ready.filter((attachment) => attachment !== null);
    return isCurrent() && found.length === ready.length ? found : null;
  }

  return {
    subscribe: store.subscribe,
    snapshot: store.snapshot,
    configure(options) {
      onChange = options.onChange;
    },
    openPicker(forComposer = null) {
      void policy.refresh();
      setError('');
      composer = forComposer;
      focusWhenUsable(composer);
      chooserOf(composer?.ownerDocument)?.click();
    },
    select,
    pick,
    remove(id) {
      if (removeElsewhere) return removeElsewhere(id);
      store.patch({ attachments: Object.freeze(items().filter((item) => item.id !== id)), error: '' });
    },
    replace,
    render: ({ attachments, error, onRemove }) => replace(attachments, error, onRemove),
    clear: () => replace(),
    setError,
    hasAttachments: () => picks.size > 0 || items().length > 0,
    count: () => items().length,
    resolve,
  };
}

function checkFiles(
  files: readonly File[],
  present: readonly AttachmentItem[],
  { count, totalBytes }: ChatAttachmentPolicy,
) {
  const accepted: File[] = [];
  const limit = totalBytes.toLocaleString();
  let total = present.reduce((sum, { size }) => sum + size, 0);
  let error = '';
  for (const file of files) {
    const name = `“${file.name}”`;
    if (!attachmentMimeType(file.name)) {
      error = `${name} isn’t a supported file. Choose PDF, DOCX, TXT, CSV, PNG, JPEG, or WebP.`;
    } else if (file.size === 0 || file.size > totalBytes) {
      error = `${name} exceeds the ${limit} byte limit.`;
    } else if (present.length + accepted.length >= count) {
      return { accepted, error: `Attach up to ${count} files per message.` };
    } else if (total + file.size > totalBytes) {
      return { accepted, error: `Attachments must total ${limit} bytes or less.` };
    } else {
      accepted.push(file);
      total += file.size;
    }
  }
  return { accepted, error };
}

function createItem({ name, size }: File): AttachmentItem {
  lastId += 1;
  return Object.freeze({
    id: `attachment-${lastId}`,
    filename: name.slice(0, LONGEST_NAME),
    mimeType: attachmentMimeType(name) ?? '',
    size,
    progress: 0,
    dataUrl: '',
  });
}

function toSend({ filename, mimeType, size, dataUrl }: AttachmentItem): ChatAttachment {
  return { filename, mimeType, size, dataUrl };
}
