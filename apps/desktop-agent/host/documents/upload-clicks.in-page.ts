import type { PageConnection } from '#shell/types/index.ts';

/** A click on the control with this index among the document's. */
export interface UploadQuestion {
  readonly index: number;
  readonly requestId: string;
}

export type UploadAnswer =
  | { readonly file: { readonly name: string; readonly mime: string; readonly content: string } }
  | { readonly fallback: true }
  | { readonly canceled: true };

interface InPage {
  __orvanDocumentUploadFallback?(requestId: string): void;
  __orvanDocumentUploadAwaited?(requestId: string): boolean;
}

/** Lets the host offer a saved document in place of the file picker. Runs in every website, unseen by it. */
export function documentUploadClickInterceptor(host: PageConnection): void {
  let pending: {
    control: HTMLInputElement;
    requestId: string;
    /** Where the keyboard was at the click: elsewhere than on this page, or on this element. */
    keyboard: Element | null;
  } | null = null;
  let bypass: HTMLInputElement | null = null;

  function identityOf(control: HTMLInputElement): string {
    const named = (attribute: string) =>
      (control.getAttribute(attribute) ?? '')
        .split(/\s+/)
        .map((id) => [id, document.getElementById(id)?.textContent]);
    const { type, name, id, accept, multiple, webkitdirectory, readOnly, required, placeholder, form } =
      control;
    return JSON.stringify([
      [
        type,
        name,
        id,
        accept,
        multiple,
        webkitdirectory,
        readOnly,
        required,
        placeholder,
        control.autocomplete,
      ],
      ['aria-label', 'aria-required'].map((attribute) => control.getAttribute(attribute)),
      ['aria-labelledby', 'aria-describedby'].map(named),
      [...(control.labels ?? [])].map((label) => label.textContent),
      // A form's members of these names may be its fields.
      ['action', 'method', 'enctype', 'target'].map((attribute) => form?.getAttribute(attribute)),
    ]);
  }

  /** An id for a request. Pages without a secure context have no `randomUUID`. */
  function makeRequestId(): string {
    const digit = () => (crypto.getRandomValues(new Uint8Array(1))[0] ?? 0) & 15;
    return 'xxxxxxxx-xxxx-4xxx-yxxx-xxxxxxxxxxxx'.replace(/[xy]/g, (place) =>
      (place === 'x' ? digit() : 8 | (digit() & 3)).toString(16),
    );
  }

  const keyboardPlace = () => (document.hasFocus() ? document.activeElement : null);

  /**
   * Whether the person still waits for the window. Whoever types somewhere else by now would lose letters to one that
   * opens this late.
   */
  function isAwaited(requestId: string): boolean {
    if (pending?.requestId !== requestId) return false;
    const place = keyboardPlace();
    if (place === pending.keyboard || place === pending.control) return true;
    if (!place) return false;
    return !place.matches('input, textarea, select, iframe') && !(place as HTMLElement).isContentEditable;
  }

  function openPicker(requestId: string): void {
    if (pending?.requestId !== requestId || !pending.control.isConnected) return;
    bypass = pending.control;
    bypass.click();
    bypass = null;
  }

  async function offer(control: HTMLInputElement): Promise<void> {
    const requestId = makeRequestId();
    const identity = identityOf(control);
    const index = [...document.querySelectorAll('input, textarea, select')].indexOf(control);
    pending = { control, requestId, keyboard: keyboardPlace() };
    try {
      const question: UploadQuestion = { index, requestId };
      const answer = (await host.request('orvan-documents:choose', question)) as UploadAnswer;
      const isSame = control.isConnected && !control.disabled && identityOf(control) === identity;
      if (!('file' in answer) || !isSame) return;
      const { name, mime, content } = answer.file;
      const text = atob(content);
      const bytes = new Uint8Array(text.length);
      for (let at = 0; at < text.length; at++) bytes[at] = text.charCodeAt(at);
      const chosen = new DataTransfer();
      chosen.items.add(new File([bytes], name, { type: mime }));
      control.files = chosen.files;
      for (const type of ['input', 'change']) control.dispatchEvent(new Event(type, { bubbles: true }));
    } catch {
      openPicker(requestId);
    } finally {
      pending = null;
    }
  }

  const inPage = globalThis as InPage;
  inPage.__orvanDocumentUploadFallback = openPicker;
  inPage.__orvanDocumentUploadAwaited = isAwaited;
  addEventListener(
    'click',
    (event) => {
      const control = event.target;
      if (!(control instanceof HTMLInputElement) || control.type !== 'file' || control === bypass) return;
      if (control.disabled || control.multiple || control.webkitdirectory) return;
      if (!event.isTrusted && !navigator.userActivation.isActive) return;
      if (host.askUnseen('orvan-documents:available') !== true) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      if (!pending) void offer(control);
    },
    true,
  );
}

/** Gives the click back to the website. Needs a user gesture. */
export function fallBackToPicker(requestId: string): void {
  (globalThis as InPage).__orvanDocumentUploadFallback?.(requestId);
}

/** Whether the person still waits for what the click opens. */
export function isUploadAwaited(requestId: string): boolean {
  return (globalThis as InPage).__orvanDocumentUploadAwaited?.(requestId) ?? false;
}
