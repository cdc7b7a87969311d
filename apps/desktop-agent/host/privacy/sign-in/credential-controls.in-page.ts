import type { PageConnection } from '#shell/types/index.ts';

/** Whether the focused element is a field for a sign-in that a person can see and fill. It tells nothing else of it. */
export function credentialControlScript(): boolean {
  let focused = document.activeElement;
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement;
  if (!(focused instanceof HTMLInputElement) || focused.disabled || focused.readOnly) return false;
  const tokens = focused.autocomplete.toLowerCase().split(/\s+/);
  const isCredential =
    focused.type === 'password' ||
    ['username', 'current-password', 'one-time-code', 'webauthn'].some((token) => tokens.includes(token));
  const { width, height } = focused.getBoundingClientRect();
  return isCredential && width > 0 && height > 0 && getComputedStyle(focused).visibility === 'visible';
}

/** Whether the document shows any such field. */
export function credentialControlsPresentScript(): boolean {
  function isShown(input: HTMLInputElement): boolean {
    const { width, height } = input.getBoundingClientRect();
    return !input.disabled && width > 0 && height > 0 && getComputedStyle(input).visibility === 'visible';
  }

  function isIn(root: Document | ShadowRoot): boolean {
    const fields = `input[type=password], input[autocomplete~=username i], input[autocomplete~=current-password i],
      input[autocomplete~=one-time-code i], input[autocomplete~=webauthn i]`;
    if ([...root.querySelectorAll<HTMLInputElement>(fields)].some(isShown)) return true;
    return [...root.querySelectorAll('*')].some(({ shadowRoot }) => shadowRoot && isIn(shadowRoot));
  }

  return isIn(document);
}

/** Tells the host when the person uses a sign-in field, so that it can look for itself, and whether a password is typed. */
export function tellCredentialInteraction({ request }: PageConnection, channel: string): void {
  function tell(event: Event): void {
    const [field] = event.composedPath();
    if (!event.isTrusted || !(field instanceof HTMLInputElement)) return;
    const isPassword = field.type === 'password';
    const isTyped = isPassword && event instanceof KeyboardEvent && event.key.length === 1;
    if (isPassword || /username|current-password|one-time-code|webauthn/i.test(field.autocomplete))
      request(channel, isTyped).catch(() => {});
  }
  addEventListener('pointerup', tell, true);
  addEventListener('keydown', tell, true);
}
