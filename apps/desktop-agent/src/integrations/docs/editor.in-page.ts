// What is done inside the editors of Docs and Sheets. Each function travels alone, as its source text.

export interface ClipboardAction {
  readonly type: 'copy' | 'paste';
  /** What is pasted: texts by their type, or a PNG in base64. */
  readonly texts?: Readonly<Record<string, string>>;
  readonly png?: string;
  /** The document that the content is for. */
  readonly documentId?: string;
}

/** Whether the page still shows this document. By Back or a link a tab may show another one at any moment. */
export function showsDocument(documentId: string): boolean {
  return location.pathname.split('/').includes(documentId);
}

/**
 * Copies from the editor or pastes into it through a clipboard of this call's own. The system's is neither read nor
 * written: it may hold a password, and it is the user's. Gives the copied text.
 */
export function useOwnClipboard({ type, texts = {}, png, documentId }: ClipboardAction): string {
  if (documentId && !location.pathname.split('/').includes(documentId)) {
    throw new Error('The tab shows another document.');
  }
  // The editors take their input in a hidden frame.
  let focused = document.activeElement ?? document.body;
  for (
    let inner: Element | null | undefined = focused;
    inner;
    inner = (inner as HTMLIFrameElement).contentDocument?.activeElement
  ) {
    focused = inner;
  }
  const { DataTransfer, ClipboardEvent, File } = focused.ownerDocument.defaultView ?? window;
  const clipboardData = new DataTransfer();
  for (const [kind, text] of Object.entries(texts)) clipboardData.setData(kind, text);
  if (png) {
    const bytes = Uint8Array.from(atob(png), (letter) => letter.charCodeAt(0));
    clipboardData.items.add(new File([bytes], 'image.png', { type: 'image/png' }));
  }
  focused.dispatchEvent(new ClipboardEvent(type, { clipboardData, bubbles: true, cancelable: true }));
  // An editor may select the text in a field of its own and leave the copying to the browser.
  const isField = focused.matches('textarea, [contenteditable="true"], [contenteditable=""]');
  const selected = isField ? String(focused.ownerDocument.getSelection()) : '';
  return clipboardData.getData('text/plain') || selected;
}

/** An export as the page itself would fetch it. Empty when Google refuses, or answers with a page. */
export async function fetchExportText({
  url,
  timeoutMs,
}: {
  url: string;
  timeoutMs: number;
}): Promise<string> {
  const response = await fetch(url, { cache: 'no-store', signal: AbortSignal.timeout(timeoutMs) });
  return response.ok && !response.headers.get('content-type')?.includes('text/html') ? response.text() : '';
}
