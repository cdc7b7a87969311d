import type { PageConnection } from '#shell/types/index.ts';

export interface CookieToastAction {
  readonly id: string;
  readonly label: string;
  readonly primary: boolean;
}

export interface CookieToastContent {
  readonly title: string;
  readonly detail: string;
  readonly note: string;
  readonly icon: 'privacy' | 'writing';
  /** It stays until it is answered. */
  readonly persistent: boolean;
  readonly actions: readonly CookieToastAction[];
  readonly visibleMs: number;
  readonly fadeMs: number;
}

/** What the page and the host tell each other. */
export type CookieToastChannel =
  `orvan-cookie-toast:${'show' | 'hide' | 'dismiss' | 'action' | 'pause' | 'resume'}`;

/** The card's page. Runs there as source text. */
export function runCookieToast(host: PageConnection<CookieToastChannel>): void {
  const card = document.getElementById('card') as HTMLElement;
  const part = (id: string) => document.getElementById(id) as HTMLElement;
  const buttons = part('actions');
  let isPaused = false;
  let isUnderPointer = false;

  function setPaused(paused: boolean): void {
    if (paused === isPaused) return;
    isPaused = paused;
    card.toggleAttribute('data-paused', paused);
    host.request(`orvan-cookie-toast:${paused ? 'pause' : 'resume'}`).catch(() => {});
  }
  const followAttention = () => setPaused(isUnderPointer || card.contains(document.activeElement));

  function buttonFor({ id, label, primary }: CookieToastAction): HTMLElement {
    const button = document.createElement('button');
    button.type = 'button';
    button.className = `ui-button ui-button--compact ui-button--${primary ? 'primary' : 'secondary'}`;
    button.textContent = label;
    button.onclick = () => host.request('orvan-cookie-toast:action', id).catch(() => {});
    return button;
  }

  function show(content: CookieToastContent): void {
    const { title, detail, note, icon, persistent, actions, visibleMs, fadeMs } = content;
    isPaused = false;
    card.removeAttribute('data-paused');
    part('title').textContent = title;
    part('detail').textContent = detail;
    part('note').textContent = note;
    part('note').hidden = !note;
    for (const name of ['privacy', 'writing']) part(name).toggleAttribute('hidden', name !== icon);

    const hadFocus = buttons.contains(document.activeElement);
    buttons.replaceChildren(...actions.map(buttonFor));
    buttons.hidden = actions.length === 0;
    if (hadFocus)
      (buttons.querySelector<HTMLElement>('.ui-button--primary') ?? buttons.querySelector('button'))?.focus();

    card.toggleAttribute('data-actions', actions.length > 0);
    card.toggleAttribute('data-persistent', persistent);
    card.style.setProperty('--visible', `${visibleMs}ms`);
    card.style.setProperty('--fade', `${fadeMs}ms`);
    // Begins the entrance anew, also when a card was there already.
    card.removeAttribute('data-state');
    card.getBoundingClientRect();
    card.dataset.state = 'shown';
    requestAnimationFrame(followAttention);
  }

  card.onpointerenter = () => {
    isUnderPointer = true;
    followAttention();
  };
  card.onpointerleave = () => {
    isUnderPointer = false;
    followAttention();
  };
  card.addEventListener('focusin', followAttention);
  card.addEventListener('focusout', () => queueMicrotask(followAttention));
  part('dismiss').onclick = () => host.request('orvan-cookie-toast:dismiss').catch(() => {});
  host.on('orvan-cookie-toast:show', (content) => show(content as CookieToastContent));
  host.on('orvan-cookie-toast:hide', () => {
    card.dataset.state = 'leaving';
  });
}
