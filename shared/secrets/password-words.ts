// What stands beside the word "password" in a sentence, whether or not it tells one.
import { NAMES, OTHER_NOUNS } from './secret-names.ts';
import { NOT, VERB_BEHIND } from './secret-words.ts';

/** A name of a password, as a pattern, but not in "password manager" */
export const PASSWORD = `(?:${NAMES.password}|${NAMES.phrase})(?![ -]${OTHER_NOUNS})`;

/** What else stands right behind 'password': how the sentence goes on, or a thing that has to do with passwords. */
export const FOLLOWS = new RegExp(
  `^(?:${[
    // "The password manager", "the password doesn’t"
    OTHER_NOUNS,
    NOT,
    // Names of services, and prepositions
    'wi-?fi|wlan|netflix|google|gmail|amazon|apple|icloud|facebook|instagram|spotify|paypal|microsoft|outlook|disney|steam|about|across|after|against|along|among|around|before|between|during|into|onto|over|per|since|through|throughout|till|until|via|within|without',
    // How the sentence goes on
    'all|also|although|and|any|anymore|anyway|are|be|been|both|but|can|cannot|could|did|does|doesn|don|each|either|else|every|everywhere|except|had|has|have|his|her|him|its|isn|may|might|must|need|ought|neither|nor|once|or|our|ours|shall|should|since|some|than|that|their|them|these|they|this|those|though|today|together|tomorrow|tonight|twice|unless|was|wasn|were|whenever|whether|which|while|who|whose|why|will|won|would|yesterday|yet|you|she|soon|later|right|less|underneath|nobody|somebody|someone|everybody|everyone|people|\\p{L}{2,}(?:al|ar|ck|ed|fe|ne|ng|nt|re|se|te|us)ly|\\p{L}{5,}ing|besides|big|small|myself|yourself|thanks',
    // What passwords do, and what is done with them
    'appears?|asks?|remember|sorry|okay|save|close|submit|coming|becomes?|belongs?|came|comes?|consists?|contains?|ends?|exists?|expires?|fails?|failed|fits?|gets?|gives?|goes|got|expire|hangs|lies|sits|sticks|stands|hides|grants?|happens?|keeps?|leaks?|lets?|looks?|made|makes?|matches|match|matters?|means?|meets?|needs|opens?|protects?|reads?|remains?|runs?|says?|seems?|shows?|starts?|stays?|stopp?(?:s|ed)?|takes?|unlocks?|wants?|went|works?|worked|writes?|changes|\\p{L}{3,}ed|allows?|applies|begins?|includes?|requires?|lasts?|differs?|resets|got|let|were|find|found|help',
    // Things that have to do with passwords
    'access|account|alerts?|apps?|archives?|area|arguments?|attacks?|attempts?|audits?|auth|backups?|basics|book|booklet|boxes|breach(?:es)?|buttons?|cards?|category|characters?|checker|choices?|codes?|columns?|combinations?|combo|complexity|crack(?:ers?|ing)|creation|creator|data|databases?|dialog|dialogue|documents?|emails?|encryption|entr(?:y|ies)|entropy|errors?|examples?|exports?|extensions?|fatigue|features?|fields|files?|folders?|formats?|forms|functions?|guessing|guide(?:lines?|s)?|habits?|handling|hash(?:es|ing)?|hygiene|icons?|imports?|input|inputs|keeper|keychain|leak(?:age)?|letters?|links?|locker|log|logins?|logs|mails?|management|menu|messages?|meter|notebook|notes?|notifications?|number|options|part|parameters?|parts|phrases?|portal|practices?|procedure|process|prompting|quality|questions?|quiz|reminders?|renewal|requests?|retrieval|reuse|rotation|safety|salt(?:ing)?|saver|sections?|server|service|settings?|setup|sharing|sheet|situation|software|spraying|spreadsheet|standards?|storage|store|strings?|stuff|suggestions?|support|sync|syncing|system|tabs?|tables?|tests?|tester|theft|things?|thingy|mismatch|sign|sticker|passkeys?|fingerprint|myths?|lock|tools?|topic|training|types?|updates?|usage|values?|variables?|vaults|warnings?|window|wizard|words?|workflow|saving|poster|\\p{L}+tions?',
    // German
    'aber|als|am|an|auch|aus|bei|beim|bleibt|braucht|damit|danach|dann|dass|dem|denn|des|doch|du|durch|eines?|einer|er|es|f(?:ü|ue)rs?|fehlt|funktioniert|geht|gehört|gilt|hat|hatte|ich|ihm|ihn|ihr|immer|kann|klappt|könnte|lautet|läuft|mehr|mein|meine[mnrs]?|mit|muss|müsste|nach|nie|nur|ohne|passt|per|schon|seit|sein|sie|sind|soll|sollte|stand|steht|stimmt|um|und|unserer?|vo[mn]|vor|war|wäre|weil|wenn|wer|werden|wie|wieder|wir|wird|wurde|zum|zur|darf|gegen|heute|morgen|gestern|danke|hei(?:ß|ss)t|besteht|kommt|steckt|liegt|hängt|klebt|sicherheit|länge|regeln?|tipps|ideen|habe|haben',
    // Other languages
    'avec|marche|ayer|hoy|hier|car|con|dans|de|del|della|della|des|di|do|du|est|est[áa]|et|expire|mais|mi|mon|ne|no|non|para|parce|par|pero|por|pour|qu[ei]|sans|ser[áa]|son|sur|tem|van|voor|och|till?|dla|jest',
  ].join('|')})$`,
  'iu',
);

/** What may stand behind a password that was told: the sentence ends there, or goes on with something else. */
export const ENDS = new RegExp(
  String.raw`^(?:[.,;!)]|\s*$|[ \t]*\n|\s+(?:[(–—-]|(?:with|mit) |(?:from|ab|until|till|bis|as of|starting) (?:now|next|today|tomorrow|\d|heute|morgen|jetzt|\p{L}+(?:day|tag)|mittwoch)(?!\p{L}))|\s+(?:${VERB_BEHIND}|and|und|can|could|so|then|at|on|to|for|an|ein|bei|auf|für|please|bitte|now|today|tonight|tomorrow|yesterday|jetzt|heute|morgen|gestern|thanks|danke|${NOT})(?!\p{L}))`,
  'iu',
);

/**
 * Matches a word that begins in lower case. Asked of a whole word: the engine sometimes mistakes a part of a
 * pattern that has its own rule for capitals.
 */
export const IN_LOWER_CASE = /^\p{Ll}/u;
