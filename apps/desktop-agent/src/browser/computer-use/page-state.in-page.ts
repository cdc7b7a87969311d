export interface ComputerPageState {
  readonly url: string;
  /** Tells one document from the next, also after a reload. */
  readonly documentTime: number;
  readonly ready: boolean;
  readonly busy: boolean;
  readonly text: string;
}

export function readPageState(): ComputerPageState {
  const busy = [...document.querySelectorAll('[aria-busy="true"]')].some(
    (element) => element.getClientRects().length > 0 && getComputedStyle(element).visibility !== 'hidden',
  );
  return {
    url: location.href,
    documentTime: performance.timeOrigin,
    ready: document.readyState !== 'loading',
    busy,
    text: document.body?.innerText ?? '',
  };
}

/**
 * Whether a page is protected: it has fields that are the user's alone, or a service worker, which sends requests that
 * no routing of the page sees.
 */
export function isProtectedPage(protectedInputs: string): boolean {
  let hasWorker = false;
  try {
    hasWorker = Boolean(navigator.serviceWorker?.controller);
  } catch {
    // A sandboxed document may not ask, and has none.
  }
  return hasWorker || document.querySelector(protectedInputs) !== null;
}

export function readFormFields(isSecretField: (field: Element) => boolean, sensitive: string) {
  return [...document.querySelectorAll<HTMLInputElement>('input, textarea, select')]
    .filter((field) => !field.matches(`${sensitive}, [type="file" i], [type="hidden" i]`))
    .filter((field) => field.checkVisibility({ visibilityProperty: true }))
    .slice(0, 100)
    .map((field) => {
      const { name, type, value, checked } = field;
      const secret = value !== '' && isSecretField(field);
      return { name, label: field.getAttribute('aria-label'), type, value, checked, secret };
    });
}

export function focusElement(selector: string): void {
  document.querySelector<HTMLElement>(selector)?.focus();
}
