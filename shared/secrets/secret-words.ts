// Judges a single word that stands where a secret might: is it one, a remark about it, or a piece of a program?

/** Said about a password in place of telling it: "is too short", "zurücksetzen". */
const REMARK = whole(
  'expired|expiring|changed|forgotten|required|needed|missing|working|failing|asking|loading|pending|going|getting|being|having|using',
  'accepted|rejected|refused|denied|saved|stored|shared|used|reused|updated|created|entered|typed|copied|printed|generated|provided',
  'included|requested|locked|blocked|disabled|enabled|encrypted|hashed|protected|compromised|leaked|hacked|exposed|limited|supposed',
  'attached|emailed|mailed|written|given|taped|unchanged|removed|deleted|cleared|masked|displayed|verified|confirmed|restored|recovered|declined|deactivated',
  'temporary|confidential|mandatory|unavailable|unreadable|guessable|ready|active|easily|terrible|annoying|confusing',
  'only|already|really|probably|usually|actually|currently|recently|definitely|apparently|automatically|regularly|immediately|exactly|nothing',
  'protection|authentication|verification|confirmation|information|description|section|option|sensitive|available|visible|possible|impossible|useless|somewhere|tricky',
  'abgelaufen|vergessen|geändert|gespeichert|gesetzt|gesperrt|gestohlen|geknackt|gehackt|geschützt|verschlüsselt|verloren|bekannt|benötigt|eingegeben',
  'zurücksetzen|zurückgesetzt|eingeben|speichern|verwenden|erstellen|erneuern|vergeben|verwalten|erforderlich|nötig|möglich|eigentlich|leider|wirklich',
  'veraltet|unbekannt|gelöscht|notiert|hinterlegt|aufgeschrieben|verschwunden|temporär|unten|irgendwo|anders|kompliziert',
  'a|an|the|not|no|now|in|on|at|for|too|very|still|also|what|that|my|your|wrong|correct|valid|invalid|incorrect',
  'weak|strong|secure|safe|empty|lost|stolen|set|sent|shown|hidden|long|short|optional|enter|type|choose|see|siehe|again|here',
  'name|hold|press|open|click|tap|select|never|always|kept|gone|known|there|just|mine|yours|one|so|it|like|from|with|by|to|of|as|if|when|because|more|than',
  'minimum|maximum|forgot|show|something|anything|else|stronger|longer|shorter|better|random|generator|vault|autofill|rules?',
  'please|only|instead|manager|field|box|reset|policy|page|form|hint|change|login|first|then|below|above|e-?mail',
  'case-?sensitive|old|new|fine|ok|okay|good|bad|public|private|different|same|simple|blank|unknown|unique|next|back|up|out|off',
  'hard|easy|safer|important|free|slow|fast|cheaper|upstairs|downstairs|down|under|behind|inside|where|how',
  'nicht|kein|falsch|richtig|zu|sehr|leer|weg|schwach|stark|stärker|besser|sicher|sicherer|unsicher|ungültig|gültig|jetzt|noch|auch',
  'oubliée?|perdue?|expirée?|incorrecte?|faux|faible|trop|bloquée?|changée?|refusée?|obligatoire|le|la|un|une|pas|toujours|bien|vide',
  'olvidada|caducada|débil|muy|demasiado|incorrecta|correcta|segura|errata|scaduta|dimenticata|sbagliata|troppo|debole|sicura|el|il|lo',
  'incorreta|errada|expirada|esquecida|muito|fraca|correta|vergeten|verlopen|onjuist|fout|te|niet|zwak|kwijt|verplicht|juist|het|een',
  'fel|glömt|för|inte|forkert|glemt|ikke|feil|svagt|nieprawidłowe|błędne|za|nie|słabe|złe',
  'ask|fragen|erfragen|demandez|gratuit|inclus',
  'ein|eine|das|der|die|den|in|im|auf|bei|für|wichtig|lang|kurz|neu|alt|bitte|feld|ändern|anmelden|oder|und|ist',
);

/**
 * Said in place of a password, or of the text around it: "What is the password?" – "Thanks", "Change it to markdown". Right
 * behind "the password is" such a word may be one.
 */
const ASIDE = whole(
  'yeah|yes|sure|okay|skip|cancel|stop|continue|later|whatever|sorry|well|hmm+|hello|thanks?|maybe|perhaps|look|wait|great|perfect|brilliant|awesome|super|excellent|wonderful|fantastic|amazing|cheers|abort|undo|redo|retry|both|done|finished|approved|successful|proceed|omit|ignore|nope|nah|coming|unnecessary|default|placeholder|reply|report|reorder|log-?out|vote|confirm|(?:un)?subscribe|dunno|forget|honestly|actually|possibly|obviously|politely|quickly|definitely|absolutely|securely',
  'nein|ja|fertig|erledigt|weiter|egal|danke|vielleicht|hallo|abbrechen|keine?|keins|warte|moment|später',
  '[a-z]+day|tomorrow|tonight|english|german|french|spanish|italian|dutch|portuguese|polish|turkish|deutsch|englisch|französisch',
  'formal|informal|polite|friendly|casual|funny|urgent|late|quick|asap|large|shorter|longer|simpler|nicer|friendlier|bigger|smaller|warmer|broken|memorable|festive|lovely|cursive',
  'upper-?case|lower-?case|capitals|plural|singular|bold|italics?|underlined|bullets?|markdown|plain|text|table|list|letter|poem|e-?mail|message|whatsapp|slack|signal|chrome|firefox|safari|present|past',
  'address|router|laptop|phone|office|home|work|guests?|black|white|blue|green|yellow',
);

/** The same in several words: "Ask Tom", "Tom knows", "Good question" */
const SAYS_NONE =
  /^(?:has|have|you|two|three|all|today|tomorrow|next|dear|order|play|book|pretty|quite|rather|really|very|plain|bullet|yeah|yes|sure|okay|skip|stop|thanks?|thank|maybe|perhaps|wait|great|good|nice|hold|hang|one|just|never|always|still|ask|tell|call|text|google|check|see|read|find|get|take|use|using|pick|choose|invent|guess|make|create|generate|write|say|put|send|open|start|keep|leave|let|lets|forget|forgot|remember|cannot|haven|nobody|somebody|someone|anything|something|everything|nothing|any|whatever|whichever|same|such|some|what|which|when|where|why|who|how|does|did|move|continue|come|coming|proceed|cancel|delete|remove|add|change|replace|frag|nimm|ruf|schau|keine?|weiß|gute?|einen|moment|gleich|lass|mach|bin|schon|via)(?: |$)| (?:knows?|question|moment|second|minute|soon|later|first|please|thanks|bitte|frage|ahnung|idea|clue|works?|choice|somewhere|below|above|password|passwort|network|remember|forgot|yet|already|now|today|tomorrow|again|then)$/i;

/** Stands in a program where the password will be. */
const CODE = whole(
  String.raw`\$(?:[A-Z_]{2,}\b|[{(]).*|[<{[(%*\u2022].*|-+`,
  String.raw`[a-z_$][\w$.]*\((?:["'a-z_$\d)].*)?|(?:[a-z_]+\.)?[a-z_]+\[[a-z:].*`,
  '(?:await|new|typeof|return|this|self|process|os|env|req|request|config|props|params|options|state|form|data|body|input|event|user|settings)(?:[.[?].*)?',
  String.raw`(?:string|str|text|char|varchar|bytes|number|int|boolean|any|unknown|null|none|nil|undefined|true|false|required)\b.*`,
  String.raw`[a-z_$][\w$]*(?:\??\.[a-z_$][\w$]*)*\??\.(?:value|text|password|secret|token|env\..*)[!?]?|\d+(?:_\d+)+`,
  '[a-z_]*(?:password|passwd|pwd|pw|token)|(?:[a-z_]*_)?(?:pass|key)|apikey|passkey',
);

/** "apiKey", but not "monkey" */
const IN_CAMEL_CASE = /^[a-z]\w*(?:Pass|Key)$/;

/** Addresses, amounts, times, and names with a digit in them. */
const OTHER_THINGS = [
  /:\/\/|^[\p{L}\d_.+-]+@[\p{L}\d-]+\.[\p{L}\d]|^[\w-]+(?:\.[\w-]+)*\.[a-z]{2,}(?:\/.*)?$|^\d+(?:\.\d+){3}(?::\d+)?\/.*$/iu,
  /^[$€£]?\d+(?:[.,:/–-]\d+)+$|^[$€£]?\d+(?:st|nd|rd|th|x|ms|s|min|h|px|k?hz|[kmgt]b|[ckm]m|kg|k?wh?|am|pm|€|%|-[a-z]+)$/i,
  /^(?:(?:sha|aes|rsa|wpa|pbkdf|office|microsoft|windows|android|i(?:pad)?os|macos|ubuntu|rfc|es|ipv)-?\d+|md5|0x[\da-f]+|u\+[\da-f]+|utf[-_]?\d+\w*|base\d+\w*|u?int\d+\w*|o?auth\d|[23]fa|wi-?fi-?\d|fritz!box|html5|\d?password)$/i,
];

export const isRemark = (word: string) => !/[\p{L}\d]/u.test(word) || REMARK.test(word.replace(/[!?]+$/, ''));
export const isAside = (words: string) => (words.includes(' ') ? SAYS_NONE : ASIDE).test(words);
export const isCode = (word: string) => CODE.test(word) || IN_CAMEL_CASE.test(word);

/**
 * Whether nobody would write this word but as a password: letters with digits or signs among them, or a long number.
 */
export function looksSecret(word: string): boolean {
  if (word.length < 4 || isCode(word) || OTHER_THINGS.some((other) => other.test(word))) return false;
  return /^\d+$|[a-zäöüß\p{Script=Cyrillic}\p{Script=Greek}].*\d|\d.*[a-zäöüß\p{Script=Cyrillic}\p{Script=Greek}]|[a-zäöüß\d][!@#$%^&*+=~§?][a-zäöüß\d]/iu.test(
    word,
  );
}

/** What is called by a word and a number: "Windows11", "Helvetica12" */
const PRODUCT =
  'windows|office|microsoft|iphone|ipad|i?os|mac(?:os|book)?|android|fritz(?:!?box)?|speedport|galaxy|pixel|chrome|firefox|safari|edge|playstation|xbox|python|java|node|react|angular|vue|tailwind|bootstrap|covid|helvetica|arial|calibri|verdana|garamond|futura|roboto';
export const isProduct = (word: string) => new RegExp(`^(?:${PRODUCT})[_-]?\\d+\\p{L}?$`, 'iu').test(word);
/** The same for "page12b" and the like, which may also be somebody's password */
const NUMBERED = new RegExp(
  String.raw`^(?:(?:${PRODUCT}|web|photos?|pages?|seite|section|chapter|rooms?|raum|zimmer|seat|version|build|release|team|group|gruppe|step|level|button|field|test|item|sheet|file|admin|user|shop|studio|check|\p{L}*scout|keepass|bitwarden)[_-]?\d+\p{L}?|[\da-f]*\d[a-f]+\d[\da-f]*)$`,
  'iu',
);
/** Whether it can be a password where one stands beside its user. */
export const looksChosen = (word: string): boolean =>
  /^(?=.*\p{Ll})(?=.*\d)[^\s/,;:<>@]{6,40}$/u.test(word) && !NUMBERED.test(word) && looksSecret(word);
/** Whether it is a word joined with digits or signs, as people make up their passwords. */
export const looksMade = (word: string): boolean =>
  looksChosen(word) &&
  /^\p{L}{2,}\p{Ll}{2,}\d+\p{L}{0,3}[!#$%&*+=?§]*$|^(?=.*\p{L}{3}).*[\p{L}\d][!#$%&*+=?§][\p{L}\d]|^\p{L}+\d+\p{L}+\d[\p{L}\d]*$|^\p{L}*\p{Ll}\p{Lu}\d+\p{L}+$/u.test(
    word,
  );

/** A verb with "not", also as people in a hurry write it. */
export const NOT = "(?:do|does|did|is|was|are|were|wo|ca|has|have|had|could|would|should)n['’]?t";

/** In German the verb may stand behind the password: "soll … sein", "auf … setzen" */
export const VERB_BEHIND = 'sein|hei(?:ß|ss)en|lauten|setzen|gesetzt|umstellen|umgestellt';

/** Ends a password of several words: the sentence goes on, or another begins. */
const GOES_ON = [
  NOT,
  VERB_BEHIND,
  'the|a|an|and|or|but|so|if|as|at|by|in|inside|into|on|onto|of|off|to|too|for|from|with|without|then|than|that|this|when|while|because|since|until',
  'i|me|my|we|our|you|your|it|its|he|she|they|them|is|are|was|were|be|been|has|have|had|do|does|did|not|no|now|can|could|will|would|should|must',
  'please|thanks|thank|again|anymore|log|sign|open|use|enter|type|go|order|buy|book|pay|find|get|show|tell|check|search|send|save|fill|change|reset|set|try',
  'user(?:name)?|e-?mail|login|account|website|site|page|field|pa?ss?w\\w*|pin|code',
  'der|die|das|den|dem|ein|eine[rnm]?|und|oder|aber|für|von|zu[rm]?|mit|bei|auf|im|an|am|nicht|ich|mich|mein|du|wir|ist|sind|war|hat|bitte|danke|dann|melde|öffne',
].join('|');
const PHRASE = new RegExp(
  `^\\p{L}[\\p{L}'’-]{1,19}(?: (?!(?:${GOES_ON})(?![\\p{L}\\d]))[\\p{L}\\d'’-]{1,20}){1,11}(?=[.,;!?)]|\\s*$|\\s*\\n| (?:${GOES_ON})(?![\\p{L}\\d]))`,
  'iu',
);

/** "At least 12 characters", "changed every 90 days" */
const RULE =
  /\d (?:characters|letters|digits|signs|symbols|days|weeks|months|zeichen|buchstaben|ziffern|tage|wochen|monate)/i;

/** The password of several words with which the text begins: "correct horse battery staple". Else nothing. */
export function phraseIn(text: string): string {
  const phrase = PHRASE.exec(text)?.[0] ?? '';
  const words = phrase.split(' ');
  const remarks = words.filter(isRemark).length;
  if (RULE.test(phrase)) return '';
  return looksSecret(words[0] ?? '') || isCode(words[0] ?? '') || remarks > Number(words.length > 3)
    ? ''
    : phrase;
}

function whole(...alternatives: string[]): RegExp {
  return new RegExp(`^(?:${alternatives.join('|')})$`, 'i');
}
