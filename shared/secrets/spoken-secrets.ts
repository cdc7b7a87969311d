// People say in countless ways what their password or code is. So wherever their own message speaks of one, whatever
// could be it counts as it, unless it is known to be something else. A question about passwords tells none but those that
// look made up. Who names a door or an alarm speaks of no secret yet: there only a number counts that is told of that
// very thing.

import { BEFORE_NAME, BEFORE_PASSWORD, maskMadeInMessage, maskMadeInText } from './made-secrets.ts';
import type { Mask } from './mask.ts';
import {
  type Candidate,
  isPhoneNumber,
  isTold,
  maskCandidates,
  maskNamed,
  TIME,
  YEAR,
} from './named-secrets.ts';
import { maskToldInPassing } from './passing-secrets.ts';
import { ANY_LOCK, IN_MESSAGE, IS, OTHER_CODES, OTHER_NOUNS, SECRET_NAMES } from './secret-names.ts';
import { isProduct, looksSecret } from './secret-words.ts';
import { isSentCode } from './sent-codes.ts';

/**
 * The longest text that was typed as a message. What is longer was pasted: it has words like "key" and "log
 * in" for many things.
 */
const LONGEST_MESSAGE = 800;
/** The longest line of a long text that is written as a message is. */
const LONGEST_LINE = 200;
/** A table, or a program */
const IS_PASTED =
  /\t.*\n.*\t|^[ \t]*(?:def|function|const|let|var|import|return|class|#include)\b.*[(=;:{]|[{;][ \t]*$/m;

/** Things with numbers and names that are no secrets. A clause about one speaks of no secret any more. */
const OTHER_THINGS = [
  OTHER_CODES,
  'orders?|invoices?|bills?|tickets?|bookings?|reservations?|flights?|trains?|boarding[ _-]?pass|parcels?|tracking|issues?|prs?|commit|version|release|build|errors?',
  'rooms?|house|street|road|floor|seats?|page|line|chapter|photos?|files?|articles?|products?|count|conference|konferenz|section|contact|address|isbn|ean|phone number|tel|reference',
  'meetings?|calls?|appointments?|party|lunch|dinner|arriv(?:al|es?)|comes?|kommt|departure|price|rent|deposit|amount|total|budget|costs?|pays?|paid|payment|spen[dt]|owe|took out|limit|book|buy',
  '(?:customer|member(?:ship)?|contract|policy|employee|client|serial|part|article|item|batch|lot|supplier)[ -](?:no\\.?|number|id)|(?:kunden|mitglieds?|vertrags|versicherungs|personal|serien|artikel|material|chargen|lieferanten)-?(?:nummer|nr\\.?)|zählerstand',
  'bestell(?:ung|nummer)|(?:rechnung|auftrag|sendung)(?:snummer)?|paket|flug|zug|raum|zimmer|haus(?:nummer)?|stra(?:ß|ss)e|seite|zeile|plz|postleitzahl|vorwahl|termin|treffen|miete|preis|kostet|betrag|kaution|adresse',
  '(?:case|file)[ -]number|aktenzeichen|vorgangsnummer|num[ée]ro de (?:dossier|client|commande|contrat)',
  'pedido|factura|habitación|vuelo|tren|calle|precio|commande|facture|chambre|vol|rue|prix|bestelling',
].join('|');
export const OTHER_THING = new RegExp(String.raw`(?<![\p{L}\d])(?:${OTHER_THINGS})(?![\p{L}\d])`, 'iu');
/** "Order no. 4711", "user ada42", "the port in .env to 9090" */
const NAMED = new RegExp(
  String.raw`(?<![\p{L}\d])(?:${OTHER_THINGS}|user(?:name)?|benutzer(?:name)?|port|model)(?:[ -]?(?:no\.?|numbers?|nr\.?|nummer|id))?(?: in \S*\.\S+)?(?:[ \t]+(?:${IS}|from|to|von|auf|of))?[ \t:#"'„“(-]*$`,
  'iu',
);

const CALLED_NUMBER = new RegExp(
  String.raw`(?:num(?:ber|mer)|(?<!\p{L})(?:no|nr|id)|-nr)\.?(?:[ \t]+(?:${IS}))?[ \t:#"'„“(*-]*$`,
  'iu',
);
/** Whether what stands before a number calls it that of another thing: "Your order number is …", but not "house: …" */
export const isNumberOfOther = (before: string) => CALLED_NUMBER.test(before) && NAMED.test(before);

const BEFORE_TIME =
  /(?<!\p{L})(?:(?:at|from|von|ab|um|by|since|seit|until|till|bis|around|before|after|gegen|à|las)|(?:[01]\d|2[0-3])[0-5]\d[ \t]*(?:to|bis|-|–)|(?:(?:mon|tues|wednes|thurs|fri|satur|sun)day|today|tomorrow|tonight|\p{L}+tag|mittwoch|heute|morgen|\d{1,2}\.? \p{L}{3,9}|check-?(?:in|out)(?: is)?|arrival|ankunft|(?:set|wake)[^.!?\n]* alarm(?: to)?),?)[ \t]+$/iu;
const BEHIND_TIME =
  /^[ \t]+(?:(?:on )?(?:(?:mon|tues|wednes|thurs|fri|satur|sun)day|today|tomorrow|\p{L}+tag|heute|morgen)(?!\p{L})|(?:to|until|till|bis|-|–)[ \t]+(?:[01]\d|2[0-3])[0-5]\d(?!\d))/iu;
const BEFORE_YEAR =
  /(?<!\p{L})(?:in|since|from|until|of|for|by|year|seit|von|ab|bis|jahr|en|desde|depuis|jan\p{L}*|feb\p{L}*|mar\p{L}*|märz|apr\p{L}*|ma[yi]|jun\p{L}*|jul\p{L}*|aug\p{L}*|sep\p{L}*|o[ck]t\p{L}*|nov\p{L}*|de[cz]\p{L}*),?[ \t]+$/iu;
/** "Enter 4500 as the amount" */
const BEHIND_OTHER = new RegExp(
  String.raw`^[ \t]+(?:as|for|als)[ \t]+(?:the[ \t]+|an?[ \t]+)?(?:${OTHER_THINGS})(?!\p{L})`,
  'iu',
);
/** "1240 windows" */
const IS_COUNT =
  /^[ \t]+(?!(?:gets|opens|works|comes|always|thanks|this|plus|unless|alles|falls|aufs|daraus|draus)(?!\p{L}))\p{Ll}{3,}s(?!\p{L})/u;
/** "It's 2019", "alarm 2019" */
const SAID = new RegExp(
  String.raw`(?:[:=]|['’]s|${ANY_LOCK}|(?<!\p{L})(?:${IS}|be|now|still|then|jetzt|noch|dann|danach|one|want|to|with|mit|auf|use|enter|type))[ \t]*$`,
  'iu',
);
/** "localhost:8080", "PORT=5432", "near 80331 Munich" */
const BEFORE_PLACE = /(?:localhost|\.\w+|\d):$|\w=$|(?<!\p{L})near $/iu;
/** "Log in to shop24", "ssh to build-server2", and in the title of a page "Sign in | Shop24", but not "Log in: ada | Kettle24" */
const BEFORE_SITE =
  /(?<!\p{L})(?:(?:log|sign)[ -]?(?:in|on)?|ssh|connect)[ -]?(?:to|at)[ \t]+(?:(?:the|my)[ \t]+)?$/iu;
const IN_TITLE = /^[^:]*[|·–—-] $/;

const IS_NAME = new RegExp(`^(?:${SECRET_NAMES}|(?:${OTHER_THINGS})[_-]?\\d+[a-z]?)$`, 'iu');
/** "R7000", "HL-L2350DW" */
const MODEL = /^(?:[A-Z]{1,5}-)?[A-Z]{1,5}-?\d{2,5}[A-Z]{0,3}$/;
/** Paths and rows of a table */
const IS_PLACE = /^[/.\\]|\/.*\/|^@|[,;]\S/;

const OPENS = '(?<!\\p{L})(?:opens|unlocks?|locked|disarm)(?!\\p{L})';
/** "The keys hang in the box" */
const KEYS_IN_BOX = String.raw`(?<!\p{L})(?:keys|(?:the|a|my|our) key)(?!\p{L})[^.!?;\n\d]{0,40}(?<!\p{L})box(?!\p{L})`;
/** "Tom: and the gate?", and below it "Anna: 4711" */
const ASKED_FOR_LOCK = String.raw`(?<!\p{L})(?:and|what['’]?s|what is|und|was ist) (?:the|your|d(?:er|ie|as)|deine?) ${ANY_LOCK}\??[ \t]*\n[^\n:\d]{1,30}:`;
/** "The gate is 7742", "alarm 4711", "the safe in the bedroom: 7742", "the garage opens with 7742" */
const TOLD_OF_LOCK = new RegExp(
  `(?:${[
    String.raw`${ANY_LOCK}(?: (?:panel|keypad))?(?:[ \t]+(?:on|in|at|by|of|am|im|beim|vom)[ \t]+(?:(?:the|my)[ \t]+)?\p{L}+(?: \d+)?|[ \t]*\([^)\n]*\))?(?:[:=,]|[ \t]+(?:${IS}|has|hat|needs|wants)(?!\p{L}))?(?:[ \t]+(?:now|still|jetzt|noch))?`,
    String.raw`(?:${ANY_LOCK}|${OPENS}|${KEYS_IN_BOX})[^.!?;\n\d]{0,40}[ \t](?:with|mit|set to)`,
    KEYS_IN_BOX,
    ASKED_FOR_LOCK,
    String.raw`(?:chang|set|switch|updat|änder|stell)[^.!?;\n\d]{0,30}${ANY_LOCK}[^.!?;\n\d]{0,30}[ \t](?:from|to|von|auf)`,
    String.raw`(?<!\p{L})(?:enter|type|press|dial|comb(?:o|ination)|it(?:['’]s| is| was) (?:still|now)|it used to be)|(?:^|[.,;:!?\n])\s*use`,
  ].join('|')})[ \t]+["'„“(#*\`]*$`,
  'iu',
);
/** "4711#", "7742 gets her through the front door" */
const TOLD_TO_LOCK = new RegExp(
  String.raw`^#|^[ \t]+(?:(?:into|for|für)[ \t][^.,;!?\n\d]{0,8}(?:keypad|alarm)|(?:gets?|opens?)[ \t][^.,;!?\n\d]{0,25}${ANY_LOCK})`,
  'iu',
);
/** "The cleaner needs 3390 for the front door", but not "We need 1200 for the new door" */
const NEEDS = /(?<!\p{L})(?:needs?|uses?|takes?|braucht|nimmt)[ \t]+["'„“]?$/iu;
const FOR_LOCK = new RegExp(
  String.raw`^["'”“]?[ \t]+(?:for|at|für|an)[ \t]+(?:(?:the|my|our|die|das|den|der)[ \t]+)?(?!new |neue)${ANY_LOCK}`,
  'iu',
);
/** "Bike: 4711, gym locker: 4712" */
const LISTED_WITH_LOCK = new RegExp(String.raw`^[,;\n][ \t]*(?:\p{L}+[ \t]+)?${ANY_LOCK}: \d`, 'iu');
/** Tells a number in a clause behind that about a secret: "…, 4712 from Friday", "…, now it's 4712", "…, I meant 4712" */
const GOES_ON = new RegExp(
  String.raw`(?:^|[,;.!?\n])\s*$|(?<!\p{L})(?:meant?|meinte|make that)[ \t]*$|${SAID.source}`,
  'iu',
);
/** "Visa PIN 4711, Mastercard 4712", "der Türcode ist 4711 und der fürs Rad 4712" */
const LABELLED =
  /(?:[,;\n]|(?<!\p{L})(?:and|und|y))\s+(?:(?:the one|der|die|das|el|la)(?: \p{L}+){1,4}|\p{Lu}\p{L}+) $/u;
/**
 * A bank card. It has numbers of many kinds: its limit, what was paid with it. One of its own shows by its
 * form what it is.
 */
const CARD = '(?:credit|debit|bank) ?card|kreditkarte';
const SECRETS = new RegExp(`(?!${CARD})(?:${IN_MESSAGE})(?![ -]${OTHER_NOUNS})`, 'iu');
const LOCKS = new RegExp(
  `${ANY_LOCK}|${OPENS}|${KEYS_IN_BOX}|${CARD}|(?<!\\p{L})(?:press(?= (?!20)\\d{4})|(?<=\\d )to open)`,
  'iu',
);
/**
 * What speaks of signing in. It names other things than secrets as well: "Log in to the school and open the course
 * Maths2"
 */
const SIGN_IN =
  /(?<!\p{L})(?:(?:log|sign)(?: \w+)?[ -]?(?:in(?:to)?|up)|(?:melde|log(?:ge)?) (?:mich|dich|uns)|accounts?)(?!\p{L})/giu;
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

/** "Ski pass 5400, lift 1200: what is the total?" There a bare number is an amount, unless a code is told as well. */
const CALCULATES =
  /(?<!\p{L})(?:(?:the|in) (?:total|sum|average|difference)(?=[^\p{L}\d]*(?:$|\n|\?))|(?:sort|rank|order|compare)[^.!?\n\d]{0,30} by (?:price|cost)|add (?:up|them|these)|wie viel (?:ist|macht) das|(?:die|in) summe|insgesamt\?)/iu;

/** "Our Netflix is ada@shop.example and Kettle24" */
const LOGIN_IS =
  /((?<!(?<!\p{L})(?:contact|host|guests?|attendees?|organi[sz]er|from|to|b?cc|von|an)(?: is| ist|:)?)(?: is| ist|:) [\w.+-]{1,64}@[\p{L}\w-]{1,63}(?:\.[\p{L}\w-]{1,63}){1,5} (?:and|with|und|mit) )(?=[^\s,;]*\p{L})([^\s"',;/]{5,63}[^\s"',;/.)!?])(?=[.,;!?)]*(?:\s|$))(?! (?:is|are|ist) )/giu;
const maskLogins = (text: string, mask: Mask): string =>
  text.replace(LOGIN_IS, (whole, lead, word) =>
    looksSecret(word) && !MODEL.test(word) && !IS_NAME.test(word) ? lead + mask(word) : whole,
  );

/** Masks what could be a secret in a person's own message. */
export const maskSpoken = (text: string, mask: Mask): string =>
  maskWhole(text, mask, !CALCULATES.test(text) || maskNamed(text, () => '') !== text);
/** The same but for bare numbers that may be anything else as well. */
export const maskSurelySpoken = (text: string, mask: Mask): string => maskWhole(text, mask, false);

const maskWhole = (text: string, mask: Mask, isGuessing: boolean): string =>
  (text.length <= LONGEST_MESSAGE ? maskMadeInMessage : maskMadeInText)(
    maskLines(text, mask, isGuessing),
    mask,
  );

function maskLines(message: string, mask: Mask, isGuessing: boolean): string {
  const text = maskLogins(message, mask);
  const isPasted = IS_PASTED.test(text);
  if (text.length <= LONGEST_MESSAGE && !isPasted) return maskClauses(text, mask, isGuessing);
  // Of what was pasted, a line that tells one secret may tell others in other words.
  const lines = text.split('\n');
  return maskNamed(text, mask)
    .split('\n')
    .map((line, at) => {
      const isSpoken = isPasted ? line !== lines[at] : line.length <= LONGEST_LINE;
      return isSpoken && line.length <= LONGEST_MESSAGE ? maskClauses(line, mask, isGuessing) : line;
    })
    .join('\n');
}

/**
 * Hides secrets clause by clause. What one is about, those behind it are about as well, until one names
 * another thing.
 */
function maskClauses(said: string, mask: Mask, isGuessing: boolean): string {
  const message = maskCandidates(
    said,
    mask,
    (one) => (isGuessing || one.word.length > 5) && isSentCode(one) && !isOther(one, false),
  );
  if (!isNaming(message)) return maskNamed(message, mask);
  const text = maskToldInPassing(message, mask);
  const isLock = !SECRETS.test(text);
  const isSigningIn = !isNaming(text.replace(SIGN_IN, ' '));
  let end = 0;
  let isAsking = false;
  let startsSentence = true;
  const clauses = (text.match(CLAUSE) ?? []).map((clause) => {
    const start = end;
    end += clause.length;
    const isNamed = SECRETS.test(clause);
    const sentence = startsSentence ? (SENTENCE.exec(text.slice(start))?.[0] ?? '') : '';
    // What follows a question belongs to it, until a secret is named again.
    if (isNaming(sentence)) isAsking = ASKS.test(sentence);
    const isRequest = startsSentence && REQUESTS.test(clause);
    startsSentence = ENDS_SENTENCE.test(clause);
    const isAboutSecret = isNamed || (OTHER_THING.test(clause) ? false : undefined);
    return { end, isNamed, isAsking: isAsking || isRequest, isAboutSecret };
  });
  // "Use 4711, that's the code"
  let isMeant = clauses.find(({ isAboutSecret }) => isAboutSecret !== undefined)?.isAboutSecret ?? !isLock;
  const meant = clauses.map((clause) => {
    isMeant = clause.isAboutSecret ?? isMeant;
    return { ...clause, isMeant: isMeant && !clause.isAsking };
  });
  return maskCandidates(text, mask, (one, at) => {
    if (isTold(one) || isToldOfLock(one)) return true;
    if (!isGuessing || (!one.isNumber && isSigningIn && !BEFORE_PASSWORD.test(one.before))) return false;
    const clause = meant.find((its) => at < its.end);
    if (!clause?.isMeant || isOther(one, clause.isNamed)) return false;
    return (
      clause.isNamed ||
      !one.isNumber ||
      GOES_ON.test(one.before) ||
      (!TIME.test(one.word) && LABELLED.test(one.before))
    );
  });
}

const IS_PHONE = /(?:phone|handy)/iu;
/** "My phone is 07911 123456", "phone 555-0123", "phone (555) 0104": its number, which is longer than a PIN or in groups */
const isOfPhone = ({ word, before, after }: Candidate) =>
  IS_PHONE.test(before) &&
  (word.replace(/\D/g, '').length > 8 ||
    /\d\d[ -]\d{3}/.test(word) ||
    /^\)? ?\d{3}/.test(after) ||
    /\d\) ?$/.test(before));

function isToldOfLock(one: Candidate): boolean {
  const { word, before, after } = one;
  return (
    !/\p{L}/u.test(word) &&
    !isOfPhone(one) &&
    !NAMED.test(before) &&
    !BEHIND_OTHER.test(after) &&
    !IS_COUNT.test(after) &&
    !(TIME.test(word) && BEFORE_TIME.test(before)) &&
    (TOLD_OF_LOCK.test(before) ||
      TOLD_TO_LOCK.test(after) ||
      (!/[05]0$/.test(word) && NEEDS.test(before) && FOR_LOCK.test(after)) ||
      (!TIME.test(word) && LISTED_WITH_LOCK.test(after) && /: $/.test(before)))
  );
}

const IN_SENTENCE_OF_LOCK = new RegExp(
  String.raw`${ANY_LOCK}(?<!phone|handy)|${KEYS_IN_BOX}|(?<!\p{L})(?:gets? in(?:side)?|let yourself in)(?!\p{L})`,
  'iu',
);
/** Words of programs, which have locks, too. */
const OF_PROGRAM =
  /(?<!\p{L})(?:process|pid|mutex|threads?|thread-safe|deadlock|database|transaction|rows?|files?|error)(?!\p{L})/iu;
const ANSWERS_FOR_LOCK = new RegExp(`${ASKED_FOR_LOCK} $`, 'iu');
function isInSentenceOfLock({ word, before, after }: Candidate): boolean {
  const sentence = `${before.split(/[.!?]\s|\n/).at(-1)}${word}${after.split(/[.!?]\s|\n/, 1)[0]}`;
  if (OF_PROGRAM.test(sentence)) return false;
  return IN_SENTENCE_OF_LOCK.test(sentence) || ANSWERS_FOR_LOCK.test(before);
}

/** "Front door 1299" may be its price, "Building 4410" its number, and a gate (1887) was built then. */
const BESIDE_LOCK = new RegExp(
  String.raw`${ANY_LOCK}[ \t]+$|(?:building|entrance|gate|tor|eingang)[ \t]*\($`,
  'iu',
);
const BESIDE_KEYS = /(?:lock ?box|key ?(?:box|safe)|schl(?:ü|ue)ssel(?:kasten|box|safe))[ \t]+$/iu;
/** "The door was 1299", but not "The door is 4711" */
const BEFORE_PRICE = new RegExp(String.raw`(?:\(|(?<!\p{L})(?:${IS}))[ \t]*$`, 'iu');
/** "Front door 6025, then take the lift" */
const LEADS_ON = /^,? (?:(?:and )?then|(?:und )?dann)(?!\p{L})/iu;
/** The end of what is told of a lock, but not "with 3000 visitors" */
const ENDS_THERE =
  /^["'”“*`]*#?(?:[.,;:!?)]|\s*$|\s*\n|[ \t]+(?:to|for|on|at|in|into|and|or|then|by|when|if|left|right|next|behind|beside|within|from|until|zum|ab|bis|für|am|an|im|und|oder|dann|wenn|links|rechts|neben|hinter)(?!\p{L}))/iu;

/** Hides numbers that are told of a lock, and are no price or address, in any text, such as what a host writes. */
export const maskToldOfLocks = (text: string, mask: Mask): string =>
  maskCandidates(text, mask, (one) => {
    const { word, before, after } = one;
    if (!/\d\D?\d\D?\d\D?\d/.test(word) || !ENDS_THERE.test(after)) return false;
    // "Set the alarm from 4711 to 4712"
    if (isTold(one)) return true;
    if (!isToldOfLock(one)) return false;
    if (isOther(one, false) || !isInSentenceOfLock(one)) return false;
    if (BEFORE_PRICE.test(before) && /(?:[059]0|[49]9|95)$/.test(word)) return false;
    return (
      !BESIDE_LOCK.test(before) ||
      BESIDE_KEYS.test(before) ||
      (LEADS_ON.test(after) && !TIME.test(word)) ||
      /^\d \d/.test(word)
    );
  });

/**
 * The codes in an agent's profile. Where that speaks of a lock, a number is its code, in whatever words.
 * Amounts are round.
 */
export function codesInProfile(text: string): string[] {
  const codes: string[] = [];
  maskCandidates(
    text,
    (code) => {
      codes.push(code);
      return code;
    },
    (one) =>
      /^\d{4,6}$/.test(one.word) &&
      !/[05]0$/.test(one.word) &&
      !isOther(one, false) &&
      isInSentenceOfLock(one),
  );
  return codes;
}

/** "My FritzBox7590", "an Archer AX55", but a number only as in "a FritzBox 7590" */
const BEFORE_THING =
  /(?<!\p{L})(?:[Aa]n?|[Mm]y|[Oo]ur|[Tt]his|[Ee]ine?n?|[Mm]eine?[nmrs]?|[Uu]nsere?[nmrs]?)[ \t]+(?:\p{Lu}[\p{L}-]+[ \t]+)?$/u;
const BEFORE_ITS_NUMBER =
  /(?<!\p{L})(?:(?:an?|eine?n?)[ \t]+\p{Lu}[\p{L}-]+|[Ff](?:ritz|RITZ)!?[Bb](?:ox|OX))[ \t]+$/u;

/** "MAX_USERS to 2500": a setting, as programs call them */
const BEHIND_SETTING =
  /(?<![\p{L}\d_])([A-Z][A-Z\d]*(?:_[A-Z\d]+)+)(?:[ \t]+(?:to|is|auf|ist))?[ \t:="'„“]*$/u;
function isOfSetting(before: string): boolean {
  const [, name] = BEHIND_SETTING.exec(before) ?? [];
  return name !== undefined && !isNaming(name.replaceAll('_', ' '));
}
const BEHIND_PHONE =
  /(?:phone|mobile|handy|telefon)(?:[ -]?(?:no\.?|number|nr\.?|nummer))?(?: is| ist)?[ \t:]*$/iu;

/** "Hauptstr. 5, 10115 Berlin" */
const BEFORE_POSTCODE = /\p{L}[.-]? \d{1,3} ?[a-z]?, $/u;
const BEFORE_TOWN = /^ \p{Lu}\p{Ll}/u;

/** Whether it is known to be something else than a secret. */
export function isOther(one: Candidate, isNamed: boolean): boolean {
  const { word, before, after, isNumber } = one;
  return (
    NAMED.test(before) ||
    (isNumber && isOfSetting(before)) ||
    (BEHIND_PHONE.test(before) && isOfPhone(one)) ||
    (isNumber ? BEFORE_ITS_NUMBER : BEFORE_THING).test(before) ||
    (!isNumber && BEFORE_NAME.test(before)) ||
    IS_NAME.test(word) ||
    IS_PLACE.test(word) ||
    isProduct(word) ||
    MODEL.test(word) ||
    isPhoneNumber(word) ||
    BEFORE_PLACE.test(before) ||
    (TIME.test(word) && (BEFORE_TIME.test(before) || BEHIND_TIME.test(after))) ||
    (YEAR.test(word) && (BEFORE_YEAR.test(before) || !(isNamed || SAID.test(before)))) ||
    (isNumber && IS_COUNT.test(after)) ||
    (BEFORE_POSTCODE.test(before) && /^\d{4,5}$/.test(word) && BEFORE_TOWN.test(after)) ||
    (!isNumber && (BEFORE_SITE.test(before) || (after === '' && IN_TITLE.test(before))))
  );
}
