// Passwords that are plain words. Only right behind what calls them a password can they be told from any other word.
import { ANY_LOCK, IS, IS_MINE, NAMES, OTHER_NOUNS } from './secret-names.ts';
import { isCode, isRemark, phraseIn } from './secret-words.ts';

const NAME = `(?:${NAMES.password}|${NAMES.phrase}|${NAMES.wifi}|(?<![a-z])(?:pass(?=:)|(?:wi-?fi|wlan)(?=:| - )))`;
const WHOSE = String.raw`(?:[ \t]+here)?(?:[ \t]+(?:(?:to|on)(?= (?:the|my|our|\p{L}+['’]s) )|for|at|of|from|f(?:ü|ue)rs?|beim?|vo[nm]|zum?|du|del?|do|da|till?|för)(?:[ \t]+(?:the|my|our|das|den|die|dem|meine?n?|user))?[ \t]+(?!user )[^\s"':=]{0,79}[^\s"':=,.;!?](?:['’]s)?(?:[ \t](?!(?:${IS}|and|und|who)[ \t])[^\s"':=,.]{1,30}(?:['’]s(?=[ \t]))?){0,4})?`;
const NAMED = new RegExp(
  [
    `(${NAME}${WHOSE}(?:`,
    String.raw`(?<sign>\\?["'\x60*]{0,3}(?: \[[^\]\n]{1,40}\])*[ \t]?(?:[:=：]|-(?= ))\*{0,3}\s{0,8})`,
    String.raw`|(?<says>(?:[ \t]+(?:${IS}|(?:(?:should|will|must) be(?: changed to)?|changed to|set to|to))|['’]s|[.,;?] (?:it(?: is| was|['’]s)|es (?:ist|war|lautet)))(?:[ \t]*:|[ \t]+(?:now|still|jetzt|noch|früher|previously))?[ \t]+)`,
    String.raw`|[ \t]+))(?=\S)`,
  ].join(''),
  'giu',
);
/** "With password …", "username ada, password …" */
const SIGNS_IN =
  /(?:(?<!\p{L})(?:with|using|use|mit)(?: the| my| dem| meinem)?|(?<!\p{L})(?:as|user|username|login|als|benutzer(?:name)?|wi-?fi|wlan|ssid):? (?:is |ist )?[^\s,]{1,40},?(?: (?:and|und|with|mit))?(?: the| my| dem)?) $/iu;
const ENDS =
  /^(?:[.,;!)]|\s*$|[ \t]*\n|\s+(?:[(–—-]|(?:with|mit) )|\s+(?:and|und|can|could|so|then|at|on|to|for|an|ein|bei|auf|für|please|bitte)(?!\p{L}))/iu;
/** "Passwort: Tipps für Eltern" */
const IN_TITLE = /^\p{Lu}\p{Ll}+ (?:für|for|von|of|zum|zur|gegen|über|about) \p{L}/u;
/** "rosebud is my password" */
const TOLD_FIRST = new RegExp(
  String.raw`(?<![^\s"'„“(])(\p{L}{5,64})(?=["'“”]? (?:is my|ist mein) (?:\p{L}+[ -])?(?:${NAMES.password}))|(?<=["“„])[^"“”„\n]{1,64}(?=["”“] (?:is|ist|as|als) (?:my |mein )?(?:${NAMES.password}))`,
  'giu',
);
/** "Door is 5512, wifi is sunflower": alone, what the wifi is may be anything. */
const WIFI_IS =
  /(?<=(?<!\p{L})(?:[Ww]i-?[Ff]i|WLAN|wlan) (?:is|ist) )\p{Ll}{4,}(?=[.,;!\n]|\s*$| (?:and|und) )/gu;
const LOCK_IS = new RegExp(String.raw`${ANY_LOCK}(?:[ -]?code)?:?(?: (?:is|ist))? \d{3,8}(?![\d:])`, 'i');

const IS_PHRASE = new RegExp(`^(?:${NAMES.phrase})`, 'i');
const PHRASE = /^\p{L}{2,20}(?:[ -]\p{L}{2,20}){3,23}/u;

export function maskPlainWords(text: string, mask: (secret: string) => string): string {
  const masked = text
    .replace(TOLD_FIRST, (word) => (isRemark(word) ? word : mask(word)))
    .replace(WIFI_IS, (word, at, all) =>
      isRemark(word) || !LOCK_IS.test(all.slice(Math.max(0, at - 50), at + 50)) ? word : mask(word),
    );
  let done = 0;
  let result = '';
  for (const { 0: lead, index, groups = {} } of masked.matchAll(NAMED)) {
    const start = index + lead.length;
    if (index < done) continue;
    const before = masked.slice(Math.max(0, index - 60), index);
    const secret = plainSecret(masked.slice(start, start + 300), before, IS_PHRASE.test(lead), groups);
    if (!secret) continue;
    const at = masked.indexOf(secret, start);
    result += masked.slice(done, at) + mask(secret);
    done = at + secret.length;
  }
  return result + masked.slice(done);
}

const PASSWORD = `(?:${NAMES.password})(?![ -]${OTHER_NOUNS})`;
/** "Change my Netflix password from bluewhale to redpanda" */
const FROM_TO = new RegExp(
  String.raw`((?:chang|updat|reset|switch|replac|änder)[^.!?\n]{0,60}${PASSWORD}[^.!?\n]{0,40}? (?:from|von) ["'“„]?)([^\s"'“”]+)(["'“”]? (?:to|auf|in|zu) ["'“„]?)([^\s"'“”.,;!?]+)(?=["'“”.,;!?]*(?:\s|$))`,
  'giu',
);
/** "Wifi password sunflower, breakfast at 8", "login is admin admin" */
const IN_PASSING = new RegExp(
  String.raw`((?:^|[.,;:\n][ \t]*)(?:(?:set|use|my|the|our|mein|das)[ \t]+){0,2}(?:\p{L}+[ -])?${PASSWORD}[ \t]+|(?<!\p{L})login(?: is| ist|:)? (?:admin|root|guest|user|test) )(\p{L}{4,})(?=[.,;!]*(?:$|\n)|[.,;!]+\s|[ \t]+[(–—-]|[ \t]+(?:and|und|doesn|isn|does not|no longer|geht|funktioniert))`,
  'giu',
);

/** What only a person's own message tells like this. Other texts speak of passwords in the same words. */
export function maskToldInPassing(text: string, mask: (secret: string) => string): string {
  const take = (word: string) => (/^\p{L}+$/u.test(word) && !isRemark(word) ? mask(word) : word);
  return text
    .replace(FROM_TO, (_whole, lead, old, to, next) => lead + take(old) + to + take(next))
    .replace(IN_PASSING, (_whole, lead, word) => lead + take(word));
}

/** The words with which the text begins, as far as they are the password. */
function plainSecret(
  text: string,
  before: string,
  isPhrase: boolean,
  { sign, says }: Record<string, string | undefined>,
): string {
  const [, quoted = ''] =
    /^\\?["'`„“‚‘«「『]([^\s"'`“”„»」』[\\),;\]}>+][^"`“”„»」』\n\\]{0,200}?)\\?["'`“”’»«」』]/.exec(text) ??
    [];
  if (quoted) return isCode(quoted) || (!sign && !says && isRemark(quoted)) ? '' : quoted;
  if (sign?.includes('\n')) return '';
  const isTold = sign !== undefined || says !== undefined || SIGNS_IN.test(before);
  if (!isTold) return '';
  const phrase = (isPhrase && PHRASE.exec(text)?.[0]) || phraseIn(text);
  if (phrase) return IN_TITLE.test(text) ? '' : phrase;
  const [word = ''] = /^\p{L}[\p{L}-]*[!?]*(?=[.,;:)\]}'’"]*(?:\s|$))(?! \/)/u.exec(text) ?? [];
  const isWhole = ENDS.test(text.slice(word.length));
  if (sign !== undefined && isWhole && IS_MINE.test(before)) return word;
  if (!word || isRemark(word) || isCode(word) || IN_TITLE.test(text)) return '';
  if (sign !== undefined) return word;
  if (says !== undefined) return isWhole || IS_MINE.test(before) ? word : '';
  return isWhole && word.length > 4 ? word : '';
}
