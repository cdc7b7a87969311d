// What people call their secrets, and how they say what one is, in the languages that are common among them.

/** "Password", also as people in a hurry write it: "pasword", "passwrod", "pass word". */
const PASSWORD = [
  'pa?s+a?s*(?:w[or]{0,3}|o[wr]{1,3})[dt](?:et)?|pass[ -]word|passcode',
  'ken+w[or]{1,3}t|wachtwoord(?!en)|adgangskoden?|kodeord(?:et)?|l[öo]senord(?:et)?|salasana(?:ni)?',
  "mots? de passe|(?<![a-z])mdp(?![a-z])|contrase[ñn]a|palavra-passe|(?<![a-z])senha|parola d[’']ordine|parol[ăa] mea",
  '(?<![a-z])has[łl](?:o|em)(?![a-z])|(?<![a-z])heslo|jelsz(?:ó|avam)|şifre(?:m|si)?|парол(?:ь|ем)|κωδικός|パスワード|密码|密碼|비밀번호|סיסמ[הת]|كلمة (?:ال)?(?:مرور|سر)',
].join('|');

/** "The password … is": what leads from a name to its secret, or back. */
export const IS = 'is|was|are|sind|ist|war|laute(?:t|n|te)|hei(?:ß|ss)t|wäre|est|es|è|é|er|är|jest|היא|هي';
const MINE =
  'my|our|meine?|unsere?|mon|ma|notre|mijn|onze?|mi|nuestr[ao]|mi[ao]|nostr[ao]|meu|minha|noss[ao]|min|mitt|vår|vores|moje|nasz[ea]?';
/** Stands before the name of the person's own secret. */
export const IS_MINE = new RegExp(String.raw`(?<![\p{L}\d])(?:${MINE})[ \t]+(?:[^\s.]+[ \t]+)?$`, 'iu');
/** What a code may open. */
const LOCKS = 'door|gate|alarm|intercom|garage|safe|(?:pad)?lock(?:box|er)?|key ?box|building|entrance';
const LOCKS_IN_GERMAN =
  '(?:haus|wohnungs|keller|hinter|vorder)?t(?:ü|ue)r|(?:garagen|garten|hof|einfahrts)?tor|[a-z]{0,12}schloss|schlie(?:ß|ss)fach|(?:haus)?eingang|treppenhaus|(?:tief)?garage|alarmanlage|schl(?:ü|ue)ssel(?:kasten|box|safe)|[a-z]{0,12}tresor|handy';
/** Places where one gets in with a code, too. Alone, such a word says nothing of a lock. */
const PLACES = 'parking|elevator|laundry|shed|bike room|pool|gym';
const MORE_PLACES =
  'house|flat|apartment|office|cellar|basement|haus|wohnung|büro|(?:fahrrad)?keller|waschküche|schuppen';
/** The word "code", but not in a name of its own, such as "country code". */
const CODE = String.raw`(?<![a-z] )\bcode|(?<=\b(?:the|an?|my|our|your|this|use|enter|with|der|den|mein|dein|ihr|le|mon|el|il|o) |\b(?:your|dein|ihr) [a-z]{2,20} )(?:code|código|codice)`;
const FOR_LOCK = `(?:for|to|of|at|f(?:ü|ue)rs?|vo[nm]|a[nm]|zu[rm]?) (?:(?:the|my|our|die|das|den|der|dem|meine?[mnr]?|unsere?[mnr]?) )?(?:[a-z]{2,10} )?(?:${LOCKS}|phone|${PLACES}|${MORE_PLACES}|${LOCKS_IN_GERMAN})(?![a-z])`;
export const ANY_LOCK = `(?<![a-zäöü])(?:(?:[a-z]{2,10} )?(?:${LOCKS}|i?phone|keypad)|${LOCKS_IN_GERMAN})(?![a-zäöü])`;
const OPENING = `(?<!(?:flight|booking|order|reservation) )confirmation|authentication|mfa|(?:two|2)[ -]?factor|authenticator|(?<=\\bmy )phone|screen[ -]?time|${PLACES}|verifi?cati?on|security|access|entry|unlock|reset|log-?in|sign-?in|check-?in|sms|2fa|one[ -]?time|iphone|ipad|${LOCKS}`;
const OPENING_IN_GERMAN =
  '(?:sicherheits|geheim|kenn|best(?:ä|ae)tigungs|zugangs|(?:ent)?sperr|alarm|t(?:ü|ue)r|(?<![a-zäöü])(?:garagen|hof)?tor(?=-?code)|abhol|tresor|safe|schloss|garagen|briefkasten|handy|einmal|pr(?:ü|ue)f|sms)-?';

/** A card's code by where it stands: "the last three digits on the back", "die dreistellige Nummer hinten" */
const FEW = '[34]|three|four|drei|vier|trois|quatre|tres|cuatro|tre|três|drie';
const DIGITS = 'digits|ziffern|chiffres|dígitos|cifre|cijfers|siff?r|cyfry';
const NUMBERS = 'digit|figure|number|zahl|nummer|stellig|número|numeri';
export const ON_BACK =
  '(?:on|at) (?:the|its) (?:back|reverse|signature)|hinten|rückseite|unterschrift[a-z]{0,2}(?:feld|streifen)|au (?:dos|verso)|no verso|atrás|detrás|del reverso|sul retro|achterkant|achterop|ba[gk]sid|z tyłu';
/** What three digits may be that pay with a card. Each new way to call them belongs here. */
export const CARD_CODE = [
  String.raw`(?<![a-zäöü\d])(?:(?:karten|card)-?)?(?:cvv2?|cvc2?|ccv|csc|cvn)(?:[ -]?(?:code|nummer|number))?(?![a-zäöü\d])`,
  'security code|(?:security|verification) (?:number|no\\.?(?![a-z])|value)|(?:sicherheits|pr(?:ü|ue)f)-?(?:code|nummer|zahl)|kartenpr(?:ü|ue)fwert',
  '(?:code|código|codice) d[ei] (?:sécurité|seguridad|segurança|sicurezza)|cryptogramme(?: visuel)?|säkerhetskod|sikkerhe[dt]skode|kod bezpieczeństwa',
  String.raw`(?<![\wà-ÿ.,])(?:(?:${FEW})(?:[ -](?:[a-zà-ÿ]{3,10}[ -]){0,2}?)?(?:${NUMBERS})[a-z]{0,3}|(?:${DIGITS})[a-z]{0,4})(?: [^\s\d.,;:!?]{1,7}){0,4}? (?:${ON_BACK})[a-z]*`,
  `(?:number|nummer|zahl) (?:${ON_BACK}) (?:of|auf|von) (?:the|my|der|meiner) (?:card|visa|karte)`,
].join('|');

/** The question for a forgotten password, whose answer gets one in. */
const QUESTION = '(?:(?:security|secret) question|sicherheitsfrage)';
const ANSWER = [
  `(?:answer to|antwort auf) (?:(?:the|my|your|die|meine|ihre) )?${QUESTION}|${QUESTION} answer|sicherheitsantwort`,
  // "Security question: first pet? Answer: Biscuit"
  `(?<![a-z])(?:answer|antwort)(?=:| ["“„])(?<=${QUESTION}[^\\n]{0,60})`,
  `(?:answer|beantworte) (?:the|my|die|meine) ${QUESTION}(?= (?:with|mit) )`,
].join('|');
/** What banks ask to know their customers by. */
const MAIDEN_NAME =
  "mother(?:['’ ]?s)? maiden name|maiden name of (?:my|your) mother|(?:mädchen|geburts)name (?:der|(?:mein|dein|ihr)er) mutter";

/** "DB_PASS", "smtp_pwd": alone, "pass" may also be for the train or a filter. */
const MACHINE_PASSWORD =
  '(?<![a-z])(?:db|database|mysql|maria(?:db)?|pg|postgres|mongo|redis|rabbitmq|mqtt|smtp|imap|mail|ldap|ftp|ssh|vpn|proxy|admin|root|user|login|auth|become)[_-]?(?:pass|pwd?)(?![a-z\\d])';

const KEY = 'key|schl(?:ü|ue)ssel|sleutel';
const WIFI = 'wi[- ]?fi|wlan|wpa[23]?|wireless|network|netzwerk|router|netwerk';

/** Words by which people call their secrets. */
export const NAMES = {
  phrase:
    '(?:seed|recovery|backup|wiederherstellungs)[ -]?(?:phrase|words|wörter)|(?:bitcoin|btc|crypto|ethereum|wallet)[ -]seed|pass?[ -]?phrase',
  password: String.raw`(?:${PASSWORD})(?!s)|passwd|pswd?|(?:secret|security) (?:answer|word)|(?<![a-z])safe ?word|${ANSWER}|${MAIDEN_NAME}|${MACHINE_PASSWORD}|(?<![a-z\d._?&-])p\/?wd?(?![a-z\d])`,
  /** May be a plain word. Of networks in general people tell other things: "the router code is JavaScript". */
  wifi: `(?:wi-?fi|wlan)[ _-]?(?:${KEY}|code|pass(?=:| is ))|(?:${KEY}|code) (?:for|to|f(?:ü|ue)rs?) (?:(?:the|our|my|das) )?(?:wi-?fi|wlan)(?![a-z])`,
  /** Often digits alone, in groups as the router has them on its back. */
  network: `(?:${WIFI})[ _-]?(?:security )?(?:${KEY}|code)|(?:${KEY}) (?:for|of|to|für|vom|zum) (?:(?:the|our|my|das|unser|mein) )?(?:${WIFI})(?![a-z])|(?:clé|clave|chiave|chave) (?:d[a-z]{1,4} )?(?:${WIFI}|réseau|red|rete|rede)(?![a-z])|\\b(?:key|schlüssel)(?=:| \\d{4} ?\\d{4}| $)(?<=\\b(?:${WIFI})\\b[^]{0,80})`,
  codes: '(?:recovery|back-?up|wiederherstellungs|ersatz|notfall)[ _-]?codes?',
  key: [
    '(?:api|acc?ess?|recovery|wiederherstellungs|secret|private|client|auth|refresh|bot|pre[ -]?shared|vpn|setup|activation|product|windows|licen[sc]e|zugriffs?|zugangs|lizenz)[ _-]?(?:key|kye|token|secret|schlüssel)',
    '(?<![a-z])(?:token(?! ring)|secret|psk|totp)(?![a-z])',
  ].join('|'),
  digits: [
    CARD_CODE,
    String.raw`(?<![a-zäöü\d])(?:(?:m|push|sim|ec|giro|karten|card)-?)?(?:pin[12]?|puk[12]?|tan|otp)(?:[ -]?(?:code|nummer|number))?(?![a-zäöü\d])`,
    String.raw`\b(?:${OPENING})(?:['’]s)?[ -]?code`,
    `(?:${OPENING_IN_GERMAN})(?:code|ziffer|nummer)|geheimzahl|暗証番号`,
    String.raw`\b(?:code|código|codice) (?:de (?:la |l['’])?|del |di |della )(?:porte|puerta|porta|alarme?|alarma|immeuble)`,
    `(?:${LOCKS}) comb(?:o|ination)(?![a-z])|(?<=\\b(?:the|my|our) )comb(?:o|ination)(?= is |:)|combination ${FOR_LOCK}|zahlenkombination`,
    String.raw`(?:one[ -]?time |einmal-?)pass(?:word|wort|code)(?=[^\d\n]{1,12}\d{3} \d{3}(?!\d))`,
    `(?:${CODE}) (?:secret|segreto|secreto|to get in(?:side)?|${FOR_LOCK})`,
    String.raw`(?<![a-z\d])2fa(?=:? \d{3} ?\d{3}(?!\d))`,
    String.raw`(?<![a-z])ssn(?![a-z])|social security (?:number|no\.?)|(?<![a-zäöü])steuer-?id(?:-?nr\.?)?(?![a-zäöü])`,
    String.raw`konto-?(?:nummer|nr\.?)|\b(?:account|routing)[ -]?(?:number|no\.?)`,
  ].join('|'),
} as const;

/** The names of what nobody but the person should read, also where no text introduces it, as a pattern. */
export const SECRET_NAMES = [
  ...[NAMES.phrase, NAMES.password, NAMES.wifi, NAMES.network, NAMES.codes, NAMES.key, NAMES.digits],
  'iban|(?:credit|debit|bank) ?card|card ?(?:number|no)(?![a-z])|(?<!limit der )kreditkarte(?!n)|kartennummer',
].join('|');

/** How the parameters of addresses are called that sign somebody in: "reset_token", but not "next_page_token". */
export const TOKEN_PARAMETER = '(?<!(?:page|next|continuation|sync|cursor)[_-]?)token';

/**
 * The kinds of codes that open something or prove who one is: "door code", "Freischaltcode". This list decides. A code of
 * any other kind, such as a supplier code, is one that everybody may read.
 */
const KINDS_THAT_OPEN = [
  `(?<![a-z])(?:${OPENING}|${MORE_PLACES})`,
  `${LOCKS}|${LOCKS_IN_GERMAN}|${OPENING_IN_GERMAN}`,
  // Places and things
  '(?<![a-z])(?:home|cabin|cottage|villa|chalet|barn|coop|loft|attic|studio|stairs|stairwell|hall|church|nursery|day-?care|kindergarten|clinic|ward|pharmacy|hotel|airbnb|dorm|lobby|vault|(?:bath|rest|hotel|store|server|mail|locker) ?room|toilet|loo|wc|sauna|spa|terrace|roof|kitchen|workshop|court|clubhouse|boathouse|marina|campsite|garden|yard|storage|cupboard|cabinet|suitcase|luggage|mailbox|letterbox|barrier|lift|front|back|side|outside|outer|inner|main)',
  '(?<![a-z])(?:bike|scooter|car|van|truck|camper|boat|radio|ignition|fridge|freezer|card|sim|app|wi-?fi|wlan|network|router|bluetooth|device|phone|voicemail|tablet|laptop|tv|printer|panel|meeting|conference|zoom|teams|dial-?in|portal|account|bank|till|wallet|parcel|delivery)',
  // "What does keycode 229 mean?" is about a keyboard.
  '(?<!(?:what does|was bedeutet) (?:(?:the|der) )?)(?<![a-z])key',
  // People and what they do with it
  '(?<![a-z])(?:user|guest|visitor|cleaner|admin|master|host|owner|tenant|resident|family|manager|supervisor|staff|cashier|installer|engineer|technician|burglar|guard|parental|child|kids)',
  '(?<![a-z])(?:pass|auth(?:ori[sz]ation)?|approval|consent|validation|sign(?:ature|ing)|id(?:entity)?|question|(?:de)?activation|lock-?out|bypass|override|duress|panic|licen[cs]e|registration|pairing|linking|connection|remote|shar(?:e|ing)|download|setup|recovery|back-?up|emergency|invit(?:e|ation)|join|opening|unlocking|pick-?up|collection|transfer|withdrawal|cash|porting|pac|migration|epp|gift|redemption|disarm|e?-?mail|text|pin|otp|tan|totp)',
  '(?:zutritts|eintritts|eingangs|wohnungs|spind|fahrrad|koffer|aufzug|schranken|parkhaus|telefon|öffnungs|freischalt|aktivierungs|lizenz|verifi(?:zierung|kation)s|authentifizierungs|registrierungs|einladungs|anmelde|kopplungs|notfall|ersatz|wiederherstellungs|sicherungs|jugendschutz|kinder|teilnehmer|einwahl|geräte|gäste?|gast|zahlen|ziffern|karten|paket|liefer|toiletten|geschenk|guthaben)',
  'deur|poort|kluis|slot|toegangs|beveiligings|verificatie|bevestigings|activatie|activerings|inlog|herstel',
].join('|');
/** The same where the kind stands behind, by how it begins: "code du portail", "código de acceso", "codice di verifica" */
const KINDS_BEHIND_THAT_OPEN = [
  'port[aeio]|puerta|entr|ingress|acc|acess|alarm|immeuble|edifici|gara[gj]|cancell|coffre|cofre|caja|cassaf|boîte|buz|parking|pr[ée]dio|ascen|maison|casa|bureau|ofic|uffic|app|wi-?fi|cart|tarj',
  's[ée][cg]|sicur|v[ée]rif|conf|a[ct]ti?v|d[ée]v|desb|sblo|conne|r[ée]cup|clé|llave|chiav|pin|sms|t[ée]l|m[óo]vil|cell|[uú]ni|temp|licen|invit',
].join('|');
/** Words before "code" that name no kind of it: "the new code", "enter code". Then it may open anything. */
const NO_KIND = [
  'the|an?|my|our|your|his|her|their|its|this|that|which|what|whose|any|some|no|one|each|every|another|other|both|as|if|so|it|thats?|s',
  'same|new|old|current|latest|last|first|second|next|right|correct|wrong|valid|default|temporary|temp|secret|private|personal|special|spare|extra|daily|weekly|monthly|based|numeric|digits?|short|long|following|usual|actual',
  'with|by|to|for|from|of|in|on|at|via|and|or|but|plus|not|then|now|also|here|there|please|thanks|is|was|are|were|be|has|have|had|get|gets|gave|give|gives|given',
  'use[sd]?|using|enter|type|press|dial|try|put|says?|shows?|displays?|reads?|need|needs|wants?|takes?|sen[dt]|sends|texted|tell|told|set|change|see|know|remember|forgot',
  'me|you|him|us|them|when|once|received?|got|insert|paste|scan|verify|redeem|activate|apply|off|left|under|behind|below|above|upstairs|downstairs|outside|inside',
  'oben|unten|hinten|vorne|links|rechts|draußen|drinnen|eingeben|schickt|bekam|bekommen|erhalten',
  'der|den|dem|des|das|die|eine?[nmrs]?|[mds]eine?[nmrs]?|unse?re?[nmrs]?|ihre?[nmrs]?|eue?re?[nmrs]?|neue[nrm]?|alte[nrm]?|richtige[nrm]?|falsche[nrm]?|geheime[nrm]?|mit|per|und|oder|ist|zeigt|sagt|hat|nimm|gib|bitte',
  'le|un|du|ce|mon|ton|son|notre|votre|nouveau|avec|et|el|mi|tu|su|con|nuevo|y|il|mio|tuo|suo|nuovo|o|meu|seu|novo|de|com',
].join('|');
/**
 * Names of whoever sends a code or gets it, and of what lies beside it: "Your Acme code is 482913", "482913 is your Acme
 * code", "tell ben code 4471", "key under pot code 4471"
 */
const NAME_BESIDE = [
  String.raw`(?-i:(?<=[\p{Ll}\d,] )\p{Lu}\p{Ll}\p{L}{0,18}(?= code(?: is| ist|:)? \W{0,2}(?:\d{4,8}(?![\d-])|$)))`,
  String.raw`(?<=(?:\d{4}|^) (?:is|as|ist|als) (?:your|my|the|dein|mein|ihr) )(?-i:\p{Lu}\p{Ll})\p{L}{0,18}`,
  String.raw`(?<=(?<!\p{L})(?:tell|text|sag) )\p{L}{2,20}`,
  String.raw`(?<=(?<!\p{L})(?:keys?|schl(?:ü|ue)ssel)(?: is| are| hangs?| liegt| hängt)? (?:in|under|behind|at|by|im|unter|hinter|beim?) [^.,;!?\n\d]{0,25})\p{L}{2,20}`,
  '(?<![a-z])(?:netflix|disney|google|apple|microsoft|amazon|paypal|whatsapp|telegram|instagram|facebook|steam|xbox|playstation|nintendo|spotify)',
].join('|');
/** Codes that everybody may read. */
export const OTHER_CODES = String.raw`\p{L}{1,30}[ _-]?codes?(?<!(?:${KINDS_THAT_OPEN})[ _-]?codes?|(?<!\p{L})(?:${NO_KIND}|${NAME_BESIDE}) codes?)`;
/** The same where the kind stands behind: "mon code client", "código del artículo", but not "le code du portail". */
const OTHER_KIND_BEHIND = [
  String.raw`(?<=código|codice|(?<!\p{L})(?:le|mon|ton|son|notre|votre|un|ce) code)`,
  ` (?:d(?:e|u|es|el|ella|ello|i|a|o) (?:l[ae]s? |l['’])?|d['’]|dell['’])?`,
  String.raw`(?!${KINDS_BEHIND_THAT_OPEN}|(?:${IS}|c['’]est|era|était|sera|sarà|será|pour|para|per|por|que|qui|che|sur|au|à|a|nouveau|nuevo|nuovo|novo)(?!\p{L}))`,
  String.raw`(?-i:\p{Ll})\p{L}{2,19}(?: est| es| è| ?:)? (?=\S*\d|\W*$)|(?<=code) (?:postal|client|article|produit)(?!\p{L})`,
].join('');

/** "Password resets", "the login page": something about secrets. */
export const OTHER_NOUNS =
  '(?:tips?|ideas?|requirements?|limits?|bills?|statements?|payments?|balance|pages?|screens?|managers?|generators?|lists?|resets?|polic(?:y|ies)|counts?|lines?|reviews?|expiry|problems?|issues?|protection|strength|recovery|security|hints?|help|history|length|checks?|prompts?)(?![a-z])';

/** "My code returns 1034", "the code in line 12 prints …" */
const OF_PROGRAM = String.raw`(?: (?:in|on) [^.!?\n]{1,15})? (?:that |which |should )?(?:(?:prints?|returns?|outputs?|gives?|liefert)(?= \S*\d)|says? \S+ instead|crash|has \S+ (?:lines|tests))`;
/** Any code but those, and that of an error. */
export const SECRET_CODE = `(?<=code|código|codice)(?<!${OTHER_CODES})(?<!(?:error|failed|fehler)[^.!?\\n]{0,60})(?![a-z]| review|${OTHER_KIND_BEHIND}|${OF_PROGRAM})`;
/** How people speak of a secret. */
const SPOKEN_OF = [
  SECRET_NAMES,
  String.raw`${SECRET_CODE}(?:(?=[^.!?\n]{0,30}\s[^\s\w]{0,3}\d{3})|(?<=(?<![\w.-])\d{3}[ \d]{0,5}[^.!?\n\d]{0,25}))`,
  '(?<![a-z])(?:pass(?:words|w(?:ö|oe)rter)|kennw(?:ö|oe)rter|pins)(?= ?:| (?:are|were|sind) )',
  '(?<![a-z])(?:cred(?:ential)?s|zugang(?:sdaten)?|anmeldedaten|(?:log|sign)[ -]?(?:me )?in(?:to| data| details|s(?= ?:))?|(?:melde|log(?:ge)?) (?:mich|dich)|(?:wi-?fi|wlan)(?=:| [^ ]+ / ))(?![a-z])',
  String.raw`(?<![a-z])(?:pass|key|schl(?:ü|ue)ssel|router|root|username)(?=:? \S*\d|: |[ \w]* \/ )`,
];
export const ON_PAGE = SPOKEN_OF.join('|');
/** Names of secrets in a message. On a page these words are everywhere, for other things. */
export const IN_MESSAGE = [
  ...SPOKEN_OF,
  SECRET_CODE,
  '(?<![a-z])(?:combination(?=:? \\d)|locked out(?![a-z]))',
  String.raw`(?<![a-z])(?:sign \w+ in|router|admin|root|username|benutzername|connecte[rz]?|iniciar? sesión|entrar? con)(?![a-z])`,
  String.raw`(?<![a-z])(?:create|open|make) (?:me )?an? (?:new )?account(?![a-z])|(?<![a-z])(?:passwords|pins)(?=[)?.!]|\s*$)|(?<![a-z])gets? in(?:side)?(?=[,:]? (?:with|using|use) )|^\s*[\w.@+-]+ \/ (?=\S+\s*$)`,
  '(?<![a-z])(?:protect|encrypt|decrypt|(?:un)?lock|schütze|verschlüssele?|entsperre)(?:ed|s)?(?=[^!?\\n]{1,60} (?:with|using|mit) )',
  String.raw`(?<![a-z])(?:key(?! (?:results?|takeaways?|learnings?|findings?|dates?|facts?|figures?|points?|differences?|people|features?)(?![a-z]))|schl(?:ü|ue)ssel|clave|clé|pass(?! (?:the|an?|this|that|it|on) )|wi-?fi|wlan)(?= (?:is|ist|es|est|for|to|de)\b|[ \t]*[:=,]|[.…]*[ \t]+\S*\d|[ \t]+\S+ (?:with |mit )?(?=\S*\p{L})\S*\d|[ \t]*$)`,
].join('|');

/** Of these a table or a heading tells how often they happen: "Forgot password". */
export const EVENT =
  '(?:forg[eo]t|lost|wrong|incorrect|invalid|failed|weak|reset|chang|expired|vergess|falsch)';
/** "Wifi password", "Router-Passwort", "Password (guests)", "Door code" */
export const nameOf = (names: string) =>
  String.raw`(?:(?!${EVENT})[^\s|,;:"]{1,30} ){0,3}(?:(?!${EVENT})[\p{L}\d]{1,20}-?)??(?:${names})(?: (?:for |f(?:ü|ue)rs? |\()[^\n\t|,;"]{1,40})?`;
