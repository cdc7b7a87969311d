// A server that wants a name and a password before it sends its page, and a proxy that wants them before anything.
import { isSecureWebOrigin, parseWebUrl } from '#shared/web/web-url.ts';
import type { Credentials, Dialogs, PageView, SignInRequest } from '#shell/types/index.ts';
import type { Tab } from '../tabs/contract.ts';
import { createSharedAnswers, type GetContext, watchDocument } from './page-context.ts';

/**
 * How long a page may take to come on the screen: it may ask before. One in the background gets no answer
 * until somebody looks at it.
 */
const PRESENTED_LIMIT_MS = 5_000;
/**
 * How long a typed name and password are offered. What was typed with an address is for the page that it
 * opens, not for a later one.
 */
const OFFER_LIMIT_MS = 60_000;

export function createSiteSignIn(parts: {
  readonly tabOf: (view: PageView) => Tab | undefined;
  readonly getContext: GetContext;
  readonly dialogs: Pick<Dialogs, 'message'>;
  readonly reload: (tab: Tab) => Promise<unknown>;
}) {
  const { tabOf, getContext, dialogs } = parts;
  const sharedAnswers = createSharedAnswers<Credentials | undefined>();
  const waiting = new Map<Tab, () => void>();
  /** Where a tab was when its question found nobody, or was put off. */
  const missed = new WeakMap<Tab, string>();
  /** What was typed into a question that was put off. */
  const begun = new WeakMap<Tab, { readonly question: string; readonly texts: readonly string[] }>();
  /** What a tab was last asked and answered. The same question comes again only when that was not accepted. */
  const answered = new WeakMap<Tab, { readonly question: string; readonly username: string }>();

  let offered:
    | { readonly origin: string; readonly credentials: Credentials; readonly until: number }
    | undefined;

  /** The person has typed them in the address box, together with an address of this origin. */
  function offer(origin: string, credentials: Credentials): void {
    offered = { origin, credentials, until: performance.now() + OFFER_LIMIT_MS };
  }

  function takeOffer(origin: string): Credentials | undefined {
    if (offered?.origin !== origin) return undefined;
    const { credentials, until } = offered;
    offered = undefined;
    return performance.now() < until ? credentials : undefined;
  }

  async function whenPresented(tab: Tab): Promise<void> {
    if (getContext(tab)?.presented) return;
    const { promise, resolve } = Promise.withResolvers<void>();
    waiting.set(tab, resolve);
    const timer = setTimeout(resolve, PRESENTED_LIMIT_MS);
    await promise;
    clearTimeout(timer);
    waiting.delete(tab);
  }

  async function ask(tab: Tab, { url, realm, proxy }: SignInRequest): Promise<Credentials | undefined> {
    using document = watchDocument(tab, true, { forNavigation: true });
    const { signal } = document;
    await whenPresented(tab);
    const context = getContext(tab);
    const site = parseWebUrl(url);
    if (context?.presented === false && !signal.aborted) missed.set(tab, tab.navigationUrl);
    if (signal.aborted || !context?.presented || !site) return undefined;
    const question = JSON.stringify([proxy || site.origin, realm]);
    const typed = proxy ? undefined : takeOffer(site.origin);
    if (typed) {
      answered.set(tab, { question, username: typed.username });
      return typed;
    }
    const last = answered.get(tab);
    const refused = last?.question === question ? last : undefined;
    const left = begun.get(tab);
    const [name = '', secret = ''] = left?.question === question ? left.texts : [];
    begun.delete(tab);
    const details = [
      refused && 'The username or password was not accepted.',
      !isSecureWebOrigin(site.origin) && 'Your connection to this site is not private.',
    ];
    const {
      button,
      texts = [],
      isPutOff,
    } = await dialogs.message({
      window: context.owner,
      page: tab.view,
      signal,
      message: proxy ? 'The proxy server asks you to sign in' : `${site.host} asks you to sign in`,
      detail: details.filter(Boolean).join(' '),
      fields: [
        { label: 'Username', value: name || (refused?.username ?? ''), isBegun: name !== '' },
        { label: 'Password', secret: true, value: secret, isBegun: secret !== '' },
      ],
      buttons: ['Sign in', 'Cancel'],
      defaultButton: 0,
      cancelButton: 1,
    });
    const [username = '', password = ''] = texts;
    if (isPutOff) {
      missed.set(tab, tab.navigationUrl);
      begun.set(tab, { question, texts });
    }
    if (button === 0) answered.set(tab, { question, username });
    else answered.delete(tab);
    return button === 0 ? { username, password } : undefined;
  }

  /**
   * Answers a site's request to sign in: only that of the site that the person is visiting. What it embeds must not ask
   * in its name.
   */
  async function answer(request: SignInRequest): Promise<Credentials | undefined> {
    const { view, url, realm, proxy } = request;
    const tab = view && tabOf(view);
    const origin = parseWebUrl(url)?.origin;
    const isVisited = [tab?.navigationUrl, tab?.currentUrl].some(
      (visited = '') => parseWebUrl(visited)?.origin === origin,
    );
    if (!tab || !origin || !getContext(tab) || !(proxy || isVisited)) return undefined;
    return sharedAnswers([tab.id, proxy || origin, realm], () =>
      tab.loadState.whileAnswering(ask(tab, request)),
    );
  }

  /** Has a tab that went without an answer ask again when the person comes to it, if nothing is lost by that. */
  function shown(tab: Tab): void {
    waiting.get(tab)?.();
    const isUntouched = missed.get(tab) === tab.navigationUrl && !tab.typedInto && !tab.answersForm;
    if (missed.delete(tab) && isUntouched) void parts.reload(tab);
  }

  return Object.freeze({ answer, shown, offer });
}
