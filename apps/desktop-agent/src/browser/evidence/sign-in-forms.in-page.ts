/** How many visible fields of each kind one form has. */
export interface AuthenticationFormSignals {
  readonly action: string;
  readonly passwordCount: number;
  readonly newPasswordCount: number;
  /** Fields for a user name or an e-mail address. */
  readonly identityCount: number;
  readonly oneTimeCodeCount: number;
}

export function readSignInForms(forms: Element[]): AuthenticationFormSignals[] {
  function isVisible(element: Element): boolean {
    const { width, height } = element.getBoundingClientRect();
    return getComputedStyle(element).visibility === 'visible' && width > 0 && height > 0;
  }

  function signalsOf(form: Element): AuthenticationFormSignals {
    const count = (selector: string) =>
      [...form.querySelectorAll(selector)].slice(0, 6).filter(isVisible).length;
    return {
      action: form.getAttribute('action') ?? '',
      passwordCount: count('input[type="password" i]:not([autocomplete="new-password" i])'),
      newPasswordCount: count('input[autocomplete="new-password" i]'),
      identityCount: count('input[type="email" i], input[autocomplete="username" i]'),
      oneTimeCodeCount: count('input[autocomplete="one-time-code" i]'),
    };
  }

  return forms.slice(0, 24).filter(isVisible).map(signalsOf);
}
