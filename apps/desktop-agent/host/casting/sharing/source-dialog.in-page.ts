import type { PageConnection } from '#shell/types/index.ts';

export const SHARE_CHANNELS = {
  action: 'orvan-share:action',
  reviewing: 'orvan-share:reviewing',
  sources: 'orvan-share:sources',
  previews: 'orvan-share:previews',
  failed: 'orvan-share:failed',
} as const;

export interface ShownSource {
  readonly id: string;
  readonly kind: string;
  readonly name: string;
}

/** What the person does there. */
export type ShareAction =
  | { readonly kind: 'cancel' | 'settings' }
  | { readonly kind: 'refresh'; readonly keep?: boolean }
  | { readonly kind: 'share'; readonly id: string; readonly shareAudio: boolean };

interface DialogData {
  readonly channels: typeof SHARE_CHANNELS;
  readonly origin: string;
  readonly audioRequested: boolean;
  readonly appName: string;
  readonly blocked: boolean;
  readonly sources: readonly ShownSource[];
}

/** The picker's page. Runs there as source text. */
export function runSourceDialog(host: PageConnection, data: DialogData): void {
  const { channels, appName } = data;
  const element = <Kind extends HTMLElement>(id: string) => document.getElementById(id) as Kind;
  const [list, help, audio] = [element('sources'), element('help'), element('audio')];
  const [status, hint, heading] = [element('status'), element('hint'), element('heading')];
  const share = element<HTMLButtonElement>('share');
  const refresh = element<HTMLButtonElement>('refresh');
  const retry = element<HTMLButtonElement>('retry');
  const audioBox = audio.querySelector('input') as HTMLInputElement;
  const categories = [...document.querySelectorAll<HTMLButtonElement>('[role="tab"]')];
  const kinds = categories.map((button) => button.dataset.kind ?? '');
  const pictures = new Map<string, { preview?: string; icon?: string }>();
  let { sources, blocked } = data;
  let category = kinds.find((kind) => sources.some((source) => source.kind === kind)) ?? 'screen';
  let selected = '';
  let updating = false;
  let loadingPreviews = true;

  const act = (action: ShareAction) => host.send(channels.action, action);
  const isBlocked = () => blocked && category !== 'tab';

  function make(tag: string, className: string, text = ''): HTMLElement {
    const made = document.createElement(tag);
    made.className = className;
    made.textContent = text;
    return made;
  }

  function image(address: string): HTMLImageElement {
    const made = new Image();
    made.src = address;
    made.alt = '';
    return made;
  }

  function drawPictures(card: HTMLElement): void {
    const { preview, icon } = pictures.get(card.dataset.id ?? '') ?? {};
    const missing = loadingPreviews ? 'Loading preview…' : 'Preview unavailable';
    card.querySelector('.preview')?.replaceChildren(preview ? image(preview) : missing);
    if (icon && !card.querySelector('.name img')) card.querySelector('.name')?.prepend(image(icon));
  }

  function select(id: string, says = true): void {
    selected = id;
    for (const card of list.querySelectorAll<HTMLElement>('.card'))
      card.ariaPressed = String(card.dataset.id === id);
    share.disabled = !id;
    if (id && says) hint.textContent = `Ready to share: ${sources.find((one) => one.id === id)?.name}`;
  }

  function cardFor({ id, name }: ShownSource): HTMLElement {
    const card = make('button', 'card');
    Object.assign(card, { type: 'button', title: name });
    card.dataset.id = id;
    const label = make('span', 'name');
    label.append(make('span', '', name));
    card.append(make('span', 'preview'), label);
    card.addEventListener('click', () => updating || select(id));
    drawPictures(card);
    return card;
  }

  function emptyText(): HTMLElement {
    const [title, detail] =
      category === 'tab'
        ? [
            'No other tabs to share',
            'Open a website in another Orvanta tab, then return to this tab to share it.',
          ]
        : [`No ${category}s available`, 'Try the other category or reopen this dialog.'];
    const text = make('p', '', detail);
    text.prepend(make('b', '', title));
    return text;
  }

  function show(kind: string): void {
    category = kind;
    for (const button of categories) {
      const isCurrent = button.dataset.kind === kind;
      button.ariaSelected = String(isCurrent);
      button.tabIndex = isCurrent ? 0 : -1;
    }
    const offered = isBlocked() ? [] : sources.filter((source) => source.kind === kind);
    help.hidden = !isBlocked();
    list.hidden = isBlocked();
    refresh.hidden = isBlocked();
    audio.hidden = kind !== 'tab' || !data.audioRequested || offered.length === 0;
    list.replaceChildren(...(offered.length > 0 ? offered.map(cardFor) : [emptyText()]));
    hint.textContent = isBlocked()
      ? 'Screen Recording permission needed.'
      : kind === 'screen'
        ? 'Everything on the selected screen will be visible.'
        : kind === 'tab'
          ? 'Only the selected tab will be visible.'
          : offered.length > 0
            ? 'Only the selected window will be visible.'
            : 'Select a window to continue.';
    select(offered[0]?.id ?? '', false);
  }

  function tellPreviews(): void {
    const isMissing = sources.some(({ id }) => !pictures.get(id)?.preview);
    status.textContent = loadingPreviews
      ? 'Loading previews…'
      : isMissing
        ? 'Some previews are unavailable. You can refresh or select by name.'
        : '';
    refresh.disabled = loadingPreviews;
    list.querySelectorAll<HTMLElement>('.card').forEach(drawPictures);
  }

  function setUpdating(now: boolean): void {
    updating = now;
    refresh.disabled = now;
    retry.disabled = now;
  }

  host.on(channels.reviewing, (keep) => {
    setUpdating(true);
    if (!keep) select('');
    share.disabled = true;
    status.textContent = 'Checking screen sharing…';
    hint.textContent = status.textContent;
  });
  host.on(channels.sources, (message) => {
    const next = message as Pick<DialogData, 'sources' | 'blocked'> & { kept: string[]; notice: string };
    const kept = next.kept.includes(selected) ? selected : '';
    const focused = (document.activeElement as HTMLElement | null)?.dataset.id;
    ({ sources, blocked } = next);
    setUpdating(false);
    loadingPreviews = true;
    show(category);
    if (kept) select(kept);
    tellPreviews();
    if (focused) (list.querySelector<HTMLElement>(`[data-id="${CSS.escape(focused)}"]`) ?? heading).focus();
    if (!next.notice) return;
    // Whoever shares must have seen what.
    select('');
    status.textContent = next.notice;
  });
  host.on(channels.previews, (found) => {
    for (const { id, ...own } of (found ?? []) as { id: string; preview?: string; icon?: string }[])
      pictures.set(id, { ...pictures.get(id), ...own });
    if (found === null) loadingPreviews = false;
    if (found === null && !updating) tellPreviews();
    else list.querySelectorAll<HTMLElement>('.card').forEach(drawPictures);
  });
  host.on(channels.failed, () => {
    setUpdating(false);
    share.disabled = true;
    status.textContent = blocked
      ? 'Couldn’t check access. Select Try again.'
      : 'Couldn’t update sources. Select Refresh to try again.';
    hint.textContent = status.textContent;
  });

  for (const button of categories) button.addEventListener('click', () => show(button.dataset.kind ?? ''));
  document.querySelector('[role="tablist"]')?.addEventListener('keydown', (event) => {
    const { key } = event as KeyboardEvent;
    const at = kinds.indexOf(category);
    const places: Partial<Record<string, number>> = {
      ArrowLeft: (at + kinds.length - 1) % kinds.length,
      ArrowRight: (at + 1) % kinds.length,
      Home: 0,
      End: kinds.length - 1,
    };
    const next = categories[places[key] ?? -1];
    if (!next) return;
    event.preventDefault();
    show(next.dataset.kind ?? '');
    next.focus();
  });
  addEventListener('keydown', ({ key }) => key === 'Escape' && act({ kind: 'cancel' }));
  element('cancel').addEventListener('click', () => act({ kind: 'cancel' }));
  element('settings').addEventListener('click', () => act({ kind: 'settings' }));
  refresh.addEventListener('click', () => act({ kind: 'refresh', keep: true }));
  retry.addEventListener('click', () => act({ kind: 'refresh' }));
  share.addEventListener('click', () => {
    if (selected) act({ kind: 'share', id: selected, shareAudio: !audio.hidden && audioBox.checked });
  });

  const site = element('site');
  site.textContent = URL.parse(data.origin)?.host ?? data.origin;
  site.title = data.origin;
  for (const name of document.querySelectorAll('.app')) name.textContent = appName;
  audioBox.checked = true;
  show(category);
  tellPreviews();
  heading.focus();
}
