import type { PageConnection } from '#shell/types/index.ts';
import type { PasswordPromptAnswer, PasswordPromptModel } from './prompt-model.ts';

interface Words {
  readonly title: string;
  readonly text: string;
  readonly primary?: string;
  readonly dismiss?: string;
}

/** What the page and the host tell each other. */
export type PasswordPromptChannel =
  'orvan-password-prompt:choose' | 'orvan-password-prompt:preview' | 'orvan-password-prompt:fit';

/** The prompt's page. Runs there as source text. */
export function runPasswordPrompt(
  host: PageConnection<PasswordPromptChannel>,
  model: PasswordPromptModel & { readonly protection: string },
): void {
  const REVEAL_MS = 30_000;
  const LONGEST = { username: 512, password: 2_048 };
  const { kind, origin } = model;
  const chooses = kind === 'fill';
  const replaces = kind === 'update' && model.confirmReplacement === true;
  const reviews = kind === 'save' || kind === 'update';
  const asksUsername = (reviews || kind === 'generate') && !replaces;

  const words: Record<PasswordPromptModel['kind'], Words> = {
    enable: {
      title: 'Save passwords on this device?',
      text: 'Orvanta can offer to save passwords when you sign in. You choose what to save and which account to fill.',
      primary: 'Enable',
    },
    save: {
      title: 'Save password?',
      text: 'Review the account before saving. Only save it if sign-in worked.',
      primary: 'Save',
    },
    update: {
      title: 'Update password?',
      text: replaces
        ? 'This account already has a saved password. Replace it with the password from this sign-in?'
        : 'Review the account before updating its saved password.',
      primary: replaces ? 'Replace' : 'Update',
    },
    generate: {
      title: 'Use a strong password?',
      text: 'Saved securely on this device before filling. Your existing password stays unchanged until you confirm an update.',
      primary: 'Save and fill',
    },
    fill: {
      title: chooses && model.usernameOnly ? 'Saved usernames' : 'Saved passwords',
      text:
        chooses && model.allowLogin
          ? 'Choose Sign in to fill and submit after device confirmation.'
          : 'Confirm with your device to fill.',
    },
    error: {
      title: 'Password action incomplete',
      text: kind === 'error' ? model.message : '',
      dismiss: 'Close',
    },
  };
  const { title, text, primary, dismiss = 'Not now' } = words[kind];

  type Properties = Readonly<Record<string, string | number | boolean | (() => void)>>;
  function element<Name extends keyof HTMLElementTagNameMap>(
    name: Name,
    properties: Properties = {},
    ...content: (Node | string | false)[]
  ): HTMLElementTagNameMap[Name] {
    const made = Object.assign(document.createElement(name), properties);
    made.append(...content.filter((part) => part !== false));
    return made;
  }
  const button = (label: string, look: string, onclick: () => void) =>
    element('button', { type: 'button', className: `ui-button ui-button--${look}`, onclick }, label);

  let isAnswering = false;
  async function answer(value: PasswordPromptAnswer): Promise<void> {
    if (isAnswering) return;
    isAnswering = true;
    // After a yes this page is gone.
    const isTaken = await host.request('orvan-password-prompt:choose', value).catch(() => false);
    isAnswering = false;
    if (!isTaken) alert.textContent = 'This prompt is no longer available. Close it and try again.';
  }
  const dismissed = () => void answer('dismiss');

  const alert = element('p', { role: 'alert' });
  const username = element('input', {
    id: 'username',
    className: 'ui-field',
    maxLength: LONGEST.username,
    autocomplete: 'off',
    spellcheck: false,
    value: 'username' in model ? model.username : '',
    readOnly: replaces,
    oninput() {
      alert.textContent = '';
      username.removeAttribute('aria-invalid');
    },
  });
  let password: HTMLInputElement | undefined;

  function send(): void {
    if (!primary) return;
    const name = username.value.trim();
    if (!asksUsername) void answer('save');
    else if (!name) {
      alert.textContent = 'Enter the username or email you used to sign in.';
      username.ariaInvalid = 'true';
      username.focus();
    } else if (password && !password.value) password.focus();
    else void answer({ action: 'save', username: name, ...(password && { password: password.value }) });
  }

  /**
   * The dots that stand for a captured password. That stays with the host until its owner wants to see it.
   */
  function capturedPassword(): HTMLElement {
    const dots = element('output', { ariaLabel: 'Password captured and hidden' }, '••••••••');
    const reveal = button('Show or edit password', 'quiet', async () => {
      reveal.disabled = true;
      const secret = await host.request('orvan-password-prompt:preview').catch(() => null);
      reveal.disabled = false;
      if (typeof secret === 'string') line.replaceWith(passwordField(secret));
      else alert.textContent = 'Authentication canceled or unavailable. Password remains hidden.';
    });
    const line = element('div', { className: 'captured' }, element('span', {}, 'Password'), dots, reveal);
    return line;
  }

  function passwordField(secret: string): HTMLElement {
    const field = element('input', {
      id: 'password',
      type: 'password',
      className: 'ui-field',
      maxLength: LONGEST.password,
      autocomplete: 'off',
      value: secret,
    });
    let hiding = 0;
    function show(isShown: boolean): void {
      clearTimeout(hiding);
      field.type = isShown ? 'text' : 'password';
      toggle.textContent = isShown ? 'Hide' : 'Show';
      if (isShown) hiding = Number(setTimeout(show, REVEAL_MS, false));
    }
    const toggle = button('Show', 'secondary', () => show(field.type === 'password'));
    addEventListener('blur', () => show(false));
    addEventListener('pagehide', () => {
      field.value = '';
    });
    password = field;
    return element(
      'div',
      {},
      element('label', { htmlFor: 'password' }, 'Password'),
      element('div', { className: 'secret' }, field, toggle),
    );
  }

  function accounts(): HTMLElement[] {
    if (!chooses) return [];
    const { usernames, usernameOnly, allowLogin } = model;
    return usernames.flatMap((name, index) => {
      const row = button('', 'quiet', () => void answer(index));
      row.classList.add('account');
      row.ariaLabel = `Fill ${usernameOnly ? 'username' : 'password'} for ${name}`;
      const key = document.getElementById('key') as HTMLTemplateElement;
      row.append(
        key.content.cloneNode(true),
        element('strong', {}, name),
        element('small', {}, usernameOnly ? 'Saved username' : '••••••••'),
      );
      const signIn = button(`Sign in as ${name}`, 'soft', () => void answer({ action: 'login', index }));
      return allowLogin ? [row, signIn] : [row];
    });
  }

  const card = document.querySelector('main') as HTMLElement;
  const content = document.getElementById('content') as HTMLElement;
  card.dataset.kind = kind;
  card.ariaLabel = title;
  const close = document.getElementById('close') as HTMLButtonElement;
  close.onclick = dismissed;
  const isStored = !chooses && kind !== 'error';
  const description = element('p', { className: 'description' }, text);
  const list = element('div', { className: 'accounts' }, ...accounts());
  const form = element(
    'form',
    {},
    (reviews || kind === 'generate') && element('label', { htmlFor: 'username' }, 'Username or email'),
    (reviews || kind === 'generate') && username,
    reviews &&
      !model.username &&
      element('small', {}, 'The sign-in page didn’t provide a username. Enter it to identify this password.'),
    reviews && capturedPassword(),
    alert,
    !chooses &&
      element(
        'footer',
        {},
        kind === 'save' && button('Never for this site', 'quiet', () => void answer('never')),
        button(dismiss, 'secondary', dismissed),
        primary !== undefined && element('button', { className: 'ui-button ui-button--primary' }, primary),
      ),
  );
  form.addEventListener('submit', (event) => {
    event.preventDefault();
    send();
  });
  content.append(
    ...(chooses ? [] : [element('h1', {}, title)]),
    element('p', { className: 'origin', title: origin }, URL.parse(origin)?.host ?? origin),
    ...(chooses ? [list, description] : [description]),
    form,
    ...(isStored ? [element('small', {}, `${model.protection} · Not synced`)] : []),
  );

  /** The step that was asked for before the card had its size: nothing in it could take the keyboard yet. */
  let earlyStep = 0;
  function goTo(step: number): void {
    if (card.dataset.fitted === undefined) {
      earlyStep = step;
      return;
    }
    const buttons = [...list.querySelectorAll('button')];
    const at = buttons.indexOf(document.activeElement as HTMLButtonElement);
    buttons.at(at < 0 ? Math.min(0, step) : (at + step) % buttons.length)?.focus();
  }
  addEventListener('keydown', (event) => {
    if (event.key === 'Escape' && !event.isComposing) return dismissed();
    const step = chooses && { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (!step) return;
    event.preventDefault();
    goTo(step);
  });
  const fit = async () => {
    const borders = card.offsetHeight - card.clientHeight;
    await host.request('orvan-password-prompt:fit', content.offsetHeight + borders).catch(() => {});
    card.dataset.fitted = '';
    if (earlyStep) goTo(earlyStep);
    earlyStep = 0;
  };
  new ResizeObserver(fit).observe(content);
}
