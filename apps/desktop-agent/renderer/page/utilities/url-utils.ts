import { MASK, maskMessage, maskSearch } from '#shared/secrets/typed-secrets.ts';
import { parseWebUrl, plainHostname } from '#shared/web/web-url.ts';
import { withoutCredentials } from './typed-login.ts';
import {
  sortTypedText,
  visibleText,
  withEncodedBlanks,
  withoutLocalAddresses,
  withoutMarks,
} from './typed-text.ts';

const CHATGPT_QUESTION = 'https://chatgpt.com/?q=';
const WEB_SEARCH = 'https://www.google.com/search?q=';
const SCHEME = /^[a-z][a-z0-9+.-]*:/i;

export function browserDisplayDomain(value: unknown): string {
  const text = visibleText(value);
  if (text === '' || text === 'about:blank') return 'Enter a website';
  const url = URL.parse(text);
  const filename = url?.protocol === 'file:' && decoded(url.pathname.split('/').at(-1) ?? '');
  return filename || (url && plainHostname(url)) || 'Browser';
}

export function normalizedHttpUrl(value: unknown): string {
  return parseWebUrl(visibleText(value))?.href ?? '';
}

/** The address of a secure page, typed with or without its scheme. */
export function normalizedHttpsPageUrl(value: unknown): string {
  const text = visibleText(value);
  if (text === '') return '';
  const url = URL.parse(SCHEME.test(text) ? text : `https://${text}`);
  if (url?.protocol !== 'https:') return '';
  return /[.:]/.test(url.hostname) || url.hostname === 'localhost' ? url.href : '';
}

/**
 * The address to open when the typed text is one, else the empty text. A user name and password in it are
 * dropped: they must reach neither a search nor the history.
 */
export function directBrowserUrl(value: unknown): string {
  const sorted = sortTypedText(value);
  return sorted.kind === 'page' ? sorted.url : '';
}

/** The address to open when the text in the address box is one, else the empty text. */
export function typedBrowserUrl(value: unknown): string {
  const sorted = sortTypedText(value, { isAddressBox: true });
  return sorted.kind === 'page' ? sorted.url : '';
}

/** The name and password in a typed address, and the only site that they are for. */
export function typedSignIn(
  value: unknown,
): { readonly origin: string; readonly username: string; readonly password: string } | null {
  const text = withEncodedBlanks(withoutMarks(visibleText(value)));
  const site = parseWebUrl(directBrowserUrl(text));
  const login = /^(?:https?:\/\/)?([^\s/?#@:]+):(.*)@[^\s@]+$/is.exec(text);
  if (!site || !login || withoutCredentials(text) === text) return null;
  const [username = '', password = ''] = login.slice(1).map(decoded);
  return { origin: site.origin, username, password };
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** What typed text opens: an address, or a web search for it. Of what no tab shows, the host says so. */
export function normalizeBrowserUrl(value: unknown): string {
  const text = visibleText(value);
  if (text === '' || text === 'about:blank') return 'about:blank';
  const sorted = sortTypedText(text, { isAddressBox: true });
  if (sorted.kind === 'page') return sorted.url;
  return sorted.kind === 'private' ? sorted.text : webSearchUrl(text);
}

/** Whether a search engine may get what was typed. Files and addresses are none of its business. */
export function maySearchFor(typed: string): boolean {
  return typed !== 'about:blank' && sortTypedText(typed, { isAddressBox: true }).kind !== 'private';
}

export function webSearchUrl(text: string): string {
  return WEB_SEARCH + encodeURIComponent(searchedWords(text));
}

export function chatGptQuestionUrl(text: string): string {
  return CHATGPT_QUESTION + encodeURIComponent(withoutSecrets(text));
}

/** What a search engine gets of a typed text. "Dishwasher code 4015" is no secret there, but what is looked for. */
export const searchedWords = (text: string): string => withoutSecrets(text, maskSearch);

/** What of a typed text others may learn, with single blanks, as a row shows it. */
export function withoutSecrets(text: string, mask = maskMessage): string {
  const told = mask(withoutCredentials(text)).replaceAll(MASK, '');
  // Whoever searches for nothing but an address wants just that.
  return (withoutLocalAddresses(told).trim() || told).replace(/\s+/g, ' ');
}

/** Whether it opens a secure page only because most sites have one. */
export function guessesScheme(value: unknown): boolean {
  const sorted = sortTypedText(value, { isAddressBox: true });
  return sorted.kind === 'page' && sorted.schemeIsGuessed === true;
}

/** The address with its scheme, for a field that wants a whole one: most people leave that out. */
export function withScheme(address: string): string {
  return address.trim() === '' || address.includes('://') ? address : `https://${address.trim()}`;
}
