// Passwords that are plain words. Only right behind what calls them a password can they be told from any other word.
import { ANY_LOCK, IS, IS_MINE, NAMES, OTHER_NOUNS } from './secret-names.ts';
import { isAside, isCode, isRemark, NOT, phraseIn, VERB_BEHIND } from './secret-words.ts';

/** "Wifi: network Seeblick", "Wifi: Seeblick, password …": there the name of the network comes first. */
const IS_NETWORK = `\\s*(?:(?:network|netz(?:werk)?|ssid)(?!\\p{L})|[^\\n.:;]{1,40}[,;]\\s*(?:${NAMES.password}|key|schl(?:ü|ue)ssel|pass|code)(?!\\p{L}))`;
const NAME = `(?:${NAMES.password}|${NAMES.phrase}|${NAMES.wifi}|(?<![a-z])(?:pass(?=:)|(?<=(?:user(?:name)?|login|benutzer(?:name)?)[ :]{1,2}[^ ]{1,40}[ ,/]{1,2})pass|(?:wi-?fi|wlan)(?=:(?!${IS_NETWORK})| - )))`;
/** With one of these the sentence goes on to what the password is. */
const VERB = `${IS}|has|had|needs?|used|ought|should|will|would|could|may|might|must|soll(?:te)?|muss|wird`;
/** "Will be", "is probably going to be", "has to be" */
const BE = String.raw`(?:(?:${VERB})[ \t]+)?(?:(?:going|gonna|supposed|meant|probably|now|to)[ \t]+){0,3}be`;
/** "Soll ab morgen … sein", "bitte auf … setzen", "wird …" */
const IN_GERMAN = String.raw`(?:wird(?=[ \t]+[^\s.,;!?]+(?:[.,;!\n]|$))|(?:(?:soll(?:te)?|muss|wird)(?:[ \t]+(?:ab [^\s.,;!?]+|jetzt|künftig|eigentlich))?|(?:[^\s.,:;!?]+[ \t]+){0,3}?auf)(?=[ \t]+(?:["„“][^"“”\n]{1,60}["“”]|[^\s.,;!?]+)[ \t]+(?:${VERB_BEHIND})(?!\p{L})))`;
/** What a password must be like, or what must be done with it: "has to be rotated", "muss eindeutig sein" */
const IS_DEMAND =
  /be\s+(?:\p{Ll}+(?:ed|[ai]ble|eric|ful|osen)|six|eight|ten|twelve)$|(?:would be|wird)\s+\p{Ll}+$|(?:soll|muss|wird).*\s\p{Ll}+(?:t|en|ex|ig|isch|lich|bar|fach)$/u;
const WHOSE = String.raw`(?:[ \t]+(?:here|itself|selbst))?(?:[ \t]+(?:(?:to|on)(?= (?:the|my|our|\p{L}+['’]s) )|for|at|of|from|f(?:ü|ue)rs?|beim?|vo[nm]|zum?|du|del?|d(?=['’])|do|da|pour|till?|för)(?:[ \t]+(?:the|my|our|das|den|die|dem|meine?n?|user))?(?:[ \t]+(?:l['’])?|['’])(?!user )[^\s"':=]{0,79}[^\s"':=,.;!?](?:['’]s)?(?:[ \t](?!(?:${VERB}|and|und|who)[ \t])[^\s"':=,.]{1,30}(?:['’]s(?=[ \t]))?){0,4})?`;
const NAMED = new RegExp(
  [
    `(${NAME}(?: (?:wi-?fi|wlan)(?= ?:))?${WHOSE}(?:`,
    String.raw`(?<sign>\\?["'\x60*]{0,3}(?: \[[^\]\n]{1,40}\])*[ \t]?(?:[:=：]|-(?= ))\*{0,3}\s{0,8})`,
    String.raw`|(?<says>(?:[ \t]+(?:(?:(?:has|had|is|was)[ \t]+)?(?:been[ \t]+)?(?:changed|set) to|${BE}(?: changed to)?|${IN_GERMAN}|${IS})|['’]s(?:[ \t]+${BE})?|(?<=question|frage) (?:with|mit)|[.,;?] (?:it(?: is| was|['’]s)|es (?:ist|war|lautet)))(?:[ \t]*:|[ \t]+(?:now|still|jetzt|noch|früher|previously))?[ \t]+)`,
    String.raw`|[ \t]+))(?=\S)`,
  ].join(''),
  'giu',
);
/** "With password …", "username ada, password …", "ada@shop.example and password …" */
const SIGNS_IN =
  /(?:(?<!\p{L})(?:with|using|use|mit)(?: the| my| dem| meinem)?|(?<!\p{L})(?:as|user|username|login|als|benutzer(?:name)?|wi-?fi|wlan|ssid):? (?:is |ist )?(?!the )[^\s,]{1,40},?(?: (?:and|und|with|mit))?(?: the| my| dem)?|[@\d][^\s,]*,? (?:and|und)(?: the| my| dem| meinem)?) $/iu;
const ENDS = new RegExp(
  String.raw`^(?:[.,;!)]|\s*$|[ \t]*\n|\s+(?:[(–—-]|(?:with|mit) |(?:from|ab|until|till|bis|as of|starting) (?:now|next|today|tomorrow|\d|heute|morgen|jetzt|\p{L}+(?:day|tag)|mittwoch)(?!\p{L}))|\s+(?:${VERB_BEHIND}|and|und|can|could|so|then|at|on|to|for|an|ein|bei|auf|für|please|bitte|now|today|tonight|tomorrow|yesterday|jetzt|heute|morgen|gestern|thanks|danke|${NOT})(?!\p{L}))`,
  'iu',
);
/** "Passwort: Tipps für Eltern" */
const IN_TITLE = /^\p{Lu}\p{Ll}+ (?:für|for|von|of|zum|zur|gegen|über|about) \p{L}/u;
/** "rosebud is my password" */
const TOLD_FIRST = new RegExp(
  String.raw`(?<![^\s"'„“(])(\p{L}{5,64})(?=["'“”]? (?:is my|ist mein) (?:\p{L}+[ -])?(?:${NAMES.password}))|(?<=["“„])[^"“”„\n]{1,64}(?=["”“] (?:is|ist|as|als) (?:my |mein )?(?:${NAMES.password}))`,
  'giu',
);
const PASSWORD = `(?:${NAMES.password}|${NAMES.phrase})(?![ -]${OTHER_NOUNS})`;
/** "The wifi password is Salt and Pepper 42": several words that are joined as in a sentence, with a number at their end. */
const JOINED = new RegExp(
  String.raw`(?<=(?i:${PASSWORD}|wi-?fi[ -]key)(?: (?:for|of|on|für|von|vom) [^.,:!?\n]{1,40}?)?(?::| to| into| auf| is| ist| lautet)? )(?:\p{Lu}\p{L}+(?: (?:and|und|on|in|of|by|at|am|im|an|auf|with|mit)(?: the| a| der| die| das| dem)? \p{Lu}\p{L}+)+|\p{Ll}+ (?:and|und) (?!pin|code|the|my|die|der|mein)\p{Ll}+) \d{1,4}(?=[.,;!?)]|\s*$|\s*\n| (?:and|und|then|dann) \p{Ll})`,
  'gu',
);
/** "Set the password for the guest wifi to sunflower", "… to correct horse battery staple" */
const SET_TO = new RegExp(
  String.raw`((?<!(?:the|my|den|das) )(?<!\p{L})(?:chang|set|updat|reset|switch|make|änder|setz|stell)[^.!?\n]{0,60}?${PASSWORD}(?= (?:to|into|for|of|on|at|in|from|here|there|auf|f(?:ü|ue)rs?|vo[nm]|beim?|i[nm]|zu|de[rs]|meine[rs]) )(?:(?! (?:and|und|then|dann|linked) )(?:[^.,;!?\n]|\.(?=\S))){0,80} (?:to|into|auf|zu) ["„“]?)(\p{L}[\p{L}-]{2,})(?=["'”.,;:!?)]*(?:\s|$))((?: (?!(?:and|und|then|dann) )[\p{L}\d'’-]+){0,11})`,
  'giu',
);
/** What a new password is for: "… to regain access", "… to include special characters" */
const IS_AIM =
  /^(?:allow|avoid|compl|contain|enable|ensure|expire|follow|gain|improve|include|increase|keep|match|meet|prevent|protect|regain|restore|satisfy|secure|stop|unlock|use)/i;
/**
 * Matches a word that begins in lower case. Asked of a whole word: the engine sometimes mistakes a part of a
 * pattern that has its own rule for capitals.
 */
const IN_LOWER_CASE = /^\p{Ll}/u;
/** "Wifi: Seehaus / forelle", "Router: admin / kingfisher", and in the list of a page the name above its word */
const NOTED_BESIDE = new RegExp(
  [
    String.raw`(?<=(?<!\p{L})(?:(?:wi-?fi|wlan)(?::| is| ist)[ \t]+[^\s/]+|(?:router|login)[ \t:]+(?:admin|root|user)) / )(?<word>\p{L}{4,})(?=[.,;!)]*(?:\s|$))`,
    String.raw`(?<=(?:^|\n)[ \t]*(?<title>(?:(?:wi-?fi|wlan)[ -])?(?:${NAMES.password}))[ \t]*\n\s{0,8})\p{L}{4,}(?=[ \t]*(?:\n|$))`,
    String.raw`(?<=- term(?: \[[^\]\n]{1,40}\])*: (?:[^\s\n]+ )?(?:${NAMES.password})\n[ \t]*- definition(?: \[[^\]\n]{1,40}\])*: )\p{L}{4,}(?=[ \t]*(?:\n|$))`,
  ].join('|'),
  'giu',
);
const IS_NAME = new RegExp(
  `^(?:${NAMES.password}|user(?:name)?|show|hide|submit|cancel|continue|repeat)$`,
  'i',
);
/** "Door is 5512, wifi is sunflower": alone, what the wifi is may be anything. */
const WIFI_IS =
  /(?<=(?<!\p{L})(?:[Ww]i-?[Ff]i|WLAN|wlan) (?:is|ist) )\p{Ll}{4,}(?=[.,;!\n]|\s*$| (?:and|und) )/gu;
const LOCK_IS = new RegExp(String.raw`${ANY_LOCK}(?:[ -]?code)?:?(?: (?:is|ist))? \d{3,8}(?![\d:])`, 'i');

const IS_PHRASE = new RegExp(`^(?:${NAMES.phrase})`, 'i');
const PHRASE = /^\p{L}{2,20}(?:[ -]\p{L}{2,20}){3,23}/u;

/** What else stands right behind 'password': how the sentence goes on, or a thing that has to do with passwords. */
const FOLLOWS = new RegExp(
  `^(?:${[
    OTHER_NOUNS,
    NOT,
    'wi-?fi|wlan|netflix|google|gmail|amazon|apple|icloud|facebook|instagram|spotify|paypal|microsoft|outlook|disney|steam|about|across|after|against|along|among|around|before|between|during|into|onto|over|per|since|through|throughout|till|until|via|within|without',
    'all|also|although|and|any|anymore|anyway|are|be|been|both|but|can|cannot|could|did|does|doesn|don|each|either|else|every|everywhere|except|had|has|have|his|her|him|its|isn|may|might|must|need|ought|neither|nor|once|or|our|ours|shall|should|since|some|than|that|their|them|these|they|this|those|though|today|together|tomorrow|tonight|twice|unless|was|wasn|were|whenever|whether|which|while|who|whose|why|will|won|would|yesterday|yet|you|she|soon|later|right|less|underneath|nobody|somebody|someone|everybody|everyone|people|\\p{L}{2,}(?:al|ar|ck|ed|fe|ne|ng|nt|re|se|te|us)ly|\\p{L}{5,}ing|besides|big|small|myself|yourself|thanks',
    'appears?|asks?|remember|sorry|okay|save|close|submit|coming|becomes?|belongs?|came|comes?|consists?|contains?|ends?|exists?|expires?|fails?|failed|fits?|gets?|gives?|goes|got|expire|hangs|lies|sits|sticks|stands|hides|grants?|happens?|keeps?|leaks?|lets?|looks?|made|makes?|matches|match|matters?|means?|meets?|needs|opens?|protects?|reads?|remains?|runs?|says?|seems?|shows?|starts?|stays?|stopp?(?:s|ed)?|takes?|unlocks?|wants?|went|works?|worked|writes?|changes|\\p{L}{3,}ed|allows?|applies|begins?|includes?|requires?|lasts?|differs?|resets|got|let|were|find|found|help',
    'access|account|alerts?|apps?|archives?|area|arguments?|attacks?|attempts?|audits?|auth|backups?|basics|book|booklet|boxes|breach(?:es)?|buttons?|cards?|category|characters?|checker|choices?|codes?|columns?|combinations?|combo|complexity|crack(?:ers?|ing)|creation|creator|data|databases?|dialog|dialogue|documents?|emails?|encryption|entr(?:y|ies)|entropy|errors?|examples?|exports?|extensions?|fatigue|features?|fields|files?|folders?|formats?|forms|functions?|guessing|guide(?:lines?|s)?|habits?|handling|hash(?:es|ing)?|hygiene|icons?|imports?|input|inputs|keeper|keychain|leak(?:age)?|letters?|links?|locker|log|logins?|logs|mails?|management|menu|messages?|meter|notebook|notes?|notifications?|number|options|part|parameters?|parts|phrases?|portal|practices?|procedure|process|prompting|quality|questions?|quiz|reminders?|renewal|requests?|retrieval|reuse|rotation|safety|salt(?:ing)?|saver|sections?|server|service|settings?|setup|sharing|sheet|situation|software|spraying|spreadsheet|standards?|storage|store|strings?|stuff|suggestions?|support|sync|syncing|system|tabs?|tables?|tests?|tester|theft|things?|thingy|mismatch|sign|sticker|passkeys?|fingerprint|myths?|lock|tools?|topic|training|types?|updates?|usage|values?|variables?|vaults|warnings?|window|wizard|words?|workflow|saving|poster|\\p{L}+tions?',
    'aber|als|am|an|auch|aus|bei|beim|bleibt|braucht|damit|danach|dann|dass|dem|denn|des|doch|du|durch|eines?|einer|er|es|f(?:ü|ue)rs?|fehlt|funktioniert|geht|gehört|gilt|hat|hatte|ich|ihm|ihn|ihr|immer|kann|klappt|könnte|lautet|läuft|mehr|mein|meine[mnrs]?|mit|muss|müsste|nach|nie|nur|ohne|passt|per|schon|seit|sein|sie|sind|soll|sollte|stand|steht|stimmt|um|und|unserer?|vo[mn]|vor|war|wäre|weil|wenn|wer|werden|wie|wieder|wir|wird|wurde|zum|zur|darf|gegen|heute|morgen|gestern|danke|hei(?:ß|ss)t|besteht|kommt|steckt|liegt|hängt|klebt|sicherheit|länge|regeln?|tipps|ideen|habe|haben',
    'avec|marche|ayer|hoy|hier|car|con|dans|de|del|della|della|des|di|do|du|est|est[áa]|et|expire|mais|mi|mon|ne|no|non|para|parce|par|pero|por|pour|qu[ei]|sans|ser[áa]|son|sur|tem|van|voor|och|till?|dla|jest',
  ].join('|')})$`,
  'iu',
);

export function maskPlainWords(text: string, mask: (secret: string) => string): string {
  const masked = text
    .replace(JOINED, (phrase) => mask(phrase))
    .replace(TOLD_FIRST, (word) => (isRemark(word) ? word : mask(word)))
    .replace(SET_TO, (whole, lead, word, more, at, all) => {
      const start = at + lead.length;
      const rest = all.slice(start).replace(/["”“]/, '.');
      const isWord = ENDS.test(rest.slice(word.length));
      const secret = isWord ? word : IS_AIM.test(word) ? '' : phraseIn(rest);
      if (!secret || isRemark(secret) || isCode(word) || FOLLOWS.test(word)) return whole;
      return lead + mask(secret) + (word + more).slice(secret.length);
    })
    .replace(NOTED_BESIDE, (word, ...found) => {
      const { word: beside, title }: Record<string, string | undefined> = found.at(-1);
      const isOther =
        ((beside ?? title) !== undefined && !IN_LOWER_CASE.test(word)) ||
        (title !== undefined && IN_LOWER_CASE.test(title));
      return isOther || isRemark(word) || IS_NAME.test(word) || FOLLOWS.test(word) ? word : mask(word);
    })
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

/** "Change my Netflix password from bluewhale to redpanda" */
const FROM_TO = new RegExp(
  String.raw`((?:chang|updat|reset|switch|replac|änder)[^.!?\n]{0,60}${PASSWORD}[^.!?\n]{0,40}? (?:from|von) ["'“„]?)([^\s"'“”]+)(["'“”]? (?:to|auf|in|zu) ["'“„]?)([^\s"'“”.,;!?]+)(?=["'“”.,;!?]*(?:\s|$))`,
  'giu',
);
/** "Use bluewhale as the password" */
const USED_AS = new RegExp(
  String.raw`((?<!\p{L})(?:use|take|with|nimm|verwende|mit) )(\p{L}{3,})(?= (?:as|als) (?:\p{L}+ ){0,3}${PASSWORD})`,
  'giu',
);
/** "Wifi password sunflower, breakfast at 8", "login is admin admin" */
const BEHIND_NAME = new RegExp(
  String.raw`((?:${PASSWORD}|${NAMES.phrase}|(?:wi-?fi|wlan)[ -]?(?:key|code|schlüssel))[ \t]+(?:(?:wi-?fi|wlan)[ \t]+)?|(?<!\p{L})login(?: is| ist|:)? (?:admin|root|guest|user|test) )(\p{Script=Latin}{3,}(?:-\p{L}+)*)(?=["'”.,;:!?)]*(?:\s|$))`,
  'giu',
);
const ENDS_THERE = String.raw`(?=["'”)]*(?:\s*$|[ \t]*\n|[.;!](?:\s|$)))`;
const ENDS_SENTENCE = new RegExp(`^${ENDS_THERE}`);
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
/** "The password seminar": a thing that has to do with passwords, but not in "Tell Tom the password bluewhale" */
const BEFORE_THING =
  /(?<!(?<!\p{L})(?:tell|text|send|give|set|try|use|enter|type|with|and|sag|schreib|schick|gib|mit|und)(?: [^\s.!?]+){0,2} )(?<!\p{L})(?:the|an?|this|das|ein) $/iu;
/** "My password is my dog's name, Biscuit" */
const IS_NAME_OF = new RegExp(
  String.raw`(?<=${PASSWORD}[^.!?\n]{0,40} (?:is|ist) (?:my|the|mein|der) [^.,:!?\n]{0,40}name[,:] ["'“„]?)(\p{L}{3,})${ENDS_THERE}`,
  'giu',
);
/** "Log in with anna.berg and Biscuit", not "… and download the invoice" */
const BEHIND_USER =
  /((?<!\p{L})(?:log|sign)[ -]?(?:me )?in (?:(?:to|at) [^!?\n]{1,40} )?(?:with|as|using) (?=\S{0,60}[._@\d]\S)\S{3,64}?(?:,| and| with| \/) ["'“„]?)(\p{L}{4,})(?=["'”.,;:!?)]*(?:\s|$))/giu;
/**
 * Hides passwords that only a person's own message tells like this. Other texts speak of passwords in the
 * same words.
 */
export function maskToldInPassing(text: string, mask: (secret: string) => string): string {
  const take = (word: string) => (/^\p{L}[\p{L}-]*$/u.test(word) && !isRemark(word) ? mask(word) : word);
  return text
    .replace(FROM_TO, (_whole, lead, old, to, next) => lead + take(old) + to + take(next))
    .replace(USED_AS, (_whole, lead, word) => lead + take(word))
    .replace(IS_NAME_OF, take)
    .replace(BEHIND_USER, (whole, lead, word, at, all) => {
      const isLast = (IN_LOWER_CASE.test(word) ? ENDS_SENTENCE : ENDS).test(all.slice(at + whole.length));
      return !isLast || FOLLOWS.test(word) || isAside(word) ? whole : lead + take(word);
    })
    .replace(TOLD_LATER, (word, ...found) => {
      const { inPassing }: Record<string, string | undefined> = found.at(-1);
      const isName = inPassing !== undefined && !IN_LOWER_CASE.test(word);
      return isName || FOLLOWS.test(word) || isAside(word) ? word : take(word);
    })
    .replace(BEHIND_NAME, (whole, lead, word, at, all) => {
      // "The password Anna gave me"
      const isSomebody = /^\p{Lu}/u.test(word) && !ENDS.test(all.slice(at + whole.length));
      const isThing = IN_LOWER_CASE.test(word) && BEFORE_THING.test(all.slice(Math.max(0, at - 60), at));
      return FOLLOWS.test(word) || isCode(word) || isSomebody || isThing ? whole : lead + take(word);
    });
}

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
  if (sign && (IS_ABSENT.test(before) || IS_ADVICE.test(before) || IS_REMARK_BEHIND.test(text))) return '';
  if (sign?.includes('\n')) return '';
  const isTold = sign !== undefined || says !== undefined || SIGNS_IN.test(before);
  if (!isTold) return '';
  if (says !== undefined && IS_DEMAND.test(says + /^\p{L}*/u.exec(text)?.[0])) return '';
  const phrase = (isPhrase && PHRASE.exec(text)?.[0]) || phraseIn(text);
  if (phrase) return IN_TITLE.test(text) ? '' : phrase;
  const [word = ''] =
    /^\p{L}[\p{L}-]*[!?]*(?=[.,;:)\]}'’"]*(?:\s|$))(?![^\n,;:/]{0,40} \/ )/u.exec(text) ?? [];
  const isWhole = ENDS.test(text.slice(word.length));
  if (sign !== undefined && isWhole && IS_MINE.test(before)) return word;
  if (!word || isRemark(word) || isCode(word) || IN_TITLE.test(text)) return '';
  if (sign !== undefined) return word;
  if (says !== undefined) return isWhole || IS_MINE.test(before) ? word : '';
  return isWhole && word.length > 4 && !FOLLOWS.test(word) ? word : '';
}
