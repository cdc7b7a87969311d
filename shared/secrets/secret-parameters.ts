// What counts as a secret in a web address.
import { isRecord, type JsonRecord } from '../checks.ts';
import { parseJson, withTextsOf } from '../parse-json.ts';
import { isAuthorizationAddress } from './authorization-address.ts';
import { TOKEN_PARAMETER } from './secret-names.ts';
import { secretsInMessage } from './typed-secrets.ts';

/** Parameters with whose value anybody is signed in, or can choose a new password. */
const SIGN_IN_TOKENS = [
  'accesstoken',
  'idtoken',
  'refreshtoken',
  'resettoken',
  'passwordresettoken',
  'password',
];
/**
 * Names of parameters with a secret. The address of a page that somebody shared may have one of these too,
 * and leads nowhere without it.
 */
const SECRETS = [
  ...[
    ...SIGN_IN_TOKENS,
    'apikey',
    'auth',
    'code',
    'clientsecret',
    'otp',
    'passcode',
    'passwd',
    'pwd',
    'pin',
    'secret',
  ],
  ...['session', 'sessionid', 'sig', 'signature', 'xamzsignature', 'xgoogsignature'],
];
const TOKEN = new RegExp(`${TOKEN_PARAMETER}$`);
/** A parameter with its value, also within the text of a record. */
const PAIR = /([?&#])([^?&#=\s"\\]+)=([^&#\s"\\]+)/g;

/**
 * What needs no secret in spite of its name, and leads to another page without it: "code=DE", "code=CS101", "session=12",
 * "session=opening-2026"
 */
const PLAIN = new Map([
  ['code', /^[A-Z]{2}$|^[A-Z]{2,5}-?\d{3}$/],
  ['session', /^\d{1,5}$|^[a-z]{2,12}(?:-(?:[a-z]{1,12}|\d{1,4})){0,5}$/i],
]);

const isSecretName = (name: string) => SECRETS.includes(name) || TOKEN.test(name);
const plainName = (name: string) => name.toLowerCase().replace(/[-_]/g, '');

/** Takes the secrets out of the query and the fragment. `toReturn` leaves what it takes to open the page again. */
export function removeSecretParameters(url: URL, { toReturn = false } = {}): void {
  const isSecret = (key: string) => {
    const name = plainName(key);
    return toReturn ? SIGN_IN_TOKENS.includes(name) : isSecretName(name);
  };
  for (const [key, value] of [...url.searchParams])
    if (isSecret(key) && !PLAIN.get(plainName(key))?.test(value)) url.searchParams.delete(key);
  if (url.hash) url.hash = withoutSecretPairs(url.hash.slice(1), isSecret);
}

/** An address without its secrets; the empty text for what is no address. */
export function withoutSecretParameters(address: string): string {
  const url = URL.parse(address);
  if (url) removeSecretParameters(url);
  return url?.href ?? '';
}

/**
 * A fragment without the pairs that hold secrets. It may be a list of pairs, or a path with such a list
 * behind it. A bare word is only a place on the page.
 */
function withoutSecretPairs(fragment: string, isSecret: (key: string) => boolean): string {
  const holdsSecret = (pair: string) =>
    pair.includes('=') && [...new URLSearchParams(pair).keys()].some(isSecret);
  const [, path = '', list = ''] = /^([^?=]*\?)?(.*)$/s.exec(fragment) ?? [];
  const pairs = list.split('&');
  const kept = pairs.filter((pair) => !holdsSecret(pair));
  if (kept.length === pairs.length) return fragment;
  return kept.length > 0 ? `${path}${kept.join('&')}` : path.slice(0, -1);
}

/**
 * A copy of any data with something else in place of each secret in an address. All else stays to the letter, as a signed
 * address must.
 */
export function replaceAddressSecrets<Value>(value: Value, standIn: (secret: string) => string): Value {
  const replace = (text: string) =>
    text.replace(PAIR, (pair, sign, name, secret) =>
      isSecretName(plainName(name)) ? `${sign}${name}=${standIn(secret)}` : pair,
    );
  const change = (member: unknown): unknown =>
    typeof member === 'string' ? replace(member) : mapMembers(member, change);
  return change(value) as Value;
}

/** Where the text of a page says which page it is, or where a link leads. */
const OF_PAGE = /^(- Page URL: |### Page\n|[ \t]*- \/url: "?)([^\s"]+)/gim;
/** Stands in a told address for what was taken out. */
const STAND_IN = /([?&])hidden-secret=\d+(&?)/g;
/** Signs that show an address within another one, which would hand that its secrets. */
const WITHIN_ADDRESS = /[/?=&#%@\\]/;
const GOES_ON = /^(?:[\w&=%/+#?~-]|[.:]\w)/;

/** Facts without the secrets in their addresses. */
export function withoutAddressSecrets<Facts>(facts: Facts): Facts {
  return mapAddresses(facts, (_address, { href }) => href) as Facts;
}

/**
 * Facts for somebody who answers with one of their addresses. Each has a stand-in of its own for its secrets, by which
 * `restore` puts the one that was meant into the answer.
 */
export function hideAddressSecrets<Facts>(facts: Facts) {
  const toldAs = new Map<string, string>();
  const meant = new Map<string, string>();

  function tell(address: string, url: URL): string {
    const known = toldAs.get(address);
    if (known) return known;
    url.search += `${url.search ? '&' : '?'}hidden-secret=${toldAs.size + 1}`;
    toldAs.set(address, url.href);
    meant.set(url.href, address);
    return url.href;
  }
  function restore(answer: unknown): unknown {
    if (meant.size === 0) return answer;
    if (typeof answer !== 'string') return mapMembers(answer, restore);
    if (!answer.includes('hidden-secret=')) return answer;
    const members = recordIn(answer);
    if (members) return withTextsOf(restore(members), answer);
    return meant.get(answer) ?? answer.replace(/\S+/g, inSentence);
  }
  /** A word, or a link with its name. An address that was told otherwise goes without its secrets. */
  function inSentence(word: string): string {
    const [name = ''] = /^\[\S*?\](?=\()/.exec(word) ?? [];
    const whole = [name, word.slice(name.length)].map(withMeantAddress).join('');
    return whole.replace(STAND_IN, (_whole, sign, more) => (more ? sign : ''));
  }
  function withMeantAddress(text: string): string {
    const start = text.search(/https?:/i);
    if (start < 0 || WITHIN_ADDRESS.test(text.slice(0, start))) return text;
    for (const [told, address] of meant) {
      const rest = text.slice(start + told.length);
      if (text.startsWith(told, start) && !GOES_ON.test(rest)) return text.slice(0, start) + address + rest;
    }
    return text;
  }
  return { facts: mapAddresses(facts, tell) as Facts, restore };
}

/**
 * Takes the secrets out of an address, also what was searched for, as "my password is …": the history needs
 * that to search again, a model doesn't.
 */
function leaveOutSecrets(url: URL): void {
  if (isAuthorizationAddress(url.href)) url.search = '';
  removeSecretParameters(url);
  for (const [key, value] of [...url.searchParams])
    if (value.includes(' ') && secretsInMessage(value).length > 0) url.searchParams.delete(key);
}

/** Changes the addresses that have secrets. `tell` gets each as it was, and what is left of it. */
function mapAddresses(value: unknown, tell: (address: string, left: URL) => string): unknown {
  if (typeof value !== 'string') return mapMembers(value, (member) => mapAddresses(member, tell));
  const members = recordIn(value);
  if (members) return withTextsOf(mapAddresses(members, tell), value);
  return toldAddress(value).replace(OF_PAGE, (_line, lead, address) => `${lead}${toldLink(address)}`);

  /**
   * A link as it is told to a model. Most leave out the site. Whoever follows one presses it, and needs no
   * stand-in.
   */
  function toldLink(address: string): string {
    const url = /^https?:/i.test(address) ? null : URL.parse(address, 'https://site.invalid');
    if (!url) return toldAddress(address);
    const { href } = url;
    leaveOutSecrets(url);
    return url.href === href ? address : address.replace(/[?#].*/, '') + url.search + url.hash;
  }

  function toldAddress(text: string): string {
    const url = /^https?:\/\/\S+$/i.test(text) ? URL.parse(text) : null;
    if (!url) return text;
    const { href } = url;
    leaveOutSecrets(url);
    Object.assign(url, { username: '', password: '' });
    return url.href === href ? text : tell(text, url);
  }
}

/** The record in a text, if it is one. What a step is to do travels so. */
function recordIn(text: string): JsonRecord | null {
  const value = text.startsWith('{') && text.includes('://') ? parseJson(text) : null;
  return isRecord(value) ? value : null;
}

export function mapMembers(value: unknown, change: (member: unknown) => unknown): unknown {
  if (Array.isArray(value)) return value.map(change);
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, change(member)]));
}
