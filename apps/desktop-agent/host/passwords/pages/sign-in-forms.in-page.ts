/** What a field is for, as the host is told. */
export type FieldKind = 'username' | 'password' | 'new-password';

/** A form, an element that acts as one, or the document for fields that are in neither. */
export type FormScope = HTMLFormElement | Element | Document;

export type SignInForms = ReturnType<typeof readSignInForms>;

/**
 * Tells the fields of sign-ins and sign-ups by their types, purposes and places. No name, label or other text of the
 * page counts, so that it can't be talked into anything, in whatever language.
 *
 * Runs in websites as source text.
 */
export function readSignInForms(shown: (element: Element) => boolean) {
  const { origin } = location;

  /** Reads a member of a form itself. A field named "action" hides a form's own member of that name. */
  const memberOf = <Name extends 'action' | 'method' | 'elements'>(form: HTMLFormElement, name: Name) =>
    Object.getOwnPropertyDescriptor(HTMLFormElement.prototype, name)?.get?.call(
      form,
    ) as HTMLFormElement[Name];

  function purposeOf(field: Element): string {
    const tokens = (field.getAttribute('autocomplete') ?? '').trim().toLowerCase().split(/\s+/);
    if (tokens.at(-1) === 'webauthn') tokens.pop();
    return tokens.at(-1) ?? '';
  }

  /** Whether a field is for a password, also while the site shows what is typed there. */
  function isPassword(field: HTMLInputElement): boolean {
    const isMarked = ['current-password', 'new-password'].includes(purposeOf(field));
    return field.type === 'password' || (field.type === 'text' && isMarked);
  }

  /** Whether the person can type in a field. */
  function visible(field: Element): field is HTMLInputElement {
    return (
      field instanceof HTMLInputElement && !field.matches(':disabled') && !field.readOnly && shown(field)
    );
  }

  function scopeOf(element: Element): FormScope {
    const owner =
      element instanceof HTMLInputElement || element instanceof HTMLButtonElement ? element.form : null;
    return owner ?? element.closest('form, [role="form"]') ?? document;
  }

  function fieldsOf(scope: FormScope): HTMLInputElement[] {
    const inside =
      scope instanceof HTMLFormElement ? memberOf(scope, 'elements') : scope.querySelectorAll('input');
    return [...inside].filter(
      (field): field is HTMLInputElement => field instanceof HTMLInputElement && scopeOf(field) === scope,
    );
  }

  const visibleFieldsOf = (scope: FormScope) => fieldsOf(scope).filter(visible);
  const isOwn = (address: string) => URL.parse(address)?.origin === origin;

  /** Whether what is typed into a form goes to this site and no other. */
  function allowedForm(scope: FormScope): boolean {
    if (location.origin !== origin) return false;
    return scope instanceof HTMLFormElement ? isOwn(memberOf(scope, 'action')) : scope.isConnected;
  }

  /** Whether the site or the field itself says that its value is wrong. That it is empty says nothing. */
  function rejectedField(field: HTMLInputElement): boolean {
    const { valid, valueMissing } = field.validity;
    const messages = (field.getAttribute('aria-errormessage') ?? '').split(/\s+/);
    return (
      field.getAttribute('aria-invalid') === 'true' ||
      (!valid && !valueMissing) ||
      messages.map((id) => document.getElementById(id)).some((message) => message && shown(message))
    );
  }

  const isCredentialControl = (field: HTMLInputElement) =>
    isPassword(field) || field.type === 'email' || ['username', 'one-time-code'].includes(purposeOf(field));

  const credentialControls = () =>
    [...document.querySelectorAll('input')].filter((field) => isCredentialControl(field) && shown(field));

  function fieldKind(field: Element): FieldKind | undefined {
    if (!visible(field)) return undefined;
    const scope = scopeOf(field);
    if (!allowedForm(scope)) return undefined;
    const purpose = purposeOf(field);
    if (isPassword(field)) return purpose === 'new-password' ? 'new-password' : 'password';
    if (field.type === 'email' || (field.type === 'text' && purpose === 'username')) return 'username';
    if (field.type !== 'text' || scope === document || !['', 'on', 'off'].includes(purpose)) return undefined;

    // A plain text field is the username when nothing else in its form can be.
    const fields = visibleFieldsOf(scope);
    const identifiers = fields.filter(
      (other) =>
        ['text', 'email'].includes(other.type) && ['', 'on', 'username', 'email'].includes(purposeOf(other)),
    );
    const [password, ...others] = fields.filter(isPassword);
    const isLogin = password && others.length === 0 && purposeOf(password) !== 'new-password';
    const isUsername = purpose === 'off' ? usernameField(scope) === field : identifiers[0] === field;
    return isLogin && identifiers.length === Number(purpose !== 'off') && isUsername ? 'username' : undefined;
  }

  /**
   * Whether an email field belongs to an order, a letter or the like, for which the person's saved details are meant: it
   * asks for more, and for no password.
   */
  function isForContact(field: HTMLInputElement): boolean {
    const scope = scopeOf(field);
    if (!(scope instanceof HTMLFormElement) || field.type !== 'email' || purposeOf(field) === 'username')
      return false;
    const texts = 'textarea, input:is([type="text"], [type="email"], [type="tel"], :not([type]))';
    const asked = [...memberOf(scope, 'elements')].filter((one) => one.matches(texts) && shown(one));
    return asked.length > 1 && !visibleFieldsOf(scope).some(isPassword);
  }

  function usernameField(scope: FormScope): HTMLInputElement | undefined {
    const fields = visibleFieldsOf(scope);
    return (
      fields.find((field) => purposeOf(field) === 'username') ??
      fields.find(({ type }) => type === 'email') ??
      fields.find(
        (field) =>
          field.type === 'text' && !isPassword(field) && !['one-time-code', 'off'].includes(purposeOf(field)),
      ) ??
      textBeforePassword(scope)
    );
  }

  /** Many sign-ins ask for nothing to be filled in. What is typed before their one password is the username all the same. */
  function textBeforePassword(scope: FormScope): HTMLInputElement | undefined {
    const password = loginPasswordField(scope);
    const fields = visibleFieldsOf(scope);
    const before = password ? fields.slice(0, fields.indexOf(password)) : [];
    return before.findLast((field) => field.type === 'text' && purposeOf(field) === 'off');
  }

  /** The accounts that a form names, in fields that need not be visible: none, one, or several that differ. */
  function namedAccounts(scope: FormScope): string[] {
    const names = fieldsOf(scope)
      .filter((field) => !isPassword(field) && purposeOf(field) === 'username')
      .map(({ value }) => value.trim());
    return [...new Set(names.filter(Boolean))];
  }

  function loginPasswordField(scope: FormScope): HTMLInputElement | undefined {
    const [password, ...others] = visibleFieldsOf(scope).filter(isPassword);
    return password && others.length === 0 && purposeOf(password) !== 'new-password' ? password : undefined;
  }

  const newPasswordFields = (scope: FormScope) =>
    visibleFieldsOf(scope).filter((field) => isPassword(field) && purposeOf(field) === 'new-password');

  /** The one button that can be meant when a login is to be sent. */
  function loginSubmitter(scope: FormScope): HTMLElement | undefined {
    if (!(scope instanceof HTMLFormElement) || !allowedForm(scope)) return undefined;
    const password = loginPasswordField(scope);
    const asksMore = fieldsOf(scope).some((field) =>
      ['new-password', 'one-time-code'].includes(purposeOf(field)),
    );
    if (!password || asksMore) return undefined;

    const buttons = [...memberOf(scope, 'elements')].filter(
      (element): element is HTMLButtonElement | HTMLInputElement =>
        (element instanceof HTMLButtonElement || element instanceof HTMLInputElement) && shown(element),
    );
    const submitters = buttons.filter(({ type }) => type === 'submit');
    const [submitter] = submitters;
    if (submitter) {
      const method = submitter.getAttribute('formmethod') ?? memberOf(scope, 'method');
      const isSole = submitters.length === 1 && memberOf(scope, 'method') === 'post';
      return isSole && method.toLowerCase() === 'post' && sendsHere(submitter) ? submitter : undefined;
    }
    // A form that a script drives. What the button says doesn't matter, but one without words only shows the password.
    const username = usernameField(scope);
    const isScripted = !scope.hasAttribute('method') && !scope.hasAttribute('action');
    if (!isScripted || purposeOf(password) !== 'current-password') return undefined;
    if (!username || purposeOf(username) !== 'username') return undefined;
    const [button, ...others] = buttons.filter(
      (element) =>
        element instanceof HTMLButtonElement && element.type === 'button' && element.textContent.trim(),
    );
    return others.length === 0 ? button : undefined;
  }

  /** Whether a button sends its form to this site. It may send it elsewhere. */
  function sendsHere(control: Element): boolean {
    const isSubmitter = control instanceof HTMLButtonElement || control instanceof HTMLInputElement;
    return !isSubmitter || !control.hasAttribute('formaction') || isOwn(control.formAction);
  }

  return Object.freeze({
    purposeOf,
    isPassword,
    shown,
    visible,
    scopeOf,
    fieldsOf,
    visibleFieldsOf,
    allowedForm,
    rejectedField,
    isCredentialControl,
    credentialControls,
    fieldKind,
    isForContact,
    usernameField,
    namedAccounts,
    loginPasswordField,
    newPasswordFields,
    loginSubmitter,
    sendsHere,
    isValid: (scope: FormScope) =>
      !(scope instanceof HTMLFormElement) ||
      [...memberOf(scope, 'elements')].every(
        (field) => !('validity' in field) || (field.validity as ValidityState).valid,
      ),
  });
}
