/*
 * The hosted account pages open already signed in through a one-time code in the address. Until the page
 * redeems it the code works for anyone, so it may reach no history, no saved tab and no AI request.
 */

export const HANDOFF_FRAGMENT_KEY = 'handoff';

/** Takes the code out of a parsed address, in place. */
export function withoutHandoffFragment(url: URL): URL {
  const pairs = new URLSearchParams(url.hash.slice(1));
  if (!pairs.has(HANDOFF_FRAGMENT_KEY)) return url;
  pairs.delete(HANDOFF_FRAGMENT_KEY);
  url.hash = String(pairs);
  return url;
}

/** Takes the code out of an address, or out of every address that a longer text mentions. */
export function withoutHandoffCredential(value: unknown): string {
  const text = String(value ?? '');
  if (!text.includes(`${HANDOFF_FRAGMENT_KEY}=`)) return text;
  const url = /\s/.test(text.trim()) ? null : URL.parse(text);
  return url ? withoutHandoffFragment(url).href : withoutMentionedCodes(text);
}

/** Takes the code out of every text of JSON data. What holds none is the very same value. */
export function withoutHandoffCredentialDeep<Value>(value: Value): Value;
export function withoutHandoffCredentialDeep(value: unknown): unknown {
  if (typeof value === 'string') return withoutHandoffCredential(value);
  return typeof value === 'object' && value !== null ? withCleanMembers(value) : value;
}

function withCleanMembers(container: object): object {
  const members = container as Record<string, unknown>;
  let copy: Record<string, unknown> | null = null;
  for (const key in members) {
    const clean = withoutHandoffCredentialDeep(members[key]);
    if (clean === members[key]) continue;
    copy ??= (Array.isArray(container) ? [...container] : { ...container }) as Record<string, unknown>;
    copy[key] = clean;
  }
  return copy ?? container;
}

/** A bracket or full stop right behind the address may go as well: better than a part of the code staying. */
function withoutMentionedCodes(text: string): string {
  return text.replace(/#[^\s"<>\\]*/g, (fragment) => {
    const pairs = fragment.slice(1).split('&');
    const kept = pairs.filter((pair) => !pair.replace(/^amp;/, '').startsWith(`${HANDOFF_FRAGMENT_KEY}=`));
    if (kept.length === pairs.length) return fragment;
    return kept.length > 0 ? `#${kept.join('&')}` : '';
  });
}
