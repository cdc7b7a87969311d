import type { ChatAttachmentsFeature } from '../../../contracts/tasks/composer/chat-attachments.ts';
import { focusWhenUsable } from '../../core/keep-focus.ts';

/** Files dropped anywhere on the page are attached to the message; without this the engine would open them. */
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
      for (const field of page.querySelectorAll<HTMLElement>(
        '#start-command, #command, #browser-assistant-command',
      )) {
        focusWhenUsable(field);
      }
    },
    { signal },
  );
  return () => listening.abort();
}

/** A field of its own for files takes them itself. */
function bringsFiles({ dataTransfer, target, defaultPrevented }: DragEvent): boolean {
  const hasOwnPlace = target instanceof HTMLInputElement && target.type === 'file';
  return !defaultPrevented && !hasOwnPlace && dataTransfer?.types.includes('Files') === true;
}
