/** How many visible fields of each kind one form has. */
export interface AuthenticationFormSignals {
  readonly action: string;
  readonly passwordCount: number;
  /** Fields for a secret that is set there, such as a new password or a key. Nobody signs in with it. */
  readonly newPasswordCount: number;
  /** Fields for a user name or an e-mail address. */
  readonly identityCount: number;
  readonly oneTimeCodeCount: number;
}

/** Reads the forms, and as one more what lies in none of them. */
export function readSignInForms(forms: Element[]): AuthenticationFormSignals[] {
  const fieldsIn = (part: Element, selector: string) =>
    [...part.querySelectorAll<HTMLInputElement>(selector)].filter(
      (field) => part !== document.body || !field.closest('form'),
    );

  function isVisible(element: Element): boolean {
    const { width, height } = element.getBoundingClientRect();
    return getComputedStyle(element).visibility === 'visible' && width > 0 && height > 0;
  }

  function setsSecret(field: HTMLInputElement): boolean {
    if (field.matches('[autocomplete="new-password" i]')) return true;
    const names = ['name', 'id', 'aria-label', 'placeholder'].map((name) => field.getAttribute(name) ?? '');
    const labels = [...(field.labels ?? [])].map((label) => label.textContent);
    const words = [...names, ...labels].join(' ').replace(/([a-z])([A-Z])|_/g, '$1 $2');
    return /\b(?:new|neues?|api|secret|key|token)\b|schlüssel/i.test(words);
  }

  /**
   * Whether a form is for settings and not for signing in. Whoever signs in gives a name, perhaps a company with it, and
   * saves nothing. Two passwords and nothing else are a new one.
   */
  function isForSettings(form: Element): boolean {
    const fields = fieldsIn(form, 'input, select, textarea').filter(isVisible);
    const others = fields.filter(
      ({ type }) => !/^(?:password|checkbox|radio|submit|button|image|reset)$/.test(type),
    );
    const buttons = fieldsIn(form, 'button, input[type="submit" i]');
    const saves = /^\W*(?:save|apply|update|speichern|übernehmen|enregistrer|guardar|salvar?|opslaan)\b/i;
    return (
      others.length > 2 ||
      (others.length === 0 && fields.filter(({ type }) => type === 'password').length > 1) ||
      buttons.some((button) => isVisible(button) && saves.test(button.textContent || button.value))
    );
  }

  function signalsOf(form: Element): AuthenticationFormSignals {
    const shown = (selector: string) => fieldsIn(form, selector).slice(0, 6).filter(isVisible);
    const count = (selector: string) => shown(selector).length;
    const passwords = shown('input[type="password" i], input[autocomplete="new-password" i]');
    const newPasswordCount = (isForSettings(form) ? passwords : passwords.filter(setsSecret)).length;
    return {
      action: form.getAttribute('action') ?? '',
      passwordCount: passwords.length - newPasswordCount,
      newPasswordCount,
      identityCount: count('input[type="email" i], input[autocomplete="username" i]'),
      oneTimeCodeCount: count('input[autocomplete="one-time-code" i]'),
    };
  }

  const outside = signalsOf(document.body);
  const asksOutside = outside.passwordCount + outside.newPasswordCount + outside.oneTimeCodeCount > 0;
  return [...forms.slice(0, 24).filter(isVisible).map(signalsOf), ...(asksOutside ? [outside] : [])];
}
