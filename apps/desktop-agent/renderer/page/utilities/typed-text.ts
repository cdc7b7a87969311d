// What somebody means who types or pastes a text where an address is expected.
import { localPageUrl } from '#shared/web/page-context-url.ts';
import { hasUserInfo, namesLocalFile } from '#shared/web/web-url.ts';
import { beginsWithLogin, withoutCredentials } from './typed-login.ts';

/**
 * What a typed text is. `page`: a tab opens it. `private`: a file, a shared folder or an address of another program. No
 * tab shows it, and a search would tell others of it. `words`: anything else.
 */
export type TypedText =
  | { readonly kind: 'page'; readonly url: string; readonly schemeIsGuessed?: boolean }
  | { readonly kind: 'private'; readonly text: string }
  | { readonly kind: 'words' };

const WORDS: TypedText = { kind: 'words' };

/** Text that was copied often begins or ends with characters that nobody sees. */
const UNSEEN_ENDS = /^[\s\p{Cf}]+|[\s\p{Cf}]+$/gu;
const LIST_MARK = /^(?:[-*+•–—·>]|\d{1,3}[.)])\s+(?=\S)/u;
/** "Link: http://nas/photos" */
const LABEL = /^\p{L}[\p{L}\d -]{0,30}\s?:\s+(?=\S+$)/u;
/** "[Photos](http://nas/photos)" */
const LINK_TEXT = /^\[[^\]]*\](?=\(\S+\)$)/u;
const OPENING_MARKS = /^["'`“”„«»‹›‘’‚<({*]+/u;
const CLOSING_MARKS = '["\'`“”„«»‹›‘’>)}*]';
const LAST_QUOTATION_MARK = /["“”»]$/u;
const QUOTATION_MARK = /["`“”„«»<>]/u;

/** "192.168.0.1," was copied out of a sentence. */
const STRAY_COMMA = /(?<=^[^\s/]+)[,;]$/u;
/** The box has one page to open: the first, as when they stand on lines of their own. */
const FURTHER_ADDRESSES = /(?<=^https?:\/\/\S+)(?:\s+https?:\/\/\S+)+$/i;

/** "http:nas", "http:\\nas", "http:// nas" and "https//example.com": a browser opens them all. */
const MISTYPED_SCHEME = /^(https?)(?:[:：](?:[\\/]*|\/\/\s*)|\/\/)(?=[^\s\\/])/i;
/** The first letters were not copied. */
const LOST_SCHEME = /^(?:t?tps?|ps?|s)?:\/\/(?=[^\s/])/i;
/** "http://nas .local/a", "192.168.1.7 :8080" */
const STRAY_BLANK = /^(https?:\/\/[^\s/]+|\d+(?:\.\d+){3})\s+(?=[.:][\p{L}\d]\S*$)/iu;
const SCHEME_WITH_HOST = /^(orvanta|https?):\/\//i;

/** Endings of files that are no domain: who writes "node.js" or "index.html" alone means the word. */
const DOCUMENT =
  'pdf|docx?|xlsx?|pptx?|od[tsp]|rtf|txt|csv|jpe?g|png|gif|webp|svg|heic|mp[34]|wav|eml|bak|kdbx';
const FILE_NAME = new RegExp(
  `\\.(?:${DOCUMENT}|x?html?|php|[cm]?jsx?|tsx?|css|json|xml|ya?ml|ini|log|exe|dll)$`,
  'i',
);

/** Texts that name a private place and no page, whatever their words are. */
const PRIVATE: readonly RegExp[] = [
  // Another program's address, with a host or without.
  /^(?:[a-z][a-z0-9+.-]*:)+[\\/]{2}\S+$/i,
  /^(?!https?:)[a-z][a-z0-9+.-]*:[\\/]{2}[^\s\\/]+[\\/]\S/i,
  /^(?:mailto|tel|sms|data|blob|javascript|magnet|geo|sips?|xmpp|urn|callto|facetime|jdbc|view-source):\S/i,
  // A machine behind one of this computer's own connections: "[fe80::1%eth0]:3000".
  /^\[?fe80:[\da-f:]+%\w\S*$/i,
  // A folder that another machine shares: "\\nas\photos", "//nas/photos", "nas:/srv/photos", "git@nas:me/notes.git".
  /^(?:\\\\[^\s\\](?:[^\s\\]|\\\S)|\/\/[^\s/]+\/|[\p{L}\d][\p{L}\d._-]+:\/[^\s/]|[^\s/?#@:]+@(?=[^\s:]*\p{L})[^\s/?#@:]+:(?!\d)\S)/iu,
  // A file that only a program which knows the folder can find: "../taxes.pdf", "$HOME/taxes.pdf".
  /^(?:\.\.?[\\/]|~[a-z_][\w.-]*\/|\$[a-z_]\w*\/|%\w+%\\)(?:\S+|.*\.[a-z\d]{2,5})$/i,
  // The end of a path: "Users\me\taxes.pdf", "papers/taxes 2026.pdf".
  /^[^\s\\/:][^\\/:\n]*(?:\\[^\\/\n]+)+\.[a-z\d]{2,5}$/i,
  new RegExp(`^[^\\s/:]+(?:/[^/\\n]+)*/[^/\\n]*\\s[^/\\n]*\\.(?:${DOCUMENT})$`, 'i'),
];

/** A host of the local network. Mostly it has no secure page, as nobody can prove to own such a name. */
const LOCAL_HOST =
  /^(?:(?:[a-z0-9_-]+\.)*localhost|\d{1,3}(?:\.\d{1,3}){3}|127(?:\.0)?\.1|(?:[\p{L}\p{M}\p{N}_-]+\.)+(?:local|lan|home|internal|home\.arpa))\.?$/iu;
/**
 * In any script, and perhaps with the dot that ends a whole name. Only the machines of a domain may have an underscore,
 * so "my_list.append" is none.
 */
const DOMAIN = /^(?:[\p{L}\p{M}\p{N}_-]+\.)*[\p{L}\p{M}\p{N}-]+\.(?:[\p{L}\p{M}]{2,}|xn--[a-z0-9-]+)\.?$/iu;
/** With a port or a path it's no word: "my_app.corp:8080", "build.dc2/jobs". */
const MACHINE_OF_DOMAIN =
  /^(?:[\p{L}\p{M}\p{N}_-]+\.)+\p{L}[\p{L}\p{M}\p{N}_-]+(?::\d{2,5}(?=[/\\?#]|$)|[/\\])/iu;
/** "router/", "nas:5000/photos", "[::1]:3000": a box at home. In "error:404" stands no port that anybody uses. */
const OWN_MACHINE =
  /^(?:(?=[^\s/:]*\p{L})[\p{L}\p{N}_-]+(?::(?:80|443|\d{4,5})(?=[?#]|$)|:\d{2,5}[/\\]|\/$)|\[[\da-f:.]+\](?=[:/?#]|$))/iu;
/** "nas/photos/a.jpg": a file there, or one of a program that somebody writes about. */
const FILE_ON_OWN_MACHINE = new RegExp(
  `^(?=[^\\s/]*\\p{L})[\\p{L}\\p{N}-]+(?:(?:/[^\\s/?#]+)+/[^\\s/?#]+\\.[a-z\\d]{2,5}|/[^\\s/?#]+\\.(?:${DOCUMENT}))(?=[?#]|$)\\S*$`,
  'iu',
);
/**
 * What precedes the first blank can only be an address: it names a host, and more after it than the size of a network.
 * "node.js/express" and "B.Sc/M.Sc" name none.
 */
const ADDRESS_BEFORE_BLANK =
  /^(?:https?:\/\/[^\s/?#]+[/?#]|[^\s/?#:]+:\S+@[^\s/?#@]+[/?#]\S|(?:[^\s/?#@]+@)?(?:(?:(?:[a-z\d-]+\.)*localhost|\d+(?:\.\d+){3}|\[[\da-f:.]+\])(?::\d+)?|www\.[^\s/?#]+|[^\s/?#:]+\.(?:local|lan|internal|home\.arpa)(?::\d+)?|(?=[^\s/?#:]*\p{L})[^\s/?#:]+:\d{2,5}|(?:[\p{L}\p{M}\p{N}_-]+\.)*[\p{L}\p{M}\p{N}_-]{2,}\.(?!js\/)[\p{L}\p{M}]{2,}(?::\d+)?(?=\/))[/?#](?!\d+\s)\S)/iu;
/** "admin@nas:5000": the name of whoever signs in there. An e-mail address has no port, and "lunch@12:30" names no host. */
const NAME_BEFORE_HOST =
  /^[^\s/?#@:]+@(?=(?:\d+(?:\.\d+){3}|\[[\da-f:.]+\]|(?=[^\s/?#@:]*\p{L})[^\s/?#@:]+(?=:))(?::\d{2,5})?(?:[/?#]|$))/iu;

/**
 * Sorts a text by what it is without the marks around it. `isAddressBox`: an address may have blanks there, and a path most
 * likely is one. Elsewhere the words after an address say what to do with it.
 */
export function sortTypedText(value: unknown, { isAddressBox = false } = {}): TypedText {
  const typed = visibleText(value).replace(LIST_MARK, '');
  const unlabelled = isAddressBox ? typed.replace(LABEL, '').replace(FURTHER_ADDRESSES, '') : typed;
  const text = withoutMarks(unlabelled).replace(STRAY_COMMA, '');
  const sorted = sortBareText(isAddressBox ? withEncodedBlanks(text) : withWholeScheme(text), isAddressBox);
  // With a label or in quotation marks, the name of a site alone is a word to search for.
  const isName = sorted.kind === 'page' && sorted.schemeIsGuessed && !/[/\\:]/.test(text);
  return isName && text !== typed ? WORDS : sorted;
}

/** A text without the addresses of machines that only the local network knows, which may stand among other words. */
export function withoutLocalAddresses(text: string): string {
  const isLocal = (host: string) => LOCAL_HOST.test(host) || !/[.:]/.test(host);
  return text.replace(/\bhttps?:\/\/(?=[\p{L}\p{N}_[])[^\s"'“”]+/giu, (address) =>
    isLocal(URL.parse(address)?.hostname ?? '') ? '' : address,
  );
}

export function visibleText(value: unknown): string {
  return String(value ?? '').replace(UNSEEN_ENDS, '');
}

/** A text without the marks around it, or as it is when more than one part of it is marked. */
export function withoutMarks(typed: string): string {
  const text = typed.replace(LINK_TEXT, '');
  const marks = OPENING_MARKS.exec(text)?.[0].length ?? 0;
  const closing = marks ? new RegExp(`${CLOSING_MARKS}{1,${marks}}[.,;]?$`, 'u') : LAST_QUOTATION_MARK;
  const bare = text.slice(marks).replace(closing, '');
  return QUOTATION_MARK.test(bare) ? typed : bare;
}

function withWholeScheme(text: string): string {
  return text.replace(LOST_SCHEME, '').replace(MISTYPED_SCHEME, '$1://').replace(STRAY_BLANK, '$1');
}

export function withEncodedBlanks(text: string): string {
  const address = withWholeScheme(text);
  const isOne = ADDRESS_BEFORE_BLANK.test(address) && !/\s[a-z]+:\/\//i.test(address);
  return isOne ? address.replace(/\s/g, encodeURIComponent) : address;
}

function sortBareText(typed: string, isAddressBox: boolean): TypedText {
  if (typed === '' || typed === 'about:blank') return WORDS;
  if (namesLocalFile(typed)) return localFile(typed);
  const text = withoutCredentials(typed);
  const scheme = SCHEME_WITH_HOST.exec(text)?.[1]?.toLowerCase();
  const url = scheme && !/\s/.test(text) && (scheme === 'orvanta' ? internalAddress(text) : webAddress(text));
  if (url) return { kind: 'page', url };
  // Without its login an unfinished "https://ann:secret@" names nothing.
  if (PRIVATE.some((form) => form.test(text) || (!scheme && form.test(typed))))
    return { kind: 'private', text };
  // A password may have blanks, but "todo:write to ann@example.com" has none.
  const hasBlanks = /\s/.test(typed);
  if (scheme || /\s/.test(isAddressBox ? text : typed)) return WORDS;
  const address = addressWithoutScheme(text);
  if (hasBlanks && /^(?:https:\/\/[^/]*)?$/.test(address)) return WORDS;
  if (address) return { kind: 'page', url: address, schemeIsGuessed: address.startsWith('https:') };
  // Whoever signs in there means a machine, also where its name alone could be a word.
  const isMachine = beginsWithLogin(typed) || (isAddressBox && FILE_ON_OWN_MACHINE.test(text));
  return isMachine && URL.canParse(`http://${text}`) ? { kind: 'page', url: `http://${text}` } : WORDS;
}

/** A local file, named by an address or a plain path, in which every character is the file's own. */
function localFile(text: string): TypedText {
  const path = text.replace(/[%?#]/g, encodeURIComponent);
  const address = /^file:/i.test(text) ? text : `file://${path.startsWith('/') ? '' : '/'}${path}`;
  const href = URL.parse(address)?.href ?? '';
  const url = localPageUrl(href);
  return url ? { kind: 'page', url } : { kind: 'private', text: href || text };
}

function internalAddress(text: string): string {
  const url = URL.parse(text);
  return url?.hostname && !hasUserInfo(url) && !url.port ? url.href : '';
}

function webAddress(text: string): string {
  const url = URL.parse(text);
  if (!url) return '';
  if (!hasUserInfo(url)) return text;
  url.username = '';
  url.password = '';
  return url.href;
}

function addressWithoutScheme(typed: string): string {
  if (isBareIpv6(typed)) return `http://[${typed}]`;
  const named = typed.replace(NAME_BEFORE_HOST, '');
  const [written = ''] = named.split(/[/?#\\]/, 1);
  const authority = inPlainWidth(written);
  const text = authority + named.slice(written.length);
  const host = authority.replace(/:\d*$/, '');
  const isLocal = LOCAL_HOST.test(host) || OWN_MACHINE.test(text);
  const isDomain = DOMAIN.test(host) || MACHINE_OF_DOMAIN.test(text);
  if (!isLocal && (!isDomain || FILE_NAME.test(host))) return '';
  const url = `${isLocal ? 'http' : 'https'}://${text}`;
  return URL.canParse(url) ? url : '';
}

/** Whether a text is a bare IPv6 address: "fe80::1". A time has fewer parts, and "std::abs" no digit. */
function isBareIpv6(text: string): boolean {
  return /^(?=.*\d)[\da-f:.]*:[\da-f:.]*$/i.test(text) && URL.canParse(`http://[${text}]`);
}

/** A host in plain letters. Japanese and Chinese keyboards write "１９２．１６８．０．１" and "example。com". */
function inPlainWidth(host: string): string {
  return host.normalize('NFKC').replace(/(?<=[a-z\d])。(?=[a-z\d])/gi, '.');
}
