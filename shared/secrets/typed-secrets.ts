// What counts as a secret in a text. Whoever stores, logs or exports a text asks here.
import { RUN_SECRET_PREFIX } from '../processes/own-listener.ts';
import { BEFORE_A_SECRET, JIRA_CREDENTIAL } from '../text/before-a-secret.ts';
import { maskMadeInText } from './made-secrets.ts';
import { maskMany } from './many-secrets.ts';
import { maskLists, maskNamed, maskSearched } from './named-secrets.ts';
import { maskPlainWords } from './plain-secrets.ts';
import { maskRandomKeys } from './random-keys.ts';
import { ON_BACK, TOKEN_PARAMETER } from './secret-names.ts';
import { isRemark, looksChosen, looksSecret } from './secret-words.ts';
import { maskSpoken, maskSurelySpoken, maskToldOfLocks } from './spoken-secrets.ts';
import { maskTables } from './tabled-secrets.ts';
import { maskWholeWords } from './whole-secrets.ts';

export const MASK = '[redacted]';
/** What stands in a secret's place. Some marks also tell its kind: "[redacted GitHub token]" */
export const ANY_MASK = /\[redacted\b/;

type FindSecrets = (text: string, mask: (secret: string) => string) => string;

/**
 * Masks passwords, codes, keys, tokens, card and account numbers in what the person typed to the agent. Masking twice
 * changes nothing more. The task itself works with them unmasked: they were typed for it to use.
 */
export const maskMessage = (message: string): string => takeSecrets(message, maskSpoken, () => {});
/** The same in any other text, such as an answer, a page or a file: nothing is hidden there on a guess. */
export const maskText = (text: string): string => takeSecrets(text, maskInText, () => {});
/** The same in words to search the web for. Whoever types so many has typed a task into the address box. */
export const maskSearch = (words: string): string =>
  takeSecrets(words, words.split(/\s+/).length > 12 ? maskSpoken : maskSearched, () => {});

/** The secrets themselves, as they stand in the person's own message. */
export const secretsInMessage = (message: string): string[] => listSecrets(message, maskSpoken);
/** Those of them that are secrets in any other text, too. Few digits may be anything there, unless they were told as one. */
export const sureSecretsInMessage = (message: string): string[] => listSecrets(message, maskSurelySpoken);
export const secretsInText = (text: string): string[] => listSecrets(text, maskInText);

const maskInText: FindSecrets = (text, mask) =>
  maskMadeInText(maskToldOfLocks(maskNamed(text, mask), mask), mask);

function listSecrets(text: string, findOthers: FindSecrets): string[] {
  const secrets: string[] = [];
  takeSecrets(text, findOthers, (secret) => secrets.push(secret));
  // "Password: x" tells none. What was taken out may have an id in the mask.
  return secrets.filter(
    (secret) => /\S{3}|\d \d/.test(secret) && /[\p{L}\d]/u.test(secret) && !secret.includes('[redacted'),
  );
}

function takeSecrets(text: string, findOthers: FindSecrets, found: (secret: string) => void): string {
  const mask = (secret: string) => {
    found(secret);
    return MASK;
  };
  const withoutShapes = SHAPES.reduce(
    (left, shape) =>
      // The sentence may end or go on right behind one: "…?token=8f7a6b, open it".
      left.replace(shape, (whole, lead) => lead + whole.slice(lead.length).replace(/^.*[^.,;:]/s, mask)),
    text,
  )
    // Before the cards: a part of one may pass as a card's number.
    .replace(IBAN, (found) => {
      const number = accountNumberIn(found);
      return number ? mask(number) + found.slice(number.length) : found;
    })
    .replace(CARD_NUMBER, (whole, number, _blank, _otherBlank, at, all) =>
      hasCheckDigit(number) && !isNumbered(number, all.slice(Math.max(0, at - 30), at)) ? mask(whole) : whole,
    )
    .replace(IN_SETTINGS, (whole, lead, value) => (isSetting(lead, value) ? lead + mask(value) : whole))
    .replace(LOGIN_WITH_BLANKS, (_whole, user, password) => user + mask(password))
    .replace(LOGIN_BEFORE_MACHINE, (_whole, user, password) => user + mask(password))
    .replace(BEHIND_ADDRESS, (whole, address, word) =>
      looksSecret(word) && !IN_CONTACT.test(whole) && !IN_LIST.test(whole) ? address + mask(word) : whole,
    )
    .replace(BESIDE_ADDRESS, (whole, address, word) => (looksChosen(word) ? address + mask(word) : whole))
    .replace(BELOW_ADDRESS, (whole, address, word) =>
      /[a-z]/.test(word) && looksSecret(word) ? address + mask(word) : whole,
    );
  return [maskMany, maskWholeWords, maskTables, maskRandomKeys, maskLists, maskPlainWords, findOthers].reduce(
    (left, take) => take(left, mask),
    withoutShapes,
  );
}

/** Letters and digits as no word has them: "Zt81QmPx44Lk", but not "button-2000-xl". */
const RANDOM_SIGNS = String.raw`(?=[\w~%+=.-]{0,60}?(?:\d[a-z]+\d|[a-z]\d+[a-z]))[\w~%+=-]{10,}(?:\.[\w~%+=-]+)*`;

/**
 * Small letters in groups of four, but not "that will work with": behind their name, or alone on a line below it. In a
 * snapshot that is `- code [ref=e5]: pzrt wlkd hqvm xbcn`.
 */
const inFours = (names: string, beginsWith = '') =>
  new RegExp(
    [
      String.raw`(\b(?:${names})\b(?:[^.!?\n]{0,40}?[\s:"'„“(]`,
      String.raw`|[^]{0,200}?\n[ \t]*(?:- (?!row)[a-z]+(?: \[[^\]\n]{1,40}\])*:? )?["']?(?=[a-z2-7 ]{19,39}["']?(?: \[|\s*$))))`,
      String.raw`(?!(?:[a-z]{4} ){0,3}(?:that|this|they|will|with|your|from|have|when|must|need|does|work|code)\b)`,
      String.raw`${beginsWith}(?:[a-z2-7]{4} ){3}[a-z2-7]{4}(?:(?: [a-z2-7]{4}){4})?(?![\w-])`,
    ].join(''),
    'gim',
  );

/** Secrets that show what they are: what leads up to one, then the secret. None looks far ahead: whole pages pass here. */
const SHAPES: readonly RegExp[] = [
  // As mail services make them for other programs: "my gmail app password pzrt wlkd hqvm xbcn"
  inFours(
    "app(?:lication)?[ -]?(?:specific )?(?:password|passwort|kennwort)|mot de passe d['’]appli(?:cation)?",
  ),
  // With a digit: "authenticator setup key: jbsw y3dp ehpk 3pxp"
  inFours('authenticator|setup[ -]?key|2fa|totp', '(?=[a-z2-7 ]{0,18}(?:[a-z][2-7]|[2-7][a-z]))'),
  /()-----BEGIN [A-Z ]{0,30}PRIVATE KEY[A-Z ]{0,10}-----(?:[^-]|-(?!----))*(?:-----END [A-Z ]{0,50}-----)?/g,
  /(\b[a-z][a-z\d+.-]{0,20}:\/\/[^\s/?#:@]{0,200}:)[^\s/?#]{1,200}(?=@)/gi,
  new RegExp(
    String.raw`([?&#](?:[\w-]{0,30}${TOKEN_PARAMETER}|api_?key|(?:client_)?secret|password|pa?ss?wd|pwd)=)[^\s&#"'<>[)]*[^\s&#"'<>[).,;:!?]`,
    'gi',
  ),
  // A code may also stand for a country, and a signature for its kind.
  new RegExp(
    String.raw`([?&#](?:[\w-]{0,20}sig(?:nature)?|code|key|invite|magic|reset|auth|ticket|session(?:_?id)?)=)${RANDOM_SIGNS}`,
    'gi',
  ),
  /([?&#](?:(?:(?:verification|auth|login|sms|confirmation|security)[_-]?)?code|otp)=)\d{6,8}(?![\w.-])/gi,
  new RegExp(
    String.raw`(\/(?:(?:[\w-]{1,20}[_-])?(?:reset|magic|verify|confirm)(?:[_-][\w-]{1,20})?|activate|invite|login)\/)${RANDOM_SIGNS}`,
    'gi',
  ),
  // Whoever has this part of its address may ask the hosted service of this machine.
  new RegExp(String.raw`(${RUN_SECRET_PREFIX})[\da-f]{48}\b`, 'g'),
  /(\/\/hooks\.[\w.-]{3,60}\/[a-z]{1,20}\/|\/webhooks\/\d{5,25}\/)[\w/-]{16,}/gi,
  new RegExp(String.raw`(\b(?:set-)?cookie: ?[^\s=;]{1,60}=)${RANDOM_SIGNS}`, 'gi'),
  /(\bauthorization["']?[ \t]{0,4}[:=][ \t]{0,4}["']?(?:bearer|basic|token) )[\w.~+/=-]{8,}/gi,
  /(\bBearer )(?=[\w.~+/-]{0,200}\d)[\w.~+/=-]{16,}/gi,
  /(\b(?:[A-Z][A-Z\d_]{0,60}_)?(?:API_?KEY|(?:ACCESS|SECRET|PRIVATE|SESSION|ENCRYPTION|SIGNING|MASTER|AUTH|APP)_KEY(?:_BASE)?|TOKEN|SECRET)=["']?)[^\s"'$<[][^\s"']{3,}/g,
  /(\b(?:aws_)?secret[ _]access[ _]key(?: is|["']? ?[:=])? ?["']?)[\w+/]{30,}/gi,
  /(\bcurl\b[^\n]{0,300}?[ \t](?:-u|--user)[ =]?["']?[^\s:"']{1,100}:)[^\s"'[$]+/g,
  // The code behind a card's number and its last month.
  /((?<!\d)(?:\d[ -]?){13,16}[ ,;]{1,3}(?:[a-zäöü.]{1,8} ){0,2}(?:0\d|1[0-2]) ?[/-] ?(?:20)?\d\d[ ,;]{1,3})\d{3,4}(?![\w%€$]|[.,:-]\d)/gi,
  // "…, the number on the back is 983"
  new RegExp(
    String.raw`((?<!\d)(?:\d[ -]?){13,16}(?!\d)[^\n]{0,80}?(?:${ON_BACK})[^\d.!?\n]{0,25}[ :])\d{3}(?![\w%€$]|[.,:-]\d)`,
    'gi',
  ),
  // "I got this by text: 448201"
  /(\b(?:(?:by|via|per) (?:text|sms)(?: message)?:|sms (?:says|said):?) ?)\d{3}[ -]?\d{3}(?![\w-]|[.,]\d)/gi,
  // Whoever reads the code of a gift card has its money: "Redeem gift card AQ3K-7F2M9P-LL4D".
  /(\b(?:[Gg]ift ?[Cc]ards?|[Vv]ouchers?|[Rr]edeem|[Gg]eschenkkarte|(?:[Gg]eschenkg|[Gg])utschein)\b[^.!?\n]{0,40}?[\s:"'„“(])(?=[A-Z\d-]{0,30}(?:[A-Z]\d|\d[A-Z]))(?:[A-Z\d]{3,8}(?:-[A-Z\d]{3,8}){2,5}|(?=(?:[A-Z]*\d){3})[A-Z\d]{12,20})(?![\w-])/g,
  /(\bpackstation \d{3},? (?:pick-?up|abholung|abholen)(?: with| mit)?:? )\d{4}(?!\d)/gi,
  // Keys for an authenticator, in groups of four.
  /()(?<![\w-])(?=(?:[A-Z]{4} ){0,2}(?:[A-Z]+[2-7]|[2-7]+[A-Z]))(?:[A-Z2-7]{4} ){3,15}[A-Z2-7]{2,4}(?![\w-])/g,
  /()(?<![\w-])(?=(?:[a-z]{4} ){0,6}(?:[a-z]+[2-7]|[2-7]+[a-z]))(?:[a-z2-7]{4} ){7}[a-z2-7]{4}(?![\w-])/g,
  /(\b(?:mysql\w{0,8}\b[^\n]{0,200}? -p|sshpass -p ?))[^\s$[]+/g,
  new RegExp(
    String.raw`(\b(?:bearer|access|api)\s+(?:key|token)${BEFORE_A_SECRET})[\w.=+~-][\w.=+/~-]{10,}[\w=+/~-]`,
    'gi',
  ),
  new RegExp(String.raw`(\bgithub\s+access\s+key${BEFORE_A_SECRET})[\w.=-]{11,}[\w=-]`, 'gi'),
  new RegExp(JIRA_CREDENTIAL, 'gi'),
  // Tokens in the forms that their makers publish.
  /()\bATATT3x[\w=-]{20,}\b/g,
  /()\b(?:github_pat|gh[pousr])_\w{12,}\b/gi,
  /(\b(?:AKIA|ASIA)[A-Z\d]{16}[^\w\n]{1,4}(?:(?:and|und) )?)[\w+/]{40}(?![\w+/])/g,
  /()\b(?:AKIA|ASIA)[A-Z\d]{16}\b/g,
  /()\beyJ[\w-]{8,}\.[\w-]{8,}(?:\.[\w-]*)?/g,
  /()(?<![\w-])sk-(?=[\w-]{0,200}\d)[\w-]{16,}/g,
  /()\b(?:(?:[sr]k_(?:live|test)|whsec|npm|hf|shpat|dop_v1)_|(?:glpat|xox[a-z]|xapp)-|AIza|ya29\.|SG\.)(?=[\w.-]{0,200}\d)[\w.-]{10,}/g,
  /()(?<![\w:])\d{8,10}:AA[\w-]{30,}/g,
];

/**
 * As the card schemes number theirs, whole or in groups, perhaps with the security code behind it; not a piece of a
 * longer number, an id or an address.
 */
const CARD_NUMBER =
  /(?<![\w/#.-]|[A-Z]{2}\d\d |(?<!card|karte|number|nummer)=)([2-6]\d{3}([ -]?)\d{4}\2\d{4}\2\d{4}|3[47]\d\d([ -]?)\d{6}\3\d{5})(?: ?\/ ?\d{3,4})?(?![\w/-]|\.\d)/gi;
/** "Order 4539578763621486", "Bestellnummer: …", but not "Pay my order: 4242…" */
const isNumbered = (number: string, before: string) =>
  /^\d+$/.test(number) &&
  !/\b(?:pay|card|(?:be)?zahl|karte)/i.test(before) &&
  /\b(?:order|invoice|ticket|booking|tracking|parcel|bestell(?:ung)?|rechnungs?|auftrags?|sendungs?)(?:[ -]?(?:no\.?|number|id|nr\.?|nummer))?:? $/i.test(
    before,
  );
const IBAN = /(?<![\w/=#.-])[A-Z]{2}\d\d(?: ?[A-Z\d]{4}){2,7}(?: ?[A-Z\d]{1,3})?(?![\w/-])/gi;

/** "nas", "nas:5000" and "nas.example/photos": a machine that one signs in to. An e-mail address has none of these. */
const MACHINE = String.raw`(?:\d+(?:\.\d+){3}|\[[\da-f:.]+\]|(?!sha\d)[\p{L}\d-]*\p{L}[\p{L}\d-]*(?![\p{L}\d-]|\.[\p{L}\d]|:\D)|[\p{L}\d-]+(?:\.[\p{L}\d-]+)+(?::\d{2,5}|/))`;
const USER = String.raw`(?!(?:\d+|mailto|npm|workspace|patch|from|to|b?cc|e?mail):)[^\s/?#:@[\]"'<>]{1,60}:(?!//)`;
/** "admin:secret@nas:5000/photos", but no end of one text of a record and the beginning of another */
const LOGIN_BEFORE_MACHINE = new RegExp(
  String.raw`((?<![^\s"'„“(])${USER})((?:(?!"[,:}\]])[^\s/?#]){2,200})(?=@${MACHINE})`,
  'giu',
);
/** A login with blanks in its password. Only a line that is nothing else may have one. */
const LOGIN_WITH_BLANKS = new RegExp(String.raw`^(${USER})(\S[^\n]{1,80})(?=@${MACHINE}\S*$)`, 'gimu');

/**
 * What shows that a sentence goes on, as in "Tell ada@shop.example, PROJ-12 is done": the sentence goes on
 * with the name of an issue or a channel.
 */
const NEXT_TOPIC = String.raw`(?<=[,;:] )(?:[A-Z][A-Z\d]{1,9}-\d{1,5}|#[a-z\d_-]+) [a-z]`;
/** "My logins are google ada@shop.example hunter22 and …" */
const LOGINS = '(?:[Ll]ogins|[Aa]ccounts|[Cc]redentials|Zugänge|Zugangsdaten)(?::| are | sind )';
/** "ada@shop.example / hunter2", or with a blank alone before what can only be a password */
const BEHIND_ADDRESS = new RegExp(
  [
    String.raw`(\b[\w.+-]{1,64}@[\p{L}\w-]{1,63}(?:\.[\p{L}\w-]{1,63}){1,5}`,
    String.raw`(?: ?[/|:,;] |:|\s(?=[^\s.?]{0,30}\d)(?=[^\s.?]{0,30}[A-Za-z])(?=[^\s.?]{0,30}[!#$%^*+~§](?:\w|\s|$))| (?=[^\s@/]{6,40}[ \t]*(?:\n|$))| (?=[^\s@/]{6,40}(?:,| and | und ))(?<=${LOGINS}[^]{0,300})))`,
    String.raw`(?!${NEXT_TOPIC})([^\s"',;/]{3,63}[^\s"',;/.)])`,
  ].join(''),
  'gu',
);

/** "ada@shop.example, 0731 123456, 89073 Ulm, B204": a phone number, a postcode or a room */
const IN_CONTACT = /(?:[,;] ?\d|[\s/|:]0)\d*$|[,;|] ?[A-Z]\d{2,3}$/;
/** "ada@shop.example, #team-2", "…, @kim_99", "…, bob@intranet", "…, U04ABCDEFGH": somebody else who gets a message */
const IN_LIST = /[,;] (?:#[\p{Ll}\d_-]+|@[\p{Ll}\d_.-]+|[\p{Ll}\d_.+-]{2,}@[\p{Ll}-]+|[A-Z]0[A-Z\d]{7,9})$/u;

/** "Disney - ada@shop.example - Kettle25", "… -> Kettle25", or parted by a tab or a wide blank */
const BESIDE_ADDRESS =
  /((?<![\w.+-])[\w.+-]{1,64}@[\p{L}\w-]{1,63}(?:\.[\p{L}\w-]{1,63}){1,5}(?:[ \t]{1,9}(?:[-–—→]|[-=]>)[ \t]{1,9}|[ \t]{0,9}\t[ \t]{0,9}| {3,40}))([^\s"',;/]{5,39}[^\s"',;/.)])(?=[.,;!?)]*(?:\s|$))/gu;

/** A login as people note it: the address, and in the line below it the password. */
const BELOW_ADDRESS =
  /(\b[\w.+-]{1,64}@[\w-]{1,63}(?:\.[\w-]{1,63}){1,5}[ \t]{0,9}\n[ \t]{0,9})(?![\w.-]+=)([^\s@+][^\s@]{5,63})(?=[ \t]{0,9}(?:\n|$))/g;

const SETTING = 'passw(?:or)?d|pwd|secret|api[_-]?key|token';
/** As files of settings tell them: define('DB_PASSWORD', '…'), <password>…</password>, name="password" value="…" */
const IN_SETTINGS = new RegExp(
  [
    String.raw`(\b(?:define\( ?["'][\w-]{0,40}(?:pass|key|salt|${SETTING})|(?:putenv|env|set\w{0,20})\( ?["'][\w.-]{0,40}(?:${SETTING}))["'], {0,12}["']`,
    String.raw`|\b(?:auth ?= ?|log_?in|authenticate)\( ?["'][^"'\n]{1,60}["'], ?["']`,
    String.raw`|<[\w.:-]{0,40}(?:${SETTING})>`,
    String.raw`|\b(?:key|name)=["'][\w.:-]{0,40}(?:${SETTING})["'] value=["'])`,
    String.raw`([^"'\n]{4,200}?)(?=["']|<\/)`,
  ].join(''),
  'gi',
);
const isSetting = (lead: string, value: string) =>
  looksSecret(value) ||
  (/pass/i.test(lead) && !/^[a-z_ ]*[_ ][a-z_ ]*$|^[$<{%]/.test(value) && !isRemark(value));

function hasCheckDigit(number: string): boolean {
  const digits = [...number.replace(/\D/g, '')].map(Number).reverse();
  const sum = digits.reduce(
    (total, digit, place) => total + (place % 2 ? ((digit * 2) % 10) + Number(digit > 4) : digit),
    0,
  );
  return sum % 10 === 0;
}

/**
 * The account number at the beginning of a text. The next words may look like a part of it: "AT61 1904 3002
 * 3457 3201 ist …"
 */
function accountNumberIn(found: string): string {
  for (let end = found.length; end > 0; end = found.lastIndexOf(' ', end - 1)) {
    const number = found.slice(0, end);
    if (isAccountNumber(number)) return number;
  }
  return '';
}

function isAccountNumber(iban: string): boolean {
  const signs = iban.replaceAll(' ', '');
  const digits = [...signs.slice(4), ...signs.slice(0, 4)].map((sign) => Number.parseInt(sign, 36));
  return signs.length >= 15 && signs.length <= 34 && BigInt(digits.join('')) % 97n === 1n;
}
