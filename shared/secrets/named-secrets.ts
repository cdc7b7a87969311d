// Secrets that stand right where a text says what they are: "door code: 4711", "the password for the house is kettle25",
// "4711 is my PIN". Any text is searched for them, also an answer or a page, where nothing else may be taken for one.
import type { Mask } from './mask.ts';
import {
  ANY_LOCK,
  CARD_CODE,
  EVENT,
  IS,
  NAMES,
  nameOf,
  ON_PAGE,
  OTHER_CODES,
  OTHER_NOUNS,
  SECRET_CODE,
  SECRET_NAMES,
} from './secret-names.ts';
import { looksChosen, looksSecret } from './secret-words.ts';

/** A word or number that may be a secret, with what stands around it. */
export interface Candidate {
  word: string;
  before: string;
  after: string;
  /** What stands between the last secret and this one. */
  between: string;
  isNumber: boolean;
}

const DIGIT =
  'zero|oh|one|two|three|four|five|six|seven|eight|nine|null|eins|zwei|zwo|drei|vier|fünf|sechs|sieben|acht|neun|cero|uno|dos|tres|cuatro|cinco|seis|siete|ocho|nueve|zéro|un|deux|trois|quatre|cinq|sept|huit|neuf';
const SPELLED = String.raw`(?<!\p{L})(?:${DIGIT})(?:[ ,-]+(?:${DIGIT})){3,}(?!\p{L})`;
const WORD = new RegExp(
  [
    String.raw`\[[^\]\n]*\]`,
    SPELLED,
    String.raw`(?<![^\s"'„“(#])(?:[A-Z]-)?\d{1,7}(?:(?:-\d{2,7}|(?:-\d{1,7}){2,})|(?: \d{1,7})+)(?![\p{L}\d€$%]|[.,:/-]\d)`,
    // Between quotes may be a sentence, too.
    String.raw`(?<=["“„«\x60])(?![^"”»\x60\n]*(?:: |(?<!\p{L})(?:is|ist|code|pin|password|passwort|wi-?fi|wlan) ))[^\s"“”„«»\x60,;:)][^"“”„«»\x60\n]{2,60}(?=["“”»\x60])`,
    String.raw`(?:[^\s"“”„«»()[\]|\x60\\\u3000-\u9fff\uac00-\ud7af\uff00-\uffef]|\\(?!"))+`,
  ].join('|'),
  'giu',
);
const IS_SPELLED = new RegExp(`^${SPELLED}$`, 'iu');

const UNIT =
  /^[ \t]?(?:[€$£%]|(?:euros?|eur|dollars?|usd|pounds?|gbp|chf|bucks|[kcm]?m|km|k?g|[cm]?l|lbs?|oz|[gmk]b|mbit|ms|k?hz|min(?:ute)?s?|se[ck](?:ond)?s?|hours?|h|uhr|o['’]clock|[ap]m|days?|weeks?|months?|years?|people|persons?|guests?|words?|pages?|seats?|characters?|digits?|letters?|rows?|times|bytes|yen|tage|wochen|monate|jahre|stunden|minuten|personen|leute|gäste|wörter|seiten|zeichen|ziffern|personas|personnes|(?:failed )?(?:log-?ins|users|accounts|attempts|resets|requests|lines|items|customers|members|devices|codes|passwords)|nutzer|konten|zeilen|watts?|[km]bits?|megabits|pieces|(?:an?|per|each|every|pro|im) (?:day|night|week|month|year|tag|woche|monat|jahr)|degrees|square|long|wide|high|tall|deep|lang|breit|hoch|tief)(?![\p{L}\d])|(?:x|by|[*×÷]|(?:divided|multiplied) by|times|minus|mal|geteilt durch) \d)/iu;
const CURRENCY = /(?:[€$£]|(?<!\p{L})(?:eur|usd|gbp|chf))[ \t]?$/iu;
/** "1200 euro", "CHF 1200", "1200 square feet" */
export const isAmount = (before: string, after: string) => UNIT.test(after) || CURRENCY.test(before);
const DATE = /^(?:(?:19|20)\d\d[ -]\d\d?[ -]\d\d?|\d\d?[ -]\d\d?[ -](?:19|20)\d\d)$/;
const POSTAL_IN_INDIA = /(?<!\p{L})pin[ -]?code:? $/iu;

/** "SHOP-1234", "CVE-2024-3094" */
const ISSUE = /^[A-Z]{2,10}-\d{1,5}(?:-\d{4,6})?$/;

/** What a code of three digits is called. They are one only where it is spoken of. */
const SHORT_CODE = `${SECRET_CODE}|ziffer|comb(?:o|ination)|kombination`;
const BEFORE_SHORT = new RegExp(
  [
    String.raw`(?:${CARD_CODE})[^\d\n]{0,40}\s*$`,
    String.raw`(?:(?:${SHORT_CODE})(?:(?:[ \t]+\p{L}+,?){0,3}?(?:\s*[:=]|[ \t]+(?:${IS}|it['’]?s|to)))?|${ANY_LOCK}(?::|[ \t]+(?:${IS}|set to)))[\s"'„“(#|]*$`,
  ].join('|'),
  'iu',
);
const BEHIND_SHORT = new RegExp(
  String.raw`^ (?:${IS}) (?:the |my |der |die |mein )?(?:\p{L}+ )?\p{L}*?(?:${CARD_CODE}|${SHORT_CODE})`,
  'iu',
);

const BEHIND_CODE = /(?<!\p{L})code:? ["'“„]?$/iu;
const BEHIND_NAME = new RegExp(`(?:${SECRET_NAMES}):? ["'“„]?$`, 'iu');
/** A code of which nobody says that it opens anything */
const isAnyCode = (before: string) => BEHIND_CODE.test(before) && !BEHIND_NAME.test(before);
/** "The dishwasher shows code …", "What does code …" */
const READ_OFF =
  /(?<!\p{L})(?:(?:shows?|displays?|reports?|flashes|blinks|zeigt|meldet|blinkt|stopp?(?:s|ed) with)(?: me)?|(?:page|screen|display|machine|program) (?:says|reads)|what (?:does|do|is)|what['’]s|meaning of|was (?:bedeutet|hei(?:ß|ss)t|ist))(?: the| an?| der| den| einen)?(?: \p{L}+)? code:? ["'“„]?$/iu;
/** "The dishwasher has code E-24": people have other codes, and so have locks. */
const THING_GIVES =
  /(?<!\p{L})(?:machine|(?:dish)?washer|dryer|oven|fridge|freezer|boiler|heat(?:er|ing)|printer|car|engine|tv|console|playstation|xbox|camera|netflix|\p{L}*maschine|\p{L}*spüler|trockner|ofen|herd|heizung|drucker|auto|fernseher)(?: (?:has|gives|says|hat|gibt))(?: me| mir)?(?: the| an?| den| einen)?(?: \p{L}+)? code:? ["'“„]?$/iu;
/**
 * "Which town has the code 50667?", "look up the currency with the code 978": who asks what has a code takes it from a list
 * that everybody may read, unless such a thing is opened with one.
 */
const ASKED_ABOUT =
  /(?<!\p{L})(?:which|what|welche[rsmn]?|(?:what|which|who|was|welches) (?:is|ist) (?:the|d(?:er|ie|as))|(?:look up|find|search(?: for)?|suche?|finde?) (?:the|an?|d(?:ie|en|as)))(?: (?!of |rooms? )\p{L}+){0,2} (?!of |rooms? )(\p{L}+?)s? (?:has|have|uses?|is|with|hat|haben|mit|ist)(?: the| dem| den| der)? code:? ["'“„]?$/iu;
const IS_OTHER_CODE = new RegExp(OTHER_CODES, 'iu');
function isAskedAbout(word: string, before: string): boolean {
  const [, thing] = ASKED_ABOUT.exec(before) ?? [];
  return (
    thing !== undefined &&
    /^\d{2,6}$/.test(word) &&
    IS_OTHER_CODE.test(`${thing} code`) &&
    !AT_LOCK.test(before)
  );
}
const MEANS = /^["'”“]? (?:means?|stands? for|bedeutet)(?!\p{L})/iu;
const SHORT = /^(?:[a-z]{1,3}[-_]?)?\d{1,5}(?:-\d|[a-z])?$/i;
/** Words for how a code is sent or shown to somebody, who enters it elsewhere. */
const SENT =
  /(?<!\p{L})(?:e?-?mail|messages?|sms|text|note|letter|booking|confirmation|app|authenticator|check-?in|host|hotel|apartment|gate|door|lock|alarm|nachricht|zettel|buchung)(?!\p{L})[^.!?\n]*$/iu;
const ENTERED =
  /(?<!\p{L})(?:enter|type|use|log|sign|link|pair|verify|confirm|gib|tippe?|nimm|melde)(?!\p{L})/iu;
const isReadOff = (word: string, before: string, after: string) =>
  SHORT.test(word) &&
  isAnyCode(before) &&
  (READ_OFF.test(before) || MEANS.test(after) || (/^[a-z]/i.test(word) && THING_GIVES.test(before))) &&
  !SENT.test(before) &&
  !/^["'”“]? (?:for|für|to) /.test(after) &&
  !ENTERED.test(before + after);

/** "Your table is booked for Friday. The code is B-6582": who booked it shows it there, and it opens nothing. */
const BEHIND_BOOKING = new RegExp(
  [
    String.raw`(?=.*(?<!\p{L})(?:tables?|seats?|tickets?|appointment|flight|train|class|order|haircut|tisch|pl(?:a|ä)tze?|karten?|termin|flug|zug|kurs|bestellung)(?!\p{L}))`,
    String.raw`(?=.*(?<!\p{L})(?:booked|reserved|ordered|placed|confirmed|gebucht|reserviert|bestellt|bestätigt)(?!\p{L}))`,
    String.raw`.*(?<!\p{L})code(?::| is| ist| lautet)? ["'“„*]*$`,
  ].join(''),
  'isu',
);
const isBookingCode = (before: string) =>
  BEHIND_BOOKING.test(before) && !BEHIND_NAME.test(before) && !AT_LOCK.test(before) && !ENTERED.test(before);

/** "ERR_4012", "AADSTS50126", "0x80070057", "500" */
const ERROR_NUMBER = /^(?:(?:[A-Z]+[_-])*[A-Z]+[_-]?\d{2,}|0x[\da-f]+|\d{3,5})$/i;
const IN_CAPITALS = /^[^\p{Ll}]+$|^0x/u;
const FAILS =
  "fail(?:s|ed|ing|ure)?|errors?|cannot|(?:can|could|wo|does|did)n?['’]?t|unable|refuses|stuck|crash(?:es|ed)?|broken|(?:geht|klappt|funktioniert|kann|lässt)(?: \\p{L}+){0,3} nicht|fehler|scheitert|schlägt";
/** "I cannot log in, it says code", "the login fails with", "Anmeldung geht nicht, da steht Code" */
const BEFORE_ERROR = new RegExp(
  String.raw`(?<!\p{L})(?:(?:${FAILS})(?!\p{L})[^.!?\n]{0,60}(?:(?<!\p{L})(?:says?|said|shows?|displays?|reads?|gives?|get|getting|returns?|steht|zeigt|sagt|meldet|kommt)(?: me)?)|(?:fail(?:s|ed|ing)?|crash(?:es|ed)|scheitert|fehl)(?: with| mit|:)|error|fehler)(?: (?:an?|the|der|ein))?(?: (?:error|status|fehler|http))?(?:[ -]?(?:code|number|no\.?|nummer|nr\.?|message))?:? ["'“„(]?$`,
  'iu',
);
/** There it may be the code itself that fails, or one that was sent. */
const OF_CODE =
  /(?<!\p{L})(?:sms|text(?:ed)?|phone|handy|authenticator|pin|tan|otp|e?-?mail|door|gate|alarm|safe|lock)(?!\p{L})/iu;
const isError = (word: string, before: string) =>
  ERROR_NUMBER.test(word) && IN_CAPITALS.test(word) && BEFORE_ERROR.test(before) && !OF_CODE.test(before);

/** The longest secret that is found by its name. Keys that are longer show by their shape what they are. */
const LONGEST_SECRET = 300;

/** Masks the words and numbers of which `isSecret` says so. Amounts and dates are none. */
export function maskCandidates(
  text: string,
  mask: Mask,
  isSecret: (one: Candidate, at: number) => boolean,
  label = '',
): string {
  let last = text.length;
  return text.replace(WORD, (found, at: number) => {
    if (found.length > LONGEST_SECRET) return found;
    const [, lead = '', word = '', end = ''] =
      /^((?:['‘’*]|#(?=\d)|[\w.@+?&-]+(?:[/:=](?=[^\s/:=]+$)|: (?=[^\s:]+$)))*)(.*?)((?:(?<=^\P{L}*)!|[.,;:?'’*#)])*)$/su.exec(
        found,
      ) ?? [];
    const start = at + lead.length;
    const before = (label + text.slice(Math.max(0, start - 120), start)).slice(-120);
    const after = text.slice(start + word.length, start + word.length + 60);
    const isShort = /^\d{3}$/.test(word) && (BEFORE_SHORT.test(before) || BEHIND_SHORT.test(after));
    const isNumber = isShort || /^[A-Z]?\d{4,}$/.test(word.replace(/[ -]/g, ''));
    if (!isNumber && !looksSecret(word) && !IS_SPELLED.test(word)) return found;
    if (isNumber && (isAmount(before, after) || DATE.test(word))) return found;
    if (POSTAL_IN_INDIA.test(before) || ISSUE.test(word) || isReadOff(word, before, after)) return found;
    if (isError(word, before) || isBookingCode(before) || isAskedAbout(word, before)) return found;
    const between = text.slice(last, start);
    if (!isSecret({ word, before, after, between, isNumber }, start)) return found;
    last = start + word.length;
    return lead + mask(word) + end;
  });
}

const NAME = `(?:${SECRET_NAMES}|${SECRET_CODE}|(?<!\\p{L})(?:wi-?fi|wlan|2fa)(?!\\p{L}))(?![ -](?:${OTHER_NOUNS}))`;
/** "The password for the house", "the code they sent me": not where something else is said of it. */
const SAID_OF = String.raw`(?:[ \t]+(?!(?:and|but|or|so|then|und|aber|because|when|if|which|where)[ \t])[^\s,;!?]*[^\s.,:;!?]){0,7}?`;
const NOW = String.raw`(?:[ \t]+(?:now|still|always|currently|previously|not|jetzt|noch|immer|bisher|früher|nicht))?`;
const SIGN = String.raw`[*"'\x60]{0,3}[ \t]*(?:[:=?：「]|->)\s*`;
const TOLD_BEHIND = new RegExp(
  `(?:${[
    String.raw`${NAME}(?:${SAID_OF}(?:${SIGN}|[ \t]+-|['’]s|[ \t]+(?:${IS}|(?:isn|wasn)['’]t|be|reads|still|now|(?:changed|set|geändert) (?:to|auf|in|zu))${NOW}|[.,;] (?:it|es) (?:${IS}))|は|是)?`,
    // "Change the PIN of my card from 4711 to 4712"
    String.raw`(?:chang|set|updat|switch|replac|fill|änder|setz|stell)[^!?;\n]{0,60}?${NAME}${SAID_OF}[ \t]+(?:to|from|with|by|auf|von|in|zu|durch)`,
    // "Sign in with ada and kettle25", "admin / kettle25"
    String.raw`(?:(?:log|sign)[^.!?;\n]{0,20} (?:in(?:to)?|up)|regist(?:er|rier\p{L}*)|login|credentials|zugang\p{L}*|melde)(?!\p{L})[^!?;\n]{0,80}?(?:[:?]|[ \t](?:with|as|using|mit|als))[ \t]+[^\s,;]+(?:[ \t]*[/,]|[ \t]+(?:and|und|using|mit))`,
    String.raw`(?<!\p{L})(?:(?:router|login)[ \t:]+(?:admin|root)/|(?:admin|root) /|(?:user(?:name)?|wi-?fi|wlan|logins?)(?: is|:)?\s+\S+ ?/)`,
    String.raw`\|[ *]*(?:[^|\n]{1,30} )?${NAME}[ *]*\|`,
    String.raw`(?<![\p{L}_]|\{[ \t]*["']?)(?:pass|key|schl(?:ü|ue)ssel|${ANY_LOCK}(?<!phone|handy))${SIGN}`,
    String.raw`(?:with|using|use|mit)[ \t]+(?:(?:the|my|dem)[ \t]+)?(?:key|schl(?:ü|ue)ssel)`,
  ].join('|')})[ \\t"'„“(#*\\x60]*$`,
  'iu',
);
const TOLD_BEFORE = new RegExp(
  [
    String.raw`^["'”“*\x60]*(?:,?[ \t]+(?:thats|(?:that|it)['’]s)[ \t]+|[ \t]+(?:${IS}|=|as|als|for|in|into)[ \t]+|[ \t]+(?=(?:an?|eine?)[ \t]))(?:(?:the|an?|eine?|my|your|our|der|die|das|mein|dein|mon)[ \t]+)?(?:(?!(?:with|using|mit)[ \t])[\p{L}-]+[ \t]+){0,2}[\p{L}-]*?${NAME}`,
    // "Alarm 8842 (PIN)"
    String.raw`^["'”“*\x60]*[ \t]*\((?!${EVENT})(?:[\p{L}-]+[ \t]+)?(?:${NAMES.digits}|${NAMES.password}|(?:code)(?<!${OTHER_CODES}))\)`,
    String.raw`^[ \t]+(?:still )?opens? (?:\p{L}+ )?${ANY_LOCK}`,
    String.raw`^[ \t]+to (?:verify|confirm|authenticate|(?:log|sign) ?in)(?!\p{L})`,
  ].join('|'),
  'iu',
);

/** "Passwords: Netflix kettle25, bank kettle26" */
const LISTED =
  /(?<!\p{L})(?:pass(?:words|w(?:ö|oe)rter)|kennw(?:ö|oe)rter|pins)(?::| are| sind)(?:(?!\.\s|\n\n)[\s\S])*[\s(]$/iu;
/** A line below "Passwords" that may hold one. The menu of a page has neither numbers nor signs there. */
const ENTRY = String.raw`(?![ \t]*(?:#|- heading))(?=[^\n]*[\d:–—-])[^\n]+`;
/**
 * A line that says no more than "My passwords" or "Door codes", perhaps behind what the whole text is called, and the list
 * below it: its lines, or paragraphs as in the text of a page. Also in a snapshot: `- heading "Passwords" [level=1]`
 */
const LIST = new RegExp(
  [
    String.raw`^((?:\w{1,40}: )?[ \t#*]*(?:- [a-z]+(?: "|: ))?(?:[^\n]{0,80} (?:my|our|meiner?|unserer?) )?`,
    nameOf(String.raw`pass(?:words|w(?:ö|oe)rter)|kennw(?:ö|oe)rter|(?<!\p{L})pins|(?:${NAMES.digits})s`),
    String.raw`[*:"]*(?: \[[^\]\n]{1,40}\])*:?[ \t\r]*\n(?:[ \t\r]*\n){0,2})`,
    String.raw`((?:${ENTRY}(?:\n[ \t\r]*\n|(?![^])))+|(?:${ENTRY}(?:\n|$))+)`,
  ].join(''),
  'gimu',
);
/** `- listitem [ref=e5]: "Google: kettle25"`: the quotes are the snapshot's. */
const QUOTED_ENTRY = /(?<=^[ \t]*- [a-z]+(?: \[[^\]\n]{1,40}\])*: )"/m;
const ENDS_ENTRY = /^["'”*`)#]*(?:[ \t]*(?:[,;(\r\n]|$)| \[)/;
function isListed({ word, before, after }: Candidate): boolean {
  const name = before.slice(before.lastIndexOf('\n') + 1);
  const isWhole = ENDS_ENTRY.test(after) || /[:–—-][ \t*]*$/.test(name);
  return isWhole && !YEAR.test(word) && /\p{L}/u.test(name + word) && !/\p{L}[.!?] /u.test(name);
}
export const maskLists = (text: string, mask: Mask): string =>
  text.replace(
    LIST,
    (_whole, heading: string, list: string) =>
      heading +
      list
        .split(QUOTED_ENTRY)
        .map((entries) => maskCandidates(entries, mask, isListed))
        .join('"'),
  );

/** "My PIN is 4711 or 4712", "…, change it to 4713" */
const GOES_ON = new RegExp(
  String.raw`^["'”“*\x60#).!]*(?:(?:[ \t,;/(]|(?<!\p{L})(?:and|or|not|but|then|now|maybe|it|is|was|instead|of|to|und|oder|nicht|sondern|dann|jetzt|statt|auf)(?!\p{L})|['’]s|->|→|${ANY_LOCK})+|[^\n\d]{0,30}(?<!\p{L})(?:change|make|set|ändere?|setze?) (?:it|that|es|sie|das) (?:to|auf|in|zu) )["'„“(]?$`,
  'iu',
);
/** A line of somebody's notes: "Gate 7719#", "PIN bank 4486", "PIN for my EC-Karte 4487" */
const NOTED = new RegExp(
  String.raw`(?:^|\n)[-*• \t]*(?:${ANY_LOCK}(?<!phone|handy|set alarm)(?: \p{L}+)?|(?:${NAMES.digits})(?: [\p{L}-]+){0,3}) $`,
  'iu',
);
/** "Alarm 2290, turn it off within 30 s", but not "Alarm 0630, then breakfast" */
const NOTED_ALARM = /(?:^|\n)[-*• \t]*alarm(?:anlage)?:? $/i;
export const TIME = /^(?:[01]\d|2[0-3])[0-5]\d$/;
const ENDS_LINE = /^#?[ \t]*(?:\n|$)/;
export const isPhoneNumber = (word: string) => /^0\d{8,}$/.test(word.replace(/[ -]/g, ''));

/** "The three digits on the signature strip, 983", "the security number of my Visa … 983" */
const BEHIND_CARD_CODE = new RegExp(
  String.raw`(?:${CARD_CODE})(?:[ \t]+(?:${IS}|sont|son|sono|são|zijn|which|the|my|of|on|strip|panel|(?:credit|debit|bank)?[ -]?card|visa|mastercard|auf|der|meiner|\p{L}*karte|de|la|ma|mi|carte|tarjeta|carta))*[^\p{L}\d\n]{0,4}$`,
  'iu',
);

const MAKES = 'creat|generat|regenerat|issu|rotat|renew|erstell|erzeug';
/** `Created key "build": …`, "The key was created: …" */
const NEW_KEY = new RegExp(
  String.raw`(?<!\p{L})(?:(?:${MAKES}|new|neue)\p{L}*[^.!?;:\n]{0,30}?(?<!\p{L})(?:key|schl(?:ü|ue)ssel)|(?:key|schl(?:ü|ue)ssel)(?!\p{L})[^.!?;:\n]{0,60}?(?<!\p{L})(?:${MAKES})\p{L}*)(?!\p{L})[^.!?;:\n]{0,60}:\s*["'“„*\x60]*$`,
  'iu',
);
/** Letters and digits as no name has them: a key may also be that of a record. */
const IS_RANDOM = /^(?=.{12}).*(?:\d[a-z]+\d|[a-z]\d+[a-z])/i;

export const isTold = ({ word, before, after, between }: Candidate) =>
  TOLD_BEHIND.test(before) ||
  (IS_RANDOM.test(word) && NEW_KEY.test(before)) ||
  (/^\d{3}$/.test(word) && BEHIND_CARD_CODE.test(before)) ||
  TOLD_BEFORE.test(after) ||
  (ENDS_LINE.test(after) && NOTED.test(before)) ||
  (/^[,;]/.test(after) && !TIME.test(word) && NOTED_ALARM.test(before)) ||
  (LISTED.test(before) && !YEAR.test(word)) ||
  (ENDS_CLAUSE.test(after) && OPENED_WITH.test(before)) ||
  (ENDS_CLAUSE.test(after) && looksChosen(word) && SIGNED_IN_WITH.test(before)) ||
  (AT_LOCK_BEHIND.test(after) && ENTERS.test(before)) ||
  (GOES_ON.test(between) && !isPhoneNumber(word));

/** "The key box opens with 4476", "you get in with 4472": whole numbers, and not what something is made with. */
const OPENED_WITH = new RegExp(
  String.raw`(?:${ANY_LOCK}[ \t]+(?:opens?|unlocks?|disarms?|(?:can be|is|are) (?:opened|unlocked|disarmed)|(?:goes|turns) off|öffnet|geht(?: auf| aus)?)|(?<!\p{L})(?:you|guests|they) (?:can )?get in(?:side)?|(?<!\p{L})let yourself in)[ \t]+(?:with|mit)[ \t]+["'„“(*\x60]*$`,
  'iu',
);
/** The same of what has a password: "with user ada and …", "ssh ada@nas with …", "unlock the PDF with …" */
const SIGNED_IN_WITH =
  /(?<!\p{L})(?:(?:with|as|using|mit|als)[ \t]+(?:the[ \t]+)?user(?:name)?[ \t]+[^\s,;]+(?:,|[ \t]+(?:and|und|with|mit))|(?:s(?:sh|cp|ftp)[ \t]+\S+@\S+|(?:(?:un)?lock|(?:de|en)crypt|protect|(?:ent|ver)schlüssele)[ \t][^.,!?;\n]{1,60}|(?:laptop|computer|notebook|tablet|pc|mac)[ \t]+(?:opens|unlocks))[ \t]+(?:with|using|mit))[ \t]+["'„“(*\x60]*$/iu;
const ENDS_CLAUSE = /^["'”“*`)]*#?(?:[.,;:!?)]|\s*$|\s*\n|[ \t]+(?:and|then|und|dann|auf|aus)(?!\p{L}))/iu;
/** "Enter 4473 at the gate", "enter the customer code 4473 at the gate" */
const ENTERS =
  /(?<!\p{L})(?:enter|type|press|dial|(?:key|punch|tap|put|type)(?:s|es)? in|gib|tippe?)[ \t]+(?:(?:the|my|our|den)[ \t]+(?:\p{L}+[ \t]+)?code[ \t]+)?["'„“(*`]*$/iu;
const AT_LOCK_BEHIND = new RegExp(
  String.raw`^["'”“*\x60)]*#?[ \t]+(?:at|on|into|an|am)[ \t]+(?:(?:the|der|die|das)[ \t]+)?${ANY_LOCK}`,
  'iu',
);

const AT_LOCK = new RegExp(`${ANY_LOCK}(?<!phone|handy)`, 'iu');
const ON_DEVICE = /(?<!\p{L})(?<!my )i(?:phone|pad) code $/iu;
/**
 * Hides secrets in the words of a search. There a code that opens nothing is what somebody wants to know
 * about: "dishwasher code 4015", "iphone code 4013".
 */
export const maskSearched = (text: string, mask: Mask): string =>
  maskCandidates(text, mask, (one) => {
    const isAsked = ON_DEVICE.test(one.before) || (isAnyCode(one.before) && !AT_LOCK.test(one.before));
    return isTold(one) && !isAsked;
  });

export function maskNamed(text: string, mask: Mask): string {
  let label = { text: '', end: -REACH, hasValue: false };
  let above = '';
  return text.replace(PARAGRAPH, (lines, at: number) => {
    // Before the secret itself has come, the names of several things may stand above their values.
    const isOther = label.hasValue && OTHER_LABEL.test(above);
    if (lines.trim()) above = lines;
    const isValue = !isOther && at - label.end < REACH && VALUE_ALONE.test(lines);
    const masked = maskCandidates(
      lines,
      mask,
      (one) => (isValue ? !YEAR.test(one.word) : isTold(one)),
      isValue ? label.text : '',
    );
    // Others, such as an IBAN, are known by their form and masked already.
    const hasValue = masked !== lines || lines.includes('[redacted');
    if (hasValue) label.hasValue = true;
    if (isValue && masked !== lines) label.end = at + lines.length;
    else if (IS_NAMED.test(lines))
      label = { text: `${lines.trim().slice(-40)}: `, end: at + lines.length, hasValue };
    return masked;
  });
}

export const YEAR = /^(?:19|20)\d\d$/;
const IS_NAMED = new RegExp(ON_PAGE, 'iu');
/** A line that says nothing else: "Order number", "Total amount (EUR)", `- term [ref=e4]: Amount` */
export const OTHER_LABEL = new RegExp(
  [
    String.raw`^[ \t]*(?:- [a-z]+(?: \[[^\]]{1,40}\])*:?[ \t]+)?["']?(?:(?:total|monthly|daily|available|current|your|ihre) )?(?:`,
    String.raw`(?:amount|total|sum|price|balance|limit|rent|deposit|fee|(?:gesamt)?betrag|summe|preis|miete|kaution|kontostand|saldo|importe|montant)(?: (?:in )?\(?(?:€|eur|euros?|usd|gbp|chf)\)?)?`,
    String.raw`|(?:phone|mobile|order|invoice|booking|customer) (?:number|no\.?|id)|(?:telefon|handy|bestell|rechnungs|buchungs|kunden)-?(?:nummer|nr\.?)`,
    '|telephone|telefon|fax|order|invoice|date|bestellung|rechnung|datum',
    String.raw`):?["']?(?: \[[^\]]{1,40}\])*\s*$`,
  ].join(''),
  'iu',
);
/** A line, or a list with the line that introduces it */
const PARAGRAPH = /^(?![ \t]*- ).{2,40}:[ \t]*\n(?:.+(?:\n|$))+|.+/gm;
/** How far below its name a secret may stand. */
const REACH = 200;
/** Also in the text of a page: `- code [ref=e5]: 4821-9930` */
const VALUE_ALONE =
  /^[ \t]*(?:- [a-z]+(?: \[[^\]]{1,40}\])*:?[ \t]+)?["']?(?=\D*\d)(?:[^\s:=,;]{3,64}={0,2}|[\w-]{1,5} \d{3})["']?(?: \[[^\]]{1,40}\])*\s*$/;
