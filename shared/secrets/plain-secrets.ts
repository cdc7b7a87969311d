// Passwords that are plain words. Only right behind what calls them a password can they be told from any other word.
import type { Mask } from './mask.ts';
import { ENDS, FOLLOWS, IN_LOWER_CASE, PASSWORD } from './password-words.ts';
import { ANY_LOCK, IS, IS_MINE, NAMES } from './secret-names.ts';
import { isCode, isRemark, phraseIn, VERB_BEHIND } from './secret-words.ts';

/** Hides them, each way of telling one after the other: a later one sees what an earlier one has left. */
export function maskPlainWords(text: string, mask: Mask): string {
  const ways = [maskJoined, maskToldFirst, maskSetTo, maskNotedBeside, maskWifi, maskAfterName];
  return ways.reduce((masked, way) => way(masked, mask), text);
}

/** "The wifi password is Salt and Pepper 42": several words that are joined as in a sentence, with a number at their end. */
const JOINED = new RegExp(
  String.raw`(?<=(?i:${PASSWORD}|wi-?fi[ -]key)(?: (?:for|of|on|für|von|vom) [^.,:!?\n]{1,40}?)?(?::| to| into| auf| is| ist| lautet)? )(?:\p{Lu}\p{L}+(?: (?:and|und|on|in|of|by|at|am|im|an|auf|with|mit)(?: the| a| der| die| das| dem)? \p{Lu}\p{L}+)+|\p{Ll}+ (?:and|und) (?!pin|code|the|my|die|der|mein)\p{Ll}+) \d{1,4}(?=[.,;!?)]|\s*$|\s*\n| (?:and|und|then|dann) \p{Ll})`,
  'gu',
);
const maskJoined = (text: string, mask: Mask) => text.replace(JOINED, (phrase) => mask(phrase));

/** "rosebud is my password" */
const TOLD_FIRST = new RegExp(
  String.raw`(?<![^\s"'„“(])(\p{L}{5,64})(?=["'“”]? (?:is my|ist mein) (?:\p{L}+[ -])?(?:${NAMES.password}))|(?<=["“„])[^"“”„\n]{1,64}(?=["”“] (?:is|ist|as|als) (?:my |mein )?(?:${NAMES.password}))`,
  'giu',
);
const maskToldFirst = (text: string, mask: Mask) =>
  text.replace(TOLD_FIRST, (word) => (isRemark(word) ? word : mask(word)));

/** "Set the password for the guest wifi to sunflower", "… to correct horse battery staple" */
const SET_TO = new RegExp(
  String.raw`((?<!(?:the|my|den|das) )(?<!\p{L})(?:chang|set|updat|reset|switch|make|änder|setz|stell)[^.!?\n]{0,60}?${PASSWORD}(?= (?:to|into|for|of|on|at|in|from|here|there|auf|f(?:ü|ue)rs?|vo[nm]|beim?|i[nm]|zu|de[rs]|meine[rs]) )(?:(?! (?:and|und|then|dann|linked) )(?:[^.,;!?\n]|\.(?=\S))){0,80} (?:to|into|auf|zu) ["„“]?)(\p{L}[\p{L}-]{2,})(?=["'”.,;:!?)]*(?:\s|$))((?: (?!(?:and|und|then|dann) )[\p{L}\d'’-]+){0,11})`,
  'giu',
);
/** What a new password is for: "… to regain access", "… to include special characters" */
const IS_AIM =
  /^(?:allow|avoid|compl|contain|enable|ensure|expire|follow|gain|improve|include|increase|keep|match|meet|prevent|protect|regain|restore|satisfy|secure|stop|unlock|use)/i;
const maskSetTo = (text: string, mask: Mask) =>
  text.replace(SET_TO, (whole, lead, word, more, at, all) => {
    const start = at + lead.length;
    const rest = all.slice(start).replace(/["”“]/, '.');
    const isWord = ENDS.test(rest.slice(word.length));
    const secret = isWord ? word : IS_AIM.test(word) ? '' : phraseIn(rest);
    if (!secret || isRemark(secret) || isCode(word) || FOLLOWS.test(word)) return whole;
    return lead + mask(secret) + (word + more).slice(secret.length);
  });

/** "Wifi: Seehaus / forelle", "Router: admin / kingfisher", and in the list of a page the name above its word */
const NOTED_BESIDE = new RegExp(
  [
    String.raw`(?<=(?<!\p{L})(?:(?:wi-?fi|wlan)(?::| is| ist)[ \t]+[^\s/]+|(?:router|login)[ \t:]+(?:admin|root|user)) / )(?<word>\p{L}{4,})(?=[.,;!)]*(?:\s|$))`,
    String.raw`(?<=(?:^|\n)[ \t]*(?<title>(?:(?:wi-?fi|wlan)[ -])?(?:${NAMES.password}))[ \t]*\n\s{0,8})\p{L}{4,}(?=[ \t]*(?:\n|$))`,
    String.raw`(?<=- term(?: \[[^\]\n]{1,40}\])*: (?:[^\s\n]+ )?(?:${NAMES.password})\n[ \t]*- definition(?: \[[^\]\n]{1,40}\])*: )\p{L}{4,}(?=[ \t]*(?:\n|$))`,
  ].join('|'),
  'giu',
);
/** What else stands there in a form or a list: the names of its fields and buttons. */
const IS_LABEL = new RegExp(
  `^(?:${NAMES.password}|user(?:name)?|show|hide|submit|cancel|continue|repeat)$`,
  'i',
);
const maskNotedBeside = (text: string, mask: Mask) =>
  text.replace(NOTED_BESIDE, (word, ...found) => {
    const { word: beside, title }: Record<string, string | undefined> = found.at(-1);
    const isOther =
      ((beside ?? title) !== undefined && !IN_LOWER_CASE.test(word)) ||
      (title !== undefined && IN_LOWER_CASE.test(title));
    return isOther || isRemark(word) || IS_LABEL.test(word) || FOLLOWS.test(word) ? word : mask(word);
  });

/** "Door is 5512, wifi is sunflower": alone, what the wifi is may be anything. */
const WIFI_IS =
  /(?<=(?<!\p{L})(?:[Ww]i-?[Ff]i|WLAN|wlan) (?:is|ist) )\p{Ll}{4,}(?=[.,;!\n]|\s*$| (?:and|und) )/gu;
const LOCK_IS = new RegExp(String.raw`${ANY_LOCK}(?:[ -]?code)?:?(?: (?:is|ist))? \d{3,8}(?![\d:])`, 'i');
const maskWifi = (text: string, mask: Mask) =>
  text.replace(WIFI_IS, (word, at, all) =>
    isRemark(word) || !LOCK_IS.test(all.slice(Math.max(0, at - 50), at + 50)) ? word : mask(word),
  );

/** "Wifi: network Seeblick", "Wifi: Seeblick, password …": there the name of the network comes first. */
const IS_NETWORK = `\\s*(?:(?:network|netz(?:werk)?|ssid)(?!\\p{L})|[^\\n.:;]{1,40}[,;]\\s*(?:${NAMES.password}|key|schl(?:ü|ue)ssel|pass|code)(?!\\p{L}))`;
/** What may be called a password. "Pass" and "wifi" alone are it only beside a user, or with a sign behind them. */
const NAME = `(?:${NAMES.password}|${NAMES.phrase}|${NAMES.wifi}|(?<![a-z])(?:pass(?=:)|(?<=(?:user(?:name)?|login|benutzer(?:name)?)[ :]{1,2}[^ ]{1,40}[ ,/]{1,2})pass|(?:wi-?fi|wlan)(?=:(?!${IS_NETWORK})| - )))`;
/** With one of these the sentence goes on to what the password is. */
const VERB = `${IS}|has|had|needs?|used|ought|should|will|would|could|may|might|must|soll(?:te)?|muss|wird`;
/** Whose or what for: "… for the guest wifi", "… of Anna's laptop", "mot de passe d'Anna" */
const WHOSE = String.raw`(?:[ \t]+(?:here|itself|selbst))?(?:[ \t]+(?:(?:to|on)(?= (?:the|my|our|\p{L}+['’]s) )|for|at|of|from|f(?:ü|ue)rs?|beim?|vo[nm]|zum?|du|del?|d(?=['’])|do|da|pour|till?|för)(?:[ \t]+(?:the|my|our|das|den|die|dem|meine?n?|user))?(?:[ \t]+(?:l['’])?|['’])(?!user )[^\s"':=]{0,79}[^\s"':=,.;!?](?:['’]s)?(?:[ \t](?!(?:${VERB}|and|und|who)[ \t])[^\s"':=,.]{1,30}(?:['’]s(?=[ \t]))?){0,4})?`;
/** "Will be", "is probably going to be", "has to be" */
const BE = String.raw`(?:(?:${VERB})[ \t]+)?(?:(?:going|gonna|supposed|meant|probably|now|to)[ \t]+){0,3}be`;
/** "Soll ab morgen … sein", "bitte auf … setzen", "wird …" */
const IN_GERMAN = String.raw`(?:wird(?=[ \t]+[^\s.,;!?]+(?:[.,;!\n]|$))|(?:(?:soll(?:te)?|muss|wird)(?:[ \t]+(?:ab [^\s.,;!?]+|jetzt|künftig|eigentlich))?|(?:[^\s.,:;!?]+[ \t]+){0,3}?auf)(?=[ \t]+(?:["„“][^"“”\n]{1,60}["“”]|[^\s.,;!?]+)[ \t]+(?:${VERB_BEHIND})(?!\p{L})))`;
/** "Password: …", "**Password:** …", "Password - …" */
const SIGN = String.raw`\\?["'\x60*]{0,3}(?: \[[^\]\n]{1,40}\])*[ \t]?(?:[:=：]|-(?= ))\*{0,3}\s{0,8}`;
/** The words that lead from the name to the password. */
const SAYS = [
  // "… has been changed to", "… is going to be", "… is"
  String.raw`[ \t]+(?:(?:(?:has|had|is|was)[ \t]+)?(?:been[ \t]+)?(?:changed|set) to|${BE}(?: changed to)?|${IN_GERMAN}|${IS})`,
  // "Password’s"
  String.raw`['’]s(?:[ \t]+${BE})?`,
  // "Answer the security question with"
  '(?<=question|frage) (?:with|mit)',
  // "What is the password? It is"
  "[.,;?] (?:it(?: is| was|['’]s)|es (?:ist|war|lautet))",
].join('|');
const NAMED = new RegExp(
  [
    `(${NAME}(?: (?:wi-?fi|wlan)(?= ?:))?${WHOSE}(?:`,
    `(?<sign>${SIGN})`,
    String.raw`|(?<says>(?:${SAYS})(?:[ \t]*:|[ \t]+(?:now|still|jetzt|noch|früher|previously))?[ \t]+)`,
    // "Log in with password …"
    String.raw`|[ \t]+))(?=\S)`,
  ].join(''),
  'giu',
);
const IS_PHRASE = new RegExp(`^(?:${NAMES.phrase})`, 'i');

/** Hides what stands right behind a name: "My wifi password is sunflower" */
function maskAfterName(text: string, mask: Mask): string {
  let done = 0;
  let result = '';
  for (const { 0: lead, index, groups = {} } of text.matchAll(NAMED)) {
    const start = index + lead.length;
    if (index < done) continue;
    const before = text.slice(Math.max(0, index - 60), index);
    const secret = plainSecret(text.slice(start, start + 300), before, IS_PHRASE.test(lead), groups);
    if (!secret) continue;
    const at = text.indexOf(secret, start);
    result += text.slice(done, at) + mask(secret);
    done = at + secret.length;
  }
  return result + text.slice(done);
}

/** "With password …", "username ada, password …", "ada@shop.example and password …" */
const SIGNS_IN =
  /(?:(?<!\p{L})(?:with|using|use|mit)(?: the| my| dem| meinem)?|(?<!\p{L})(?:as|user|username|login|als|benutzer(?:name)?|wi-?fi|wlan|ssid):? (?:is |ist )?(?!the )[^\s,]{1,40},?(?: (?:and|und|with|mit))?(?: the| my| dem)?|[@\d][^\s,]*,? (?:and|und)(?: the| my| dem| meinem)?) $/iu;
/** What a password must be like, or what must be done with it: "has to be rotated", "muss eindeutig sein" */
const IS_DEMAND =
  /be\s+(?:\p{Ll}+(?:ed|[ai]ble|eric|ful|osen)|six|eight|ten|twelve)$|(?:would be|wird)\s+\p{Ll}+$|(?:soll|muss|wird).*\s\p{Ll}+(?:t|en|ex|ig|isch|lich|bar|fach)$/u;
/** "Passwort: Tipps für Eltern" */
const IN_TITLE = /^\p{Lu}\p{Ll}+ (?:für|for|von|of|zum|zur|gegen|über|about) \p{L}/u;
/** "Write it without a password: order 4711-2209 came broken" */
const IS_ABSENT =
  /(?<!\p{L})(?:without|no|(?:leave|leaving|left) out|omit(?:ting)?|ohne|keine?n?)(?: \p{L}+){0,2} $/iu;
/** "Never reuse a password: …", "Ein gutes Passwort: …", but not "Here is a strong password: …" */
const IS_ADVICE = new RegExp(
  [
    String.raw`(?<!\p{L})(?:never|do not|don['’]t|avoid|how to|(?:tips?|rules?) for|nie(?:mals)?|so) (?:[^\s.!?:;]+ ){0,3}(?:an?|your|ein(?:e[nms]?)?|deine?[nms]?) (?:\p{L}+ )?$`,
    String.raw`(?<!(?<!\p{L})(?:here|hier|is|ist|['’]s|made|generated|created|with|using|as|erstellt|mit|als)(?: \p{L}+){0,3} )(?<!\p{L})(?:an?|ein(?:e[nms]?)?) (?:strong|good|great|long|unique|secure|safe|weak|gut|stark|lang|sicher|einzigartig)(?:e[nms]?)? $`,
  ].join('|'),
  'iu',
);
/** "Use a passphrase: four random words", "Dein Passwort: mindestens 12 Zeichen", "Seed phrase: write it down" */
const IS_REMARK_BEHIND =
  /^\p{L}+ (?:[\p{L}\d -]{0,40}(?<!\p{L})(?:words|characters|letters|wörter|zeichen|buchstaben)|(?:it|them) \p{L}+)(?!\p{L})|^(?:steht|liegt|klebt|hängt) \p{L}/iu;
const QUOTED = /^\\?["'`„“‚‘«「『]([^\s"'`“”„»」』[\\),;\]}>+][^"`“”„»」』\n\\]{0,200}?)\\?["'`“”’»«」』]/;
/** One word that ends there, but not the user in "anna / biscuit" */
const WORD = /^\p{L}[\p{L}-]*[!?]*(?=[.,;:)\]}'’"]*(?:\s|$))(?![^\n,;:/]{0,40} \/ )/u;
/** A seed phrase has more words than other passwords. */
const PHRASE = /^\p{L}{2,20}(?:[ -]\p{L}{2,20}){3,23}/u;

/** The words with which the text begins, as far as they are the password. */
function plainSecret(
  text: string,
  before: string,
  isPhrase: boolean,
  { sign, says }: Record<string, string | undefined>,
): string {
  const [, quoted = ''] = QUOTED.exec(text) ?? [];
  if (quoted) return isCode(quoted) || (!sign && !says && isRemark(quoted)) ? '' : quoted;
  if (sign && (IS_ABSENT.test(before) || IS_ADVICE.test(before) || IS_REMARK_BEHIND.test(text))) return '';
  if (sign?.includes('\n')) return '';
  const isTold = sign !== undefined || says !== undefined || SIGNS_IN.test(before);
  if (!isTold) return '';
  if (says !== undefined && IS_DEMAND.test(says + /^\p{L}*/u.exec(text)?.[0])) return '';
  const phrase = (isPhrase && PHRASE.exec(text)?.[0]) || phraseIn(text);
  if (phrase) return IN_TITLE.test(text) ? '' : phrase;
  const [word = ''] = WORD.exec(text) ?? [];
  const isWhole = ENDS.test(text.slice(word.length));
  if (sign !== undefined && isWhole && IS_MINE.test(before)) return word;
  if (!word || isRemark(word) || isCode(word) || IN_TITLE.test(text)) return '';
  if (sign !== undefined) return word;
  if (says !== undefined) return isWhole || IS_MINE.test(before) ? word : '';
  return isWhole && word.length > 4 && !FOLLOWS.test(word) ? word : '';
}
