import type { ChatAttachmentsFeature } from '../../../contracts/tasks/composer/chat-attachments.ts';
import { focusWhenUsable } from '../../core/keep-focus.ts';

const MESSAGE_FIELDS = '#start-command, #command, #browser-assistant-command';

/**
 * Attaches files that are dropped anywhere on the page to the message; without this the engine would open them. So are
 * those pasted into it, such as a screenshot.
 */
export function takeDroppedFiles(page: Document, attachments: ChatAttachmentsFeature): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  const root = page.documentElement;

  function show(isDragging: boolean): void {
    if (isDragging) root.dataset.fileDrag = 'true';
    else delete root.dataset.fileDrag;
  }

  page.addEventListener(
    'dragover',
    (event) => {
      if (!bringsFiles(event)) return;
      event.preventDefault();
      show(true);
    },
    { signal },
  );
  page.addEventListener('dragleave', (event) => event.relatedTarget ?? show(false), { signal });
  page.addEventListener(
    'drop',
    (event) => {
      show(false);
      if (!bringsFiles(event)) return;
      event.preventDefault();
      void attachments.pick(event.dataTransfer?.files ?? []);
      for (const field of page.querySelectorAll<HTMLElement>(MESSAGE_FIELDS)) focusWhenUsable(field);
    },
    { signal },
  );
  page.addEventListener(
    'paste',
    (event) => {
      const copied = event.clipboardData;
      // Cells and paragraphs are copied as text with a picture of it.
      if (!copied?.files.length || copied.types.includes('text/plain')) return;
      if (!page.activeElement?.matches(MESSAGE_FIELDS)) return;
      event.preventDefault();
      void attachments.pick(copied.files);
    },
    { signal },
  );
  return () => listening.abort();
}

/** Whether a drag brings files for the composer. A field of its own for files takes them itself. */
function bringsFiles({ dataTransfer, target, defaultPrevented }: DragEvent): boolean {
  const hasOwnPlace = target instanceof HTMLInputElement && target.type === 'file';
  return !defaultPrevented && !hasOwnPlace && dataTransfer?.types.includes('Files') === true;
}
