import { Readable } from 'node:stream';

import { withoutAbsent } from '#shared/checks.ts';
import type { Reply } from './route.ts';

export function accept<Fields extends object>(fields?: Fields): Reply<Fields> {
  return { status: 200, body: { ok: true, ...fields } };
}

/** A page for a person's browser. Both texts are written here and contain nothing that was sent. */
export function showPage(status: number, title: string, text: string): Reply {
  const page = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="color-scheme" content="light dark">
<title>${title}</title>
<body style="margin: 30vh auto; max-width: 26rem; font: 1rem/1.5 system-ui, sans-serif; text-align: center">
<h1 style="font-size: 1.5rem">${title}</h1>
<p>${text}</p>
`;
  return {
    status,
    headers: { 'content-type': 'text/html; charset=utf-8' },
    stream: Readable.from([page]),
  };
}

export interface Refusal {
  readonly status: number;
  readonly code: string;
  readonly message: string;
  readonly retryAfterSeconds?: number;
}

export function refuse({ status, code, message, retryAfterSeconds }: Refusal): Reply<never> {
  return {
    status,
    headers: retryAfterHeader(retryAfterSeconds),
    body: withoutAbsent({ ok: false, error: message, code, retryAfterSeconds }),
  };
}

export function retryAfterHeader(seconds: number | undefined): Record<string, string> {
  return seconds === undefined ? {} : { 'retry-after': String(Math.ceil(seconds)) };
}

export function refuseRequest(message: string): Reply<never> {
  return refuse({ status: 400, code: 'AUTH_REQUEST_INVALID', message });
}
