// People say in countless ways what their password or code is. So wherever their own message speaks of one, whatever
// could be it counts as it, unless it is known to be something else. A question about passwords tells none.
import { type Candidate, isTold, maskCandidates, maskNamed, PHONE_NUMBER, YEAR } from './named-secrets.ts';
import { maskToldInPassing } from './plain-secrets.ts';
import { ANY_LOCK, IN_MESSAGE, IS, OTHER_CODES, OTHER_NOUNS, SECRET_NAMES } from './secret-names.ts';

type Mask = (secret: string) => string;

/** What is longer was pasted: it has words like "key" and "log in" for many things. */
const LONGEST_MESSAGE = 800;
/** Of a long text, such lines are written as a message is. */
const LONGEST_LINE = 200;
/** A table, or a program */
const IS_PASTED =
  /\t.*\n.*\t|^[ \t]*(?:def|function|const|let|var|import|return|class|#include)\b.*[(=;:{]|[{;][ \t]*$/m;

/** What has numbers and names that are no secrets. A clause about one speaks of no secret any more. */
const OTHER_THINGS = [
  OTHER_CODES,
  'orders?|invoices?|bills?|tickets?|bookings?|reservations?|flights?|trains?|boarding[ _-]?pass|parcels?|tracking|issues?|prs?|commit|version|release|build|errors?',
  'rooms?|house|street|road|floor|seats?|page|line|chapter|photos?|files?|articles?|products?|count|conference|konferenz|section|contact|address|isbn|phone number|tel|reference',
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

const TIME = /^(?:[01]\d|2[0-3])[0-5]\d$/;
const BEFORE_TIME =
  /(?<!\p{L})(?:(?:at|um|by|since|seit|until|till|bis|around|before|after|gegen|à|las)|(?:[01]\d|2[0-3])[0-5]\d[ \t]*(?:to|bis|-|–))[ \t]+$/iu;
const BEHIND_TIME =
  /^[ \t]+(?:(?:on )?(?:(?:mon|tues|wednes|thurs|fri|satur|sun)day|today|tomorrow|\p{L}+tag|heute|morgen)(?!\p{L})|(?:to|until|till|bis|-|–)[ \t]+(?:[01]\d|2[0-3])[0-5]\d(?!\d))/iu;
const BEFORE_YEAR =
  /(?<!\p{L})(?:in|since|from|until|of|for|by|year|seit|von|ab|bis|jahr|en|desde|depuis|jan\p{L}*|feb\p{L}*|mar\p{L}*|märz|apr\p{L}*|ma[yi]|jun\p{L}*|jul\p{L}*|aug\p{L}*|sep\p{L}*|o[ck]t\p{L}*|nov\p{L}*|de[cz]\p{L}*),?[ \t]+$/iu;
/** "It's 2019", "alarm 2019" */
const SAID = new RegExp(
  String.raw`(?:[:=]|['’]s|${ANY_LOCK}|(?<!\p{L})(?:${IS}|now|jetzt|to|with|mit|auf|use|enter|type))[ \t]*$`,
  'iu',
);
/** "localhost:8080", "PORT=5432", "near 80331 Munich" */
const BEFORE_PLACE = /(?:localhost|\.\w+|\d):$|\w=$|(?<!\p{L})near $/iu;
/** "Log in to shop24", and in the title of a page "Sign in | Shop24" */
const BEFORE_SITE = /(?<!\p{L})(?:log|sign)[ -]?(?:in|on)?[ -]?(?:to|at)[ \t]+(?:(?:the|my)[ \t]+)?$/iu;
const IN_TITLE = /[|·–—-] $/;

const IS_NAME = new RegExp(`^(?:${SECRET_NAMES}|(?:${OTHER_THINGS})[_-]?\\d+[a-z]?)$`, 'iu');
/** "R7000", "HL-L2350DW" */
const MODEL = /^(?:[A-Z]{1,5}-)?[A-Z]{1,5}-?\d{2,5}[A-Z]{0,3}$/;
/** Paths and rows of a table */
const IS_PLACE = /^[/.\\]|\/.*\/|^@|[,;]\S/;

const SECRETS = new RegExp(`(?:${IN_MESSAGE})(?![ -]${OTHER_NOUNS})`, 'iu');
const LOCKS = new RegExp(ANY_LOCK, 'iu');
const isNaming = (text: string) => SECRETS.test(text) || LOCKS.test(text);

/** One thing that is said. */
const CLAUSE = /[\s\S]+?(?:[,;.!?](?=\s)|\n|(?<=\s)(?:and|und|but|aber|y|et)(?=\s)|$)/giu;
const SENTENCE = /^\s*.*?(?:[.!?](?=\s)|\n|$)/;
const ENDS_SENTENCE = /[.!?\n]$/;
const ASKED = String.raw`^\W*(?:(?:and|so|hey|hi|please|und|bitte|(?:can|could|would) you(?: please)?) )*`;
/** "How do I reset the password of …": such a question tells a secret only where it names it. */
const ASKS = new RegExp(
  String.raw`${ASKED}(?:(?:how|what|which|why|where|who|is|are|does|do|did|should|explain|compare|wie|was|welche[rs]?|warum|wo|ist|sind|erkläre?|vergleiche?)(?!\p{L})|(?:when|wann) (?:is|are|was|do|does|did|will|can|should|ist|war|muss|kann))|(?:setzen|ändern|finden)[.!?\s]*$`,
  'iu',
);
/** "Change the password on …, use …": what follows such a request may tell the new one in any words. */
const REQUESTS = new RegExp(
  String.raw`${ASKED}(?:reset|change|update|recover|find|look up|summari[sz]e|translate|convert|finde?|ändere?)(?!\p{L})`,
  'iu',
);

/** Masks what could be a secret in a person's own message. */
export function maskSpoken(text: string, mask: Mask): string {
  const isPasted = IS_PASTED.test(text);
  if (text.length <= LONGEST_MESSAGE && !isPasted) return maskClauses(text, mask);
  // Of what was pasted, a line that tells one secret may tell others in other words.
  const lines = text.split('\n');
  return maskNamed(text, mask)
    .split('\n')
    .map((line, at) => {
      const isSpoken = isPasted ? line !== lines[at] : line.length <= LONGEST_LINE;
      return isSpoken && line.length <= LONGEST_MESSAGE ? maskClauses(line, mask) : line;
    })
    .join('\n');
}

/** What a clause is about, those behind it are about as well, until one names another thing. */
function maskClauses(message: string, mask: Mask): string {
  if (!isNaming(message)) return message;
  const text = maskToldInPassing(message, mask);
  // Who speaks of a door alone may name a product, too: its code has digits.
  const isLock = !SECRETS.test(text);
  let end = 0;
  let isAsking = false;
  let startsSentence = true;
  const clauses = (text.match(CLAUSE) ?? []).map((clause) => {
    const start = end;
    end += clause.length;
    const isNamed = isNaming(clause);
    const sentence = startsSentence ? (SENTENCE.exec(text.slice(start))?.[0] ?? '') : '';
    // What follows a question belongs to it, until a secret is named again.
    if (isNaming(sentence)) isAsking = ASKS.test(sentence);
    const isRequest = startsSentence && REQUESTS.test(clause);
    startsSentence = ENDS_SENTENCE.test(clause);
    const isAboutSecret = isNamed || (OTHER_THING.test(clause) ? false : undefined);
    return { end, isNamed, isAsking: isAsking || isRequest, isAboutSecret };
  });
  // "Use 4711, that's the code"
  let isMeant = clauses.find(({ isAboutSecret }) => isAboutSecret !== undefined)?.isAboutSecret ?? true;
  const meant = clauses.map((clause) => {
    isMeant = clause.isAboutSecret ?? isMeant;
    return { ...clause, isMeant: isMeant && !clause.isAsking };
  });
  return maskCandidates(text, mask, (one, at) => {
    const clause = meant.find((its) => at < its.end);
    if (isLock && /\p{L}/u.test(one.word)) return false;
    return isTold(one) || (clause?.isMeant === true && !isOther(one, clause.isNamed && !isLock));
  });
}

/** "My FritzBox7590", "an Archer AX55", but a number only as in "a FritzBox 7590" */
const BEFORE_THING =
  /(?<!\p{L})(?:[Aa]n?|[Mm]y|[Oo]ur|[Tt]his|[Ee]ine?n?|[Mm]eine?[nmrs]?|[Uu]nsere?[nmrs]?)[ \t]+(?:\p{Lu}[\p{L}-]+[ \t]+)?$/u;
const BEFORE_ITS_NUMBER = /(?<!\p{L})(?:an?|eine?n?)[ \t]+\p{Lu}[\p{L}-]+[ \t]+$/u;

/** Whether it is known to be something else than a secret. */
function isOther({ word, before, after, isNumber }: Candidate, isNamed: boolean): boolean {
  return (
    NAMED.test(before) ||
    (isNumber ? BEFORE_ITS_NUMBER : BEFORE_THING).test(before) ||
    IS_NAME.test(word) ||
    IS_PLACE.test(word) ||
    MODEL.test(word) ||
    PHONE_NUMBER.test(word.replace(/[ -]/g, '')) ||
    BEFORE_PLACE.test(before) ||
    (TIME.test(word) && (BEFORE_TIME.test(before) || BEHIND_TIME.test(after))) ||
    (YEAR.test(word) && (BEFORE_YEAR.test(before) || !(isNamed || SAID.test(before)))) ||
    (!isNumber && (BEFORE_SITE.test(before) || (after === '' && IN_TITLE.test(before))))
  );
}
