import { createEpoch, type Epoch } from '#shared/epoch.ts';
import type { ChatAttachmentPolicy } from '#shared/policy/chat-attachment-policy.ts';
import type {
  AttachmentItem,
  AttachmentState,
  ChatAttachment,
  ChatAttachmentsFeature,
} from '../../../contracts/tasks/composer/chat-attachments.ts';
import { formatByteSize } from '../../core/format-byte-size.ts';
import { focusWhenUsable } from '../../core/keep-focus.ts';
import { createObservableStore } from '../../core/observable-store.ts';
import type { AttachmentPolicySource } from './attachment-policy.ts';
import { attachmentMimeType } from './attachment-types.ts';
import { readDataUrl } from './read-data-url.ts';

const LONGEST_NAME = 160;
/** How long a refusal must have stood there before whoever sends has seen it. */
const TIME_TO_READ = 2000;
const REFRESH_FIRST = 'Refresh attachment settings and try again.';

export interface ChatAttachmentSources {
  /** The page's file chooser. */
  readonly input: HTMLInputElement | null;
  readonly policy: AttachmentPolicySource;
  /** For a pick that finds no limits: the profile may never have had any. */
  readonly requestPolicy?: () => Promise<void>;
  readonly read?: typeof readDataUrl;
}

/** What is attached to the unsent message of one conversation. */
interface Draft {
  state: AttachmentState;
  readonly picks: Set<Promise<void>>;
  /** Moves on when all is replaced at once. */
  readonly contents: Epoch;
  /** Why something of the last pick was refused, until who sends knows it. */
  refusal: string;
  refusedAt: number;
  removeElsewhere?: (id: string) => void;
}

const NOTHING: AttachmentState = Object.freeze({ attachments: Object.freeze([]), error: '' });

let lastId = 0;

/**
 * Holds what is attached to the message being written, and reads it while the user goes on typing. Each conversation
 * has its own, which waits while another one is on screen.
 */
export function createChatAttachmentStore({
  input,
  policy,
  requestPolicy,
  read = readDataUrl,
}: ChatAttachmentSources): ChatAttachmentsFeature {
  const store = createObservableStore<AttachmentState>(NOTHING);
  const reads = new Map<string, Promise<ChatAttachment | null>>();
  /** The drafts of the conversations that are not on screen. */
  const waiting = new Map<string, Draft>();
  let conversation = '';
  let shown = createDraft();
  let composer: HTMLElement | null = null;
  let onChange: ((state: AttachmentState) => void) | undefined;
  /** The ids of the files that were given to be sent. */
  const sentIds = new WeakMap<readonly ChatAttachment[], ReadonlySet<string>>();

  store.subscribe(() => onChange?.(store.snapshot()));
  if (input) takeChoices(input);
  void policy.refresh();

  function patch(draft: Draft, change: Partial<AttachmentState>): void {
    draft.state = Object.freeze({ ...draft.state, ...change });
    if (draft === shown) store.patch(draft.state);
  }

  const draftOf = (id: string) => (id === conversation ? shown : waiting.get(id));

  const setError = (error: string) => patch(shown, { error });

  function takeChoices(chooser: HTMLInputElement): HTMLInputElement {
    chooser.addEventListener('change', () => {
      const files = [...(chooser.files ?? [])];
      // The same file may be chosen again.
      chooser.value = '';
      void pick(files);
    });
    return chooser;
  }

  /**
   * The element that opens the file chooser. One opens only in the window where the person pressed, which may
   * be the floating Ask panel.
   */
  function chooserOf(page: Document | undefined): HTMLElement | null {
    if (!input || !page || page === input.ownerDocument) return input;
    return page.getElementById(input.id) ?? page.body.appendChild(takeChoices(page.importNode(input)));
  }

  function update(draft: Draft, id: string, change: Partial<AttachmentItem>): boolean {
    const { attachments } = draft.state;
    const isHere = attachments.some((item) => item.id === id);
    if (isHere) {
      const changed = attachments.map((item) =>
        item.id === id ? Object.freeze({ ...item, ...change }) : item,
      );
      patch(draft, { attachments: Object.freeze(changed) });
    }
    return isHere;
  }

  function select(files: Iterable<File>, draft = shown): number {
    const limits = policy.current();
    if (!limits) {
      patch(draft, { error: REFRESH_FIRST });
      return 0;
    }
    draft.removeElsewhere = undefined;
    const present = draft.state.attachments;
    const { accepted, error } = checkFiles([...files], present, limits);
    const added = accepted.map((file) => ({ file, item: createItem(file) }));
    patch(draft, { attachments: Object.freeze([...present, ...added.map(({ item }) => item)]), error });
    for (const { file, item } of added) startReading(draft, file, item);
    if (added.length > 0 && draft === shown) focusWhenUsable(composer);
    composer = null;
    return added.length;
  }

  function startReading(draft: Draft, file: File, item: AttachmentItem): void {
    const reading = readItem(draft, file, item).finally(() => reads.delete(item.id));
    reads.set(item.id, reading);
  }

  async function readItem(draft: Draft, file: File, item: AttachmentItem): Promise<ChatAttachment | null> {
    try {
      // A part of a file has the type it is given; the file itself has the one that the system reports.
      const dataUrl = await read(file.slice(0, file.size, item.mimeType), (share) => {
        update(draft, item.id, { progress: share === null ? 20 : Math.min(99, Math.round(share * 100)) });
      });
      return update(draft, item.id, { dataUrl, progress: 100 }) ? toSend({ ...item, dataUrl }) : null;
    } catch (failure) {
      const reason = failure instanceof Error ? failure.message : '';
      if (draft.state.attachments.some(({ id }) => id === item.id))
        patch(draft, { error: reason || `Could not read ${item.filename}.` });
      return null;
    }
  }

  function pick(chosen: Iterable<File>): Promise<void> {
    const files = [...chosen];
    const draft = shown;
    const isCurrent = draft.contents.watch();
    const picking = takePicked(files, draft, isCurrent).finally(() => {
      draft.picks.delete(picking);
      onChange?.(store.snapshot());
    });
    draft.picks.add(picking);
    return picking;
  }

  async function takePicked(files: readonly File[], draft: Draft, isCurrent: () => boolean): Promise<void> {
    if (!policy.current()) await policy.refresh();
    if (!policy.current() && files.length > 0) await requestPolicy?.().then(policy.refresh);
    if (!isCurrent() || files.length === 0) return;
    select(files, draft);
    draft.refusal = draft.state.error;
    draft.refusedAt = Date.now();
  }

  const replace: ChatAttachmentsFeature['replace'] = (attachments = [], error = '', onRemove) => {
    shown.contents.begin();
    shown.picks.clear();
    shown.refusal = '';
    shown.removeElsewhere = typeof onRemove === 'function' ? onRemove : undefined;
    patch(shown, { attachments: Object.freeze([...attachments]), error });
  };

  async function resolve(): Promise<readonly ChatAttachment[] | null> {
    const draft = shown;
    const isUnchanged = draft.contents.watch();
    const isCurrent = () => isUnchanged() && draft === shown;
    const isRefusalRead = draft.picks.size === 0 && Date.now() - draft.refusedAt >= TIME_TO_READ;
    await Promise.all(draft.picks);
    if (!isCurrent()) return null;
    // Whoever sends before the answer is there believes that the file comes along. Later they see that it doesn't.
    const { refusal } = draft;
    draft.refusal = '';
    if (refusal && !isRefusalRead) {
      setError(refusal);
      return null;
    }
    const limits = policy.current();
    const excess = limits ? excessOf(draft.state.attachments, limits) : '';
    if (excess) {
      setError(excess);
      return null;
    }
    const items = draft.state.attachments;
    const ready = await Promise.all(
      items.map((item) => reads.get(item.id) ?? (item.dataUrl ? toSend(item) : null)),
    );
    const found = ready.filter((attachment) => attachment !== null);
    if (!isCurrent() || found.length < ready.length) return null;
    sentIds.set(found, new Set(items.map(({ id }) => id)));
    return found;
  }

  function clear(sent?: readonly ChatAttachment[]): void {
    const ids = sent && sentIds.get(sent);
    const later = ids ? shown.state.attachments.filter(({ id }) => !ids.has(id)) : [];
    if (later.length === 0 && !(ids && shown.picks.size > 0)) replace();
    else patch(shown, { attachments: Object.freeze(later) });
  }

  function showConversation(id: string): void {
    if (id === conversation) return;
    const isKept = shown.picks.size > 0 || shown.state.attachments.length > 0;
    if (isKept) waiting.set(conversation, shown);
    shown = waiting.get(id) ?? createDraft();
    waiting.delete(id);
    conversation = id;
    store.patch(shown.state);
  }

  function handOver(from: string, to: string): void {
    const draft = waiting.get(from);
    if (!draft) return;
    waiting.delete(from);
    if (to !== conversation) return void waiting.set(to, draft);
    shown = draft;
    store.patch(draft.state);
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
    select: (files) => select(files),
    pick,
    putBack(files, id = conversation) {
      if (files.length === 0) return;
      const items = files.map((file) => Object.freeze({ ...file, id: nextId(), progress: 100 }));
      const draft = draftOf(id) ?? createDraft();
      if (draft !== shown) waiting.set(id, draft);
      patch(draft, { attachments: Object.freeze([...items, ...draft.state.attachments]) });
    },
    remove(id) {
      if (shown.removeElsewhere) return shown.removeElsewhere(id);
      const left = shown.state.attachments.filter((item) => item.id !== id);
      patch(shown, { attachments: Object.freeze(left), error: '' });
    },
    replace,
    render: ({ attachments, error, onRemove }) => replace(attachments, error, onRemove),
    clear,
    setError,
    hasAttachments: (id = conversation) =>
      id === conversation ? shown.picks.size > 0 || shown.state.attachments.length > 0 : waiting.has(id),
    count: () => shown.state.attachments.length,
    files: (id) => (draftOf(id)?.state.attachments ?? []).filter(({ dataUrl }) => dataUrl).map(toSend),
    resolve,
    showConversation,
    handOver,
    forget(id) {
      if (id === conversation) replace();
      else waiting.delete(id);
    },
  };
}

function createDraft(): Draft {
  return { state: NOTHING, picks: new Set(), contents: createEpoch(), refusal: '', refusedAt: 0 };
}

function checkFiles(
  files: readonly File[],
  present: readonly AttachmentItem[],
  { count, totalBytes }: ChatAttachmentPolicy,
) {
  const accepted: File[] = [];
  let total = present.reduce((sum, { size }) => sum + size, 0);
  let error = '';
  for (const file of files) {
    const name = `“${file.name}”`;
    if (!attachmentMimeType(file.name)) {
      error = `${name} isn’t a supported file. Choose PDF, DOCX, TXT, CSV, PNG, JPEG, or WebP.`;
    } else if (file.size === 0) {
      error = `${name} is empty.`;
    } else if (file.size > totalBytes) {
      error = `${name} exceeds the ${sizeText(totalBytes)} limit.`;
    } else if (present.length + accepted.length >= count) {
      return { accepted, error: tooMany(count) };
    } else if (total + file.size > totalBytes) {
      return { accepted, error: tooLarge(totalBytes) };
    } else {
      accepted.push(file);
      total += file.size;
    }
  }
  return { accepted, error };
}

/** Why these are more than one message can have: those that are put back were never counted together. */
function excessOf(present: readonly AttachmentItem[], { count, totalBytes }: ChatAttachmentPolicy): string {
  if (present.length > count) return tooMany(count);
  return present.reduce((sum, { size }) => sum + size, 0) > totalBytes ? tooLarge(totalBytes) : '';
}

const sizeText = (bytes: number) => formatByteSize(bytes).replace('.0 ', ' ');
const tooMany = (count: number) => `Attach up to ${count} files per message.`;
const tooLarge = (bytes: number) => `Attachments must total ${sizeText(bytes)} or less.`;

function createItem({ name, size }: File): AttachmentItem {
  return Object.freeze({
    id: nextId(),
    filename: name.slice(0, LONGEST_NAME),
    mimeType: attachmentMimeType(name) ?? '',
    size,
    progress: 0,
    dataUrl: '',
  });
}

function nextId(): string {
  lastId += 1;
  return `attachment-${lastId}`;
}

function toSend({ filename, mimeType, size, dataUrl }: AttachmentItem): ChatAttachment {
  return { filename, mimeType, size, dataUrl };
}
