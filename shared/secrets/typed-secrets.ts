// What counts as a secret in a text. Whoever stores, logs or exports a text asks here.
import { BEFORE_A_SECRET, JIRA_CREDENTIAL } from '../text/before-a-secret.ts';
import {
  ANY_LOCK,
  AS_PASSWORD,
  CODE,
  FOR_LOCK,
  IS,
  IS_MINE,
  LEADS_TO,
  NAMES,
  NOTED_LOCK,
  OPENS_LOCK,
  SECRET_NAMES,
  TO_OPEN,
  TOKEN_PARAMETER,
} from './secret-names.ts';
import { isAmount, isCode, isRemark, looksLikeKey, looksSecret, phraseIn } from './secret-words.ts';

export const MASK = '[redacted]';
/** What was taken out may have an id in the mask. */
const MASKED = '[redacted';

/**
 * Masks passwords, codes, keys, tokens, card and account numbers. Masking twice changes nothing more. The task itself
 * works with them unmasked: the person typed them for it to use.
 */
export const maskTypedSecrets = (text: string): string => takeSecrets(text, () => {});

/** The secrets themselves, as they stand in the text. */
export function secretsIn(text: string): string[] {
  const secrets: string[] = [];
  takeSecrets(text, (secret) => secrets.push(secret));
  // "Password: x" tells none.
  return secrets.filter(
    (secret) => /\S{3}|\d \d/.test(secret) && /[\p{L}\d]/u.test(secret) && !secret.includes(MASKED),
  );
}

function takeSecrets(text: string, found: (secret: string) => void): string {
  const mask = (secret: string) => {
    found(secret);
    return MASK;
  };
  const masked = SHAPES.reduce(
    (left, shape) => left.replace(shape, (whole, lead) => lead + mask(whole.slice(lead.length))),
    maskEmphasized(text, mask),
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
    .replace(PROTECTS_FILE, (whole, lead, word, at: number, all: string) =>
      looksSecret(word) && FILE.test(all.slice(Math.max(0, at - 40), at + lead.length))
        ? lead + mask(word)
        : whole,
    )
    .replace(BETWEEN_COMMAS, (whole, lead, word) => (looksSecret(word) ? lead + mask(word) : whole))
    .replace(LOGIN_WITH_BLANKS, (_whole, user, password) => user + mask(password))
    .replace(LOGIN_BEFORE_MACHINE, (_whole, user, password) => user + mask(password))
    .replace(BEHIND_ADDRESS, (whole, address, word) =>
      looksSecret(word) && !IN_CONTACT.test(whole) && !IN_LIST.test(whole) ? address + mask(word) : whole,
    )
    .replace(NOTED_LOGIN, (whole, lead, word) =>
      /[a-z]{3}/.test(word) && looksSecret(word) ? lead + mask(word) : whole,
    )
    .replace(ADMIN_LOGIN, (whole, lead, word) =>
      /[a-z]/i.test(word) && looksSecret(word) ? lead + mask(word) : whole,
    )
    .replace(LOGIN_TO_SIGN_IN, (whole, lead, word) => (looksSecret(word) ? lead + mask(word) : whole))
    .replace(BELOW_ADDRESS, (whole, address, word) =>
      /[a-z]/.test(word) && looksSecret(word) ? address + mask(word) : whole,
    )
    .replace(TOLD_FIRST, (word, at: number, all: string) => {
      const isNamed =
        word.length > 4 && isWord(word) && !isRemark(word) && IS_MY.test(all.slice(at + word.length));
      return looksSecret(word) || /^\d{3}$/.test(word) || isNamed ? mask(word) : word;
    });
  const tables = [maskExports, maskColumns, maskSnapshotColumns];
  const withoutColumns = tables.reduce((left, maskTable) => maskTable(left, mask), masked);
  return maskOthers(maskNamed(withoutColumns, mask), mask)
    .replace(NOTED_PAIR, (whole, lead, word) =>
      looksSecret(word) && /[!#$%^*+~§?]|\p{Ll}\P{L}+\p{L}/u.test(word) ? lead + mask(word) : whole,
    )
    .replace(CODE_BESIDE, (_whole, lead, code) => lead + mask(code))
    .replace(PLAIN_CODE, (code, at: number, all: string) => (isForSignIn(all, at, code) ? mask(code) : code));
}

/** "The door code is **4821**": answers are written like that. */
const EMPHASIS = /(?<![\w*])(\*{1,3}|`(?=\d{3,8}#?`))([^\s*`](?:[^*`\n]{0,62}[^\s*`])?)\1(?![\w*])/g;

/** Masks what would be a secret if it were written plainly. */
function maskEmphasized(text: string, mask: (secret: string) => string): string {
  const plain = text.replace(EMPHASIS, '$2');
  if (plain === text) return text;
  const secrets = new Set(secretsIn(plain));
  return text.replace(EMPHASIS, (whole, sign, words) => {
    const [, secret = '', end = ''] = /^(.+?)([#!.,;:]?)$/.exec(words) ?? [];
    if (secrets.has(words)) return sign + mask(words) + sign;
    return secrets.has(secret) ? sign + mask(secret) + end + sign : whole;
  });
}

/** Letters and digits as no word has them: "Zt81QmPx44Lk", but not "button-2000-xl". */
const RANDOM_SIGNS = String.raw`(?=[\w~%+=.-]{0,60}?(?:\d[a-z]+\d|[a-z]\d+[a-z]))[\w~%+=-]{10,}(?:\.[\w~%+=-]+)*`;

/** Secrets that show what they are: what leads up to one, then the secret. None looks far ahead: whole pages pass here. */
const SHAPES: readonly RegExp[] = [
  /()-----BEGIN [A-Z ]{0,30}PRIVATE KEY[A-Z ]{0,10}-----(?:[^-]|-(?!----))*(?:-----END [A-Z ]{0,50}-----)?/g,
  /(\b[a-z][a-z\d+.-]{0,20}:\/\/[^\s/?#:@]{0,200}:)[^\s/?#]{1,200}(?=@)/gi,
  new RegExp(
    String.raw`([?&#](?:[\w-]{0,30}${TOKEN_PARAMETER}|api_?key|(?:client_)?secret|password|pa?ss?wd|pwd)=)[^\s&#"'<>[)]+`,
    'gi',
  ),
  // A code may also stand for a country, and a signature for its kind.
  new RegExp(
    String.raw`([?&#](?:[\w-]{0,20}sig(?:nature)?|code|key|invite|magic|reset|auth|ticket|session(?:_?id)?)=)${RANDOM_SIGNS}`,
    'gi',
  ),
  new RegExp(
    String.raw`(\/(?:(?:[\w-]{1,20}[_-])?(?:reset|magic|verify|confirm)(?:[_-][\w-]{1,20})?|activate|invite|login)\/)${RANDOM_SIGNS}`,
    'gi',
  ),
  /(\/\/hooks\.[\w.-]{3,60}\/[a-z]{1,20}\/|\/webhooks\/\d{5,25}\/)[\w/-]{16,}/gi,
  /(\b(?:use|enter|type|put) )(?:\d{3}[ -]\d{3}|\d{4,8})(?= (?:to (?:verify|confirm|authenticate|(?:log|sign) ?in)|in(?:to)? the code (?:field|box))\b)/gi,
  new RegExp(String.raw`(\b(?:set-)?cookie: ?[^\s=;]{1,60}=)${RANDOM_SIGNS}`, 'gi'),
  /(\bauthorization["']?[ \t]{0,4}[:=][ \t]{0,4}["']?(?:bearer|basic|token) )[\w.~+/=-]{8,}/gi,
  /(\bBearer )(?=[\w.~+/-]{0,200}\d)[\w.~+/=-]{16,}/gi,
  /(\b(?:[A-Z][A-Z\d_]{0,60}_)?(?:API_?KEY|(?:ACCESS|SECRET|PRIVATE|SESSION|ENCRYPTION|SIGNING|MASTER|AUTH|APP)_KEY(?:_BASE)?|TOKEN|SECRET)=["']?)[^\s"'$<[][^\s"']{3,}/g,
  new RegExp(
    String.raw`(\b(?:(?:use|using|with|mit)(?: the| my| this| dem| meinem| diesem)?|my|mein) (?:key|schlüssel)(?: is| ist|:)? )(?![\da-f]{8}-[\da-f]{4}-)${RANDOM_SIGNS}`,
    'gi',
  ),
  /(\b(?:aws_)?secret[ _]access[ _]key(?: is|["']? ?[:=])? ?["']?)[\w+/]{30,}/gi,
  /(\bcurl\b[^\n]{0,300}?[ \t](?:-u|--user)[ =]?["']?[^\s:"']{1,100}:)[^\s"'[$]+/g,
  new RegExp(`(["“„])[^"“”„\\n]{1,64}(?=["”“]${AS_PASSWORD})`, 'gi'),
  // "Is … a strong password?"
  /(\b(?:is|ist) ["'“„]?)(?=\S{0,60}\d)[^\s"'“”[]{5,63}(?=["'“”]? (?:an?|ein) (?:[a-zäöü]{2,12},? ){0,3}(?:password|passwort|kennwort)(?:[.?!,]|\s*$| (?:for|für|or|oder) ))/gi,
  new RegExp(`((?:${CODE})(?: is| ist|:)? )\\d{3,8}(?= ${FOR_LOCK})`, 'gi'),
  new RegExp(
    String.raw`((?:${OPENS_LOCK}|${NOTED_LOCK}))\d{3,8}(?=[#*]?(?:[,;.!)]?(?:\s|$)))(?! (?!auf|ein|and|und|to|from|until|till|since|now|ab|bis|seit|jetzt)[\p{L}])`,
    'giu',
  ),
  new RegExp(
    `((?<![a-z])(?:press|dial|enter|type|use|with|mit) \\*{0,2})\\d{4,8}(?=#?\\*{0,2} ${TO_OPEN})`,
    'gi',
  ),
  /(\b(?:get|come|go|let \w{2,10}) in(?:to|side)?(?![a-z])[^.!?\n\d]{0,40}? (?:with|using) (?:the )?code )\d{4,8}(?![\w%€$]|[.,:-]\d)/gi,
  // The code behind a card's number and its last month.
  /((?<!\d)(?:\d[ -]?){13,16}[ ,;]{1,3}(?:[a-z.]{1,8} ){0,2}(?:0\d|1[0-2]) ?[/-] ?(?:20)?\d\d[ ,;]{1,3})\d{3,4}(?![\w%€$]|[.,:-]\d)/gi,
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
/** "admin:secret@nas:5000/photos" */
const LOGIN_BEFORE_MACHINE = new RegExp(
  String.raw`((?<![^\s"'„“(])${USER})([^\s/?#]{2,200})(?=@${MACHINE})`,
  'giu',
);
/** A line that is nothing else may have a password with blanks. */
const LOGIN_WITH_BLANKS = new RegExp(String.raw`^(${USER})(\S[^\n]{1,80})(?=@${MACHINE}\S*$)`, 'gimu');

/** "Tell ada@shop.example, PROJ-12 is done": the sentence goes on with the name of an issue or a channel. */
const NEXT_TOPIC = String.raw`(?<=[,;:] )(?:[A-Z][A-Z\d]{1,9}-\d{1,5}|#[a-z\d_-]+) [a-z]`;
/** "ada@shop.example / hunter2", or with a blank alone before what can only be a password */
const BEHIND_ADDRESS = new RegExp(
  [
    String.raw`(\b[\w.+-]{1,64}@[\p{L}\w-]{1,63}(?:\.[\p{L}\w-]{1,63}){1,5}`,
    String.raw`(?: ?[/|:,;] |:|\s(?=[^\s.?]{0,30}\d)(?=[^\s.?]{0,30}[A-Za-z])(?=[^\s.?]{0,30}[!#$%^*+~§](?:\w|\s|$))))`,
    String.raw`(?!${NEXT_TOPIC})([^\s"',;/]{3,63}[^\s"',;/.)])`,
  ].join(''),
  'gu',
);

/** "ada@shop.example, 0731 123456, 89073 Ulm": a phone number or a postcode */
const IN_CONTACT = /(?:[,;] ?\d|[\s/|:]0)\d*$/;
/** "ada@shop.example, #team-2", "…, @kim_99", "…, bob@intranet", "…, U04ABCDEFGH": somebody else who gets a message */
const IN_LIST = /[,;] (?:#[\p{Ll}\d_-]+|@[\p{Ll}\d_.-]+|[\p{Ll}\d_.+-]{2,}@[\p{Ll}-]+|[A-Z]0[A-Z\d]{7,9})$/u;

/** "Netflix: ada@shop.example Kettle9" */
const NOTED_LOGIN =
  /^([\p{L}\d .-]{2,30}:[ \t]+[\w.+-]{1,64}@[\w-]{1,63}(?:\.[\w-]{1,63}){1,5}[ \t]+)(?=\D*\d)([^\s@/]{6,63})(?=[ \t]*$)/gmu;

/** As people note their logins: the address, and in the line below it the password. */
const BELOW_ADDRESS =
  /(\b[\w.+-]{1,64}@[\w-]{1,63}(?:\.[\w-]{1,63}){1,5}[ \t]{0,9}\n[ \t]{0,9})(?![\w.-]+=)([^\s@+][^\s@]{5,63})(?=[ \t]{0,9}(?:\n|$))/g;

/** "Netflix: ada / Kettle9x", "sign in with admin / Kettle9x" */
const NOTED_PAIR =
  /((?:^[\p{L}\d .-]{2,30}: |(?<!\p{L})(?:with|as|mit|als) )[\w.+-]{2,40} \/ )([^\s"'/,;]{7,40}[^\s"'/.,;)])(?=[.,;)]?(?:\s|$))/gmu;

/** "Router: admin / Kettle-9x", "router admin/kettle9", "root:kettle9", "username ada / kettle9" */
const ADMIN_LOGIN =
  /((?<![\p{L}\d/._-])(?:(?:admin|root)(?: ?\/ |:)|(?:router|login)(?: is|:)? (?:admin|root)\/|user(?:name)? [\w.@+-]{2,40} ?\/ ))([^\s"'/,;:[]{5,63}[^\s"'/.,;:)\]])(?=[.,;)]?(?:\s|$))/gimu;

/** "Use ada.m and Kettle9x! to sign in" */
const LOGIN_TO_SIGN_IN =
  /((?<!\p{L})(?:use|with|mit) [\w.@+-]{2,60} ?(?:and|und|\/) ?)([^\s"'/,;]{3,63}[^\s"'/.,;)])(?= (?:to|um dich|zum) (?:log|sign|anmeld|einlogg|anzumeld|einzulogg))/giu;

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

/** "Protect the PDF with Kettle24", "the file is encrypted with …" */
const PROTECTS_FILE =
  /((?<!\p{L})(?:(?:unlock|protect|encrypt|decrypt)(?:s|ed)?|schütze|verschlüssele?|entsperre)(?!\p{L})(?:(?![.!?]\s)[^\n]){0,60}?(?<!\p{L})(?:with|mit)[ \t]+["'“„]?)([^\s"'`“”[]{3,63}[^\s"'“”.,;:?)\]])/giu;
const FILE = /(?<!\p{L})(?:pdf|zip|xlsx?|docx?|file|archive|document|folder|spreadsheet|datei)(?!\p{L})/iu;

/** "My password, hunter2, still works" */
const BETWEEN_COMMAS = /((?<!\w)(?:[a-zäöü]+-)?(?:password|passwort|kennwort), )([^\s,[='"`]{4,64})(?=,)/gi;

const IS_MY = /^ (?:is my|ist mein) /i;
/** "hunter2 is my password", "mit hunter2 als Passwort" */
const TOLD_FIRST = new RegExp(`(?<![^\\s"'„“(])[^\\s"'“”„([]{3,64}(?=["'“”]?${AS_PASSWORD})`, 'gi');

/** "The password for the router is … and for the printer it is hunter2", "das neue ist hunter2" */
const ANOTHER = new RegExp(
  [
    String.raw`(\[redacted\]["'“”]?(?:[,;.][ \t]+(?:(?:and|und|but|aber)[ \t]+)?(?:(?:no|sorry|oh|oops|wait|actually|nein|doch|ach)[,.!]?[ \t]+){0,2}|[ \t]+(?:(?:and|und|but|aber)[ \t]+|(?=(?:now|jetzt)[ \t]+i)))`,
    String.raw`(?:(?:(?:that|the|my|his|her|das|mein)[ \t]+)?(?:(?:one|new|old|other|right|\p{L}{2,12}[ \t]+one|neue|alte|andere|richtige)[ \t]+){0,2}(?:(?:for|of|für|vom|von)(?:[ \t]+[^\s.,;:]{1,24}){1,3}?[ \t]+)?(?:(?:it|one|es|\p{L}{1,20}['’]s)[ \t]+)?(?:${IS}|should be|used to be|muss)`,
    String.raw`|it['’]s(?:[ \t]+now)?|(?:my|the)[ \t]+\p{L}{2,12}[ \t]+one:|(?:i )?meant?|(?:then|now|dann|jetzt)(?: (?:it is|it['’]?s|is|ist es|ist))?|(?:the )?(?:old|new) one|(?:before(?:[ \t]that)?|previously|vorher|früher)[ \t]+(?:it[ \t]+)?(?:was|war)(?:[ \t]+es)?|(?:for|für)[ \t]+(?:(?:the|my|den|die|das|meinen?)[ \t]+)?(?!order|room|parcel|bestell|raum|zimmer|paket)[^\s.,;:]{1,24}:?)[ \t]+)`,
    String.raw`([^\s"'“”[]{3,63}[^\s"'“”.,;:)\]])`,
  ].join(''),
  'giu',
);

/** "My PIN is …, change it to 5582", "… until Friday, then 5582", "… last year, this year it is 5582", "it was … or Kettle25", "… doesn't work, maybe it's Kettle25" */
const REPLACED = new RegExp(
  [
    String.raw`(\[redacted\]["'“”]?(?:`,
    String.raw`[ \t]+(?:now|jetzt),?[ \t]+(?:to|auf|not|nicht|instead[ \t]+of|statt)|,?[ \t]+\(?(?:or|not|oder|nicht|->|→)(?:[ \t]+(?:it[ \t]+was|maybe))?|[ \t]+\((?:was|war|old|alt):?`,
    String.raw`|[ \t]+(?:(?:should[ \t]+)?becomes?|instead[ \t]+of|statt)|(?<=(?:n['’]t|not|nicht)[ \t]+\[redacted\]),?[ \t]+(?:but|sondern)`,
    String.raw`|(?:[ \t]+(?:works|gilt))?[ \t]+(?:until|till|bis)[ \t][^!?\n[]{1,24}?(?:(?:[,;]|[ \t]+(?:and|und))(?=[ \t]+\S+[ \t]+(?:from|ab)[ \t])`,
    String.raw`|[,;]?(?:[ \t]+(?:and|und))?[ \t]+(?:then|after[ \t]that|since[ \t]then|dann|danach|seitdem)(?:[ \t]+(?:it['’]?s|it[ \t]is|ist[ \t]es))?)`,
    String.raw`|(?:[ \t]+\p{L}+){0,3}?,?(?:[ \t]+(?:and|but|und|aber))?[ \t]+(?:this|next|since|from|as[ \t]of|today|tomorrow|diese[nrs]?|seit|ab|heute|morgen)(?:[ \t]+\p{L}+){0,2}?,?[ \t]+(?:it['’]?s|it[ \t]+(?:is|will[ \t]be)|ist[ \t]es)(?:[ \t]+(?:still|noch))?`,
    String.raw`|,?(?:[ \t]+(?:and|which|it|und|es)){0,2}[ \t]+(?:changes|will[ \t]change|wechselt)(?:[ \t][^.!?\n[]{1,24}?)?[ \t]+(?:to|auf|zu)`,
    String.raw`|[^[\n\d]{1,60}?(?<!\p{L})(?:(?:changed?|set|reset|updated?|make|turn)[ \t]+(?:it|that|this|mine)[ \t]+(?:in)?to`,
    String.raw`|(?:änder[en]?|setze?)[ \t]+(?:es|das|sie|ihn)(?:[ \t]+bitte)?[ \t]+(?:auf|in|zu)`,
    String.raw`|(?:maybe|perhaps|vielleicht)(?:[ \t]+(?:it['’]?s|it[ \t]+(?:is|was)|ist[ \t]+es|war[ \t]+es))?|(?:also|just)[ \t]+tried))[ \t]+["'“„]?)`,
    String.raw`([^\s"'“”[]{3,63}[^\s"'“”.,;:?)\]])`,
  ].join(''),
  'giu',
);

/** "Change my PIN … to 5582", "replace the old code … with 5582", "the password changed from … to Kettle25" */
const CHANGED_TO = new RegExp(
  [
    String.raw`((?<!\p{L})(?:changed?|replaced?|switch(?:ed)?|update|reset|ändere?|geändert|ersetze?)[ \t](?:(?![.!?]\s)[^\n[]){1,60}\[redacted\]["'“”]?,?[ \t]+(?:(?:in)?to|with|by|auf|in|zu|durch)[ \t]+["'“„]?)`,
    String.raw`([^\s"'“”[]{3,63}[^\s"'“”.,;:?)\]])`,
  ].join(''),
  'giu',
);

/** "My password is …, the code 593017": alone, a code may as well be for a discount. */
const CODE_BESIDE =
  /(\[redacted\][,;]? (?:(?:and|und) )?(?:(?:the|my|der|mein) )?code(?: is| ist|:)? )(\d{4,8})(?![\w%€$]|[.,:-]\d)/gi;

/** "I got the code 593017 by SMS", "593 017 is the code", "use 593017 as the code" */
const PLAIN_CODE = new RegExp(
  [
    String.raw`(?=\d)(?<=(?:${CODE})(?:${LEADS_TO}(?: now| jetzt)?| (?:has )?changed to)?[ \t]{1,4})(?:\d{3} \d{3}|\d{4,8})(?![\w%€$]|[.,:-]\d)`,
    String.raw`(?<![\w.,:/#-]|\d )(?:\d{3} \d{3}|\d{4,8})(?=(?:,|[ \t]+(?:${IS}|as|als))[ \t]+(?:the|my|your|der|mein|dein|ihr)[ \t]+code\b)`,
  ].join('|'),
  'gi',
);
const SIGN_IN_CODE =
  /\b(?:sms|text(?:ed| message)|authenticator|log(?:ging)? ?in|sign(?:ing)? ?in|2fa|verify|einloggen|anmelden|anmeldung)\b/i;
const OTHER_CODE =
  /\b(?:discount|promo|coupon|voucher|gutschein|rabatt|booking|% off|zip|postal|area|error|country|dial|product|item|colou?r|status|exit|tax|course)/i;
/** "Tell Tom that the code is 4471" */
const IS_THE_CODE =
  /(?<!\p{L})(?:the|my|our|der|mein|unser) code(?:(?: is| ist)(?: now| jetzt)?|:| (?:has )?changed to) $/iu;

/** "The key is in the box, code 4471" */
const KEY_BOX = /(?<!\p{L})keys?(?!\p{L})[^.!?\n]*(?<!\p{L})(?:key|lock)?[ -]?(?:box|safe)(?!\p{L})/iu;

/** A code alone may be for anything: its sentence tells. Those that are sent for signing in have six digits. */
function isForSignIn(text: string, at: number, code: string): boolean {
  const before = /[^.!?\n]*$/.exec(text.slice(Math.max(0, at - 100), at))?.[0] ?? '';
  const sentence = before + (/^[^.!?\n]*/.exec(text.slice(at, at + 100))?.[0] ?? '');
  return (
    (/^\d{3} ?\d{3}$/.test(code) ||
      IS_THE_CODE.test(before) ||
      SIGN_IN_CODE.test(sentence) ||
      KEY_BOX.test(before)) &&
    !OTHER_CODE.test(sentence)
  );
}

/** Each may lead to the next: "It was …, then …, now …" */
function maskOthers(text: string, mask: (secret: string) => string): string {
  const take = (whole: string, lead: string, word: string, at: number, all: string) =>
    looksSecret(word) && !isAmount(word, all.slice(at + whole.length)) ? lead + mask(word) : whole;
  const masked = [ANOTHER, REPLACED, CHANGED_TO, NEXT_LOCK].reduce(
    (left, other) => left.replace(other, take),
    text,
  );
  return masked === text ? text : maskOthers(masked, mask);
}

/** "The door code is …, garage 5582", "codes: door 4471, garage 5582" */
const NEXT_LOCK = new RegExp(
  String.raw`((?:(?:code|pin)s:?|\[redacted\]#?,?(?:[ \t]+(?:and|und))?)[ \t]+(?:(?:the|for|and|und|für)[ \t]+){0,2}${ANY_LOCK}(?: is| ist|:)?[ \t]+)(\d{4,8})(?=#?(?:[,;.!)]|\s*$|\s*\n|[ \t]+(?:and|und)[ \t]))(?![.,:]\d)`,
  'giu',
);

type Kind = keyof typeof NAMES;

const NAMED = new RegExp(
  Object.entries(NAMES)
    .map(([kind, words]) => `(?<${kind}>${words})`)
    .join('|'),
  'gi',
);

/** How far around its name a secret may stand. */
const REACH = { before: 60, after: 400 };

const SECRET_COLUMN = new RegExp(`^(?:${SECRET_NAMES})$`, 'i');

/** "name,url,username,password", as browsers and password managers export. A sentence has blanks behind its commas. */
const EXPORT_HEADER = /^[^,;\n]{1,60}([,;])[^\s,;][^,;\n]{0,40}(?:\1[^\s,;][^,;\n]{0,40}){0,30}$/gm;
const PASSWORD_COLUMN = new RegExp(`^(?:${NAMES.password})$`, 'i');
const isToldBelow = (name: string, value: string) =>
  SECRET_COLUMN.test(name) &&
  !value.includes(MASKED) &&
  (looksSecret(value) || (PASSWORD_COLUMN.test(name) && !isRemark(value)));

function maskExports(text: string, mask: (secret: string) => string): string {
  let masked = '';
  let done = 0;
  for (const { 0: header, 1: sign = '', index } of text.matchAll(EXPORT_HEADER)) {
    // Of "login_password" the last word counts.
    const names = header.split(sign).map((name) => /[^\s":._]*(?=["\s]*$)/.exec(name)?.[0] ?? '');
    if (index < done || !names.some((name) => SECRET_COLUMN.test(name))) continue;
    const cell = String.raw`("(?:[^"]|""){0,2000}"|[^"\r\n${sign}]*)`;
    const row = new RegExp(String.raw`\r?\n${names.map(() => cell).join(sign)}(?=\r?\n|$)`, 'dy');
    row.lastIndex = index + header.trimEnd().length;
    for (let found = row.exec(text); found; found = row.exec(text)) {
      for (const [column, name] of names.entries()) {
        const [start = 0, end = 0] = found.indices?.[column + 1] ?? [];
        const value = text.slice(start, end).replace(/^[\s"]+|[\s"]+$/g, '');
        if (!isToldBelow(name, value)) continue;
        const at = text.indexOf(value, start);
        masked += text.slice(done, at) + mask(value);
        done = at + value.length;
      }
    }
  }
  return masked + text.slice(done);
}

/** In a table the name of a column tells what all of its cells are. */
function maskColumns(text: string, mask: (secret: string) => string): string {
  if (!/[\t|]/.test(text)) return text;
  let columns: readonly number[] = [];
  return text
    .split('\n')
    .map((line) => {
      const cells = line.split(/([\t|])/);
      if (cells.length === 1) {
        if (line.trim()) columns = [];
        return line;
      }
      const names = cells.flatMap((cell, at) =>
        SECRET_COLUMN.test(cell.replace(/[\s*]+/g, ' ').trim()) ? at : [],
      );
      if (names.length > 0) {
        columns = cells.some((cell) => looksSecret(cell.trim())) ? [] : names;
        return line;
      }
      for (const at of columns) {
        const cell = cells[at]?.trim() ?? '';
        if (!/\s/.test(cell) && looksSecret(cell)) cells[at] = cells[at]!.replace(cell, () => mask(cell));
      }
      return cells.join('');
    })
    .join('\n');
}

/** The same in a snapshot: `- columnheader "Password"`, and in the rows below it `- cell "hunter2"`. */
function maskSnapshotColumns(text: string, mask: (secret: string) => string): string {
  if (!text.includes('- columnheader "')) return text;
  const columns = new Set<number>();
  let column = 0;
  return text.replace(
    /^([ \t]*- (table|row|columnheader|rowheader|cell|gridcell)\b(?: "))?([^"\n]*)/gm,
    (line, lead, role, name) => {
      const [, part = role] = /^[ \t]*- (table|row)\b/.exec(line) ?? [];
      if (part === 'table') columns.clear();
      if (part === 'table' || part === 'row') column = 0;
      else if (part) column += 1;
      if (part === 'columnheader' && SECRET_COLUMN.test(name)) columns.add(column);
      const isSecret =
        /cell/.test(part ?? '') && columns.has(column) && !/\s/.test(name) && looksSecret(name);
      return isSecret ? lead + mask(name) : line;
    },
  );
}

function maskNamed(text: string, mask: (secret: string) => string): string {
  let masked = '';
  let done = 0;
  for (const { 0: name, index, groups } of text.matchAll(NAMED)) {
    if (index < done) continue;
    const from = index + name.length;
    const kind = Object.keys(NAMES).find((one) => groups?.[one]) as Kind;
    const before = text.slice(Math.max(0, index - REACH.before), index);
    for (const [start, end] of secretsAfter(kind, name, text.slice(from, from + REACH.after), before)) {
      masked += text.slice(done, from + start) + mask(text.slice(from + start, from + end));
      done = from + end;
    }
  }
  return masked + text.slice(done);
}

/** Chips have pins, and an airport is called TAN: without "is" or a colon, fewer digits are no secret. */
const SHORTEST = new Map([
  ['pin', 4],
  ['tan', 6],
]);

type Span = readonly [start: number, end: number];

/** In the text of a page, what stands between a label and its value: `API key:"\n  - code [ref=e5]: `. */
const TO_VALUE = /^:?["']?(?: \[[^\]\n]{1,40}\])*:?(?:\n[ \t]*- [a-z]+(?: \[[^\]\n]{1,40}\])*:?){0,3}[ \t]+/;

/** "Password (case sensitive): …" */
const IN_BRACKETS = /^ \([^()\n]{1,40}\)(?=:| (?:is|ist) )/;

/** "I need the password, it is …", "das Passwort fehlt dir noch. Es lautet …" */
const IT_IS = /^(?:[ \t][\p{L}]{1,15}){0,3}[.,;?] (?:it(?: is| was|['’]s)|es (?:ist|war|lautet)) /iu;

/** "The door code has changed to 5582", "my PIN used to be 4471", "the password isn't Kettle24, it's …" */
const IS_OTHER =
  /^(?:(?:[ \t]+(?:has|have|is|was|got|just|been|now|wurde)){0,3}[ \t]+changed[ \t]+(?:from|to)|[ \t]+used[ \t]+to[ \t]+be|[ \t]+(?:(?:is|was)(?:n['’]t|[ \t]+not)|(?:ist|war)[ \t]+nicht)|(?:[ \t]+wurde)?[ \t]+auf(?=[ \t]+\d{4,8}[ \t]+(?:geändert|gesetzt)))[ \t]+(?=["'“„]?[^\s"'“„]{0,60}\d)/i;

/** On many pages the label has a line of its own, and so has the value below it. */
const BELOW_LABEL = /^[ \t]*:?[ \t]*\n\s{0,12}(\S{3,64})(?=[ \t]*(?:\n|$))/;
const looksSecretBelow = (kind: Kind) => (word: string) =>
  kind === 'digits' ? /^\d{3,8}$/.test(word) : kind === 'password' && looksSecret(word);

/** Where in the rest of the text the secrets stand that a name introduces. */
function secretsAfter(kind: Kind, name: string, rest: string, before: string): Span[] {
  if (/(?:^|\n)[ \t]*(?:(?:guest|gast|wi-?fi|wlan|router|alarm|door)[ -]){0,2}$/i.test(before)) {
    const below = lastGroup(BELOW_LABEL, rest, kind === 'key' ? looksLikeKey : looksSecretBelow(kind));
    if (below.length > 0) return below;
  }
  if (/- columnheader "[^"\n]*$/.test(before)) return [];
  const [remark = ''] = IN_BRACKETS.exec(rest) ?? [];
  if (remark) {
    const told = secretsAfter(kind, name, rest.slice(remark.length), before);
    return told.map(([start, end]) => [start + remark.length, end + remark.length]);
  }
  const [aside = ''] = IT_IS.exec(rest) ?? IS_OTHER.exec(rest) ?? [];
  if (aside) {
    const told = secretsBehind(kind, name, ` is ${rest.slice(aside.length)}`, before);
    return told.map(([start, end]) => [start + aside.length - 4, end + aside.length - 4]);
  }
  const [lead = ''] = TO_VALUE.exec(rest) ?? [];
  if (!/[[\n]/.test(lead)) return secretsBehind(kind, name, rest, before);
  const isTyped = /- textbox "[^"\n]*$/.test(before) && !lead.includes('\n');
  const value = `: ${rest.slice(lead.length)}`;
  return secretsBehind(kind, name, value, before)
    .filter(([start, end]) => isTyped || /\d/.test(value.slice(start, end)))
    .map(([start, end]) => [start + lead.length - 2, end + lead.length - 2]);
}

/** "Change my …", "change the arrival to 17:45, the …" */
const CHANGES =
  /(?<!\p{L})(?:changed?|set|reset|updated?|rotate|switch|fill(?: (?:in|out))?|ändere?|setze?|stelle?|aktualisiere|fülle?)(?:[ \t][^.!?\n]{1,50}[ \t](?:to|auf)[ \t]+\S{1,24}(?:,|[ \t]+(?:and|und)))?(?:[ \t]+[\p{L}’'-]+){0,4}[ \t]+(?:\p{L}{1,15}-)?$/iu;
/** "Das Passwort habe ich gestern von … auf … umgestellt", "my password I changed from … to …" */
const CHANGED_BY_ME =
  /^[ \t]+(?:hab(?:e|en)?[ \t]+(?:ich|wir)|(?:I|we)(?:['’]ve|[ \t]+have)?[ \t]+(?:changed|reset|updated))(?!\p{L})/iu;
/** Whose it is, as far as the clause goes: " on shop.example to …", " field with …", " yesterday from … to …" */
const CLAUSE =
  /^(?:[ \t]+(?:(?:just[ \t]+)?now|again|today|yesterday|tomorrow|recently|(?:this|last|next)[ \t]+\p{L}+|jetzt|heute|gestern|morgen|wieder|letzten?[ \t]+\p{L}+))?[ \t]+(?:to|with|mit|on|at|of|for|in|under|from|bei|beim|auf|vo[nm]|f(?:ü|ue)rs?|unter|im|am|zu[rm]?|fields?)(?![\p{L}\d])(?:(?![.,;]\s|\s(?:and|und|then|dann)\s)[^\n?]){1,160}/iu;
const TO_WORD = /[ \t](?:to|into|with|auf|in|zu|mit)[ \t]+["'„“]?([^\s"'“”[]{3,63}[^\s"'“”.,;)\]])/gi;

/** "… from 1234" */
const FROM_WORD = /[ \t](?:from|von)[ \t]+([^\s"'“”[]{4,64})$/i;

/** "Change my password on shop.example to hunter2", "change the door code from 1234 to 5678" */
function changedTo(rest: string, before: string, isSecret: (word: string) => boolean): Span[] {
  const skipped = CHANGED_BY_ME.exec(rest)?.[0].length ?? 0;
  if (skipped === 0 && !CHANGES.test(before)) return [];
  const clause = CLAUSE.exec(rest.slice(skipped))?.[0] ?? '';
  for (const { 0: whole, 1: word = '', index } of clause.matchAll(TO_WORD)) {
    const at = skipped + index + whole.length - word.length;
    const quoted = quotedAt(rest, at - 1);
    if (quoted ? /\d/.test(rest.slice(...quoted)) : isSecret(word)) {
      return [
        ...lastGroup(FROM_WORD, rest.slice(0, skipped + index), isSecret),
        quoted ?? [at, at + word.length],
      ];
    }
  }
  return [];
}

function secretsBehind(kind: Kind, name: string, rest: string, before: string): Span[] {
  switch (kind) {
    case 'login': {
      const logins = allLogins(rest);
      if (logins.length === 0 && /^w/i.test(name)) return lastGroup(WIFI_NOTED, rest, looksSecret);
      return logins.filter(([start, end]) => {
        // "Logins: 1200 / 3400" may be counted, and a network's password is never shorter.
        if (/^log.*s$/i.test(name)) return /\p{L}/u.test(rest.slice(start, end));
        return end - start >= 8 || !/^w/i.test(name);
      });
    }
    case 'digits': {
      // In India that is the postal code.
      const isPostal = /^pin[ -]?code$/i.test(name);
      if (/combo|kombination|combination/i.test(name)) {
        const turns = lastGroup(TURNS, rest);
        if (turns.length > 0) return [...turns, ...orElse(rest, turns[0]!)];
      }
      const inRow = IN_ROW.test(before) ? lastGroup(DIGITS_IN_ROW, rest) : [];
      if (inRow.length > 0) return inRow;
      const shortest = /^[ \t]+\d/.test(rest) ? (SHORTEST.get(name.toLowerCase()) ?? 0) : 0;
      const digits = lastGroup(
        DIGITS,
        rest,
        (one) => one.length >= shortest && !(isPostal && /^\d{3}[ -]?\d{3}$/.test(one)),
      );
      if (digits.length > 0) return [...digits, ...orElse(rest, digits[0]!)];
      const changed = isPostal ? [] : changedTo(rest, before, (word) => /^\d{4,8}$/.test(word));
      if (changed.length > 0) return changed;
      if (/code$/i.test(name)) {
        // Flights and parcels are confirmed by such codes, too.
        const lettered = /^confirm/i.test(name) ? [] : lastGroup(LETTERED_CODE, rest, looksSecret);
        return lettered.length > 0 ? lettered : lastGroup(CODE_BELOW, rest);
      }
      return /^(?:PIN|PUK)$/.test(name) ? lastGroup(PIN_OF, rest) : [];
    }
    case 'phrase': {
      // Words that restore a wallet are often told as a list.
      const isList = !/^pass/i.test(name);
      const told = isList ? [] : toldPassword('password', name, rest, before);
      return told.length > 0 ? told : lastGroup(PHRASE, isList ? rest : (/^[^,;]*/.exec(rest)?.[0] ?? ''));
    }
    case 'codes':
      return listedCodes(rest);
    case 'passwords':
      if (/^pins$/i.test(name) && !name.startsWith('PIN')) return [];
      return [...(LISTED_PASSWORDS.exec(rest)?.[0] ?? '').matchAll(/[^\s,;:|()]*[^\s,;:|().]/g)]
        .filter(([word]) => looksSecret(word))
        .map(({ 0: word, index }) => [index, index + word.length]);
    case 'network': {
      const digits = lastGroup(NETWORK_KEY, rest);
      if (digits.length > 0) return digits;
      const told = toldPassword('key', name, rest, before);
      return told.length > 0 ? told : farOff(rest, looksSecret);
    }
    default: {
      const told = toldPassword(kind, name, rest, before);
      if (kind === 'pass' || /^(?:token|secret)$/i.test(name)) return told;
      const isSecret = kind === 'key' ? looksLikeKey : looksSecret;
      const changed = told.length > 0 ? [] : changedTo(rest, before, isSecret);
      if (changed.length > 0) return changed;
      const further = farOff(rest, isSecret);
      // "The password from my router is …": those words are no password themselves.
      const isPhrase = told.some(([start, end]) => /\p{L} /u.test(rest.slice(start, end)));
      return told.length > 0 && !(isPhrase && further.length > 0) ? told : further;
    }
  }
}

/** A name, then its password: "credentials: ada / hunter2". */
const LOGIN =
  /^(?:[ \t]*[:=])?(?:(?:[ \t]+|^)(?:are|is|as|with|using|mit|als|sind|an|ein|(?:to|at|beim?|im|for|f(?:ü|ue)rs?) (?:(?:the|my|our|der|dem|die|den|das|mein(?:e[mnr]?)?) )?\S{1,80})){0,3}(?:[ \t]+|(?<=:)[ \t]*\n[ \t]*)(?!(?:to|at|on|in|bei|auf|with|mit|as|als|via|using|is|are|sind)\b)[\w.@+-]{1,80}(?:[ \t]?[/|:][ \t]?|,?[ \t]+(?:(?:with|using|and|mit|und)[ \t]+|(?!\d+(?!\w))))(?!(?:19|20)\d\d\b)([^\s"',;/[]{3,63}[^\s"',;/.)\]])/i;
/** "Wifi: Kettle-7719". With a password behind it, that is how the network is called. */
const WIFI_NOTED = new RegExp(
  String.raw`^:\*{0,2}[ \t]+(?!802\.)([^\s"',;/()[]{7,62}[^\s"',;/.()\]])(?=[.,;]?(?:\s|$))(?![^\n]*(?:\n[^\n]{0,40})?(?:${NAMES.password}|key|schlüssel))`,
  'i',
);
const NEXT_LOGIN =
  /^(?:,|;|(?:,| )(?: ?and| ?und)|\n)\s{0,9}[\w.@+-]{1,80} ?[/|:] ?([^\s"',;/[]{3,63}[^\s"',;/.)\]])/i;

function allLogins(rest: string): Span[] {
  const logins = lastGroup(LOGIN, rest, looksSecret);
  for (let end = logins[0]?.[1]; end !== undefined; ) {
    const from: number = end;
    const next = lastGroup(NEXT_LOGIN, rest.slice(from), looksSecret);
    logins.push(...next.map(([start, to]): Span => [from + start, from + to]));
    end = next[0] && from + next[0][1];
  }
  return logins;
}

const DIGITS = new RegExp(
  [
    String.raw`^(?:\\?["']|\*{1,3}|['’]s)?`,
    `(?:${LEADS_TO}(?:[ \\t]+(?:now|still|always|currently|previously|originally|jetzt|noch|immer|aktuell|derzeit|bisher|früher)(?=[ \\t]))?)?[はを是]?`,
    String.raw`(?:[ \t]*[:=：]\*{0,3})?[ \t]*\(?(?:\\?["'])?#?(\d(?: \d){3,7}(?=[.,;!]?\s*(?:\n|$))|\d{3}[ -]\d{2,3}(?:[ -]\d{4})?|\d\d \d\d(?! ?\d)|\d\d-\d\d-\d\d|\d{3,12})(?![\w%€$]|[.,:-]\d)`,
  ].join(''),
  'i',
);
/** "| PIN | 4711 |" */
const DIGITS_IN_ROW = /^[ \t*]*\|[ \t*]*(\d{3,12})(?=[#*]*[ \t]*(?:\||\n|$))/;
/** "24-8-31" */
const TURNS = new RegExp(
  String.raw`^(?:${LEADS_TO})?[ \t]+(\d{1,2}(?:[ -]\d{1,2}){2,3})(?![\w%€$]|[.,:-]\d)`,
  'i',
);

/** "The door code is C1947X" */
const LETTERED_CODE = new RegExp(
  String.raw`^(?:${LEADS_TO})?[ \t]+["'„“]?((?=[a-z]{0,11}\d)(?=\d{0,11}[a-z])[a-z\d][a-z\d#*]{2,10}[a-z\d])(?![\w-]|[.:]\w)`,
  'i',
);

/** "18-44-07 or 18-47-04": another that is written alike. */
function orElse(rest: string, [start, end]: Span): Span[] {
  const alike = rest.slice(start, end).replace(/\d/g, String.raw`\d`);
  const found = new RegExp(String.raw`^ (?:or|oder) (${alike})(?![\w%€$]|[.,:-]\d)`).exec(rest.slice(end));
  return found ? [[end + found[0].length - found[1]!.length, end + found[0].length]] : [];
}

/** "PIN Bank 4711" */
const PIN_OF =
  /^ (?:\p{Lu}\p{L}{1,15}|bank|card|karte|phone|handy|sim|visa):? (\d{4,8})(?![\w%€$]|[.,:-]\d)/u;
/** Where a value may begin that has a line of its own, on a page or in the text of one: `- listitem [ref=e5]: `. */
const OWN_LINE = String.raw`\n[ \t]*(?:- [a-z]+(?: \[[^\]\n]{1,40}\])*:?[ \t]+)?["']?`;

/** "Your sign-in code", a word or two about it, and below it the code. */
const CODE_BELOW = new RegExp(
  String.raw`^[^]{0,200}?${OWN_LINE}((?:[a-z]{1,2}-)?(?:\d{3}[ -]\d{3}|\d{5,8}))(?=["']?[ \t]*(?:\n|$))`,
  'i',
);
const NETWORK_KEY = new RegExp(
  String.raw`^(?:${LEADS_TO})?[ \t]*["']?(\d{4}(?:[ -]?\d{4}){1,15}|\d{8,63})(?![\w-])`,
  'i',
);
/** "The password they gave me is hunter22" */
const FAR_OFF = new RegExp(
  String.raw`^${LEADS_TO}[ \t]+["'\x60„“«]?([^\s"'“”„«»[]{3,63}[^\s"'\x60“”„«».,;:!?)\]])`,
  'i',
);
/** Between quotes there may be blanks in it. */
function farOff(rest: string, isSecret: (word: string) => boolean): Span[] {
  return lastGroup(FAR_OFF, rest, isSecret).map((word) => quotedAt(rest, word[0] - 1) ?? word);
}

const FIRST_LISTED = new RegExp(
  String.raw`(?:^(?:${LEADS_TO}|[ \t]+(?:are|is|sind|lauten))?[ \t]*:?\s*["']?|${OWN_LINE})((?=[a-z -]{0,12}\d)(?:\d{4} \d{4}|[a-z\d]{4,16}(?:-[a-z\d]{3,12}){0,4}))(?=["']?(?:[,;\s]|$))`,
  'i',
);

/** "Passwords: mail …, bank …", also each in a line of its own, "my passwords are … for the mail and …" */
const LISTED_PASSWORDS =
  /^[ \t]*:[ \t]*(?:[^\s](?:(?![.!?][ \t])[^\n])*|(?:\n[ \t]*[-*•]?[ \t]*[\p{L}\d .@/-]{2,40}[:=\t –-][ \t]*(?=\S*\d)\S{4,64}(?=[ \t]*(?:\n|$)))+)|^[ \t]+(?:are|were|sind)[ \t]+(?=[^\s\d]*\d)\S{4}(?:(?![.!?][ \t])[^\n])+/u;

/** The first code that follows, and all that are written alike. */
function listedCodes(rest: string): Span[] {
  const first = FIRST_LISTED.exec(rest)?.[1];
  if (!first) return [];
  const alike = first.replace(/[a-z\d]+/gi, ({ length }) => `[a-z\\d]{${length}}`);
  const codes = rest.matchAll(
    new RegExp(
      `(?<![\\w-]|\\s(?!(?:${IS}|and|or|und|oder|et) )[a-z]{2,20} )(?=[a-z -]{0,12}\\d)${alike}(?![\\w-])`,
      'gi',
    ),
  );
  return [...codes].map(({ 0: code, index }) => [index, index + code.length]);
}

const PHRASE =
  /^(?:[ \t]+(?:is|ist|lautet))?[ \t]*:?[ \t]+["']?([a-zäöüß]{2,20}(?:[ ,-]{1,2}[a-zäöüß]{2,20}){3,23})/i;

function lastGroup(pattern: RegExp, rest: string, isSecret = (_word: string) => true): Span[] {
  const found = pattern.exec(rest);
  const [whole = '', secret = ''] = found ?? [];
  const end = (found?.index ?? 0) + whole.length;
  return secret && isSecret(secret) ? [[end - secret.length, end]] : [];
}

/** What leads from the name to the password. In between may stand whose it is: "for the shop". */
const LEAD = new RegExp(
  [
    `^(?:${whose('for|at|of|f(?:ü|ue)rs?|beim?|von|vom|zum?|du|del|do|da|van|till?|för')}(?:`,
    String.raw`(?<sign>(?:\\?["'\x60](?=[:=])|\*{1,3}(?=:)|"(?= :))?[ \t\xa0\u202f]{0,4}(?::=|[:=：](?![=>]))(?:\*{1,3}(?=[ \t]))?[ \t]{0,4}(?:\n[ \t]{0,8})?)|`,
    String.raw`(?<cell>\*{0,3}[ \t]{0,40}\|[ \t]{0,40})|`,
    String.raw`(?<says>(?:['’]s|[ \t]+(?:${IS}))(?:[ \t]*:|[ \t]+(?:now|jetzt|previously|früher|bisher))?[ \t]+)|(?<particle>[ \t]?(?:[はを是는은를을][ \t]?|(?=[「『]))))|`,
    whose('for|f(?:ü|ue)rs?|beim?|du|del|do|da'),
    String.raw`[ \t]+(?<loose>\(?(?:(?:(?:(?:should|must|will) be )?(?:changed|set|geändert) (?:from|to|auf|von|zu|in)|(?:should|must|shall|will|soll)(?: now| jetzt)?(?: be)?|from|to|auf|von|zu|[–—-]>?|→)[ \t]+)?))`,
  ].join(''),
  'i',
);
function whose(prepositions: string): string {
  const article = '(?:the|my|our|das|den|die|dem|mein|meine?n?)';
  const kind = String.raw`(?:user(?:name)?|account|benutzer|konto)[ \t]`;
  return String.raw`(?:[ \t]+(?:${prepositions})(?:[ \t]+${article})?[ \t]+(?:${kind}+|(?!${kind}))(?:https?:\/\/[^\s"']{1,80}|[^\s"':=\uff1a]{1,80}(?!:\/\/)))?`;
}

const CLOSING: Readonly<Partial<Record<string, string>>> = {
  '"': '"',
  "'": "'",
  '`': '`',
  '„': '“”"',
  '“': '”',
  '‚': '‘’',
  '‘': '’',
  '«': '»',
  '»': '«',
  '「': '」',
  '『': '』',
};

/** Where no blanks stand between words, a password ends with its letters and signs: "パスワードはkettle7!です。" */
const NEXT_WORD = /(?<=^[!-~]{3,200})[\u3000-\u9fff\uac00-\ud7af\uff00-\uffef].*$/;

function toldPassword(kind: 'password' | 'pass' | 'key', name: string, rest: string, before: string): Span[] {
  const lead = LEAD.exec(rest);
  if (!lead?.groups) return [];
  const { sign, cell, says, particle, loose } = lead.groups;
  const start = lead[0].length;
  if (/^\\?["'`„“‚‘«»「『]/.test(rest.slice(start))) {
    const quoted = quotedAt(rest, start);
    if (!quoted) return [];
    const value = rest.slice(...quoted);
    if (particle !== undefined && !looksSecret(value)) return [];
    return (kind === 'key' ? looksLikeKey(value) : !isCode(value)) ? [quoted] : [];
  }

  const groups = kind === 'password' ? DIGIT_GROUPS.exec(rest.slice(start))?.[0] : undefined;
  if (groups) return [[start, start + groups.length]];
  const word = /^[^\s"`„“”«»]{1,200}/.exec(rest.slice(start))?.[0] ?? '';
  const value = word.replace(NEXT_WORD, '').replace(/[.,;)\]}'’]+$/, '');
  if (!value || word.startsWith(MASKED)) return [];
  const phrase =
    kind === 'password' &&
    cell === undefined &&
    !sign?.includes('\n') &&
    (loose === undefined ||
      /(?:\bbe|to|from|auf|von|zu|[–—→>-]) $/i.test(loose) ||
      SIGNS_IN_WITH.test(before)) &&
    phraseIn(rest.slice(start));
  const end = start + (phrase || value).length;
  /** `userPassword: Type` */
  const isName = /[a-z]$/.test(before) && /^[A-Z]/.test(name);

  function isPassword(): boolean {
    if (kind === 'key') return looksLikeKey(value);
    if (kind === 'pass') return looksSecret(value) && (loose === undefined || SIGNS_IN.test(before));
    if (looksSecret(value)) return cell === undefined || IN_ROW.test(before);
    if (cell !== undefined || particle !== undefined || sign?.includes('\n') || isRemark(value)) return false;
    const after = rest.slice(end);
    if (sign !== undefined) return !(isName || isCode(value) || IN_TITLE.test(value + after));
    if (says !== undefined) {
      if (!isWord(value)) return /^\d{4,}$/.test(value);
      const isTold = IS_MINE.test(before) || /^(?:[.,;!)]|\s*$|[ \t]*\n\s*\p{Lu})/u.test(after);
      return isTold || (/^ (?:and|und) /.test(after) && SIGNS_IN.test(after.slice(0, 30)));
    }
    return isPlainlyTold(value, before, after);
  }
  if (!phrase && !isPassword()) return [];
  // "Change my password from this to that."
  const next = /\b(?:from|von)[ \t]+$/i.test(loose ?? '') ? lastGroup(NEW_PASSWORD, rest.slice(end)) : [];
  return [
    [start, end],
    ...next.map(([from, to]): Span => {
      const { length } = phraseIn(rest.slice(end + from));
      return [end + from, length ? end + from + length : end + to];
    }),
  ];
}

/** "5821 0934 7712 6534", as routers have it on their back, "4711-8822-1234" */
const DIGIT_GROUPS = /^\d{4}([ -])\d{4}(?:(?:\1\d{4})+(?![\w-])|(?=[.,;!)]?(?:\s*$|\s*\n|[ \t](?!\d))))/;

/** "| Wifi password | …": a title such as "Reset password | Shop24" has no sign before it. */
const IN_ROW = /\|[ \t*]*(?:[^\s|]{1,20}[ \t]){0,2}$/;

const isWord = (value: string) => /^[\p{L}-]+[!?]*$/u.test(value);
/** "Passwort: Tipps für Eltern" */
const IN_TITLE = /^\p{Lu}\p{Ll}+ (?:für|for|von|of|zum|zur|gegen|über|about) \p{L}/u;

/** Where the words between quotes stand that begin at this place. */
function quotedAt(rest: string, at: number): Span | null {
  const start = at + (rest[at] === '\\' ? 2 : 1);
  const closing = CLOSING[rest[start - 1] ?? ''];
  if (!closing || /^(?:[\s),;\]}>+]|\[redacted)/.test(rest.slice(start))) return null;
  const length = [...rest.slice(start, start + 200)].findIndex(
    (sign) => closing.includes(sign) || sign === '\n',
  );
  if (length < 1 || rest[start + length] === '\n') return null;
  return [start, start + length - Number(rest[start + length - 1] === '\\')];
}

const SIGNS_IN =
  /\b(?:wi-?fi|wlan|user(?:name)?|log-?in|log in|sign in|account|benutzer(?:name)?|e-?mail)\b/i;
const SIGNS_IN_WITH =
  /(?:\b(?:with|using|use|mit)(?: the| my| dem| meinem)?|\b(?:and|und) (?:my|mein)|\b(?:as|user|username|login|als|benutzer(?:name)?|wi-?fi|wlan|ssid):? (?:is |ist )?[^\s,]{1,40},?(?: (?:and|und|with|mit))?(?: the| my| dem)?) $/i;
const NEW_PASSWORD = /^["']?[ \t]+(?:to|in|auf|zu)[ \t]+["']?([^\s"']{1,200}[^\s"'.,;])/i;

/** "with password swordfish", "username ada, password swordfish": letters alone, but it can hardly mean anything else. */
function isPlainlyTold(word: string, before: string, after: string): boolean {
  return (
    /^[a-zäöüß]{5,}$/i.test(word) &&
    !isRemark(word) &&
    SIGNS_IN_WITH.test(before) &&
    /^(?:[.,;!)]|\s*$|\s+(?:and|und|at|on|to|for|an|ein|bei|auf|für|please|bitte)\b)/i.test(after)
  );
}

function hasCheckDigit(number: string): boolean {
  const digits = [...number.replace(/\D/g, '')].map(Number).reverse();
  const sum = digits.reduce(
    (total, digit, place) => total + (place % 2 ? ((digit * 2) % 10) + Number(digit > 4) : digit),
    0,
  );
  return sum % 10 === 0;
}

/** The next words may look like a part of it: "AT61 1904 3002 3457 3201 ist …" */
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
