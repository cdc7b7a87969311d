import { listOf, membersOf, textOf, type Unread, type UnreadMembers } from '#shared/checks.ts';
import type { SavedMessage } from '#shared/turns/history.ts';
import { parseSecureUrl } from '#shared/web/web-url.ts';

type Saved = Unread<readonly SavedMessage[]>;

/** A source by the number under which the user saw it. */
export interface NumberedSource {
  index: number;
  title: string;
  url: string;
}

/** The sources of the last answer that has any: "open the second one" means one of these. */
export function orderedAssistantSources(conversation: unknown): NumberedSource[] {
  for (const message of listOf(conversation as Saved)
    .map(membersOf)
    .reverse()) {
    if (message.role !== 'assistant') continue;
    const attached = attachedSources(message);
    const sources = attached.length > 0 ? attached : listedSources(textOf(message.text));
    if (sources.length > 0) return sources;
  }
  return [];
}

export function conversationSourceAt(conversation: unknown, number: unknown): NumberedSource | null {
  return orderedAssistantSources(conversation).find(({ index }) => index === Number(number)) ?? null;
}

function attachedSources(message: UnreadMembers<SavedMessage>): NumberedSource[] {
  return listOf(message.sources)
    .slice(0, 100)
    .map(membersOf)
    .flatMap(({ url, title, label }, position) => numberedSource(position + 1, url, title || label));
}

/** Numbered lines with an address. A number alone on its line belongs to the next one. */
function listedSources(text: string): NumberedSource[] {
  return [...text.matchAll(/^[^\S\n]*(\d{1,3})[.)]\s+(.+)/gm)].flatMap(([, number, item = '']) => {
    const address = item.match(ADDRESS)?.[0].replace(/[.,;:!?]+$/, '');
    return numberedSource(Number(number), address, listedTitle(item));
  });
}

const ADDRESS = /https:\/\/[^\s<>()]+/gi;

/** What stands before the dash, without marks of formatting or of a link. */
function listedTitle(item: string): string {
  const words = item.replace(ADDRESS, '').replace(/[*_`#[\]]|\(\)/g, '');
  return (words.split(/\s[-—]\s/, 1)[0] ?? '').replace(/\s+/g, ' ');
}

function numberedSource(index: number, address: unknown, title: unknown): NumberedSource[] {
  const url = parseSecureUrl(address);
  if (!url) return [];
  const shown = textOf(title).trim().slice(0, 500) || url.hostname;
  return [{ index, title: shown, url: url.href.slice(0, 2000) }];
}
