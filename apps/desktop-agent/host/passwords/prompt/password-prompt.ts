// The small card in which the person decides about one password. It lies over the page that it is about.
import { BRAND_NAME } from '#shared/brand-config.ts';
import { isFilledText, isIntegerWithin, membersOf } from '#shared/checks.ts';
import { FILE_PROTECTION_ONLY } from '#shared/passwords/contract.ts';
import type { KeyRule, PageView, Views } from '#shell/types/index.ts';
import type { AuthorizedIpcRegistrar } from '../../bridge/authorized-ipc.ts';
import { createSurfaceIpc } from '../../bridge/surface-ipc.ts';
import type { AuthorizeOwner } from '../owner-check/authorization.ts';
import { LONGEST_PASSWORD, LONGEST_USERNAME } from '../records.ts';
import { createPageCard, type PageCard, writePageCard } from './page-card.ts';
import { passwordPromptPosition, passwordPromptSize, placeOf } from './prompt-bounds.ts';
import type { PasswordPromptAnswer, PasswordPromptModel } from './prompt-model.ts';
import { type PasswordPromptChannel, runPasswordPrompt } from './prompt-page.in-page.ts';

/** One question at a time: the next one closes the one before. */
export interface PasswordPrompt {
  /** `getSecret` gives a captured password that the owner may see first. */
  show(
    page: PageView,
    model: PasswordPromptModel,
    secrets?: { readonly getSecret: () => string },
  ): Promise<PasswordPromptAnswer>;
  /** Takes the keyboard from the page's field to the accounts that are offered there. */
  enter(page: PageView): Promise<void>;
  /** Its caller gets the answer when the card is gone. */
  close(answer?: PasswordPromptAnswer): void;
  /** A login or a new password is being offered at one of the page's fields. */
  isOfferingIn(page: PageView): boolean;
  /** The person has the keyboard in what is offered there. */
  isChoosingIn(page: PageView): boolean;
}

interface ActivePrompt {
  readonly page: PageView;
  readonly model: PasswordPromptModel;
  readonly getSecret: (() => string) | undefined;
  readonly settle: (answer: PasswordPromptAnswer) => void;
  readonly timer: NodeJS.Timeout;
  readonly stopWatching: (() => void) | undefined;
  card?: PageCard;
}

const ANSWER_LIMIT_MS = 60_000;
const FIRST_HEIGHT = 240;

/** The keys with which people write. No account is chosen with them. */
const WRITING_KEYS = [
  ...[...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'].map((letter) => `Key${letter}`),
  ...[...'0123456789'].map((digit) => `Digit${digit}`),
  ...['Minus', 'Period', 'Backspace'],
];
const BACK_TO_FIELD: readonly KeyRule[] = WRITING_KEYS.map((code) => ({
  code,
  control: false,
  alt: false,
  meta: false,
  take: 'before-page',
  leadsAway: true,
}));

export function createPasswordPrompt(parts: {
  readonly views: Pick<Views, 'create'>;
  readonly ipc: AuthorizedIpcRegistrar;
  readonly authorize: AuthorizeOwner;
  readonly hasFileProtectionOnly: () => Promise<boolean>;
  /** Hears of each question before it is there: what else lies over the page must make way. */
  readonly onShow?: () => void;
}): PasswordPrompt {
  let active: ActivePrompt | undefined;
  const cards = new WeakSet<PageView>();

  function show(
    page: PageView,
    model: PasswordPromptModel,
    { getSecret }: { readonly getSecret?: () => string } = {},
  ): Promise<PasswordPromptAnswer> {
    close();
    if (page.state.closed || page.window.state.closed || !page.window.state.visible)
      return Promise.resolve(null);
    const { promise, resolve } = Promise.withResolvers<PasswordPromptAnswer>();
    const timer = setTimeout(() => finish(prompt, null), ANSWER_LIMIT_MS);
    timer.unref();
    // Accounts are offered at a field: who has gone on to the address or to Ask doesn't want them any more.
    const stopWatching =
      model.kind === 'fill' ? page.window.page.on('focus', () => finish(prompt, null)) : undefined;
    const prompt: ActivePrompt = { page, model, getSecret, settle: resolve, timer, stopWatching };
    active = prompt;
    parts.onShow?.();
    open(prompt).catch(() => finish(prompt, null));
    return promise;
  }

  async function open(prompt: ActivePrompt): Promise<void> {
    const card = await createPageCard(parts.views, prompt.page);
    prompt.card = card;
    cards.add(card.view);
    if (active !== prompt) return card.close();
    card.view.on('closed', () => finish(prompt, null));
    if (prompt.model.kind === 'fill') await letWrite(prompt, card.view);
    await layOut(prompt, FIRST_HEIGHT);
    const protection = (await parts.hasFileProtectionOnly())
      ? FILE_PROTECTION_ONLY
      : 'Encrypted on this device';
    await writePageCard(card, { ...PAGE, data: { ...prompt.model, protection } });
    if (active === prompt) await card.show();
  }

  /** Lets the person write a name after all while the accounts have the keyboard: it goes into the page's field. */
  async function letWrite(prompt: ActivePrompt, card: PageView): Promise<void> {
    await card.setKeyRules(BACK_TO_FIELD);
    card.on('key', async (press) => {
      if (!press.taken || press.type !== 'keyDown') return;
      await prompt.page.receiveTyping(press).catch(() => {});
      await finish(prompt, null);
    });
  }

  async function layOut({ page, model, card }: ActivePrompt, contentHeight: number): Promise<void> {
    const place = placeOf(page);
    const size = passwordPromptSize(model, place, contentHeight);
    const anchor = model.kind === 'fill' ? model.anchor : undefined;
    await card?.place({ ...passwordPromptPosition(anchor, place, size), ...size });
  }

  async function finish(prompt: ActivePrompt, answer: PasswordPromptAnswer): Promise<void> {
    if (active !== prompt) return;
    active = undefined;
    clearTimeout(prompt.timer);
    prompt.stopWatching?.();
    await prompt.card?.close();
    prompt.settle(answer);
  }

  function close(answer: PasswordPromptAnswer = null): void {
    if (active) void finish(active, answer);
  }

  const ipc = createSurfaceIpc<PasswordPromptChannel>(
    parts.ipc,
    ({ view, frame }) => cards.has(view) && frame === view.mainFrame,
  );
  /** The question that a card shows. A card that is being closed may still have something to say. */
  const promptOf = (card: PageView) => (card === active?.card?.view ? active : undefined);

  ipc.handle('orvan-password-prompt:preview', async ({ view }) => {
    const prompt = promptOf(view);
    if (!prompt?.getSecret || !(await parts.authorize())) return null;
    return prompt === active ? prompt.getSecret() : null;
  });
  ipc.handle('orvan-password-prompt:fit', async ({ view }, height) => {
    const prompt = promptOf(view);
    if (!prompt || !Number.isFinite(height)) return false;
    await layOut(prompt, Math.ceil(Number(height)));
    return true;
  });
  ipc.handle(
    'orvan-password-prompt:choose',
    ({ view }, given) => {
      const prompt = promptOf(view);
      const answer = prompt && acceptedAnswer(prompt.model, given);
      if (answer === undefined) return false;
      close(answer);
      return true;
    },
    { invalidResult: false },
  );

  async function enter(page: PageView): Promise<void> {
    const card = active?.page === page && active.model.kind === 'fill' ? active.card?.view : undefined;
    if (!card?.state.visible) return;
    await card.focus();
    await card.press({ key: 'ArrowDown' });
  }

  const isOfferingIn = (page: PageView) =>
    active?.page === page && ['fill', 'generate'].includes(active.model.kind);

  const isChoosingIn = (page: PageView) => isOfferingIn(page) && active?.card?.view.state.focused === true;

  return Object.freeze({ show, enter, close, isOfferingIn, isChoosingIn });
}

/** An answer that fits the question; undefined for one that doesn't. */
export function acceptedAnswer(model: PasswordPromptModel, given: unknown): PasswordPromptAnswer | undefined {
  const { kind } = model;
  const asksUsername =
    kind === 'save' || kind === 'generate' || (kind === 'update' && !model.confirmReplacement);
  const { action, username, password, index } = membersOf(given);
  if (action === 'save') {
    const isPassword = password === undefined || isPasswordText(password);
    if (!asksUsername || !isFilledText(username, LONGEST_USERNAME) || !isPassword) return undefined;
    return { action, username: username.trim(), ...(isPasswordText(password) && { password }) };
  }
  const isAccount = (value: unknown): value is number =>
    kind === 'fill' && isIntegerWithin(value, 0, model.usernames.length - 1);
  if (action === 'login')
    return kind === 'fill' && model.allowLogin && isAccount(index) ? { action, index } : undefined;
  if (given === 'dismiss' || isAccount(given)) return given;
  if (given === 'never' && kind === 'save') return given;
  const isPlainSave = kind === 'enable' || kind === 'update' || (kind === 'save' && model.username !== '');
  return given === 'save' && isPlainSave ? given : undefined;
}

export function isPasswordText(value: unknown): value is string {
  return typeof value === 'string' && value !== '' && value.length <= LONGEST_PASSWORD;
}

const PAGE = {
  title: `${BRAND_NAME} Passwords`,
  style: `
main:not([data-fitted]) { visibility: hidden; }
#content { display: grid; gap: var(--space-3); padding: var(--space-4); }
header { display: flex; align-items: center; justify-content: space-between; margin: calc(-1 * var(--space-2)) calc(-1 * var(--space-2)) 0 0;
  color: var(--text-muted); font-size: var(--text-small); }
h1, p { margin: 0; }
h1 { font-size: var(--text-title); font-weight: var(--weight-strong); line-height: var(--leading-tight); }
small, .description, label, .captured span { color: var(--text-muted); font-size: var(--text-small); }
.origin { overflow: hidden; font-weight: var(--weight-medium); text-overflow: ellipsis; white-space: nowrap; }
h1 + .origin { margin-top: calc(-1 * var(--space-2)); }
form, .accounts { display: grid; gap: var(--space-2); }
[role="alert"] { color: var(--danger); font-size: var(--text-small); }
[role="alert"]:empty { display: none; }
.captured, .secret { display: flex; align-items: center; gap: var(--space-3); }
.captured button { margin-left: auto; }
footer { display: flex; flex-wrap: wrap; justify-content: end; gap: var(--space-2); margin-top: var(--space-2); }
footer .ui-button--quiet { margin-right: auto; padding-inline: var(--space-2); }
[data-kind="fill"] #content { gap: var(--space-2); padding: var(--space-3); }
[data-kind="fill"] form { display: none; }
[data-kind="fill"] form:has([role="alert"]:not(:empty)) { display: grid; }
.account { display: grid; grid-template-columns: auto 1fr; justify-content: start; justify-items: start; column-gap: var(--space-3);
  min-height: 48px; padding: var(--space-2); color: var(--text); line-height: var(--leading-tight); text-align: start; }
.account svg { grid-row: span 2; color: var(--text-muted); }
.account strong { max-width: 100%; overflow: hidden; font-weight: var(--weight-medium); text-overflow: ellipsis; }`,
  body: `<main role="dialog"><div id="content"><header>${BRAND_NAME} Passwords<button type="button" id="close" class="ui-icon-button"
aria-label="Close password prompt">×</button></header></div></main>
<template id="key"><svg width="18" height="18" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2"
stroke-linecap="round" stroke-linejoin="round" aria-hidden="true"><circle cx="7.5" cy="15.5" r="4.5"/>
<path d="m10.8 12.2 9.2-9.2M16 7l3 3"/></svg></template>`,
  script: runPasswordPrompt,
};
