// The pages that a browser is sent back to after a sign-in. The host reads the outcome from their header alone.
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';

import { BRAND_NAME, renderBrandTemplate } from '#shared/brand-config.ts';
import { errorCode } from '#shared/coded-error.ts';
import { escapeHtml } from '#shared/text/html-text.ts';
import type { RouteHandler, RouteReply } from '../../runtime/route.ts';
import { queryOf } from '../../runtime/route-target.ts';
import type { ProviderToolClient } from '../types.ts';

export const PROVIDER_CALLBACK_PATH = '/api/connections/provider/callback';

export type ConnectionCallbackState = keyof typeof GOOGLE_PAGES;

const RETURN = `Return to ${BRAND_NAME}`;

const GOOGLE_PAGES = {
  connected: {
    status: 200,
    title: 'Google connected',
    description: `Your selected Google permissions are ready to use in ${BRAND_NAME}.`,
    nextStep: `Continue in ${BRAND_NAME}`,
  },
  cancelled: {
    status: 200,
    title: 'Connection cancelled',
    description: 'No new permissions were added. Your existing access is unchanged.',
    nextStep: RETURN,
  },
  expired: {
    status: 400,
    title: 'Sign-in request expired',
    description: `This sign-in request expired. ${RETURN} and authorize again to continue. Your existing permissions are unchanged.`,
    nextStep: RETURN,
  },
  return: {
    status: 200,
    title: RETURN,
    description: `This tab has already returned from Google. Check Connections in ${BRAND_NAME} for your current access. Refreshing this page won’t add or remove permissions.`,
    nextStep: RETURN,
  },
  error: {
    status: 400,
    title: 'Couldn’t connect Google',
    description: 'Authorization didn’t complete. Start a new connection from the app to try again.',
    nextStep: RETURN,
  },
} as const satisfies Record<string, Page>;

const PROVIDER_PAGES = {
  connected: { status: 200, title: 'Connection complete', description: `${RETURN} and continue your task.` },
  cancelled: { status: 200, title: 'Connection cancelled', description: 'The app was not connected.' },
  error: { status: 400, title: 'Connection expired', description: `${RETURN} and try the task again.` },
} as const satisfies Record<string, Page>;

interface Page {
  readonly status: number;
  readonly title: string;
  readonly description: string;
  readonly nextStep?: string;
}

const ICONS: Partial<Record<ConnectionCallbackState, string>> = {
  connected: 'm5 13 4.5 4.5L19 7',
  cancelled: 'm6 6 12 12M18 6 6 18',
};
const EXCLAMATION_MARK = 'M12 5v9m0 4.5v.5';

/** Takes the code out of the address bar and the history, so that a reload cannot send it again. */
const SCRIPT = "try{history.replaceState(null,'',location.pathname)}catch{}";

/** Finishes the sign-in of an MCP connection. The one route here that a web browser reaches. */
export function createProviderConnectionRouteHandler(
  client: Pick<ProviderToolClient, 'finishProviderAuthorization'>,
): RouteHandler {
  return async (request, reply) => {
    if (request.method !== 'GET' || request.url.split('?', 1)[0] !== PROVIDER_CALLBACK_PATH) return false;
    const query = queryOf(request);
    const state = await client
      .finishProviderAuthorization({
        code: query.get('code'),
        state: query.get('state'),
        issuer: query.get('iss'),
      })
      .then(
        () => 'connected' as const,
        // So a provider answers for whoever has said no there.
        () => (query.get('error') === 'access_denied' ? ('cancelled' as const) : ('error' as const)),
      );
    send(reply, state, PROVIDER_PAGES[state], PROVIDER_PAGES[state].title);
    return true;
  };
}

/** The page after a sign-in at Google. */
export function sendConnectionCallbackPage(reply: RouteReply, state: ConnectionCallbackState): void {
  if (!Object.hasOwn(GOOGLE_PAGES, state)) throw new TypeError('Unknown connection callback state.');
  send(reply, state, GOOGLE_PAGES[state], `${GOOGLE_PAGES[state].title} · ${BRAND_NAME}`);
}

export function sendConnectionCallbackResult(
  reply: RouteReply,
  { ok, cancelled }: { readonly ok?: boolean; readonly cancelled?: boolean },
): void {
  sendConnectionCallbackPage(reply, ok ? 'connected' : cancelled ? 'cancelled' : 'error');
}

export function sendConnectionCallbackError(reply: RouteReply, error: unknown): void {
  sendConnectionCallbackPage(
    reply,
    errorCode(error) === 'GOOGLE_AUTHORIZATION_RESTART_REQUIRED' ? 'expired' : 'error',
  );
}

function send(
  reply: RouteReply,
  state: ConnectionCallbackState,
  { status, title, description, nextStep }: Page,
  documentTitle: string,
): void {
  const { style, mark } = loadAssets();
  const footer = nextStep
    ? `<footer><strong>${escapeHtml(nextStep)}</strong><p>You can close this tab and return to the app.</p></footer>`
    : '';
  const policy = [
    "default-src 'none'",
    `style-src ${hashSource(style)}`,
    `script-src ${hashSource(SCRIPT)}`,
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'none'",
  ];
  reply.code(status).headers({
    'content-type': 'text/html; charset=utf-8',
    'cache-control': 'no-store',
    'referrer-policy': 'no-referrer',
    'x-content-type-options': 'nosniff',
    'x-orvan-connection-state': state,
    'content-security-policy': policy.join('; '),
  });
  reply.send(`<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${escapeHtml(documentTitle)}</title>
<style>${style}</style>
</head>
<body>
<main>
<header class="callback-brand">${mark}${escapeHtml(BRAND_NAME)}</header>
<section class="callback-panel" data-state="${state}" aria-labelledby="callback-title">
<div class="callback-icon" aria-hidden="true"><svg viewBox="0 0 24 24"><path d="${ICONS[state] ?? EXCLAMATION_MARK}"/></svg></div>
<h1 id="callback-title">${escapeHtml(title)}</h1>
<p>${escapeHtml(description)}</p>
${footer}
</section>
</main>
<script>${SCRIPT}</script>
</body>
</html>`);
}

let assets: { readonly style: string; readonly mark: string } | undefined;

function loadAssets() {
  // A browser hashes the style with its line ends made alike.
  const read = (file: string) =>
    readFileSync(join(import.meta.dirname, '../../../renderer/public', file), 'utf8')
      .replaceAll('\r\n', '\n')
      .trim();
  assets ??= {
    style: `${read('styles/tokens.css')}\n${read('styles/connection-callback.css')}`,
    mark: renderBrandTemplate(read('brand-mark.svg')),
  };
  return assets;
}

function hashSource(text: string): string {
  return `'sha256-${createHash('sha256').update(text).digest('base64')}'`;
}
