import { isOneOf, listOf, membersOf, textOf } from '#shared/checks.ts';
import type { WriteRecord } from '#shared/programs/contract.ts';
import type { ProgramRequest } from '#shared/programs/program-answer.ts';

const MAILS = /^(\/gmail\/v1\/users\/[^/]+\/)(messages|threads|drafts)\/([\w-]+)/;
const MOST_MAILS = 50;

/**
 * The requests that tell which mails the writes are about. Gmail's lists hold nothing but ids, so a program may delete or
 * send what it has never read. A draft that is to be sent is read whole.
 */
export function readsOfMailsAtStake(writes: readonly WriteRecord[]): ProgramRequest[] {
  return writes
    .flatMap(({ path, body }) => {
      const [, user = '', kind = '', item] = MAILS.exec(path) ?? [];
      if (!item || isOneOf(item, ['import', 'send'])) {
        const draft = draftToSend({ path, body });
        return draft ? [{ path: `${user}drafts/${draft}`, query: { format: 'raw' } }] : [];
      }
      const ids = item.startsWith('batch') ? listOf(membersOf(body).ids) : [item];
      return ids.map((id) => ({ path: `${user}${kind}/${id}`, query: { format: 'metadata' } }));
    })
    .slice(0, MOST_MAILS);
}

/** What a write sends: of a draft that it only names, the mail that an earlier write puts there, or that was found. */
export function sentBody(
  write: WriteRecord,
  earlier: readonly WriteRecord[],
  read: readonly unknown[],
): unknown {
  const draft = draftToSend(write);
  if (!draft) return write.body;
  const changed = earlier.findLast(({ path }) => MAILS.exec(path)?.[3] === draft);
  // The last answer is the whole mail; the program itself may have read no more than its headers.
  const found = read.map((answer) => membersOf(membersOf(answer).data)).findLast(({ id }) => id === draft);
  const { raw } = membersOf((changed ? membersOf(changed.body) : found)?.message);
  return raw ? { raw } : write.body;
}

function draftToSend({ path, body }: Pick<WriteRecord, 'path' | 'body'>): string {
  const { id, message } = membersOf(body);
  return /\/drafts\/send(?:\?|$)/.test(path) && !message ? textOf(id) : '';
}
