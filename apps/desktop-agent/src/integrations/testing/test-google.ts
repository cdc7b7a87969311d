// Google on the test's internet: an emulator that nobody here wrote, behind a gate for what it would let pass.
import { once } from 'node:events';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { type AddressInfo, createServer } from 'node:net';
import { text } from 'node:stream/consumers';
import { createEmulator, type EmulatorOptions } from 'emulate';
import { onTestFinished } from 'vitest';

import { type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { errorCode } from '#shared/coded-error.ts';
import { sendJsonReply, type TestInternet } from '../../providers/testing/test-internet.ts';

export const ADA = 'ada@example.com';
export const BOB = 'bob@example.com';
export const GOOGLE_CLIENT = {
  ORVAN_GOOGLE_WORKSPACE_OAUTH_CLIENT_ID: 'test-client',
  ORVAN_GOOGLE_WORKSPACE_OAUTH_CLIENT_SECRET: 'test-secret',
};

const EVENTS = '/calendar/v3/calendars/primary/events';
/** One of these scopes must be granted for a request that begins so. */
const SCOPES: readonly (readonly [string, RegExp])[] = [
  [`GET ${EVENTS}`, /auth\/calendar/],
  [`POST ${EVENTS}`, /auth\/calendar(?:\.events)?(?: |$)/],
  ['POST /gmail/', /gmail\.(?:send|compose|modify)/],
  ['PUT /gmail/', /gmail\.(?:compose|modify)/],
  ['GET /gmail/', /gmail\.(?:readonly|modify)/],
  ['GET /drive/', /auth\/drive/],
  ['GET /v4/', /spreadsheets/],
];

interface Answer {
  readonly status: number;
  readonly body: JsonRecord | string;
}

/** Gives the answer in Google's place; `work` is what Google would have done. Null loses the reply. */
type Trouble = (work: () => Promise<Answer>) => Promise<Answer | null> | Answer | null;

export async function serveGoogle(internet: TestInternet, seed: JsonRecord = {}) {
  const { emulator, port } = await startEmulator({
    service: 'google',
    baseUrl: 'https://accounts.google.com',
    seed: {
      google: {
        users: [{ email: ADA }, { email: BOB }],
        oauth_clients: [{ client_id: 'test-client', client_secret: 'test-secret', redirect_uris: [] }],
        ...seed,
      },
    },
  });
  onTestFinished(() => emulator.close());
  const scopeOfToken = new Map<string, string>();
  /** The emulator names every event itself. */
  const ownIds = new Map<unknown, unknown>();
  const troubles: { request: string; trouble: Trouble }[] = [];
  /** The bodies that were posted to the APIs and reached them. */
  const posted: JsonRecord[] = [];

  async function emulate(path: string, request: RequestInit): Promise<Answer> {
    const response = await fetch(`http://127.0.0.1:${port}${path}`, request);
    const isJson = response.headers.get('content-type')?.includes('json');
    return { status: response.status, body: isJson ? await response.json() : await response.text() };
  }

  async function answer(
    { method, url = '', headers: given }: IncomingMessage,
    body: string,
  ): Promise<Answer> {
    const headers = {
      authorization: textOf(given.authorization),
      'content-type': textOf(given['content-type']),
    };
    const request = { method, headers, body: body || undefined };
    if (url === '/revoke') return emulate('/oauth2/revoke', request);
    if (url === '/token') {
      const tokens = await emulate('/oauth2/token', request);
      const { access_token, scope } = membersOf(tokens.body);
      scopeOfToken.set(`Bearer ${access_token}`, textOf(scope));
      return tokens;
    }
    const scope = scopeOfToken.get(headers.authorization);
    if (!scope) return failure(401, 'Invalid Credentials');
    if (!SCOPES.some(([start, needed]) => `${method} ${url}`.startsWith(start) && needed.test(scope))) {
      return failure(403, 'Request had insufficient authentication scopes.');
    }
    if (body) posted.push(JSON.parse(body));
    return url.startsWith(EVENTS) ? answerCalendar(url, request) : emulate(url, request);
  }

  async function answerCalendar(url: string, request: RequestInit): Promise<Answer> {
    const named = (event: unknown) => ({
      ...membersOf(event),
      id: ownIds.get(membersOf(event).id) ?? membersOf(event).id,
    });
    if (request.body) {
      const { id } = JSON.parse(String(request.body));
      if ([...ownIds.values()].includes(id)) return failure(409, 'The requested identifier already exists.');
      const { status, body } = await emulate(url, request);
      ownIds.set(membersOf(body).id, id);
      return { status, body: named(body) };
    }
    const [, wanted] = /events\/(\w+)/.exec(url) ?? [];
    const page = membersOf((await emulate(wanted ? EVENTS : url, request)).body);
    const items = listOf(page.items).map(named);
    const body = wanted ? items.find(({ id }) => id === wanted) : { ...page, items };
    return body ? { status: 200, body } : failure(404, 'Not Found');
  }

  async function site(request: IncomingMessage, response: ServerResponse) {
    const body = await text(request);
    const laid = troubles.findIndex((one) => `${request.method} ${request.url}`.startsWith(one.request));
    const work = () => answer(request, body);
    const given = await (laid < 0 ? work() : troubles.splice(laid, 1)[0]?.trouble(work));
    if (!given) response.destroy();
    else if (typeof given.body === 'string') response.writeHead(given.status).end(given.body);
    else sendJsonReply(response, given.body, given.status);
  }
  for (const host of ['oauth2', 'www', 'gmail', 'sheets']) internet.serve(`${host}.googleapis.com`, site);

  return {
    posted,
    /** Plays the user on Google's consent screen, and gives the address that the browser is sent back to. */
    async consent(authorizationUrl: unknown, changes: Readonly<Record<string, string>> = {}): Promise<URL> {
      const asked = Object.fromEntries(new URL(textOf(authorizationUrl)).searchParams);
      const body = new URLSearchParams({ ...asked, email: ADA, ...changes });
      const address = `http://127.0.0.1:${port}/o/oauth2/v2/auth/callback`;
      const { headers } = await fetch(address, { method: 'POST', body, redirect: 'manual' });
      return new URL(textOf(headers.get('location')));
    },
    /** Meets the next request that begins so, such as `POST /token`. */
    interfere: (request: string, trouble: Trouble) => void troubles.push({ request, trouble }),
    expireAccessTokens: () => scopeOfToken.clear(),
    /** Asks the emulator itself, as the user who signed in last. */
    async ask(path: string, json?: object): Promise<JsonRecord> {
      const headers = {
        authorization: textOf([...scopeOfToken.keys()].at(-1)),
        'content-type': 'application/json',
      };
      return membersOf(
        (await emulate(path, { method: json ? 'POST' : 'GET', headers, body: JSON.stringify(json) })).body,
      );
    },
  };
}

export const failure = (status: number, message: string): Answer => ({
  status,
  body: { error: { message } },
});

export const loseReply: Trouble = (work) => work().then(() => null);

/** It doesn't tell which port it has, so it must be given one. */
async function startEmulator(options: Omit<EmulatorOptions, 'port'>) {
  for (;;) {
    const port = await freePort();
    try {
      return { port, emulator: await createEmulator({ ...options, port }) };
    } catch (error) {
      // Another test was quicker.
      if (errorCode(error) !== 'EADDRINUSE') throw error;
    }
  }
}

async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  await once(server.close(), 'close');
  return port;
}
