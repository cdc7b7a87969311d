// People say in countless ways what their password or code is. So wherever a text speaks of one, whatever could be it
// counts as it, unless it is known to be something else.
import { ANY_LOCK, IN_MESSAGE, IS, ON_PAGE, OTHER_CODES, SECRET_NAMES } from './secret-names.ts';
import { looksSecret } from './secret-words.ts';

/** A longer text is a page rather than a message: it has words like "key" and "log in" for many things. */
const LONGEST_MESSAGE = 800;

/** What has numbers and names that are no secrets. A clause about one speaks of no secret any more. */
const OTHER_THINGS = [
  OTHER_CODES,
  'orders?|invoices?|bills?|tickets?|bookings?|reservations?|flights?|trains?|boarding[ _-]?pass|parcels?|tracking|issues?|prs?|commit|version|release|build|errors?',
  'rooms?|house|street|road|floor|seats?|page|line|chapter|photos?|files?|articles?|products?|count|conference|konferenz|section|contact|address|isbn|phone number|tel',
  'meetings?|calls?|appointments?|party|lunch|dinner|arriv(?:al|es?)|comes?|kommt|departure|price|rent|deposit|amount|total|budget|costs?|pays?|payment|book|buy',
  'bestell(?:ung|nummer)|rechnung|auftrag|sendung|paket|flug|zug|raum|zimmer|haus(?:nummer)?|stra(?:ß|ss)e|seite|zeile|plz|postleitzahl|vorwahl|termin|treffen|miete|preis|kostet|betrag|kaution|adresse',
  'pedido|factura|habitación|vuelo|tren|calle|precio|commande|facture|chambre|vol|rue|prix|bestelling',
].join('|');
const OTHER_THING = new RegExp(String.raw`(?<![\p{L}\d])(?:${OTHER_THINGS})(?![\p{L}\d])`, 'iu');
/** "Order no. 4711", "user ada42" */
const NAMED = new RegExp(
  String.raw`(?<![\p{L}\d])(?:${OTHER_THINGS}|user(?:name)?|benutzer(?:name)?|port|model)(?:[ -]?(?:no\.?|numbers?|nr\.?|nummer|id))?(?:[ \t]+(?:${IS}|from|to|von|auf|of))?[ \t:#"'„“(-]*$`,
  'iu',
);

/** Right behind its name, or that of its user, a secret may look like a year or a name, too. */
const TOLD = new RegExp(
  String.raw`(?:(?:${SECRET_NAMES}|code|wi-?fi|wlan)(?:[ \t]*-|(?:[ \t]+[^\s.,:;]+){0,5}?(?:[ \t]*[:=]|[ \t]+(?:${IS})))?| /)[ \t"'„“(#]*$`,
  'iu',
);

const SHORT_CODE = 'cvv2?|cvc2?|csc|cvn|code|código|codice|ziffer|comb(?:o|ination)|kombination';
const BEFORE_SHORT = new RegExp(
  String.raw`(?:${SHORT_CODE})(?:(?:[ \t]+\p{L}+,?){0,3}?(?:\s*[:=]|[ \t]+(?:${IS}|it['’]?s)))?[\s"'„“(#]*$`,
  'iu',
);
const BEHIND_SHORT = new RegExp(`^ (?:${IS}) (?:the |my |der |die |mein )?(?:${SHORT_CODE})`, 'iu');

const UNIT =
  /^[ \t]?(?:[€$£%]|(?:euros?|eur|dollars?|usd|pounds?|gbp|chf|bucks|[kcm]?m|km|kg|[gmk]b|mbit|ms|k?hz|min(?:ute)?s?|se[ck](?:ond)?s?|hours?|h|uhr|o['’]clock|[ap]m|days?|weeks?|months?|years?|people|persons?|guests?|words?|pages?|seats?|characters?|digits?|letters?|rows?|times|bytes|yen|tage|wochen|monate|jahre|stunden|minuten|personen|leute|gäste|wörter|seiten|zeichen|ziffern|personas|personnes)(?![\p{L}\d]))/iu;
const CURRENCY = /(?:[€$£]|(?<!\p{L})(?:eur|usd|gbp|chf))[ \t]?$/iu;
const TIME = /^(?:[01]\d|2[0-3])[0-5]\d$/;
const BEFORE_TIME = /(?<!\p{L})(?:at|um|by|until|till|bis|around|before|after|gegen|à|las)[ \t]+$/iu;
const BEHIND_TIME =
  /^[ \t]+(?:on )?(?:(?:mon|tues|wednes|thurs|fri|satur|sun)day|today|tomorrow|\p{L}+tag|heute|morgen)(?!\p{L})/iu;
const YEAR = /^(?:19|20)\d\d$/;
const BEFORE_YEAR =
  /(?<!\p{L})(?:in|since|from|until|of|for|by|year|seit|von|ab|bis|jahr|en|desde|depuis|jan\p{L}*|feb\p{L}*|mar\p{L}*|märz|apr\p{L}*|ma[yi]|jun\p{L}*|jul\p{L}*|aug\p{L}*|sep\p{L}*|o[ck]t\p{L}*|nov\p{L}*|de[cz]\p{L}*),?[ \t]+$/iu;
/** "It's 2019", "alarm 2019" */
const SAID = new RegExp(
  String.raw`(?:[:=]|['’]s|${ANY_LOCK}|(?<!\p{L})(?:${IS}|now|jetzt|to|with|mit|auf|use|enter|type))[ \t]*$`,
  'iu',
);
const DATE = /^(?:(?:19|20)\d\d[ -]\d\d?[ -]\d\d?|\d\d?[ -]\d\d?[ -](?:19|20)\d\d)$/;
const POSTAL_IN_INDIA = /(?<!\p{L})pin[ -]?code:? $/iu;
/** "localhost:8080", "PORT=5432", "near 80331 Munich" */
const BEFORE_PLACE = /(?:localhost|\.\w+|\d):$|\w=$|(?<!\p{L})near $/iu;
const PHONE_NUMBER = /^0\d{8,}$/;
/** "Log in to shop24", and in the title of a page "Sign in | Shop24" */
const BEFORE_SITE = /(?<!\p{L})(?:log|sign)[ -]?(?:in|on)?[ -]?(?:to|at)[ \t]+(?:(?:the|my)[ \t]+)?$/iu;
const IN_TITLE = /[|·–—-] $/;

const DIGIT =
  'zero|oh|one|two|three|four|five|six|seven|eight|nine|null|eins|zwei|zwo|drei|vier|fünf|sechs|sieben|acht|neun|cero|uno|dos|tres|cuatro|cinco|seis|siete|ocho|nueve|zéro|un|deux|trois|quatre|cinq|sept|huit|neuf';
const SPELLED = String.raw`(?<!\p{L})(?:${DIGIT})(?:[ ,-]+(?:${DIGIT})){3,}(?!\p{L})`;
const CANDIDATE = new RegExp(
  [
    String.raw`\[[^\]\n]*\]`,
    SPELLED,
    String.raw`(?<![^\s"'„“(#])(?:[A-Z]-)?\d{1,7}(?:(?:-\d{2,7}|(?:-\d{1,7}){2,})|(?: \d{1,7})+)(?![\p{L}\d€$%]|[.,:/-]\d)`,
    String.raw`(?<=["“„«\x60])[^\s"“”„«»\x60][^"“”„«»\x60\n]{2,60}(?=["“”»\x60])`,
    String.raw`(?:[^\s"“”„«»()[\]|\x60\\\u3000-\u9fff\uac00-\ud7af\uff00-\uffef]|\\(?!"))+`,
  ].join('|'),
  'giu',
);
const IS_SPELLED = new RegExp(`^${SPELLED}$`, 'iu');

/** What names a secret, and with it what one opens. */
interface Names {
  secrets: RegExp;
  all: RegExp;
}
const namesFrom = (pattern: string): Names => ({
  secrets: new RegExp(pattern, 'iu'),
  all: new RegExp(`${pattern}|${ANY_LOCK}`, 'iu'),
});
const PAGE = namesFrom(ON_PAGE);
const MESSAGE = namesFrom(IN_MESSAGE);

/** One thing that is said. */
const CLAUSE = /[\s\S]+?(?:[,;.!?](?=\s)|\n|(?<=\s)(?:and|und|but|aber|y|et)(?=\s)|$)/giu;

/** Masks what could be a secret. In a message one line may name what another tells, on a page each speaks for itself. */
export function maskSpoken(text: string, mask: (secret: string) => string): string {
  if (text.length <= LONGEST_MESSAGE) return maskClauses(text, MESSAGE, mask);
  let label = { text: '', end: 0 };
  return text.replace(PARAGRAPH, (lines, at: number) => {
    const isValue = at - label.end < REACH && VALUE_ALONE.test(lines);
    const masked = maskClauses(lines, PAGE, mask, isValue ? label.text : '');
    if (isValue && masked !== lines) label.end = at + lines.length;
    else if (PAGE.all.test(lines)) label = { text: `${lines.trim().slice(-40)}: `, end: at + lines.length };
    return masked;
  });
}

/** A line, or a list with the line that introduces it */
const PARAGRAPH = /^(?![ \t]*- ).{2,40}:[ \t]*\n(?:.+(?:\n|$))+|.+/gm;
/** How far below its name a secret may stand. */
const REACH = 200;
/** Also in the text of a page: `- code [ref=e5]: 4821-9930` */
const VALUE_ALONE =
  /^[ \t]*(?:- [a-z]+(?: \[[^\]]{1,40}\])*:?[ \t]+)?["']?(?=\D*\d)(?:[^\s:]{3,64}|[\w-]{1,5} \d{3})["']?(?: \[[^\]]{1,40}\])*\s*$/;

/** What a clause is about, those behind it are about as well, until one names another thing. */
function maskClauses(
  text: string,
  { secrets, all }: Names,
  mask: (secret: string) => string,
  label = '',
): string {
  if (!label && !all.test(text)) return text;
  // Who speaks of a door alone may name a product, too: its code has digits.
  const isLock = !label && !secrets.test(text);
  const clauses = (text.match(CLAUSE) ?? []).map((clause) => {
    const isNamed = all.test(clause);
    return { clause, isNamed, isAboutSecret: isNamed || (OTHER_THING.test(clause) ? false : undefined) };
  });
  // "Use 4711, that's the code"
  let isMeant = clauses.find(({ isAboutSecret }) => isAboutSecret !== undefined)?.isAboutSecret ?? true;
  const whole = label + text;
  let end = label.length;
  return clauses
    .map(({ clause, isNamed, isAboutSecret }) => {
      const start = end;
      end += clause.length;
      isMeant = isAboutSecret ?? isMeant;
      if (!isMeant) return clause;
      return clause.replace(CANDIDATE, (found, at: number) =>
        isLock && /\p{L}/u.test(found) ? found : maskWord(found, whole, start + at, isNamed && !isLock, mask),
      );
    })
    .join('');
}

function maskWord(
  found: string,
  text: string,
  at: number,
  isNamed: boolean,
  mask: (secret: string) => string,
): string {
  const [, lead = '', word = '', end = ''] =
    /^((?:['‘’*]|#(?=\d)|[\w.@+?&-]+[/:=](?=[^\s/:=]+$))*)(.*?)((?:(?<=^\P{L}*)!|[.,;:?'’*#)])*)$/su.exec(
      found,
    ) ?? [];
  const from = at + lead.length;
  const to = from + word.length;
  const isSecret = couldBeSecret(
    word,
    text.slice(Math.max(0, from - 60), from),
    text.slice(to, to + 30),
    isNamed,
  );
  return isSecret ? lead + mask(word) + end : found;
}

function couldBeSecret(word: string, before: string, after: string, isNamed: boolean): boolean {
  if (IS_SPELLED.test(word)) return true;
  const digits = word.replace(/[ -]/g, '');
  const isShort = /^\d{3}$/.test(word) && (BEFORE_SHORT.test(before) || BEHIND_SHORT.test(after));
  const isNumber = isShort || /^[A-Z]?\d{4,}$/.test(digits);
  if (!isNumber && !looksSecret(word)) return false;
  if (isNumber && (UNIT.test(after) || CURRENCY.test(before) || DATE.test(word))) return false;
  if (NAMED.test(before)) return false;
  if (/^\d{6}$/.test(digits) && POSTAL_IN_INDIA.test(before)) return false;
  if (isShort || TOLD.test(before)) return true;
  return !(
    IS_NAME.test(word) ||
    IS_PLACE.test(word) ||
    PHONE_NUMBER.test(digits) ||
    BEFORE_PLACE.test(before) ||
    (TIME.test(word) && (BEFORE_TIME.test(before) || BEHIND_TIME.test(after))) ||
    (YEAR.test(word) && (BEFORE_YEAR.test(before) || !(isNamed || SAID.test(before)))) ||
    (!isNumber && (BEFORE_SITE.test(before) || (after === '' && IN_TITLE.test(before))))
  );
}

const IS_NAME = new RegExp(`^(?:${SECRET_NAMES}|(?:${OTHER_THINGS})[_-]?\\d+[a-z]?)$`, 'iu');
/** Paths, rows of a table and "SHOP-1234" */
const IS_PLACE = /^[/.\\]|\/.*\/|^@|[,;]\S|^[A-Z]{2,10}-\d{1,5}$/;
