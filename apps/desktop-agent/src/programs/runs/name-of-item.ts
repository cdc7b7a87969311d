import { listOf, membersOf, textOf, type UnreadMembers } from '#shared/checks.ts';

/** As the providers describe events, files, issues and mails. */
interface Item {
  readonly id: string;
  readonly key: string;
  readonly summary: string;
  readonly name: string;
  readonly title: string;
  readonly fields: { readonly summary: string };
  readonly payload: { readonly headers: readonly { readonly name: string; readonly value: string }[] };
  readonly start: { readonly dateTime: string; readonly date: string };
}

/**
 * What a request changes or deletes, as the person knows it. Its path tells only an id, but the program has mostly read
 * the item before.
 */
export function nameOfItem(path: string, read: readonly unknown[]): string | undefined {
  const ids = path.split('?', 1)[0]!.split('/');
  const names = new Map<string, string>();
  function look(value: unknown): void {
    if (typeof value !== 'object' || value === null) return;
    const item: UnreadMembers<Item> = membersOf(value);
    const name = nameOf(item);
    if (name) for (const id of [item.id, item.key]) names.set(String(id), name);
    Object.values(value).forEach(look);
  }
  read.forEach(look);
  return ids.map((id) => names.get(id)).findLast(Boolean);
}

function nameOf({ summary, name, title, fields, payload, start }: UnreadMembers<Item>): string {
  const headers = listOf(membersOf(payload).headers).map(membersOf);
  const subject = headers.find((header) => textOf(header.name).toLowerCase() === 'subject')?.value;
  const called = [summary, name, title, membersOf(fields).summary, subject].map(textOf).find(Boolean);
  const { dateTime, date } = membersOf(start);
  return called ? [called, textOf(dateTime || date)].filter(Boolean).join(', ') : '';
}
