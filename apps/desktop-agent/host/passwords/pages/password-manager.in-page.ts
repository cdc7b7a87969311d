import type { isByAutomation } from '#shared/browser/automation-input.ts';
import type { Bounds, PageConnection } from '#shell/types/index.ts';
import type { FieldKind, FormScope, SignInForms } from './sign-in-forms.in-page.ts';

/** What the page tells the host or asks of it, with the details. */
export interface PasswordMessages {
  configure: object;
  introduce: object;
  username: { readonly username: string };
  find: {
    readonly fieldId: string;
    readonly fieldKind: FieldKind;
    readonly allowLogin: boolean;
    readonly anchor: Bounds;
    readonly automatic?: boolean;
    readonly hasPasswordField?: boolean;
    readonly username?: string;
  };
  enter: object;
  withdraw: object;
  'confirm-login': { readonly fieldId: string };
  save: { readonly username: string | undefined; readonly password: string; readonly attemptId: string };
  loaded: Readonly<Record<'hasCredentialControls' | 'rejected' | 'hasAlerts', boolean>>;
  reject: { readonly attemptId?: string };
}

export type PasswordMessage = keyof PasswordMessages;

export type PasswordChannel = `orvan-browser-page:passwords-${PasswordMessage | 'settings-changed'}`;

/** What the host answers to `configure`. */
export interface PageSetup {
  readonly enabled: boolean;
  /** The person may be asked whether they want passwords saved at all. */
  readonly offerSetup?: boolean;
  /** A login may be sent now, and not just filled in. */
  readonly autoSignIn?: boolean;
  /** The person lets logins be sent, so the page may look for the moment. */
  readonly signsIn?: boolean;
}

/** The answer to `find`: what the person chose. It goes to the very document that asked. */
export interface PasswordFill {
  readonly username: string;
  readonly password?: string;
  readonly submit?: true;
  readonly generated?: true;
}

/** Where somebody may choose a saved login: the fields as they were when it was offered. */
interface Offer {
  readonly field: HTMLInputElement;
  readonly scope: FormScope;
  readonly number: number;
  readonly value: string;
  readonly kind: FieldKind;
  readonly usernameField: HTMLInputElement | undefined;
  readonly usernameValue: string | undefined;
  readonly passwordField: HTMLInputElement | undefined;
  readonly passwordValue: string | undefined;
  readonly newFields: readonly HTMLInputElement[];
  readonly submitter: HTMLElement | undefined;
}

/** A password that was sent off: it is offered to be saved unless something speaks against it. */
interface Attempt {
  readonly field: HTMLInputElement;
  readonly scope: FormScope;
  readonly revision: number;
  readonly at: number;
  readonly attemptId: string;
}

/**
 * Looks after the sign-ins and sign-ups of a page: offers saved logins, fills in the chosen one, and hands the host
 * what the person signs in with. It sees no other saved data.
 *
 * Runs in websites as source text, unseen by them.
 */
export function installWebsitePasswordManager(
  host: PageConnection<PasswordChannel>,
  readForms: () => SignInForms,
  isAgents: typeof isByAutomation,
): void {
  const CHANNEL = 'orvan-browser-page:passwords-';
  const LONGEST_USERNAME = 512;
  const LONGEST_PASSWORD = 2_048;
  /** How soon a click and the submission that it causes follow each other: they are one attempt. */
  const SAME_ATTEMPT_MS = 500;
  const SUBMITTER_WAIT_MS = 8_000;
  const SUBMITTER_LOOK_MS = 50;
  /** How long a page that a sign-in has led to is left to change before it is looked at again. */
  const SETTLING_MS = 300;

  /** The fields that were typed in, also before the person has agreed to have passwords saved. */
  const edited = new WeakSet<Element>();
  let passwordSetupEpoch = 0;
  let stopWebsitePasswordManager = () => {};

  async function install(): Promise<void> {
    stopWebsitePasswordManager();
    const epoch = ++passwordSetupEpoch;
    if (location.protocol !== 'https:' || window.top !== window) return;
    const identity = { origin: location.origin, documentId: crypto.randomUUID() };
    const ending = new AbortController();
    stopWebsitePasswordManager = () => ending.abort();
    const tell: Tell = <Answer extends object>(name: PasswordMessage, details: object = {}) =>
      host.request(`${CHANNEL}${name}`, { ...identity, ...details }).then(
        (answer) => (answer ?? {}) as Partial<Answer>,
        () => ({}),
      );

    const setup = await tell<PageSetup>('configure');
    if (epoch !== passwordSetupEpoch) return;
    if (setup.enabled) manage(setup, tell, ending.signal);
    else if (setup.offerSetup) offerSetup(tell, ending.signal);
  }

  type Tell = <Answer extends object>(
    ...message: { [Name in PasswordMessage]: [name: Name, details?: PasswordMessages[Name]] }[PasswordMessage]
  ) => Promise<Partial<Answer>>;

  /** Asks whether the person wants passwords saved, when they first turn to a sign-in field. */
  function offerSetup(tell: Tell, signal: AbortSignal): void {
    const ask = ({ target }: Event) => {
      if (!(target instanceof HTMLInputElement)) return;
      const purposes = (target.getAttribute('autocomplete') ?? '').split(/\s+/);
      if (['password', 'email'].includes(target.type) || purposes.includes('username'))
        void tell('introduce');
    };
    const whenever = { capture: true, signal };
    document.addEventListener(
      'pointerdown',
      (event) => event.isTrusted && event.button === 0 && ask(event),
      whenever,
    );
    document.addEventListener('keydown', (event) => isOfferKey(event) && ask(event), whenever);
    const noteEdited = ({ isTrusted, target }: Event) =>
      isTrusted && target instanceof HTMLInputElement && edited.add(target);
    document.addEventListener('input', noteEdited, whenever);
  }

  const isOfferKey = (event: KeyboardEvent) => event.isTrusted && event.altKey && event.key === 'ArrowDown';

  function manage(setup: Partial<PageSetup>, tell: Tell, signal: AbortSignal): void {
    const forms = readForms();
    const { scopeOf, visible, allowedForm, usernameField } = forms;
    let target: Offer | undefined;
    /** The field that is about to be offered something. */
    let asking: Element | undefined;
    /** The offer that has no answer yet. */
    let open: Offer | undefined;
    /**
     * The person's last key here was the one that leads into the offer. An Enter that comes after it was meant for that:
     * it has been too quick, or something else has closed the offer since.
     */
    let meansOffer = false;
    let sequence = 0;
    let editRevision = 0;
    let typedUsername = '';
    let lastAttempt: Attempt | undefined;

    const listen = <Name extends keyof DocumentEventMap>(
      name: Name,
      listener: (event: DocumentEventMap[Name]) => unknown,
    ) =>
      document.addEventListener(name, (event) => event.isTrusted && listener(event), {
        capture: true,
        signal,
      });

    function observe(
      root: Node,
      attributes: string[],
      changed: (changes: MutationRecord[]) => void,
    ): MutationObserver {
      const observer = new MutationObserver(changed);
      observer.observe(root, {
        subtree: true,
        childList: true,
        attributes: true,
        attributeFilter: attributes,
      });
      signal.addEventListener('abort', () => observer.disconnect());
      return observer;
    }

    /**
     * The name that a form signs in with. Undefined without one; the empty text when the form names several.
     */
    function accountUsername(scope: FormScope): string | undefined {
      const named = forms.namedAccounts(scope);
      if (named.length > 1) return '';
      const username = named[0] || usernameField(scope)?.value.trim() || typedUsername;
      return username.slice(0, LONGEST_USERNAME) || undefined;
    }

    // Offering and filling.

    async function offer(field: Element, automatic = false): Promise<void> {
      const kind = forms.fieldKind(field);
      if (!kind || !visible(field) || forms.isForContact(field)) return;
      const number = ++sequence;
      target = undefined;
      asking = field;
      const { enabled, autoSignIn } = await tell<PageSetup>('configure');
      if (!enabled || signal.aborted || number !== sequence || asking !== field) return;
      if (forms.fieldKind(field) !== kind) return;

      const scope = scopeOf(field);
      const isTouched = (input: HTMLInputElement) =>
        edited.has(input) || (visible(input) && input.value !== '');
      if (automatic && forms.fieldsOf(scope).some(isTouched)) return;
      const username = accountUsername(scope);
      if (kind !== 'username' && username !== undefined) void tell('username', { username });
      const newFields = kind === 'new-password' ? forms.newPasswordFields(scope) : [];
      if (newFields.some(({ value }) => value)) return;

      const passwordField = kind === 'username' ? forms.loginPasswordField(scope) : undefined;
      const submitter =
        kind === 'new-password' || autoSignIn === false ? undefined : forms.loginSubmitter(scope);
      const offered: Offer = {
        field,
        scope,
        number,
        value: field.value,
        kind,
        usernameField: usernameField(scope),
        usernameValue: usernameField(scope)?.value,
        passwordField,
        passwordValue: passwordField?.value,
        newFields,
        submitter,
      };
      target = offered;
      open = offered;
      const { x, y, width, height } = field.getBoundingClientRect();
      const fill = await tell<PasswordFill>('find', {
        fieldId: String(number),
        fieldKind: kind,
        allowLogin: submitter !== undefined,
        anchor: { x, y, width, height },
        ...(automatic && { automatic }),
        ...(kind === 'username' && { hasPasswordField: passwordField !== undefined }),
        ...(kind === 'new-password' && username !== undefined && { username }),
      });
      if (open === offered) open = undefined;
      if (target === offered) meansOffer = false;
      if (target !== offered || fill.username === undefined || signal.aborted) return;
      target = undefined;
      fillIn(offered, fill as PasswordFill);
    }

    function fillIn(offered: Offer, fill: PasswordFill): void {
      const { field, scope, kind, usernameField: account } = offered;
      const isUnchanged =
        isStillIn(field, scope) &&
        forms.fieldKind(field) === kind &&
        field.value === offered.value &&
        usernameField(scope) === account &&
        account?.value === offered.usernameValue;
      if (!isUnchanged || (fill.generated ?? false) !== (kind === 'new-password')) return;
      const isFilled = fill.generated ? fillNewPassword(offered, fill) : fillLogin(offered, fill);
      if (!isFilled) return;
      if (isStillIn(field, scope)) field.focus({ preventScroll: true });
      if (fill.submit && fill.password) void submitLogin(offered, fill.username, fill.password);
    }

    // Each value wakes the site's own scripts, which may change the form: it is looked at anew before the next one.

    function fillNewPassword(
      { scope, newFields, usernameField: account }: Offer,
      fill: PasswordFill,
    ): boolean {
      const { username, password } = fill;
      const isFree = (field: HTMLInputElement) =>
        isStillIn(field, scope) && forms.fieldKind(field) === 'new-password' && field.value === '';
      if (!password || newFields.length === 0 || !newFields.every(isFree)) return false;
      if (account) setValue(account, username);
      typedUsername = username;
      for (const field of newFields) {
        if (!isFree(field)) break;
        setValue(field, password);
        edited.add(field);
      }
      return true;
    }

    function fillLogin(offered: Offer, { username, password }: PasswordFill): boolean {
      const { field, scope, kind, usernameField: account, passwordField } = offered;
      typedUsername = username;
      if (kind === 'password') {
        if (!password) return false;
        if (account) setValue(account, username);
        if (!isStillIn(field, scope) || forms.fieldKind(field) !== 'password') return false;
        setValue(field, password);
        return true;
      }
      const isCurrent = () =>
        passwordField !== undefined &&
        forms.loginPasswordField(scope) === passwordField &&
        isStillIn(passwordField, scope) &&
        passwordField.value === offered.passwordValue;
      if (passwordField && (!password || !isCurrent())) return false;
      setValue(field, username);
      if (passwordField && password && isCurrent()) setValue(passwordField, password);
      return true;
    }

    const isStillIn = (field: HTMLInputElement, scope: FormScope) =>
      visible(field) && scopeOf(field) === scope && allowedForm(scope);

    /**
     * Writes a value into a field. Frameworks replace the setter on the element itself, and want to hear of
     * the change.
     */
    function setValue(field: HTMLInputElement, value: string): void {
      Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(field, value);
      field.dispatchEvent(new Event('input', { bubbles: true }));
      field.dispatchEvent(new Event('change', { bubbles: true }));
    }

    /** Sends a login that was just filled in, once, and only if nothing has changed since. */
    async function submitLogin(offered: Offer, username: string, password: string): Promise<void> {
      const { field, scope, number, submitter } = offered;
      if (!submitter || !(scope instanceof HTMLFormElement)) return;
      const revision = editRevision;
      const account = usernameField(scope);
      const isUnchanged = () =>
        !signal.aborted &&
        !document.hidden &&
        sequence === number &&
        editRevision === revision &&
        forms.loginSubmitter(scope) === submitter &&
        isStillIn(field, scope) &&
        usernameField(scope) === account &&
        (!account || account.value === username) &&
        forms.loginPasswordField(scope)?.value === password;
      const isReady = () => !submitter.matches(':disabled') && submitter.ariaDisabled !== 'true';

      await new Promise(requestAnimationFrame);
      const start = performance.now();
      while (isUnchanged() && !isReady() && performance.now() - start < SUBMITTER_WAIT_MS)
        await new Promise((look) => setTimeout(look, SUBMITTER_LOOK_MS));
      if (!isUnchanged() || !isReady()) return;
      const { allowed } = await tell<{ allowed: boolean }>('confirm-login', { fieldId: String(number) });
      if (!allowed || !isUnchanged() || !isReady()) return;
      if ((submitter as HTMLButtonElement).type === 'submit')
        HTMLFormElement.prototype.requestSubmit.call(scope, submitter);
      else HTMLElement.prototype.click.call(submitter);
    }

    /** Takes back what is offered. The person goes on by themselves, and it would only be in their way. */
    function withdraw(): void {
      if (target) void tell('withdraw');
      target = undefined;
      asking = undefined;
    }

    listen('pointerdown', (event) => {
      const { button, target: touched } = event;
      if (!isAgents(event)) meansOffer = false;
      withdraw();
      if (button === 0 && touched instanceof HTMLInputElement) void offer(touched);
    });
    listen('keyup', ({ key, altKey, ctrlKey, metaKey, target: entered }) => {
      if (key !== 'Tab' || altKey || ctrlKey || metaKey) return;
      if (entered instanceof HTMLInputElement && forms.fieldKind(entered)) void offer(entered);
      else withdraw();
    });
    listen('keydown', (event) => {
      if (!isAgents(event)) {
        const isMeant = event.key === 'Enter' && meansOffer;
        meansOffer =
          (isMeant && event.repeat) || (event.key === 'ArrowDown' && open !== undefined && open === target);
        if (isMeant) {
          event.preventDefault();
          event.stopImmediatePropagation();
          return;
        }
      }
      if (isOfferKey(event) && event.target instanceof HTMLInputElement) void offer(event.target);
      else if (event.key === 'Escape') withdraw();
      else if (event.key === 'ArrowDown' && target) void tell('enter');
    });

    // Noticing what the person signs in with.

    listen('input', ({ target: field }) => {
      sequence += 1;
      withdraw();
      if (!(field instanceof HTMLInputElement) || !visible(field)) return;
      const scope = scopeOf(field);
      if (!allowedForm(scope)) return;
      edited.add(field);
      editRevision += 1;
      const isUsername = field === usernameField(scope);
      // What was entered into a search or a letter names no account.
      if (isUsername && forms.fieldKind(field) === 'username') {
        typedUsername = field.value.trim().slice(0, LONGEST_USERNAME);
        void tell('username', { username: typedUsername });
      }
      // The person is correcting what they have just sent.
      if (lastAttempt && (field === lastAttempt.field || (isUsername && scope === lastAttempt.scope))) {
        reject(lastAttempt);
        lastAttempt = undefined;
      }
    });

    function capture(scope: FormScope): void {
      if (!allowedForm(scope)) return;
      const username = accountUsername(scope);
      const signsIn = forms
        .visibleFieldsOf(scope)
        .some((field) => forms.isPassword(field) || forms.fieldKind(field) === 'username');
      if (signsIn && username !== undefined) void tell('username', { username });
      const newFields = forms.newPasswordFields(scope);
      const passwords = forms.visibleFieldsOf(scope).filter(forms.isPassword);
      const field = newFields[0] ?? (passwords.length === 1 ? passwords[0] : undefined);
      if (!field || !edited.has(field) || !field.value || field.value.length > LONGEST_PASSWORD) return;
      if (forms.rejectedField(field) || !forms.isValid(scope)) return;
      if (newFields.some(({ value }) => value !== field.value)) return;

      const at = performance.now();
      const isRepeated = lastAttempt?.field === field && lastAttempt.revision === sequence;
      if (isRepeated && at - (lastAttempt?.at ?? 0) < SAME_ATTEMPT_MS) return;
      const attempt = { field, scope, revision: sequence, at, attemptId: crypto.randomUUID() };
      lastAttempt = attempt;
      watchForFailure(attempt);
      void tell('save', { username, password: field.value, attemptId: attempt.attemptId });
    }

    listen('submit', ({ target: form, submitter }) => {
      if (form instanceof HTMLFormElement && (!submitter || forms.sendsHere(submitter))) capture(form);
    });
    listen('click', ({ button, target: clicked }) => {
      const control =
        button === 0 &&
        clicked instanceof Element &&
        clicked.closest('button, input[type="submit"], [role="button"]');
      if (!control || control.matches(':disabled, [type="reset"]') || control.ariaDisabled === 'true') return;
      if (forms.sendsHere(control)) capture(scopeOf(control));
    });
    listen('keydown', ({ key, isComposing, target: field }) => {
      if (key === 'Enter' && !isComposing && field instanceof HTMLInputElement && visible(field))
        capture(scopeOf(field));
    });

    // Noticing that it didn't work. Whether it did is for the host to judge.

    let failures: MutationObserver | undefined;

    function reject(attempt: Attempt): void {
      failures?.disconnect();
      void tell('reject', { attemptId: attempt.attemptId });
    }

    function watchForFailure(attempt: Attempt): void {
      const { field, scope } = attempt;
      const evidence = [
        'aria-invalid',
        'aria-errormessage',
        'role',
        'hidden',
        'style',
        'class',
        'required',
        'pattern',
      ];
      failures?.disconnect();
      failures = observe(scope, evidence, () => {
        const passwords = forms.fieldsOf(scope).filter(forms.isPassword);
        const hasFailed =
          [field, ...passwords].some(forms.rejectedField) ||
          [...scope.querySelectorAll('[role="alert"]')].some(forms.shown);
        if (hasFailed) reject(attempt);
      });
    }

    const controlsAndAlerts = () => {
      const controls = forms.credentialControls();
      return {
        hasCredentialControls: controls.length > 0,
        rejected: controls.some(forms.rejectedField),
        hasAlerts: [...document.querySelectorAll('[role="alert"], [aria-busy="true"]')].some(forms.shown),
      };
    };

    /** Tells how the page looks that a sign-in has led to, and goes on looking while one is waiting to be saved. */
    async function reportLoaded(): Promise<void> {
      const { awaitsResult } = await tell<{ awaitsResult: boolean }>('loaded', controlsAndAlerts());
      if (awaitsResult && !signal.aborted) watchDestination();
    }

    let mayLookAgain = true;
    /** Tells of the page again once it is without alerts and sign-in fields: at first many say "Loading…" as an alert. */
    function lookAgain(): void {
      if (!mayLookAgain) return;
      mayLookAgain = false;
      setTimeout(() => {
        if (signal.aborted) return;
        const now = controlsAndAlerts();
        mayLookAgain = now.hasCredentialControls || now.hasAlerts;
        if (!mayLookAgain) void tell('loaded', now);
      }, SETTLING_MS);
    }

    function watchDestination(): void {
      const MARKED = 'input[aria-invalid="true"], input[aria-errormessage]';
      const marked = new Set(document.querySelectorAll<HTMLInputElement>(MARKED));
      const evidence = [
        'aria-invalid',
        'aria-errormessage',
        'hidden',
        'style',
        'class',
        'type',
        'autocomplete',
        'role',
        'aria-busy',
      ];
      lookAgain();
      observe(document, evidence, (changes) => {
        lookAgain();
        const added = new Set<Element>();
        for (const { type, target: changed, addedNodes } of changes) {
          for (const node of addedNodes) if (node instanceof Element) added.add(node);
          if (type !== 'attributes' || !(changed instanceof HTMLInputElement)) continue;
          if (changed.matches(MARKED)) marked.add(changed);
          else marked.delete(changed);
        }
        for (const node of added) {
          if (node.parentElement && added.has(node.parentElement)) continue;
          if (node.matches(MARKED)) marked.add(node as HTMLInputElement);
          for (const field of node.querySelectorAll<HTMLInputElement>(MARKED)) marked.add(field);
        }
        for (const field of marked) if (!field.isConnected) marked.delete(field);
        const isRejected = (field: HTMLInputElement) =>
          forms.isCredentialControl(field) && forms.shown(field) && forms.rejectedField(field);
        if (!lastAttempt && [...marked].some(isRejected)) void tell('reject');
      });
    }

    if (document.readyState === 'complete') void reportLoaded();
    else addEventListener('load', reportLoaded, { once: true, signal });

    // Signing in without being asked, once in a page.

    function watchForSignIn(): void {
      let isScheduled = false;
      const PARTS = 'input, button, form';
      const places = ['hidden', 'style', 'class', 'disabled', 'readonly', 'type', 'autocomplete'];
      const watching = observe(document, places, (changes) => {
        const matters = ({ type, target: changed, addedNodes }: MutationRecord) =>
          type === 'attributes'
            ? changed instanceof Element &&
              (changed.matches(PARTS) || changed.querySelector('input[type="password"]'))
            : [...addedNodes].some(
                (node) => node instanceof Element && (node.matches(PARTS) || node.querySelector(PARTS)),
              );
        if (changes.some(matters)) schedule();
      });
      const ending = new AbortController();
      const whileWatching = { signal: AbortSignal.any([signal, ending.signal]) };

      function schedule(): void {
        if (isScheduled || whileWatching.signal.aborted) return;
        isScheduled = true;
        requestAnimationFrame(check);
      }

      async function check(): Promise<void> {
        isScheduled = false;
        if (document.hidden || whileWatching.signal.aborted) return;
        const { autoSignIn } = await tell<PageSetup>('configure');
        if (!autoSignIn || whileWatching.signal.aborted) return;
        const isFresh = (field: HTMLInputElement) =>
          !forms.fieldsOf(scopeOf(field)).some((one) => edited.has(one) || (visible(one) && one.value));
        const [field, ...others] = [
          ...document.querySelectorAll<HTMLInputElement>('input[type="password"]'),
        ].filter(
          (one) =>
            forms.purposeOf(one) === 'current-password' &&
            forms.fieldKind(one) === 'password' &&
            forms.loginSubmitter(scopeOf(one)) &&
            isFresh(one),
        );
        if (!field || others.length > 0) return;
        ending.abort();
        watching.disconnect();
        void offer(field, true);
      }

      addEventListener('focus', schedule, whileWatching);
      document.addEventListener('visibilitychange', schedule, whileWatching);
      schedule();
    }

    if (setup.signsIn) watchForSignIn();
  }

  host.on(`${CHANNEL}settings-changed`, () => void install());
  void install();
}
