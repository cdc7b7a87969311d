import { siteUrls } from '#shared/policy/example/services.ts';

export interface Destination {
  readonly url: string;
  readonly outcome: string;
}

/** Where a plain order such as "open example.com" or "search for red shoes" leads. */
export function namedDestination(message: string): Destination | undefined {
  const order = message.trim().replace(/[.!?]+$/, '');
  const site = /^(?:please )?(?:open|go to|visit|show me|browse to) (\S+)$/i.exec(order)?.[1] ?? order;
  const address = addressOf(site);
  if (address) return { url: address, outcome: `Open ${new URL(address).host}` };
  const words = /^(?:please )?(?:search(?: the web)?(?: for)?|google|look up) (.+)$/i.exec(order)?.[1];
  return words ? { url: searchFor(words), outcome: `Search for ${words}` } : undefined;
}

function addressOf(site: string): string | undefined {
  const isAddress = /^(?:https?:\/\/)?[^\s/.:@]+(?:\.[^\s/.:@]+)*\.\p{L}{2,}(?::\d+)?(?:[/?#]\S*)?$/iu.test(
    site,
  );
  if (!isAddress) return undefined;
  return URL.parse(/^https?:/i.test(site) ? site : `https://${site}`)?.href;
}

function searchFor(words: string): string {
  const url = new URL(siteUrls.webSearch);
  url.searchParams.set('q', words);
  return url.href;
}
