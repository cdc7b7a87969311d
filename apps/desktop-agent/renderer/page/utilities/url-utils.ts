import { localPageUrl } from '#shared/web/page-context-url.ts';
import { hasUserInfo, namesLocalFile, parseWebUrl, plainHostname } from '#shared/web/web-url.ts';

const CHATGPT_QUESTION = 'https://chatgpt.com/?q=';
const WEB_SEARCH = 'https://www.google.com/search?q=';

/** Nobody can prove to own a name that only the local network knows, so what has one mostly has no secure page. */
const LOCAL_HOST =
  /^(?:(?:[a-z0-9_-]+\.)*localhost|\d{1,3}(?:\.\d{1,3}){3}|127(?:\.\d{1,3}){1,2}|(?:[\p{L}\p{M}\p{N}_-]+\.)+(?:local|lan|home|internal|home\.arpa))\.?$/iu;
/**
 * In any script, and perhaps with the dot that ends a whole name. Only the machines of a domain may have an underscore,
 * so "my_list.append" is none.
 */
const DOMAIN = /^(?:[\p{L}\p{M}\p{N}_-]+\.)*[\p{L}\p{M}\p{N}-]+\.(?:[\p{L}\p{M}]{2,}|xn--[a-z0-9-]+)\.?$/iu;
/** "router/", "nas:5000/photos", "[::1]:3000": a box at home, and none of a search engine's business. */
const OWN_MACHINE =
  /^(?:(?=[^\s/:]*\p{L})[\p{L}\p{N}_-]+(?::\d{2,5}(?=[/?#\\]|$)|\/$)|\[[\da-f:.]+\](?=[:/?#]|$))/iu;
/** "nas/photos/a.jpg": a file there, or one of a program that somebody writes about. */
const FILE_ON_OWN_MACHINE =
  /^(?=[^\s/]*\p{L})[\p{L}\p{N}-]+(?:\/[^\s/?#]+)+\/[^\s/?#]+\.[a-z\d]{2,5}(?=[?#]|$)\S*$/iu;
/**
 * What precedes the first blank can only be an address: it names a host, and more after it than the size of a network.
 * "node.js/express" and "B.Sc/M.Sc" name none.
 */
const ADDRESS_BEFORE_BLANK =
  /^(?:https?:\/\/[^\s/?#]+[/?#]|[^\s/?#:]+:\S+@[^\s/?#@]+[/?#]\S|(?:[^\s/?#@]+@)?(?:(?:(?:[a-z\d-]+\.)*localhost|\d+(?:\.\d+){3}|\[[\da-f:.]+\])(?::\d+)?|www\.[^\s/?#]+|[^\s/?#:]+\.(?:local|lan|internal|home\.arpa)(?::\d+)?|(?=[^\s/?#:]*\p{L})[^\s/?#:]+:\d{2,5}|(?:[\p{L}\p{M}\p{N}-]+\.)*[\p{L}\p{M}\p{N}-]{2,}\.(?!js\/)[\p{L}\p{M}]{2,}(?::\d+)?(?=\/))[/?#](?!\d+\s)\S)/iu;
const SCHEME = /^[a-z][a-z0-9+.-]*:/i;
/** "http:nas", "http:\\nas" and "https//example.com": a browser opens them all. */
const MISTYPED_SCHEME = /^(https?)(?::[\\/]*|\/\/)(?=[^\s\\/])/i;
/** As mails and texts set an address apart. In quotes it is searched for on purpose. */
const ENCLOSED_ADDRESS = /^(?:<(https?:\S+)>|\((https?:\S+)\))$/i;
/** Text that was copied often begins or ends with characters that nobody sees. */
const UNSEEN_ENDS = /^[\s\p{Cf}]+|[\s\p{Cf}]+$/gu;
const ADDRESS_OF_ANY_SCHEME =
  /^(?:[a-z][a-z0-9+.-]*:(?:https?:)?\/\/\S+$|(?!https?:)[a-z][a-z0-9+.-]*:\/\/[^\s/]+\/\S)/i;
/** "\\nas\photos" and "//nas/photos": a folder that another machine shares. */
const SHARED_FOLDER = /^(?:\\\\[^\s\\]+\\|\/\/[^\s/]+\/)/;
/** "../taxes.pdf", "$HOME/taxes.pdf": a file that only a program which knows the folder can find. */
const FILE_FROM_FOLDER = /^(?:\.\.?[\\/]|~[a-z_][\w.-]*\/|\$[a-z_]\w*\/|%\w+%\\)(?:\S+|.*\.[a-z\d]{2,5})$/i;

const CREDENTIALS_AFTER_SCHEME = /(\/\/)[^\s/?#@:[]*:(?!\d+[/?#])\S*@/g;
/** A name and a password, which may hold any sign, before a whole address. */
const SIGN_IN_AFTER_SCHEME =
  /^([a-z][a-z0-9+.-]*:\/\/)[^\s/?#@:[]+:(?!\d+(?:[\s/?#]|$))(?:[\s\S]*@(?=[^\s@]+$|[^\s@/]+\/[^@]*$)|\S*@(?=\S)|[^@]*[^\s@]@(?=\S))/i;
/**
 * The same where no scheme is typed. What stands before a port is no name, nor is what says for whom a message is or where
 * to search.
 */
const SIGN_IN =
  /^(?!(?:mailto|https?|file|orvanta|npm|site|from|to|b?cc|e?mail):|\d\d?:\d\d@)[^\s/?#:[]+:(?!\/\/|\d+(?:[\s/?#]|$))(?:[^\n]*@[^\n]*(?=@(?:[^\s@]+|[^\s@/]+\/[^\n@]*)$)|\S*|[^\s@]+(?:\s+[^\s@]+){1,5})@(?=[^\s@])/i;
/** "admin@nas:5000": the name of whoever signs in there. An e-mail address has no port, and "lunch@12:30" names no host. */
const NAME_BEFORE_HOST =
  /^[^\s/?#@:]+@(?=(?:\d+(?:\.\d+){3}|\[[\da-f:.]+\]|(?=[^\s/?#@:]*\p{L})[^\s/?#@:]+(?=:))(?::\d{2,5})?(?:[/?#]|$))/iu;
/** A name and a password within a sentence. An e-mail address has no password, and "12:30@noon" names no host. */
const CREDENTIALS_BEFORE_HOST =
  /(^|\s)(?!mailto:|npm:|\d\d?:\d\d@)[^\s/?#:[]+:(?!\/\/|\d+[/?#])\S+@(?=[\p{L}\p{N}[])/giu;

export function browserDisplayDomain(value: unknown): string {
  const text = textOf(value);
  if (text === '' || text === 'about:blank') return 'Enter a website';
  const url = URL.parse(text);
  const filename = url?.protocol === 'file:' && decoded(url.pathname.split('/').at(-1) ?? '');
  return filename || (url && plainHostname(url)) || 'Browser';
}

export function normalizedHttpUrl(value: unknown): string {
  return parseWebUrl(textOf(value))?.href ?? '';
}

/** The address of a secure page, typed with or without its scheme. */
export function normalizedHttpsPageUrl(value: unknown): string {
  const text = textOf(value);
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
  if (namesLocalFile(textOf(value))) return localPageUrl(localUrl(textOf(value))?.href);
  const typed = withWholeScheme(textOf(value));
  const text = withoutCredentials(typed);
  const scheme = /^(orvanta|https?):\/\//i.exec(text)?.[1]?.toLowerCase();
  if (text === '' || text === 'about:blank' || /\s/.test(scheme ? text : typed)) return '';
  if (scheme === 'orvanta') return internalAddress(text);
  if (scheme) return webAddress(text);
  // Whoever signs in there means a machine, also where its name alone could be a word.
  const signsIn = SIGN_IN.test(typed) && maySearchFor(text);
  return addressWithoutScheme(text) || (signsIn ? webAddress(`http://${text}`) : '');
}

/**
 * The same for the address box, where an address may have blanks, and a path most likely is one. Elsewhere the words after
 * an address say what to do with it.
 */
export function typedBrowserUrl(value: unknown): string {
  const text = withEncodedBlanks(textOf(value));
  return directBrowserUrl(text) || (FILE_ON_OWN_MACHINE.test(text) ? `http://${text}` : '');
}

function withEncodedBlanks(text: string): string {
  const address = withWholeScheme(text);
  return ADDRESS_BEFORE_BLANK.test(address) ? address.replace(/\s/g, encodeURIComponent) : text;
}

function withWholeScheme(text: string): string {
  return text.replace(MISTYPED_SCHEME, '$1://');
}

/** The name and password in a typed address, and the only site that they are for. */
export function typedSignIn(
  value: unknown,
): { readonly origin: string; readonly username: string; readonly password: string } | null {
  const text = withEncodedBlanks(textOf(value));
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

/** What typed text opens: an address, or a web search for it. */
export function normalizeBrowserUrl(value: unknown): string {
  const text = textOf(value);
  if (text === '' || text === 'about:blank') return 'about:blank';
  const address = directBrowserUrl(text);
  if (address || maySearchFor(text)) return address || webSearchUrl(text);
  // Of a file or an address that no tab shows, the host says so.
  return (namesLocalFile(text) ? localUrl(text)?.href : withoutCredentials(text)) || 'about:blank';
}

/** Files and addresses are none of a search engine's business. */
export function maySearchFor(typed: string): boolean {
  const text = textOf(typed);
  return (
    ![ADDRESS_OF_ANY_SCHEME, SHARED_FOLDER, FILE_FROM_FOLDER].some((kind) => kind.test(text)) &&
    !namesLocalFile(text)
  );
}

export function webSearchUrl(text: string): string {
  return WEB_SEARCH + encodeURIComponent(withoutCredentials(text));
}

export function chatGptQuestionUrl(text: string): string {
  return CHATGPT_QUESTION + encodeURIComponent(withoutCredentials(text));
}

function internalAddress(text: string): string {
  const url = URL.parse(text);
  return url?.hostname && !hasUserInfo(url) && !url.port ? url.href : '';
}

/** From an address or a plain path, in which every character is the file's own. */
function localUrl(text: string): URL | null {
  if (/^file:/i.test(text)) return URL.parse(text);
  const path = text.replace(/[%?#]/g, encodeURIComponent);
  return URL.parse(`file://${path.startsWith('/') ? '' : '/'}${path}`);
}

function webAddress(text: string): string {
  const url = URL.parse(text);
  if (!url) return '';
  if (!hasUserInfo(url)) return text;
  url.username = '';
  url.password = '';
  return url.href;
}

/** Whether it opens a secure page only because most sites have one. */
export function guessesScheme(value: unknown): boolean {
  return !/^https?:/i.test(withWholeScheme(textOf(value))) && /^https:/.test(typedBrowserUrl(value));
}

function addressWithoutScheme(typed: string): string {
  if (isBareIpv6(typed)) return `http://[${typed}]`;
  const named = typed.replace(NAME_BEFORE_HOST, '');
  const [written = ''] = named.split(/[/?#\\]/, 1);
  const authority = inPlainWidth(written);
  const text = authority + named.slice(written.length);
  const host = authority.replace(/:\d*$/, '');
  if (LOCAL_HOST.test(host) || OWN_MACHINE.test(text)) return `http://${text}`;
  return DOMAIN.test(host) ? `https://${text}` : '';
}

/** "fe80::1". A time has fewer parts, and "std::abs" no digit. */
function isBareIpv6(text: string): boolean {
  return /^(?=.*\d)[\da-f:.]*:[\da-f:.]*$/i.test(text) && URL.canParse(`http://[${text}]`);
}

/** Japanese and Chinese keyboards write "１９２．１６８．０．１" and "example。com". */
function inPlainWidth(host: string): string {
  return host.normalize('NFKC').replace(/(?<=[a-z\d])。(?=[a-z\d])/gi, '.');
}

/** For a field that wants a whole address: most people leave the scheme out. */
export function withScheme(address: string): string {
  return address.trim() === '' || address.includes('://') ? address : `https://${address.trim()}`;
}

export function withoutCredentials(text: string): string {
  return text
    .replace(SIGN_IN_AFTER_SCHEME, '$1')
    .replace(SIGN_IN, '')
    .replace(CREDENTIALS_AFTER_SCHEME, '$1')
    .replace(CREDENTIALS_BEFORE_HOST, '$1');
}

/** For a message, which keeps all its words: "todo:write to ann@example.com" begins with no login. */
export function withoutSignIn(message: string): string {
  return message
    .replace(SIGN_IN_AFTER_SCHEME, '$1')
    .replace(SIGN_IN, (login) => (/\s/.test(login) ? login : ''));
}

function textOf(value: unknown): string {
  const text = String(value ?? '').replace(UNSEEN_ENDS, '');
  return text.replace(ENCLOSED_ADDRESS, '$1$2');
}
