// Passwords that only a person's own message tells like this. Other texts speak of passwords in the same words.
import type { Mask } from './mask.ts';
import { ENDS, FOLLOWS, IN_LOWER_CASE, PASSWORD } from './password-words.ts';
import { NAMES } from './secret-names.ts';
import { isAside, isCode, isRemark } from './secret-words.ts';

/** Hides them, each way of telling one after the other: a later one sees what an earlier one has left. */
export function maskToldInPassing(text: string, mask: Mask): string {
  const ways = [maskFromTo, maskUsedAs, maskNameOf, maskBehindUser, maskToldLater, maskBehindName];
  return ways.reduce((masked, way) => way(masked, (word) => (isWord(word) ? mask(word) : word)), text);
}

const isWord = (word: string) => /^\p{L}[\p{L}-]*$/u.test(word) && !isRemark(word);

/** "Change my Netflix password from bluewhale to redpanda" */
const FROM_TO = new RegExp(
  String.raw`((?:chang|updat|reset|switch|replac|änder)[^.!?\n]{0,60}${PASSWORD}[^.!?\n]{0,40}? (?:from|von) ["'“„]?)([^\s"'“”]+)(["'“”]? (?:to|auf|in|zu) ["'“„]?)([^\s"'“”.,;!?]+)(?=["'“”.,;!?]*(?:\s|$))`,
  'giu',
);
const maskFromTo = (text: string, mask: Mask) =>
  text.replace(FROM_TO, (_whole, lead, old, to, next) => lead + mask(old) + to + mask(next));

/** "Use bluewhale as the password" */
const USED_AS = new RegExp(
  String.raw`((?<!\p{L})(?:use|take|with|nimm|verwende|mit) )(\p{L}{3,})(?= (?:as|als) (?:\p{L}+ ){0,3}${PASSWORD})`,
  'giu',
);
const maskUsedAs = (text: string, mask: Mask) =>
  text.replace(USED_AS, (_whole, lead, word) => lead + mask(word));

const ENDS_THERE = String.raw`(?=["'”)]*(?:\s*$|[ \t]*\n|[.;!](?:\s|$)))`;
const ENDS_SENTENCE = new RegExp(`^${ENDS_THERE}`);

/** "My password is my dog's name, Biscuit" */
const IS_NAME_OF = new RegExp(
  String.raw`(?<=${PASSWORD}[^.!?\n]{0,40} (?:is|ist) (?:my|the|mein|der) [^.,:!?\n]{0,40}name[,:] ["'“„]?)(\p{L}{3,})${ENDS_THERE}`,
  'giu',
);
const maskNameOf = (text: string, mask: Mask) => text.replace(IS_NAME_OF, (word) => mask(word));

/** "Log in with anna.berg and Biscuit", not "… and download the invoice"; "login is anna88 / Biscuit" */
const BEHIND_USER =
  /((?<!\p{L})(?:(?:log|sign)[ -]?(?:me )?in (?:(?:to|at) [^!?\n]{1,40} )?(?:with|as|using) (?=\S{0,60}[._@\d]\S)\S{3,64}?(?:,| and| with| \/)|log-?in(?: is| ist|:) (?=\S{0,60}[._@\d]\S)\S{3,64} \/) ["'“„]?)(\p{L}{4,})(?=["'”.,;:!?)]*(?:\s|$))/giu;
const maskBehindUser = (text: string, mask: Mask) =>
  text.replace(BEHIND_USER, (whole, lead, word, at, all) => {
    const isLast = (IN_LOWER_CASE.test(word) ? ENDS_SENTENCE : ENDS).test(all.slice(at + whole.length));
    return !isLast || FOLLOWS.test(word) || isAside(word) ? whole : lead + mask(word);
  });

/** Behind other words about the password: "… the wifi password, limoncello", "… the new one is moonflower" */
const TOLD_LATER = new RegExp(
  [
    `(?<=(?:${PASSWORD}(?:`,
    // In a list stands anything: "Name, password, address". Whoever wants a password says what it should be.
    String.raw`(?:(?<!,[^.!?\n]{0,80}|(?:generat|creat|reset|find|show|forg|lost|help|remind|chang|mak)[a-z]*(?: (?!with |and |incl)[^\s,.]+){1,6})(?: \(|, (?:(?:type|enter|use) )?)|(?: in)?(?: too| as well): )(?<inPassing>)(?=\p{L})| \([^()\n]{1,20}\): `,
    String.raw`|[^!?\n]{0,60}[ ,;.](?:the )?new one(?: is|['’]s)(?: now)?:? |[^!?\n]{0,60} neue (?:ist|lautet|hei(?:ß|ss)t)(?: jetzt)?:? `,
    "|(?: has|['’]s)?(?: been)? changed[.,;:]? (?:now )?it(?: is|['’]s)(?: now)? ",
    String.raw`|[^.!?\n]{0,60}\[redacted\](?:,|,? (?:and|und)) [^.!?\n]{1,30}['’]s is `,
    String.raw`)|(?<!\p{L})passwords are (?:\p{L}+ and )?)["'“„]?)(\p{L}{4,})(?=(?: now| jetzt)?${ENDS_THERE}|\)(?!:)| and \p{L}+${ENDS_THERE})`,
  ].join(''),
  'giu',
);
const maskToldLater = (text: string, mask: Mask) =>
  text.replace(TOLD_LATER, (word, ...found) => {
    const { inPassing }: Record<string, string | undefined> = found.at(-1);
    const isName = inPassing !== undefined && !IN_LOWER_CASE.test(word);
    return isName || FOLLOWS.test(word) || isAside(word) ? word : mask(word);
  });

/** "Wifi password sunflower, breakfast at 8", "login is admin admin" */
const BEHIND_NAME = new RegExp(
  String.raw`((?:${PASSWORD}|${NAMES.phrase}|(?:wi-?fi|wlan)[ -]?(?:key|code|schlüssel))[ \t]+(?:(?:wi-?fi|wlan)[ \t]+)?|(?<!\p{L})login(?: is| ist|:)? (?:admin|root|guest|user|test) )(\p{Script=Latin}{3,}(?:-\p{L}+)*)(?=["'”.,;:!?)]*(?:\s|$))`,
  'giu',
);
/** "The password seminar": a thing that has to do with passwords, but not in "Tell Tom the password bluewhale" */
const BEFORE_THING =
  /(?<!(?<!\p{L})(?:tell|text|send|give|set|try|use|enter|type|with|and|sag|schreib|schick|gib|mit|und)(?: [^\s.!?]+){0,2} )(?<!\p{L})(?:the|an?|this|das|ein) $/iu;
/**
 * "Make the wifi password bold", "schreib das WLAN-Passwort darunter", "can you put our Netflix password lower": what is
 * done with the text of it. How or where stands behind such a verb, not what the password is.
 */
const BEFORE_HOW = new RegExp(
  String.raw`(?<!\p{L})(?:${[
    'make|turn|keep|take|leave|move|want|need|colou?r|paint|mark|format|highlight|align|render|show|display|hide|delete|remove|erase|cut|print|write|put|spell',
    'mache?|halte?|nimm|lass|verschieb|rücke?|färbe?|markiere?|formatiere?|zeige?|lösche?|entferne?|streiche?|drucke?|schreibe?|setze?|stelle?',
    'rends|mets|écris|enlève|supprime|pon|haz|escribe|quita|borra|metti|rendi|scrivi|togli|maak|zet|schrijf|haal',
  ].join(
    '|',
  )}) (?:(?:the|my|our|this|das|dein|mein|unser|dieses|le|mon|notre|la|mi|nuestra|il|het) )?(?:(?!(?:with|the|my|our|her|him|them|me|us|mir|uns|ihm|ihr|ihnen|mit|das) )\p{L}+[ -]){0,3}$`,
  'iu',
);
/** "Kannst du das WLAN-Passwort größer machen?" */
const HOW_IN_GERMAN = /^ (?:machen|schreiben|drucken|stellen|lassen|markieren|formatieren)(?!\p{L})/iu;
/** "Put the wifi password sunflower on the sign", "make my new wifi password sunflower": there it is what. */
const ONTO = /^ (?:in|into|on|onto|to|at|auf|an|ins?|ans?|sur|dans|en|su|op) /iu;
const WRITES =
  /(?<!\p{L})(?:want|need|print|write|put|drucke?|schreibe?|setze?|écris|mets|escribe|pon|scrivi|metti|schrijf|zet) [^.!?\n]*$/iu;
const BEFORE_NEW = /(?<!\p{L})(?:new|neue[sn]?|nouveau|nueva|nuova|nieuwe?) [^.!?\n]*$/iu;
const isWhat = (before: string, after: string) =>
  BEFORE_NEW.test(before) || (WRITES.test(before) && ONTO.test(after));
const isHow = (word: string, before: string, after: string) =>
  IN_LOWER_CASE.test(word) &&
  (HOW_IN_GERMAN.test(after) || (BEFORE_HOW.test(before) && (isAside(word) || !isWhat(before, after))));

const maskBehindName = (text: string, mask: Mask) =>
  text.replace(BEHIND_NAME, (whole, lead, word, at, all) => {
    // "The password Anna gave me"
    const isSomebody = /^\p{Lu}/u.test(word) && !ENDS.test(all.slice(at + whole.length));
    const before = all.slice(Math.max(0, at - 60), at);
    const isThing = IN_LOWER_CASE.test(word) && BEFORE_THING.test(before);
    const isOther = isSomebody || isThing || isHow(word, before, all.slice(at + whole.length));
    return FOLLOWS.test(word) || isCode(word) || isOther ? whole : lead + mask(word);
  });
