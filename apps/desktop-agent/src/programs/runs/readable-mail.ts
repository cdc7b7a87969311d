import type { Address } from 'postal-mime';

import { isRecord, type JsonRecord, membersOf } from '#shared/checks.ts';

/** What a write sends to Gmail, with an encoded mail in it as its reader will see it. */
export async function readableMail(body: unknown): Promise<unknown> {
  if (!isRecord(body)) return body;
  const { raw, message, ...others } = membersOf(body);
  if (isRecord(message)) return { ...body, message: await readableMail(message) };
  if (typeof raw !== 'string') return body;
  const { default: PostalMime } = await import('postal-mime');
  const mail = await PostalMime.parse(Buffer.from(raw, 'base64url'));
  if (mail.headers.length === 0) return body;
  const { from, replyTo, to, cc, bcc, subject, text, html, attachments } = mail;
  const shown: JsonRecord = {
    from: from && people([from]),
    replyTo: people(replyTo),
    to: people(to),
    cc: people(cc),
    bcc: people(bcc),
    subject,
    text: text?.trim(),
    html: html?.trim(),
    attachments: attachments.length > 0 ? attachments.map(({ filename }) => filename ?? '') : undefined,
  };
  return { ...shown, ...others };
}

const people = (addresses: readonly Address[] | undefined) =>
  addresses
    ?.flatMap((one) => one.group ?? [one])
    .map(({ name, address }) => (name ? `${name} <${address}>` : address));
