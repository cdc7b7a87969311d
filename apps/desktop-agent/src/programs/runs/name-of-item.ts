import { listOf, membersOf, textOf, type UnreadMembers } from '#shared/checks.ts';
import type { WriteRecord } from '#shared/programs/contract.ts';
import { ownTime } from '../../turns/approvals/shown-arguments.ts';

/** As the providers describe events, files, issues and mails. */
interface Item {
  readonly id: string;
  readonly key: string;
  readonly summary: string;
  readonly name: string;
  readonly title: string;
  readonly fields: { readonly summary: string };
  readonly payload: { readonly headers: readonly { readonly name: string; readonly value: string }[] };
  /** The mail of a draft. */
  readonly message: Pick<Item, 'payload'>;
  /** The mails of a conversation. */
  readonly messages: readonly Pick<Item, 'payload'>[];
  readonly start: { readonly dateTime: string; readonly date: string };
}

/**
 * What a request changes or deletes, as the person knows it, each on a line of its own. The request tells only ids, but
 * the items were mostly read before.
 */
export function nameOfItem(
  { path, body }: Pick<WriteRecord, 'path' | 'body'>,
  read: readonly unknown[],
): string {
  const names = new Map<unknown, string>();
  function look(value: unknown): void {
    if (typeof value !== 'object' || value === null) return;
    const item: UnreadMembers<Item> = membersOf(value);
    const name = nameOf(item);
    if (name) for (const id of [item.id, item.key]) names.set(String(id), name);
    Object.values(value).forEach(look);
  }
  read.forEach(look);
  const inPath = path.split('?', 1)[0]!.split('/');
  const ids = listOf(membersOf(body).ids);
  const listed = ids.flatMap((id) => names.get(String(id)) ?? []);
  const others = listed.length > 0 && ids.length - listed.length;
  return [inPath.map((id) => names.get(id)).findLast(Boolean), ...listed, others && `and ${others} more`]
    .filter(Boolean)
    .join('\n');
}

function nameOf(item: UnreadMembers<Item>): string {
  const { summary, name, title, fields, start } = item;
  const mail = [item, item.message, listOf(item.messages)[0]].map(membersOf).find(({ payload }) => payload);
  const headers = listOf(membersOf(mail?.payload).headers).map(membersOf);
  const header = (wanted: string) =>
    textOf(headers.find((one) => textOf(one.name).toLowerCase() === wanted)?.value);
  const subject = header('subject') || (mail && '(no subject)');
  const called = [summary, name, title, membersOf(fields).summary, subject].map(textOf).find(Boolean);
  const { dateTime, date } = membersOf(start);
  return called ? [called, header('from'), ownTime(textOf(dateTime || date))].filter(Boolean).join(', ') : '';
}
