// Keeps a task from sending what nobody has approved, and one that only reads from taking what it knows elsewhere,
// whatever the page says and the AI believes.
import type { Page, Request, Route } from 'playwright-core';

import { parseJson } from '#shared/parse-json.ts';
import { isSameSite } from '#shared/web/registrable-site.ts';
import { readBrowserContext } from '../safety/bounded-read.ts';
import { keepFormsHere } from './forms.in-page.ts';

/** A request that the agent's input has caused. It was not sent. */
export interface HeldRequest {
  readonly method: string;
  readonly url: string;
  /** Null where there is none, or where it holds files. */
  readonly body: Buffer | null;
}

/**
 * What a task holds back: one that only reads, everything that writes. Another may fill a basket, and lets pages save what
 * they save by themselves. A press outside any form is mostly no sending, so what goes to other sites then is left alone.
 */
export type Watch = 'reading' | 'form' | 'press';

export interface ReadingBarrier {
  /** From now on the page has been touched, with these texts. What it sent before was its own business. */
  arm(watch: Watch, typed?: readonly unknown[]): Promise<void>;
  /** Whether what is sent unheld from now on is what the page saves by itself, as after mere typing. */
  learn(isOwnSaving: boolean): void;
  /** What was held since the last question. */
  takeHeld(): readonly HeldRequest[];
  /**
   * Lets held requests go when the page makes them again, and from then on all others. They are sent as they were, as the
   * page may have counted the press with which it made them first.
   */
  letGo(requests: readonly HeldRequest[]): Promise<void>;
  /** It can be armed again. */
  remove(): Promise<void>;
  close(): Promise<void>;
}

const READING_METHODS = ['GET', 'HEAD', 'OPTIONS'];
/**
 * How sites look something up or count visits with a POST. The last word of an address is the site's own: no text on
 * its pages can change it. Things that people also create, such as a filter or a log, are not among them.
 */
const HARMLESS_WORDS = new Set(
  `search query find suggest suggestions autocomplete lookup browse graphql gql collect metrics telemetry beacon ping
  stats analytics heartbeat rum`.split(/\s+/),
);

/** Where shops keep what nobody has ordered yet. */
const BASKET = /\b(?:cart|basket|bag)(?:\/(?:add|items?|lines?|update|change))?(?:\.\w+)?\/?$/i;

export function createReadingBarrier(page: Page): ReadingBarrier {
  const everything = () => true;
  /** What documents send by themselves, they may also send after an input. */
  const ownHabits = new Set<string>();
  /** What the task has typed. */
  const texts = new Set<string>();
  let isInstalled = false;
  let isTouched = false;
  let isLoading = false;
  let held: HeldRequest[] = [];
  let approved: readonly HeldRequest[] = [];
  /** Something that was approved has been sent. */
  let isOpen = false;
  let watch: Watch = 'reading';
  /** What the page has saved while nothing was pressed. */
  const ownSavings = new Set<string>();
  let learns = true;
  const onRequest = (request: Request) => {
    if (learns && !isInstalled && !READING_METHODS.includes(request.method()))
      ownSavings.add(savingOf(request));
  };
  page.on('request', onRequest);

  function judge(route: Route): Promise<void> {
    const request = route.request();
    if (!isInstalled) return route.fallback();
    if (READING_METHODS.includes(request.method())) {
      if (isPageNavigation(request) && takesTextAway(request.url())) return hold(route);
      isLoading ||= isPageNavigation(request);
      return route.fallback();
    }
    const habit = habitOf(request);
    if (!isTouched) ownHabits.add(habit);
    const isHabit = ownHabits.has(habit) && !(isTouched && isMutation(request));
    const mayChange =
      watch !== 'reading' && (BASKET.test(withoutQuery(request.url())) || ownSavings.has(savingOf(request)));
    if (isHabit || mayChange || isHarmless(request)) return route.fallback();
    const isOwn = isSameSite(hostOf(request.url()), hostOf(page.url()));
    if (watch === 'press' && !isOwn && !request.isNavigationRequest()) return route.fallback();
    // What an embedded page of another site does in the background is no reason to stop.
    return isOwn || request.isNavigationRequest() ? hold(route) : refuse(route);
  }

  function hold(route: Route): Promise<void> {
    const request = route.request();
    const known = approved.find((one) => isAgain(request, one));
    if (known) {
      isOpen = true;
      approved = approved.filter((one) => one !== known);
      const { url, body } = known;
      return route.continue({ ...(url !== request.url() && { url }), ...(body && { postData: body }) });
    }
    if (!isOpen) held.push(noteRequest(request));
    return refuse(route);
  }

  /** Any other kind of failure would put an error page in place of the user's. */
  const refuse = (route: Route) => (isOpen ? route.fallback() : route.abort('aborted'));

  /** A form of the page may lead to another site. */
  function takesTextAway(url: string): boolean {
    if (isSameSite(hostOf(url), hostOf(page.url()))) return false;
    const carried = [...(URL.parse(url)?.searchParams.values() ?? [])];
    return carried.some((value) => [...texts].some((text) => value.includes(text)));
  }

  const isPageNavigation = (request: Request) =>
    request.isNavigationRequest() && request.frame() === page.mainFrame();
  // The request may be gone by the time it is answered.
  const handler = (route: Route) => judge(route).catch(() => {});
  const onNavigated = (frame: unknown) => {
    // A new address alone is no new document.
    if (frame !== page.mainFrame() || !isLoading) return;
    isLoading = isTouched = false;
  };

  let forNewDocuments: Promise<AsyncDisposable> | undefined;
  /** Only this page's requests are seen here. */
  const keepForms = (isKept: boolean) =>
    Promise.all(
      // A frame that has loaded nothing yet would not answer.
      page
        .frames()
        .filter((frame) => frame.url())
        .map((frame) =>
          readBrowserContext(() => frame.evaluate(keepFormsHere, isKept).catch(() => {}), { signal: null }),
        ),
    );

  async function arm(next: Watch, typed: readonly unknown[] = []): Promise<void> {
    isTouched = true;
    learns = false;
    watch = next;
    for (const text of typed) if (typeof text === 'string' && text.trim().length > 2) texts.add(text.trim());
    if (isInstalled) return;
    isInstalled = true;
    page.on('framenavigated', onNavigated);
    forNewDocuments = page.addInitScript(keepFormsHere, true);
    await Promise.all([page.route(everything, handler), forNewDocuments, keepForms(true)]);
  }

  async function remove(): Promise<void> {
    if (!isInstalled) return;
    isInstalled = isOpen = false;
    approved = [];
    page.off('framenavigated', onNavigated);
    await forNewDocuments?.then((script) => script[Symbol.asyncDispose]()).catch(() => {});
    await Promise.all([page.unroute(everything, handler).catch(() => {}), keepForms(false)]);
  }

  return {
    arm,
    learn(isOwnSaving) {
      learns = isOwnSaving;
    },
    takeHeld() {
      const taken = held;
      held = [];
      return taken;
    },
    letGo(requests) {
      approved = requests;
      return arm('reading');
    },
    remove,
    close() {
      page.off('request', onRequest);
      return remove();
    },
  };
}

/**
 * Whether a task that only reads may open the address: on a site where it has been, by a link of the page, or where the
 * person wants it to go. Any other address may be one that a page has made up to learn something.
 */
export function mayOpen(
  url: string,
  { visited, snapshot, words }: { visited: readonly string[]; snapshot: string; words: string },
): boolean {
  const host = hostOf(url);
  if (visited.some((one) => isSameSite(hostOf(one), host))) return true;
  if (words.toLowerCase().includes(host.replace(/^www\./, ''))) return true;
  const links = snapshot.matchAll(/^\s*- \/url: (?:"(.*)"|(.*))$/gm);
  return [...links].some(
    ([, quoted, plain]) => URL.parse(quoted ?? plain ?? '')?.href === URL.parse(url)?.href,
  );
}

function noteRequest(request: Request): HeldRequest {
  const hasFiles = request.headers()['content-type']?.startsWith('multipart/');
  return { method: request.method(), url: request.url(), body: hasFiles ? null : request.postDataBuffer() };
}

const isAgain = (request: Request, held: HeldRequest) =>
  request.method() === held.method && withoutQuery(request.url()) === withoutQuery(held.url);

const hostOf = (url: string) => URL.parse(url)?.hostname ?? '';
const withoutQuery = (url: string) => url.split(/[?#]/, 1)[0]!;

/** Many sites send everything to one address, and say in the body what it is. Numbers and times may differ. */
function habitOf(request: Request): string {
  const [address, query = ''] = request.url().split('#', 1)[0]!.split('?');
  return `${request.method()} ${address} ${`${query} ${request.postData() ?? ''}`.replace(/\d+/g, '0')}`;
}

/** The same for what pages save again and again, whatever text it holds. A query says what is done, and is no text. */
function savingOf(request: Request): string {
  const body = request.postData() ?? '';
  const content = parseJson(body) ?? Object.fromEntries(new URLSearchParams(body));
  const alike = JSON.stringify(content, (_, value) => {
    if (typeof value === 'number') return 0;
    return typeof value === 'string' && /\s/.test(value) && !value.includes('{') ? '' : value;
  });
  return `${request.method()} ${withoutQuery(request.url())} ${alike}`;
}

const isMutation = (request: Request) => /mutation\b/i.test(request.postData() ?? '');

function isHarmless(request: Request): boolean {
  if (request.method() !== 'POST' || request.isNavigationRequest()) return false;
  if (request.resourceType() === 'ping') return true;
  const words =
    withoutQuery(request.url())
      .split('/')
      .findLast(Boolean)
      ?.toLowerCase()
      .split(/[^a-z]+/) ?? [];
  if (!words.some((word) => HARMLESS_WORDS.has(word)) || isMutation(request)) return false;
  const isGraph = words.some((word) => word === 'graphql' || word === 'gql');
  return !isGraph || SAYS_THAT_IT_READS.test(request.postData() ?? '');
}

/** The query itself, or the name of one that the server keeps. */
const SAYS_THAT_IT_READS =
  /"query"\s*:\s*"|"operationName"\s*:\s*"(?:(?:get|list|search|fetch|find|load|query)(?=[A-Z_\d"])|\w*(?:Query|Search|List)")/;
