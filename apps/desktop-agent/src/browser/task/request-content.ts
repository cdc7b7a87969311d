// What a request of a page says, and by what the same one is known when the page makes it again.
import type { Request } from 'playwright-core';

import { parseJson } from '#shared/parse-json.ts';
import { oneLine } from '#shared/text/one-line.ts';

/** A request that the agent's input has caused. It was not sent. */
export interface HeldRequest {
  /** Of a message on a WebSocket, which waits in the page, `MESSAGE`. */
  readonly method: string;
  readonly url: string;
  /** Null where there is none, or where it holds files. */
  readonly body: Buffer | null;
  /** The same for what the page tries again, whatever number or time it adds. */
  readonly habit: string;
  /** Missing for a form that leads to its answer. Only the page's press can send that. */
  readonly headers?: Record<string, string>;
}

export const MESSAGE = 'MESSAGE';
/**
 * How sites look something up or count visits with a POST. The last word of an address is the site's own: no text on
 * its pages can change it. Things that people also create, such as a filter or a log, are not among them.
 */
const HARMLESS_WORDS = new Set(
  `search query find suggest suggestions autocomplete lookup browse graphql gql collect metrics telemetry beacon ping
  stats analytics heartbeat rum`.split(/\s+/),
);

export function noteRequest(request: Request): HeldRequest {
  const hasFiles = request.headers()['content-type']?.startsWith('multipart/');
  const body = hasFiles ? null : request.postDataBuffer();
  const canRepeat = !hasFiles && !request.isNavigationRequest();
  const own = Object.entries(request.headers()).filter(([name]) => !BROWSER_HEADERS.test(name));
  return {
    method: request.method(),
    url: request.url(),
    body,
    habit: habitOf(request),
    ...(canRepeat && { headers: Object.fromEntries(own) }),
  };
}

/** Headers that the browser adds by itself. */
const BROWSER_HEADERS =
  /^(?:sec-|proxy-|accept-(?:language|encoding)$|user-agent$|referer$|origin$|cookie$|host$|content-length$)/;

export const isAgain = (one: Pick<HeldRequest, 'method' | 'url'>, held: HeldRequest) =>
  one.method === held.method && withoutQuery(one.url) === withoutQuery(held.url);

/** An email address, or a telephone number: a date has fewer digits. */
export const CONTACT = /^(?:[^\s@]+@[^\s@]+\.[^\s@]+|\+?(?:[\s()/.-]*\d){9,15})$/;

export const asksForContact = (url: string) =>
  [...(URL.parse(url)?.searchParams.keys() ?? [])].some((name) => /e-?mail|^mail$|phone|^tel$/i.test(name));

/** The texts by which a request can be known. A number says too little for that. */
export const tellingOf = (given: readonly unknown[]) =>
  given
    .filter((text) => typeof text === 'string')
    .map((text) => text.trim())
    .filter((text) => /\p{L}/u.test(text) || text.length > 5);

export const carries = (request: Request, texts: ReadonlySet<string>) => carried(request, texts).length > 0;

/** Which of the texts it takes along, in whatever form. A very short one must stand by itself. */
export function carried(request: Request, texts: ReadonlySet<string>): string[] {
  const values: string[] = [];
  function read(value: unknown): void {
    if (typeof value === 'object' && value) Object.values(value).forEach(read);
    else if (typeof value === 'string') values.push(value);
  }
  const body = request.postData() ?? '';
  read(parseJson(body));
  for (const query of [URL.parse(request.url())?.search ?? '', body]) {
    for (const value of new URLSearchParams(query).values()) read(parseJson(value) ?? value);
  }
  values.push(body);
  const sent = values.map((value) => oneLine(value));
  return [...texts].filter((text) =>
    sent.some((value) => (text.length > 3 ? value.includes(oneLine(text)) : value === text)),
  );
}

export const hostOf = (url: string) => URL.parse(url)?.hostname ?? '';
export const withoutQuery = (url: string) => url.split(/[?#]/, 1)[0]!;

/**
 * What tells requests of one kind. Many sites send everything to one address, and say in the body what it is. Numbers
 * and times may differ.
 */
export function habitOf(request: Request): string {
  const [address, query = ''] = request.url().split('#', 1)[0]!.split('?');
  return `${request.method()} ${address} ${`${query} ${request.postData() ?? ''}`.replace(/\d+/g, '0')}`;
}

/** The same for what pages save again and again, whatever text it holds. A query says what is done, and is no text. */
export function savingOf(request: Request): string {
  const body = request.postData() ?? '';
  const content = parseJson(body) ?? Object.fromEntries(new URLSearchParams(body));
  const alike = JSON.stringify(content, (_, value) => {
    if (typeof value === 'number') return 0;
    return typeof value === 'string' && /\s/.test(value) && !value.includes('{') ? '' : value;
  });
  return `${request.method()} ${withoutQuery(request.url())} ${alike}`;
}

export const isMutation = (request: Request) => /mutation\b/i.test(request.postData() ?? '');

const lastWords = (url: string) =>
  withoutQuery(url)
    .split('/')
    .findLast(Boolean)
    ?.toLowerCase()
    .split(/[^a-z]+/) ?? [];
export const looksUp = (url: string) => lastWords(url).some((word) => HARMLESS_WORDS.has(word));

export function isHarmless(request: Request): boolean {
  if (request.method() !== 'POST' || request.isNavigationRequest()) return false;
  if (request.resourceType() === 'ping') return true;
  const words = lastWords(request.url());
  if (!looksUp(request.url()) || isMutation(request)) return false;
  const isGraph = words.some((word) => word === 'graphql' || word === 'gql');
  return !isGraph || SAYS_THAT_IT_READS.test(request.postData() ?? '');
}

/** The query itself, or the name of one that the server keeps. */
const SAYS_THAT_IT_READS =
  /"query"\s*:\s*"|"operationName"\s*:\s*"(?:(?:get|list|search|fetch|find|load|query)(?=[A-Z_\d"])|\w*(?:Query|Search|List)")/;
