// Whoever has told a password or a code soon tells another one without calling it that: "change it to Loewe88", "and Ben
// has 6615". What is of the same kind takes its place or stands beside it, whatever the words, unless they name another
// thing.
import { type Candidate, maskCandidates, TIME } from './named-secrets.ts';
import { isProduct, looksChosen, looksSecret } from './secret-words.ts';
import { isOther, OTHER_THING } from './spoken-secrets.ts';

/** The longest message that is read this way. What is longer says enough to be read by itself. */
const LONGEST = 80;
/** One thing that is said: "and Ben has 6615, he comes at 1430" */
const CLAUSE = /[\s\S]+?(?:[,;.!?](?=\s)|\n|$)/g;

/** The beginning of another task: "Search for the Nokia 3310", "What is 4512 plus 88?" */
const OTHER_TASK =
  /^\W*(?:(?:and|then|now|please|und|dann|bitte|(?:can|could|would) you(?: please)?) )*(?:search|google|look|find|compare|calculate|convert|translate|play|count|add \d+ to \d+|open|show|buy|order|run|suche?|finde?|vergleiche?|berechne|öffne|zeige?|kaufe?|(?:what|how)(?! (?:about|if)(?!\p{L}))|which|why|when|where|who|was|wie|warum|wann|wo|wer)(?!\p{L})/iu;
/** "Change the title to Summer2026", "set the margin to 1200", but not "change the code to …" */
const OTHER_TARGET =
  /(?<!\p{L})(?:change|set|make|update|rename|ändere?|setze?|stelle?)[ \t]+(?:the|my|its|den|die|das|meine?n?)[ \t]+(?!(?:other|back|front|new|second|last|guest|andere|neue|zweite)\p{L}*[ \t])\p{L}+/iu;
/** "Save it as Holiday2025", "send it to kim_99", "invite Kim99" */
const BEFORE_TITLE =
  /(?<!\p{L})(?:(?:send|forward|mail|write)[ \t]+(?:\p{L}+[ \t]+)?to|tell|ask|invite|message|as|call(?:ed)?|named?|titled?|als|nenne?|namens)[ \t]+(?:(?:it|that|es)[ \t]+)?["'„“]?$/iu;
/** "She lives in 8004 Zürich" */
const BEFORE_POSTCODE = /(?<!\p{L})(?:in|near|from|nach|aus)[ \t]+$/iu;
/** "The Canon 6100", "a photo of the Nokia 3310", but not "for the Sparkasse 5519" and "Ben 6615" */
const BEFORE_MODEL =
  /(?<!(?<!\p{L})(?:and|or|for|und|oder|für|bei)[ \t]+(?:(?:the|my|die|den|das|der)[ \t]+)?)(?<=\p{L}[ \t]+)\p{Lu}[\p{L}-]+[ \t]+$/u;
/** A house or a room, which has a code, too: "for the house it is 6617", "room 2 has 6618". */
const PLACE = /(?<!\p{L})(?:house|room|floor|haus|zimmer|raum)(?! \d{3})(?!\p{L})/giu;

/** "Change it to admin123": here also what may be a name elsewhere */
const PUT_IN_PLACE =
  /(?<!\p{L})(?:change|make|set|switch|swap|replace|update|turn|(?:ae|ä)ndere?|setze?|stelle?|mache?)[ \t]+(?:it|that|this|es|sie|das|ihn)[ \t]+(?:(?:to|into|for|with|by|auf|in|zu|durch)[ \t]+)?["'„“]?$/iu;

/** "The zip is 8004", "use the font Futura12" */
const NAMED_THING =
  /(?<!\p{L})(?:zip|fonts?|rows?|columns?|cells?|remind(?:ers?)?|size|colou?r|port|year|serial|salary|concert|festival|event|schrift|farbe|jahr|gehalt|konzert)(?!\p{L})/iu;

const digitsOf = (word: string) => (/\p{L}/u.test(word) ? 0 : word.replace(/\D/g, '').length);

/** The secrets that a message tells which follows on `known` ones. `isTimed`: what was said has a time, too. */
export function secretsFollowing(message: string, known: readonly string[], isTimed: boolean): string[] {
  if (message.length > LONGEST || OTHER_TASK.test(message)) return [];
  const lengths = known.map(digitsOf);
  const isSameKind = (one: Candidate) => {
    const { word, before, isNumber } = one;
    const isPut = PUT_IN_PLACE.test(before);
    const digits = digitsOf(word);
    if (digits > 0)
      return (
        isNumber &&
        !isOther(one, false) &&
        (lengths.includes(digits) || (isPut && lengths.some(Boolean))) &&
        !(isTimed && TIME.test(word)) &&
        // A round number is an amount: "The insurance covers 5000".
        (isPut || !(BEFORE_POSTCODE.test(before) || /00$/.test(word))) &&
        !BEFORE_MODEL.test(before)
      );
    if (!lengths.includes(0)) return false;
    if (isPut) return looksSecret(word) && !isProduct(word);
    return looksChosen(word) && !BEFORE_TITLE.test(before) && !isOther(one, false);
  };
  const secrets: string[] = [];
  for (const clause of message.match(CLAUSE) ?? []) {
    if (OTHER_THING.test(clause.replace(PLACE, '')) || OTHER_TARGET.test(clause) || NAMED_THING.test(clause))
      continue;
    maskCandidates(
      clause,
      (secret) => {
        secrets.push(secret);
        return secret;
      },
      isSameKind,
    );
  }
  return secrets;
}
