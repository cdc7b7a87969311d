// What people call their secrets, and how they say what one is, in the languages that are common among them.

/** "Password", also as people in a hurry write it: "pasword", "passwrod", "pass word". */
const PASSWORD = [
  'pa?s+a?s*(?:w[or]{0,3}|o[wr]{1,3})[dt](?:et)?|pass[ -]word|passcode',
  'ken+w[or]{1,3}t|wachtwoord(?!en)|adgangskoden?|kodeord(?:et)?|l[öo]senord(?:et)?|salasana(?:ni)?',
  "mots? de passe|(?<![a-z])mdp(?![a-z])|contrase[ñn]a|palavra-passe|(?<![a-z])senha|parola d[’']ordine|parol[ăa] mea",
  '(?<![a-z])has[łl](?:o|em)(?![a-z])|(?<![a-z])heslo|jelsz(?:ó|avam)|şifre(?:m|si)?|парол(?:ь|ем)|κωδικός|パスワード|密码|密碼|비밀번호|סיסמה|كلمة (?:المرور|السر)',
].join('|');

/** "The password … is": what leads from a name to its secret, or back. */
export const IS = 'is|was|are|sind|ist|war|lautet|heißt|wäre|est|es|è|é|er|är|jest|היא|هي';
const MINE =
  'my|our|meine?|unsere?|mon|ma|notre|mijn|onze?|mi|nuestr[ao]|mi[ao]|nostr[ao]|meu|minha|noss[ao]|min|mitt|vår|vores|moje|nasz[ea]?';
/** Stands before the name of the person's own secret. */
export const IS_MINE = new RegExp(String.raw`(?<![\p{L}\d])(?:${MINE})[ \t]+(?:[^\s.]+[ \t]+)?$`, 'iu');
const ARTICLE = `${MINE}|the|an?|your|new|das|der|die|den|dein|ihr|neues|le|la|el|il|lo|o|het|de|un|une|una`;

/** "My password manager": not the secret itself. */
const ABOUT_IT =
  'managers?|generators?|reset|polic(?:y|ies)|rules?|fields?|hints?|pages?|vault|protect(?:ion|ed)|length|prompt|strength';
const CONJUNCTIONS = 'and|or|but|if|because|und|oder|aber|wenn|et|ou|mais|y|pero|och|og|maar|ale';
/** A name behind one of these is not what the secret is. */
const PREPOSITIONS =
  'not?|for|of|in|on|at|to|by|with|without|from|that|which|who|where|when|than|nicht|kein|für|von|mit|zum?|pas|non|nie';

/** Up to so many words of the same clause, each behind a blank. */
const words = (most: number, but: string) =>
  String.raw`(?:[ \t]{1,4}(?!(?:${but})(?![\wà-ž]))[^\s.,:;!?"|=()[\]–—-][^\s,:;!?"|=()[\]]{0,23}(?<!\.)){0,${most}}`;
/** What leads from a name to its secret: whose it is or where it comes from, then "is" or a sign. */
export const LEADS_TO = [
  String.raw`(?![ \t-](?:${ABOUT_IT})\b)${words(7, CONJUNCTIONS)}`,
  String.raw`(?:(?:[ \t]{1,4}(?:and|und))?[ \t]{1,4}(?:${IS}|(?:will|should) be)(?![^\s:=：])(?:[ \t]{0,4}[:=：])?|[ \t\xa0\u202f]{0,4}[:=：]|[ \t]{1,4}[–—→-](?=[ \t]))`,
].join('');

/** What a code may open. */
const LOCKS = 'door|gate|alarm|intercom|garage|safe|(?:pad)?lock(?:box|er)?|key ?box|building|entrance';
const LOCKS_IN_GERMAN =
  '(?:haus|wohnungs|keller|hinter|vorder)?t(?:ü|ue)r|(?:garagen|garten|hof|einfahrts)?tor|[a-z]{0,12}schloss|schließfach|(?:haus)?eingang|treppenhaus|(?:tief)?garage|alarmanlage|[a-z]{0,12}tresor|handy';
/** Where one gets in with a code, too. Alone, such a word says nothing of a lock. */
const PLACES = 'parking|elevator|laundry|shed|bike room|pool|gym';
const MORE_PLACES =
  'house|flat|apartment|office|cellar|basement|haus|wohnung|büro|(?:fahrrad)?keller|waschküche|schuppen';
/** Not one that has a name of its own, such as "country code". */
export const CODE = String.raw`(?<![a-z] )\bcode|(?<=\b(?:the|an?|my|our|your|this|use|enter|with|der|den|mein|dein|ihr|le|mon|el|il|o) |\b(?:your|dein|ihr) [a-z]{2,20} )(?:code|código|codice)`;
export const FOR_LOCK = `(?:for|to|of|at|f(?:ü|ue)rs?|vo[nm]|a[nm]|zu[rm]?) (?:(?:the|my|our|die|das|den|der|dem|meine?[mnr]?|unsere?[mnr]?) )?(?:[a-z]{2,10} )?(?:${LOCKS}|phone|${PLACES}|${MORE_PLACES}|${LOCKS_IN_GERMAN})(?![a-z])`;
/** "The garage opens with 2580", "unlock my phone with …", "die Haustür geht mit … auf" */
export const ANY_LOCK = `(?<![a-zäöü])(?:(?:[a-z]{2,10} )?(?:${LOCKS}|i?phone|keypad)|${LOCKS_IN_GERMAN})(?![a-zäöü])`;
const OPENS =
  '(?<![a-zäöü])(?:open(?:s|ed)?|unlock(?:s|ed)?|disarm(?:s|ed)?|(?:turn|switch) off|geht|öffne[tn]?|entsperr(?:e|t|en)|entschärf(?:e|t|en)|ausschalten)(?![a-zäöü])';
const BETWEEN = String.raw`[^.!?\n\d]{1,24}`;
export const OPENS_LOCK = `(?:${ANY_LOCK}${BETWEEN}?${OPENS}|${OPENS}${BETWEEN}?${ANY_LOCK}|${ANY_LOCK} ${OPENS})(?:${BETWEEN}?| )(?<![a-z])(?:with|mit|using|enter|type) (?:(?:(?:the|dem) )?code )?`;
/** "Press 4471# to open the gate", "die Alarmanlage mit 4321 entschärfen" */
export const TO_OPEN = `(?:to (?:get in|(?:open|unlock|disarm) (?:the |my |our )?${ANY_LOCK})|at the (?:[a-z]{2,10} )?(?:door|gate)|entschärfen|entsperren)(?![a-z])`;
/** "Keypad 6457", "Safe: 118833", "Alarmanlage: Code 7265". What else may stand behind a gate or an alarm is a time. */
export const NOTED_LOCK =
  `${ANY_LOCK}(?: \\d{1,4})?(?:[:,]?|(?: with| mit)|(?: [a-zäöü]{2,12}){0,3} (?:has|hat)(?: the| a| den)?) code:? |` +
  '(?<![a-zäöü])(?:(?:haustür|hintertür|treppenhaus):? |garage: |(?:lock ?box|key ?box|keypad|padlock|bike lock|key ?safe|schlüssel(?:kasten|box|safe|tresor)|(?:fahrrad|koffer|zahlen)schloss)(?::|:? code:?| is| ist|(?: (?:(?:this|last) [a-z]{2,10}|today|yesterday))? to)? |(?:safe|alarmanlage|[a-z]{0,12}tresor|(?:fahrrad|koffer|zahlen)schloss)(?: (?:am|vom) [a-zäöüß]{2,20})?(?:: | code:? |: code:? ))';
const OPENING = `mfa|(?:two|2)[ -]?factor|authenticator|(?<=\\bmy )phone|screen[ -]?time|${PLACES}|verifi?cati?on|security|access|entry|unlock|reset|log-?in|sign-?in|check-?in|sms|2fa|one[ -]?time|iphone|ipad|${LOCKS}`;
const OPENING_IN_GERMAN =
  '(?:sicherheits|geheim|kenn|best(?:ä|ae)tigungs|zugangs|(?:ent)?sperr|alarm|t(?:ü|ue)r|(?<![a-zäöü])(?:garagen|hof)?tor(?=-?code)|abhol|tresor|safe|schloss|garagen|briefkasten|handy|einmal|pr(?:ü|ue)f|sms)-?';

/** "… is my password", "… ist mein WLAN-Passwort", "… in the password field" */
export const AS_PASSWORD = [
  String.raw`[ \t](?:(?:(?:is|was|as|ist|war|als|est|es|è|é|er|är|jest|comme|como|come|som)(?:[ \t](?:${ARTICLE})${words(4, `${CONJUNCTIONS}|${PREPOSITIONS}`)})?|=${words(2, PREPOSITIONS)})[ \t](?:[\wäöüß]{1,15}-)?`,
  `(?:[a-zäöüß]{0,15}(?:${PASSWORD})|pw|(?:code )?pin(?:code)?|tan|otp|cvv2?|cvc2?|(?:${OPENING})[ -]code|(?:${OPENING_IN_GERMAN})code)`,
  String.raw`|(?:in|into|im|ins)[ \t](?:(?:the|das)[ \t])?(?:${PASSWORD}|pin)[ -]?(?:field|box|feld)|for[ \t](?:the|my)[ \t](?:${PASSWORD}|pin)(?:[ -]field)?)(?![\wà-ž])(?![ -](?:${ABOUT_IT})\b)`,
].join('');

/** What banks ask to know their customers by. */
const MAIDEN_NAME =
  "mother(?:['’ ]?s)? maiden name|maiden name of (?:my|your) mother|(?:mädchen|geburts)name (?:der|(?:mein|dein|ihr)er) mutter";

/** "DB_PASS", "smtp_pwd": alone, "pass" may also be for the train or a filter. */
const MACHINE_PASSWORD =
  '(?<![a-z])(?:db|database|mysql|maria(?:db)?|pg|postgres|mongo|redis|rabbitmq|smtp|imap|mail|ldap|ftp|ssh|vpn|proxy|admin|root|user|login|auth|become)[_-]?(?:pass|pwd?)(?![a-z\\d])';

const KEY = 'key|schl(?:ü|ue)ssel|sleutel';
const WIFI = 'wi[- ]?fi|wlan|wpa[23]?|wireless|network|netzwerk|router|netwerk';

/** Words by which people call their secrets. What may follow differs from kind to kind. */
export const NAMES = {
  phrase: '(?:seed|recovery|backup|wiederherstellungs)[ -]?(?:phrase|words|wörter)|pass?[ -]?phrase',
  password: String.raw`(?:${PASSWORD})(?!s)|passwd|pswd?|(?:secret|security) (?:answer|word)|answer to (?:(?:the|my|your) )?security question|sicherheitsantwort|antwort auf (?:die|meine|ihre) sicherheitsfrage|${MAIDEN_NAME}|${MACHINE_PASSWORD}|(?<![a-z\d._?&-])pwd?(?![a-z\d])`,
  /** Also a verb, and a card for the train. */
  pass: String.raw`(?<![a-z\d._-])pass(?![a-z\d])`,
  /** Often digits alone, in groups as the router has them on its back. */
  network: `(?:${WIFI})[ _-]?(?:security )?(?:${KEY}|code)|(?:${KEY}) (?:for|of|to|für|vom|zum) (?:(?:the|our|my|das|unser|mein) )?(?:${WIFI})(?![a-z])|(?:clé|clave|chiave|chave) (?:d[a-z]{1,4} )?(?:${WIFI}|réseau|red|rete|rede)(?![a-z])|\\b(?:key|schlüssel)(?=:| \\d{4} ?\\d{4})(?<=\\b(?:${WIFI})\\b[^]{0,80})`,
  /** Each with what it is for: "passwords: mail …, bank …" */
  passwords:
    '(?:pass(?:words|w(?:ö|oe)rter)|kennw(?:ö|oe)rter|(?<![a-z\\d])pins)(?=[ \\t]*:|[ \\t]+(?:are|were|sind)[ \\t])',
  codes: '(?:recovery|backup|wiederherstellungs)[ -]?codes?',
  key: [
    '(?:api|acc?ess?|recovery|wiederherstellungs|secret|private|client|auth|refresh|bot|pre-?shared|vpn|setup|activation|product|windows|licen[sc]e|zugriffs?|zugangs|lizenz)[ _-]?(?:key|kye|token|secret|schlüssel)',
    '(?<![a-z])(?:token|secret|psk|totp)(?![a-z])',
  ].join('|'),
  digits: [
    String.raw`(?<![a-zäöü\d])(?:(?:m|push|sim|ec|giro|karten|card)-?)?(?:pin[12]?|puk[12]?|tan|otp|cvv2?|cvc2?|csc|cvn)(?:[ -]?(?:code|nummer|number))?(?![a-zäöü\d])`,
    String.raw`\b(?:${OPENING}|confirmation|authentication)(?:['’]s)?[ -]?code`,
    `(?:${OPENING_IN_GERMAN})(?:code|ziffer|nummer)|geheimzahl|暗証番号`,
    String.raw`\b(?:code|código|codice) (?:de (?:la |l['’])?|del |di |della )(?:porte|puerta|porta|alarme?|alarma|immeuble|sécurité|seguridad|segurança|sicurezza)`,
    `(?:${LOCKS}) comb(?:o|ination)(?![a-z])|combination ${FOR_LOCK}|zahlenkombination`,
    String.raw`(?:one[ -]?time |einmal-?)pass(?:word|wort|code)(?=[^\d\n]{1,12}\d{3} \d{3}(?!\d))`,
    `(?:${CODE}) (?:secret|segreto|secreto|to get in(?:side)?|${FOR_LOCK})`,
    String.raw`(?<![a-z\d])2fa(?=:? \d{3} ?\d{3}(?!\d))`,
    String.raw`(?<![a-z])ssn(?![a-z])|social security (?:number|no\.?)`,
    String.raw`konto-?(?:nummer|nr\.?)|\b(?:account|routing)[ -]?(?:number|no\.?)`,
  ].join('|'),
  login: String.raw`\b(?:credentials|(?:log|sign)[ -]?(?:me )?in(?: data| details|s(?=[ \t]*:))?|(?:melde|log(?:ge)?) (?:mich|dich)|zugang(?:sdaten)?|anmeldedaten|(?:wi-?fi|wlan)(?=:| [^\s/:]{2,32} \/ ))(?![a-z])|\b(?:log|sign)[ -]?in(?=to )`,
} as const;

/** The names of what nobody but the person should read, also where no text introduces it, as a pattern. */
export const SECRET_NAMES = [
  ...[NAMES.phrase, NAMES.password, NAMES.network, NAMES.codes, NAMES.key, NAMES.digits],
  'iban|(?:credit|debit) ?card|card ?(?:number|no)(?![a-z])|kreditkarte|kartennummer',
].join('|');

/** How the parameters of addresses are called that sign somebody in: "reset_token", but not "next_page_token". */
export const TOKEN_PARAMETER = '(?<!(?:page|next|continuation|sync|cursor)[_-]?)token';
