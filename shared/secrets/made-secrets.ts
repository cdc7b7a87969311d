// Passwords that people make up show what they are: words joined with digits or signs, such as "kettle25" or "Kettle!6".
// Where a text speaks of a password or a login at all, each such word is taken for one, whatever the words between say.
import type { Mask } from './mask.ts';
import { type Candidate, maskCandidates } from './named-secrets.ts';
import { EVENT, NAMES, OTHER_NOUNS } from './secret-names.ts';
import { looksMade } from './secret-words.ts';

const SECRET = `${NAMES.password}|(?:pass(?:w(?:or)?d|w(?:o|ö|oe)rt(?:er)?|code|phrase)|kennw(?:o|ö|oe)rt(?:er)?|(?<!\\p{L})(?:pin|pw|cred(?:ential)?))s?|(?<!\\p{L})(?:logins|zugänge|zugangsdaten|anmeldedaten)`;
const NETWORK = '(?<!\\p{L})(?:wi-?fi|wlan)';
/** "Netflix<tab>ada@shop.example<tab>kettle25" */
const ROW = String.raw`@[\w.-]+[\t;]`;
/** "Passwords", "Netflix password", but not "password manager" */
const NAMES_SECRET = new RegExp(`(?:${SECRET})(?!\\p{L}|[ -]${OTHER_NOUNS})`, 'iu');
/**
 * A line about what happens to passwords. Every page has such a one beside other things: "Forgot password?"
 */
const IS_EVENT = new RegExp(`${EVENT}|änder`, 'i');
/**
 * Words for signing in. One can sign in to read of anything. There it counts only where a password would
 * stand.
 */
const SIGNS_IN = new RegExp(
  String.raw`${SECRET}|${NETWORK}|(?<!\p{L})(?:log-?in|(?:log|sign)(?:ged|ging|ing)?[ -]?(?:me )?(?:in(?:to)?|up|on)|(?:ein|aus)(?:zu)?loggen|melde|anmelden|register|registrier\p{L}*|accounts?|konto|konten|access|zugang)(?!\p{L})|${ROW}`,
  'iu',
);
/** "Ada / kettle25", "with ada and kettle25", "my account is ada kettle25", "root kettle25" */
export const BEFORE_PASSWORD = new RegExp(
  [
    String.raw`(?:^|[\n\t,;:|(–—-]|[ \t][/=]`,
    String.raw`|(?<!\p{L})(?:with|using|use|then|is|it['’]s|try|login|zugang|root|admin|mit|dann|ist)|(?<!\S)-p`,
    String.raw`|(?<!\p{L})(?:with|using|is|as|under|root|admin|mit|ist|als|unter|(?:login|account|konto|zugang):?)[ \t]+[^\s/]+(?:/|[ \t]+(?:and|und))?`,
    String.raw`|(?<!\S)(?=\S*[\d._@])(?!\d{1,4}\s)[\w.@+-]+(?:[ \t]+(?:and|und))?)[ \t]*["'„“(*\x60]*$`,
  ].join(''),
  'iu',
);

/** "Username: ada42", "my password for Shop24", "my FritzBox7590", "book Haus2026", "the folder Photos2026" */
export const BEFORE_NAME =
  /(?<!\p{L})(?:(?:user(?:[ _-]?name)?|benutzer(?:name)?|name|e-?mail|ssid)["'*]*(?: \[[^\]\n]{1,40}\])*(?:[ \t]*[:=,]|[ \t]+(?:is|ist))?|(?:(?:(?:log|sign)[ -]?(?:in|on|up)?[ -]?to|at|in|on|for|of|about|bei|f(?:ü|ue)r|an?|my|our|this|eine?n?|meine?[nmrs]?|unsere?[nmrs]?)(?:[ \t]+(?:the|my|das|den|die))?|does|file|folder|note|class|course|datei|ordner|notiz|klasse|kurs|book|open|buy|play|install|join|visit|öffne|buche?|kaufe?))[ \t]+["'„“(]*$/iu;
/** Whether a word is the name of a thing, as in "The Motel6 app" */
const isThing = (before: string, after: string) =>
  /(?<!\p{L})the $/iu.test(before) && /^ (?!pass|pin|login|still)\p{Ll}{3}/u.test(after);
const isMade = ({ word, before, after }: Candidate) =>
  looksMade(word) && !BEFORE_NAME.test(before) && !isThing(before, after);
const isAtPlace = (one: Candidate) =>
  isMade(one) && (/[!#$%&*+=?§]/.test(one.word) || BEFORE_PASSWORD.test(one.before));

/** Hides passwords in a person's own message, which is about one thing. */
export const maskMadeInMessage = (text: string, mask: Mask): string =>
  SIGNS_IN.test(text) ? maskCandidates(text, mask, NAMES_SECRET.test(text) ? isMade : isAtPlace) : text;

/** A line, or a piece of a long one */
const PIECE = /[^\n]{1,200}\S*[^\S\n]*\n?|\n/g;
/** "Passwords", "Guest Wi-Fi" */
const HEADING = new RegExp(
  String.raw`^[^\n\d.;=<>{}]{0,40}(?:${SECRET}|${NETWORK})[^\n\d.;=<>{}]{0,20}$`,
  'iu',
);
/** In a chat: "Whats the Netflix?" */
const ASKS_FOR_LOGIN =
  /(?<!\p{L})(?:and|what['’]?s|what is|und|was ist) (?:the|your|our|das|dein) (?:netflix|spotify|disney|amazon|google|apple|paypal|steam)(?: one)?\??\s*$/iu;
const IS_ROW = new RegExp(ROW);
const isNaming = (line = '') =>
  ASKS_FOR_LOGIN.test(line) || (NAMES_SECRET.test(line) && !IS_EVENT.test(line)) || IS_ROW.test(line);

/** Hides passwords in any other text: beside what names a secret, or in the list below it. */
export function maskMadeInText(text: string, mask: Mask): string {
  const pieces = text.match(PIECE) ?? [];
  let isListed = false;
  let isBelowHeading = false;
  return pieces
    .map((piece, at) => {
      if (!piece.trim()) {
        isListed &&= isBelowHeading;
        isBelowHeading = false;
        return piece;
      }
      isBelowHeading = HEADING.test(piece.trim()) && !IS_EVENT.test(piece);
      isListed ||= isBelowHeading;
      if (!/\d/.test(piece)) return piece;
      if (isListed || NAMES_SECRET.test(piece)) return maskCandidates(piece, mask, isMade);
      const isAbout = SIGNS_IN.test(piece) || isNaming(pieces[at - 1]) || isNaming(pieces[at + 1]);
      return isAbout ? maskCandidates(piece, mask, isAtPlace) : piece;
    })
    .join('');
}
