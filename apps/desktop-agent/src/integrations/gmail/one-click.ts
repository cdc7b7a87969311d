// Unsubscribes by the one-click method of RFC 8058, when the message proves on this device that its sender offers it.
import { Resolver } from 'node:dns/promises';
import { publicMcpFetch } from '#common/network/public-fetch.ts';
import { sha256 } from '#common/sha256.ts';
import { matches, textOf } from '#shared/checks.ts';
import { parseSecureUrl } from '#shared/web/web-url.ts';
import { runExternalOperation } from '../../execution/external-operation.ts';
import { GOOGLE } from '../google/addresses.ts';
import { requestGoogle } from '../google/request.ts';

/**
 * When nothing is offered, `fingerprint` is null and `targetUrl` is absent, but `destination` may
 * still name a host whose signature or headers fell short. Act on `available`, not on
 * `destination`.
 */
export interface OneClickInspection {
  readonly available: boolean;
  readonly messageId: string;
  readonly sender: string;
  readonly subject: string;
  /** The host that would be asked. */
  readonly destination: string | null;
  /** What an approval is bound to. */
  readonly fingerprint: string | null;
  readonly targetUrl?: string;
}

export interface InspectionOptions {
  readonly signal?: AbortSignal | null;
  /** Looks up the signers' keys in place of the system's DNS. */
  readonly dkimResolver?: (name: string, type: string) => Promise<string[][]>;
}

const MIB = 1024 * 1024;
const ONE_CLICK = 'List-Unsubscribe=One-Click';
/**
 * Compared with names already put in lower case, so these have to be in lower case too.
 */
const SIGNED_HEADERS = ['from', 'list-unsubscribe', 'list-unsubscribe-post'];

/**
 * Looks for a message's way to unsubscribe with one click. One that offers none is no failure. What is thrown is fit to
 * show.
 */
export async function inspectGmailOneClick(
  messageId: string,
  token: string,
  options: InspectionOptions = {},
): Promise<OneClickInspection> {
  const raw = await readRawMessage(messageId, token, options.signal);
  const { headers, headerFrom, fromFields, results } = await verifySignatures(raw, options);
  // Gives back a list rather than the first match, so that `only` can turn down a header that
  // occurs twice.
  const values = (name: string) =>
    (headers?.parsed ?? [])
      .filter(({ key }) => key === name)
      .map(({ line }) => plainHeaderText(String(line)));
  // A missing header becomes the empty text here, and a long one is cut to 300 characters, before
  // either goes into the fingerprint.
  const [sender = '', subject = ''] = ['from', 'subject'].map((name) => values(name)[0]?.slice(0, 300));

  const { getDomain } = await import('tldts');
  // Reduces `news.example.co.uk` to `example.co.uk`. With private suffixes counted, two customers
  // below `github.io` are two organisations, so one can't sign for the other.
  const organisationOf = (domain = '') => getDomain(domain, { allowPrivateDomains: true });
  // Two From fields, or one with two addresses, leave no author. That has to end in a refusal
  // below, because an unknown signing domain is null as well and would equal a null author.
  const author = fromFields === 1 && organisationOf(only(headerFrom)?.split('@').at(-1));
  const isSignedByAuthor = results.some(({ status, signingDomain, signingHeaders }) => {
    const signed = textOf(signingHeaders?.keys)
      .toLowerCase()
      .split(/\s*:\s*/);
    // A signature counts when it passes with a key that isn't marked as testing.
    const isValid = status.result === 'pass' && !status.testing;
    return (
      isValid &&
      organisationOf(signingDomain) === author &&
      SIGNED_HEADERS.every((name) => signed.includes(name))
    );
  });

  const links = [...textOf(only(values('list-unsubscribe'))).matchAll(/<([^<>]*)>/g)];
  const target = only(links.flatMap(([, link]) => publicHttpsTarget(link) ?? []));
  const isOffered = only(values('list-unsubscribe-post'))?.toLowerCase() === ONE_CLICK.toLowerCase();
  const facts = { messageId, sender, subject, destination: target?.hostname ?? null };
  if (!author || !isSignedByAuthor || !isOffered || !target)
    return { ...facts, available: false, fingerprint: null };
  const offer = { ...facts, targetUrl: target.href };
  return { ...offer, available: true, fingerprint: fingerprintOf(offer) };
}

/**
 * Takes the inspection that was approved and checks it against itself, without reading the message
 * again, before it asks the sender.
 */
export async function sendGmailOneClick(inspection: OneClickInspection) {
  const { available, targetUrl, fingerprint, messageId, sender, subject, destination } = inspection;
  if (!available || !targetUrl || !fingerprint) {
    throw new Error('The selected message has no verified one-click unsubscribe method.');
  }
  // The fingerprint doesn't cover `destination`, the host that was shown, so that is compared with
  // the address separately.
  if (publicHttpsTarget(targetUrl)?.hostname !== destination || fingerprintOf(inspection) !== fingerprint) {
    throw new Error('The unsubscribe destination changed after review.');
  }
  const headers = { 'content-type': 'application/x-www-form-urlencoded' };
  const { ok, status, body } = await publicMcpFetch(targetUrl, { method: 'POST', headers, body: ONE_CLICK });
  // The answer's text isn't needed, and cancelling it releases the connection. An error in doing
  // so must not hide a request that has already been answered.
  await body?.cancel().catch(() => {});
  if (!ok) throw new Error(`The sender rejected the one-click unsubscribe request (${status}).`);
  return { ok: true, messageId, sender, subject, destination, status } as const;
}

async function readRawMessage(id: string, token: string, signal?: AbortSignal | null): Promise<Buffer> {
  // The ID becomes part of the request's path, so slashes, dots and question marks are kept out.
  if (!matches(id, /^[\w-]+$/)) throw new Error('Gmail message ID is invalid.');
  // Base64 grows data by a third: 8 MiB of mail arrive as about 10.7 MiB, which fits the 12 MiB
  // allowed here.
  const { ok, status, data } = await requestGoogle(`${GOOGLE.gmailMessages}/${id}`, {
    token,
    signal,
    query: { format: 'raw' },
    maxBytes: 12 * MIB,
    fetchImpl: (url, request) => fetch(url, { ...request, redirect: 'manual' }),
  });
  if (!ok) throw new Error(`Gmail could not inspect the selected message (${status}).`);
  if (data.id !== id) throw new Error('Gmail returned a different message.');
  if (!matches(data.raw, /^[\w-]+={0,2}$/)) throw new Error('Gmail did not return a raw message.');
  const raw = Buffer.from(data.raw, 'base64url');
  if (raw.length > 8 * MIB) throw new Error('The Gmail message is too large to verify safely.');
  const end = raw.indexOf('\r\n\r\n');
  // Counts signatures in the headers alone, each of which may cost a key lookup. It is a function
  // so that it runs after the checks of `end` have passed.
  const signatures = () => raw.toString('latin1', 0, end).match(/^dkim-signature\s*:/gim)?.length ?? 0;
  if (end < 0 || end > 128 * 1024 || signatures() > 16) {
    throw new Error('The Gmail message headers exceed the verification limit.');
  }
  return raw;
}

async function verifySignatures(raw: Buffer, { signal, dkimResolver }: InspectionOptions) {
  const { dkimVerify } = await import('mailauth/lib/dkim/verify.js');
  const dns = new Resolver({ timeout: 3000, tries: 1 });
  const lookUp = dkimResolver ?? ((name: string) => dns.resolveTxt(name));
  // Ten seconds bound the verification as a whole, whatever the single lookups take. Once they are
  // up no new lookup begins, and those still open on `dns` are cancelled at the end.
  return runExternalOperation({ signal, timeoutMs: 10_000 }, (limit) =>
    dkimVerify(raw, {
      strict: true,
      minBitLength: 2048,
      async resolver(name, type) {
        limit.throwIfAborted();
        return lookUp(name, type);
      },
    }),
  ).finally(() => dns.cancel());
}

/**
 * Joins folded lines: `Subject: Hi`, a line break and ` there` become `Hi there`.
 */
function plainHeaderText(line: string): string {
  return line
    .slice(line.indexOf(':') + 1)
    .replace(/[\s\p{Cc}]+/gu, ' ')
    .trim();
}

/**
 * An explicit `:443` still passes, because a URL drops the default port of its scheme. Another
 * port, or a host without a dot such as `localhost`, doesn't.
 */
function publicHttpsTarget(link: unknown): URL | null {
  const url = parseSecureUrl(link);
  return url && !url.port && url.hostname.includes('.') ? url : null;
}

/**
 * The hash is taken over JSON text, so the order of the keys is part of it. Inspecting and sending
 * both come through here and therefore agree.
 */
function fingerprintOf({
  messageId,
  sender,
  subject,
  targetUrl: url,
}: Omit<OneClickInspection, 'available' | 'fingerprint'>) {
  return sha256(JSON.stringify({ messageId, sender, subject, url, post: ONE_CLICK }));
}

const only = <Item>(items: readonly Item[]) => (items.length === 1 ? items[0] : undefined);
