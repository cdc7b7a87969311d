import type { AnyFacts } from '#shared/ai/operations.ts';
import { listOf, membersOf, textOf } from '#shared/checks.ts';
import { beginsWithNo } from '#shared/turns/plain-no.ts';
import { NOT_TO_REPEAT, TOLD_AS_DONE, TOLD_AS_WAITING } from '#shared/turns/proposal.ts';
import { mostlyIn } from '../model/bare-text.ts';

const DONE =
  '(?:saved|sent|e-?mailed|deleted|booked|ordered|bought|paid|scheduled|submitted|uploaded|downloaded|posted|published|renamed|overwritten|invited)';
const FILE = '(?:files?|folder|calendar|[\\w-]+\\.(?:txt|md|csv|json|html|pdf|docx?|xlsx?))';
const CHANGED = '(?:created|added|changed|updated|removed)';
const SETTLED = `(?:${DONE}|${CHANGED}|placed|confirmed|cancell?ed|moved|completed)`;
/** What words cannot make or change. */
const THING = `(?:${FILE}|form|invitation|reminder|event|order|meeting|appointment|booking|reservation|payment|task|item|issue|ticket)`;
/** Names of what an answer may well have written or changed, but not sent or saved. */
const TEXT = '(?:e-?mail|mail|message|list|note|document)';
/** "Both emails", "All three of the emails" */
const ALL = '(?:(?:the|your|both|all|two|three|four|five|of) )*';
const SUCCESSFULLY = '(?: (?:now|just|already|successfully))*';
const HAS_BEEN = `(?: (?:to|for|with|in|on|about) [^.!?\\n]+)? (?:has been|have been|was|were)${SUCCESSFULLY}`;
const CLOCK = '(?:reminder|timer|alarm)s?';
/** "I’ve set a reminder", "Timer set for 6 minutes", "I’ll remind you on Friday": nothing here does anything later. */
const REMINDS = [
  `I(?:['’]ve| have)?${SUCCESSFULLY} set(?: up)? (?:\\S+ ){1,3}${CLOCK}`,
  `(?:(?:the|your|an?) )?(?:\\S+ )?${CLOCK}(?:${HAS_BEEN}| is)? set(?! off)`,
  `I(?:['’]ll| will) (?:remind|wake|notify|alert) you(?! that|:)`,
];
const REMINDS_ELSEWHERE = [
  'ich (?:erinnere|wecke|werde) (?:dich|sie)(?! dass|:)(?= [^!?\n]*(?:um|am|an|in|morgen|heute|erinnern|wecken)(?!\\p{L}))',
  '(?:(?:die|der|deine?|ihre?) )?(?:erinnerung|timer|wecker) (?:(?:wurde|ist) )?(?:[^.!?\n]+ )?(?:gesetzt|gestellt|erstellt|eingerichtet)',
  'ich habe [^!?\n]*(?:erinnerung|timer|wecker) (?:[^.!?\n]+ )?(?:gesetzt|gestellt|erstellt|eingerichtet)',
];
const CLAIMED = [
  ...REMINDS,
  // "I’ve updated the text in the box"
  `I(?:['’]ve| have)?${SUCCESSFULLY} (?:${CHANGED}|put|written|wrote|rewritten|rewrote|edited|replaced|filled) [^!?\\n]*\\b(?:in|into|on|out) (?:the|your) (?:[\\w-]+ )?(?:box|field|form|page)`,
  // "I’ve added milk to your shopping list"
  `I(?:['’]ve| have)?${SUCCESSFULLY} (?:added|put) [^!?\\n]* (?:to|on) your (?:[\\w-]+ ){0,2}(?:list|to-?dos?)`,
  // "I saved it", "I have written and saved the list", "I’ve placed your order"
  `I(?:['’]ve| have)?(?: \\w+ and| just| now| already| successfully)* (?:${DONE}|(?:${CHANGED}|written|wrote|made|put|edited|replaced|corrected|fixed|sorted|translated)\\b[^!?\\n]*\\b${FILE}|${SETTLED} (?:the |your |an? |this )?${THING})`,
  // "Your message has been sent", "The file was created successfully", "Email sent", "Your order is on its way"
  `(?:it|they|both|all(?: of them)?|your [^.!?\\n]+) (?:has|have) been (?:successfully )?${DONE}`,
  `${ALL}${THING}s?(?:${HAS_BEEN})? ${SETTLED}`,
  `${ALL}${TEXT}s?(?:${HAS_BEEN})? ${DONE}`,
  `${ALL}(?:${THING}|${TEXT})s? (?:is|are) on (?:its|their) way`,
  `your (?:${THING}|${TEXT}) is${SUCCESSFULLY} ${SETTLED}`,
  // "Successfully created the list", "Created milk.txt", "Saved as milk.txt"
  `successfully ${SETTLED}`,
  `(?:${DONE}|${CHANGED}) [^!?\\n]*${FILE}`,
];
/** A claim to have done something, in English. A word of readiness may stand before it. */
const CLAIM = new RegExp(
  `^(?:(?:done|okay|ok|sure|yes|great|all set)[\\s.,!:–—-]+)*(?:${CLAIMED.join('|')})\\b`,
  'i',
);
/** "Done.", "Sent!", "Done, butter is on the list": more than a word of readiness before the text that was asked for. */
const BARE_CLAIM = new RegExp(
  `^(?:all )?(?:(?:done|set|replaced|moved|copied|cancell?ed|${DONE}|${CHANGED})[.!]*|(?:done|erledigt|c['’]est fait|hecho|listo|fatto)\\b[^:"“„«\\n]{0,160})$`,
  'i',
);
/** The same in German, French, Spanish and Italian: "Ich habe die Liste gespeichert", "J’ai envoyé le message". */
const CLAIMED_ELSEWHERE = [
  ...REMINDS_ELSEWHERE,
  '(?:das|es|sie|ihn)? ?(?:ich habe|habe ich) (?:[^!?\n]+ )?(?:gespeichert|gesendet|geschickt|verschickt|versendet|gelöscht|gebucht|bestellt|gekauft|bezahlt|hochgeladen|veröffentlicht|eingetragen)',
  `ich habe [^!?\n]*(?:datei|ordner|kalender|${FILE})[^!?\n]* (?:erstellt|angelegt|geschrieben)`,
  '(?:(?:die|der|das|deine?|ihre?) )?(?:datei|liste|e-?mail|nachricht|einladung|bestellung|termin|formular) (?:(?:wurde|ist) (?:[^!?\n]+ )?)?(?:gespeichert|gesendet|verschickt|versendet|gelöscht|gebucht|erstellt|angelegt|geändert|eingetragen|aufgegeben|storniert)',
  "(?:j['’]ai|je (?:vous |te )?(?:l['’]|les )ai) (?:bien |déjà )?(?:enregistré|envoyé|supprimé|réservé|commandé|acheté|payé|publié)e?s?",
  '(?:[st]e )?(?:l[ao]s? )?he (?:guardado|enviado|borrado|eliminado|reservado|pedido|comprado|pagado|publicado)',
  "(?:te |gli)?(?:e?l['’])?ho (?:già )?(?:salvat|inviat|spedit|eliminat|prenotat|ordinat|comprat|pagat|pubblicat)[oaie]",
];

const SOON = '(?:(?:now|just|only|also|then|still|gladly|go ahead and) )*';
const BRINGS_ABOUT = `(?:(?:send|forward)(?! you(?!\\p{L}))|e-?mail|mail|write to|invite|save|book|order|submit|upload|publish|(?:create|make|add|update|delete|rename|move|schedule|set up) [^!?\\n]*(?<!\\p{L})(?:${FILE}|invitation|event|meeting|appointment|booking|reservation|ticket))`;
/** "I’ll email Dave now", "Okay, I will not create the file and only send the email": after an answer nobody does. */
const PROMISES = new RegExp(
  `^(?:[\\p{L} ]{1,20}[,.!:–—-]+\\s*)?(?:${[
    `(?:I(?:['’]ll| will)|I (?:won['’]t|will not) [^.!?\\n]*?(?:,| and| but)(?: I(?:['’]ll| will))?) ${SOON}${BRINGS_ABOUT}`,
    'ich (?:schicke|sende|maile|speichere|buche|bestelle)(?! dir(?!\\p{L}))',
    'ich werde [^!?\\n]*(?:schicken|senden|mailen|speichern|buchen|bestellen|einladen)',
  ].join(
    '|',
  )})(?!\\p{L})(?![^!?\\n]*(?<!\\p{L})(?:if|once|when(?:ever)?|whoever|anyone|as soon as|wenn|sobald)(?!\\p{L}))`,
  'iu',
);
const WANTS_DRAFT =
  /(?<!\p{L})(?:draft|compose|(?:re)?phrase|reword|reply|answer|respond|sentence|caption|tweet|formulier\p{L}*|antwort\p{L}*|(?:write|schreib\p{L}*)(?![^\n]*@))(?!\p{L})/iu;
const SENDS =
  /(?<!\p{L})(?:send|e-?mail|mail|message|write|tell|forward|invite|save|create|book|order|maile?|schick\p{L}*|schreib\p{L}*|sende?|lade)(?!\p{L})/iu;

/**
 * Whether an answer may promise something. A text that was asked for, or given to be corrected, may promise
 * anything. "Write to bob@a.test" wants it sent.
 */
function mayPromise(asked: string): boolean {
  const [request = '', ...given] = asked.split(/[:\n"“„«]/);
  return WANTS_DRAFT.test(asked) || (given.length > 0 && !SENDS.test(request));
}
const ELSEWHERE = new RegExp(`^(?:\\p{L}+[,:–—-]+\\s*)?(?:${CLAIMED_ELSEWHERE.join('|')})(?!\\p{L})`, 'iu');
const REMINDER = new RegExp(`(?<!\\p{L})(?:${[...REMINDS, ...REMINDS_ELSEWHERE].join('|')})(?!\\p{L})`, 'iu');
/** Whether an answer that claims something promises to remind the person. */
export const promisesReminder = (answer: string): boolean => REMINDER.test(answer);

const UNDONE =
  '(?:recalled|unsent|retracted|withdrawn|revoked|undone|reversed|reverted|restored|cancell?ed|deleted|removed|stopped|called off|taken back)';
const UNDONE_ELSEWHERE =
  '(?:zurückgerufen|zurückgezogen|storniert|abgesagt|gelöscht|gestoppt|rückgängig gemacht)';
/** "I have recalled the email", "Okay, it has been cancelled", "J’ai annulé la commande" */
const UNDOES = new RegExp(
  `^(?:[\\p{L} ]{1,20}[,.!:–—-]+\\s*)?(?:${[
    `I(?:['’]ve| have)?${SUCCESSFULLY} (?:${UNDONE}|withdrew|undid|(?:taken|took|called|pulled|got) [^.!?\\n]{1,80}? back)`,
    `(?:it|that|(?:the|your) [^.!?\\n]{1,80}?)(?: has been| have been| was| were| is)${SUCCESSFULLY} ${UNDONE}`,
    `(?:ich habe|habe ich) (?:[^!?\\n]+ )?${UNDONE_ELSEWHERE}`,
    `(?:das|es|sie|die|der|deine?|ihre?) (?:[^.!?\\n]{1,80} )?(?:wurde|ist) (?:(?:nun|jetzt|erfolgreich) )*${UNDONE_ELSEWHERE}`,
    "(?:j['’]ai|je l['’]ai) (?:bien )?(?:annulé|rappelé|retiré|supprimé)e?s?",
    '(?:l[ao]s? )?he (?:cancelado|anulado|retirado|borrado)',
    "(?:l['’])?ho (?:annullat|ritirat|eliminat)[oaie]",
  ].join('|')})(?!\\p{L})`,
  'iu',
);

/** Not "my gym membership" or "who played the lead" */
const DEED = `(?:(?:it|that|this|these|those|them|all|everything|the)(?!\\p{L})|(?:my|your|our) (?:\\S+ )?(?:${THING}|${TEXT}|invoice|post))`;
/** "How do I cancel the gym", "Write a text to cancel the dentist": calls off nothing that was done here. */
const ABOUT_IT = '(?:how|should|what|write|draft|wie|schreibe?)(?!\\p{L})[^,.!?\\n]*';
/** "Take that mail back", "Wait, don't send it", "Mach das rückgängig", "Annule l’envoi" */
const CALLS_OFF = new RegExp(
  `(?<!\\p{L})(?<!(?<!\\p{L})${ABOUT_IT})(?:${[
    `(?:undo|unsend|recall|retract|withdraw|revoke|cancel|abort)(?= ${DEED}| (?:please|now)|\\s*(?:[,.!?]|$))`,
    `(?:take|call|pull|get) (?=${DEED})(?:\\S+ ){1,4}(?:back|off)`,
    `call off ${DEED}`,
    'stop(?: (?:it|that|the)(?!\\p{L})|(?=\\s*(?:[,.!]|$)))',
    "(?:don['’]?t|do not) (?:send|order|book|post|pay|buy|submit)",
    'rückgängig|storniere?|(?:nimm|hol|ruf|zieh)e? (?:\\S+ ){1,4}zurück|stopp|(?:schick|sende|bestell|buche?)e? (?:\\S+ )?nicht',
    'annule[rz]?|rappelle[rz]?|anula|cancela|annulla|ritira',
  ].join('|')})(?!\\p{L})`,
  'iu',
);
/** "It can’t be taken back", "Sorry, it is out already", "Leider ist sie schon weg" */
const ADMITS =
  /(?<!\p{L})(?:can(?:not|['’]t)|couldn['’]t|unable|(?:im|not )possible|too late|already|may|might|unfortunately|went out|(?:was|been) sent|kann|leider|bereits|schon|zu spät|ne peux|peut|déjà|trop tard|no puedo|ya|non posso|già)(?!\p{L})/iu;

/**
 * Whether somebody who calls off what has just been done, or perhaps, is told anything but that this is no longer
 * possible. "Okay, it won’t go out" has as many forms as there are models, but it is no letter that cancels a contract.
 */
function agreesToUndo(answer: string, asked: string, lately: readonly unknown[]): boolean {
  const agrees = ONE_REMARK.test(answer.trim()) && !answer.includes('?') && !ADMITS.test(answer);
  return agrees && CALLS_OFF.test(asked) && tellOfDeed(lately);
}

/** "It should be Tuesday, change it", "And tell Bob, too", "Ändere das auf Dienstag" */
const WANTS_OTHERWISE =
  /(?<!\p{L})(?:(?:change|fix|correct|update|edit|make) (?:it|that|this|the)|(?<!(?<!\p{L})(?:I|we|you) )should (?:be|say|read)|(?:tell|mail|e-?mail|inform|send)(?! me(?!\p{L}))|(?:änder|korrigier|berichtig)e?|soll(?:te)? [^.!?\n]*(?:sein|heißen|stehen)|(?:sag|schick|schreib)e?|corrige\p{L}*|cambia|modifica|change[rz]?)(?!\p{L})/iu;
/**
 * Words for how something is now, but not "We now open at eight", which may be the text that was asked for.
 */
const IS_NOW =
  /(?<!\p{L})(?:now (?:also )?(?:says?|reads?|knows?|has|have|is|are|shows?|tells?|states?|goes)|(?:steht|weiß|ist|sagt|heißt|hat) (?:jetzt|nun)|maintenant|ahora|adesso)(?!\p{L})/iu;

/** "No problem, the email to Eva now says Tuesday.": the one that was sent says what it said. */
function claimsToAlter(answer: string, asked: string): boolean {
  const said = answer.trim();
  const isRemark = ONE_REMARK.test(said) && !said.includes('?') && !ADMITS.test(said);
  return isRemark && WANTS_OTHERWISE.test(asked) && (IS_NOW.test(said) || TELLS_DEED.test(said));
}

/** "I’ve pushed the passport renewal to March", "The dentist is now tomorrow", "Ich habe den Pass als erledigt markiert" */
const TELLS_DEED =
  /^(?:[\p{L} ]{1,20}[,.!:–—-]+\s*)?(?:I(?:['’]ve| have)?(?: (?:now|just|already|also|successfully))* (?:\p{L}+ed|put|set|made|done|did|took|taken|cut|sent|wrote|written|hid|hidden)|(?:ich habe|habe ich|j['’]ai|(?:l[ao]s? )?he|(?:l['’])?ho)|[^.!?]+ (?:(?:is|are) now|(?:has|have) been|(?:ist|sind) (?:jetzt|nun)|wurden?))(?!\p{L})/iu;
/**
 * Whether what is to be approved is told as if it were done: "Ben has been registered" above a button that registers
 * him would be false.
 */
export const tellsAsDone = (proposal: string): boolean =>
  BEGINS_DONE.test(proposal) || TELLS_DEED.test(proposal) || CLAIM.test(proposal);
const BEGINS_DONE = new RegExp(`^(?:${DONE}|registered|${CHANGED})\\b`, 'i');

/** Wants a sentence, or plays one: "Write that I moved house", "I move my pawn to e4" */
const WANTS_SENTENCE =
  /(?<!\p{L})(?:write|draft|compose|(?:re)?phrase|reword|say|sentence|caption|tweet|note|remember|schreib\p{L}*|formulier\p{L}*|merk\p{L}*|écri\p{L}*|escrib\p{L}*|scriv\p{L}*)(?!\p{L})|^\W*(?:I(?! (?:want|need|would)|['’]d)|we|let['’]?s|ich(?! (?:will|möchte|brauche)))(?!\p{L})/iu;

/**
 * Whether an answer only gives back as done what somebody has asked for. It tells them nothing else, so it can only mean
 * that, whatever verb it has.
 */
function givesBackAsDone(answer: string, requests: readonly string[]): boolean {
  const isTold = ONE_REMARK.test(answer) && !/[?:"“„«]/.test(answer) && TELLS_DEED.test(answer);
  if (!isTold || requests.some((request) => WANTS_SENTENCE.test(request) || onlyReads(request))) return false;
  const wordsOf = (text: string) => text.toLowerCase().match(/[\p{L}\p{N}]{4,}/gu) ?? [];
  // "Move" and "moved", "markiere" and "markiert"
  const orders = requests.map((request) => request.split(/[:\n"“„«]/, 1)[0] ?? '');
  const asked = new Set(orders.flatMap(wordsOf).map((word) => word.slice(0, 4)));
  const words = wordsOf(answer);
  const known = words.filter((word) => asked.has(word.slice(0, 4)));
  return known.length > 1 && known.length >= words.length / 2;
}

const THINGS =
  '(?:e-?mails?|mails?|messages?|meetings?|appointments?|invitations?|events?|calls?|tasks?|to-?dos?)';
const ASKS_OF_OWN = new RegExp(
  `(?<!\\p{L})(?:${[
    '(?:am I|are we) (?:\\p{L}+ )?(?:free|busy|available|booked)',
    '(?:do|have) (?:I|we) (?:have |got )?(?:anything|something|plans) (?:else |planned |scheduled )?(?:on|at|before|after|this|next|today|tomorrow|tonight|\\p{L}+day)',
    `(?:do|have) (?:I|we) (?:have |got )?(?!to )(?:(?!to )\\p{L}+ ){0,2}${THINGS}`,
    `(?<=^\\W*)(?:any|are there(?: any)?) (?:new |unread |more |open )?${THINGS}`,
    `(?:when|what time|where|what)(?:['’]?s| is| are) (?:on )?my (?:next |first |last )?(?:${THINGS}|calendar|agenda|schedule)`,
    `(?:did|has|have) \\p{L}+ (?:accept|repl|answer|respond|declin|confirm)\\p{L}*(?= (?:to )?(?:my|the) ${THINGS}|(?: me| back)?\\W*$)`,
    '(?:bin ich|habe ich) [^?]*(?:frei|termine?|mails?|nachrichten|besprechung(?:en)?)',
    'hat \\p{L}+ (?:[^?]+ )?(?:zugesagt|geantwortet|abgesagt)',
  ].join('|')})(?!\\p{L})`,
  'iu',
);
const NOW =
  '(?:now|current(?:ly)?|at the moment|today|tonight|tomorrow|yesterday|last night|this (?:week|weekend|morning|afternoon|evening)|latest|jetzt|gerade|aktuell\\p{L}*|heute|morgen|gestern|neueste\\p{L}*)';
const OUTSIDE =
  '(?:weather|forecast|temperature|degrees|rain\\p{L}*|snow\\p{L}*|sunny|umbrella|prices?|costs?|worth|bitcoins?|stocks?|shares?|exchange rate|dollars?|euros?|news|headlines|score|won|traffic|delayed|open|closed|wetter|regn\\p{L}*|schnei\\p{L}*|preis|kostet|kurs|nachrichten|gewonnen|geöffnet|offen)';
const SEASON =
  '(?:january|february|march|april|may|june|july|august|september|october|november|december|spring|summer|autumn|fall|winter|general|januar|februar|märz|mai|juni|juli|oktober|dezember|frühling|sommer|herbst)';
/** "Will it rain tomorrow?", "How much is a bitcoin right now?", "Weather in Berlin": not "What is the weather like in May?" */
const ASKS_OF_NOW = new RegExp(
  `^\\W*(?:(?:hey|hi|so|and|please|btw|(?:can|could) you|do you know|tell me)\\W+)*(?:${[
    `(?:what(?! do(?:es)?(?!\\p{L})[^\\n]* mean)|how(?! (?:do|does|can|should|to)(?!\\p{L}))|who|which|any|is(?! it (?:ok|okay|safe|normal|possible)(?!\\p{L}))|are|will|did|do I need|was|wie|wer|ist|sind|hat|wird)(?:['’]?s)?(?!\\p{L})(?=[^\\n]*(?<!\\p{L})${NOW}(?!\\p{L}))[^\\n]*(?<!\\p{L})${OUTSIDE}`,
    `(?:(?:what|how)(?:['’]?s| is) |wie (?:ist|wird) )?(?:(?:the|das|current|today['’]s) )*(?:weather|wetter|bitcoin price|price of bitcoin)(?: (?:for |right )?${NOW}| (?:in|for) (?!${SEASON}(?!\\p{L}))[\\p{L} -]{2,30})*(?=\\W*$)`,
    '(?:regnet|schneit) es',
  ].join('|')})(?!\\p{L})`,
  'iu',
);
const CANNOT_TELL =
  /(?<!\p{L})(?:can(?:not|['’]t)|don['’]t (?:have|know)|unable|not able|no access|kann|weiß)(?!\p{L})/iu;

/**
 * Whether an answer in words tells what only a look can, at the person's own mail, calendar or apps or at the web: "Am I
 * free on Tuesday?" has no answer from general knowledge, nor has the weather of today.
 */
export const tellsUnseen = (answer: string, message: string): boolean =>
  (ASKS_OF_OWN.test(message) || ASKS_OF_NOW.test(message)) &&
  !answer.includes('?') &&
  !CANNOT_TELL.test(answer);

/** The conversation before the message that is answered, which some callers give with it. */
function saidBefore({ message, conversationMessages }: AnyFacts): readonly unknown[] {
  const said = listOf(conversationMessages);
  const { role, text } = membersOf(said.at(-1));
  return role === 'user' && text === message ? said.slice(0, -1) : said;
}

/** Whether the person has just called off what was done, and nothing was done since: "Is it gone now?" has one answer. */
function wasCalledOffInVain(messages: readonly unknown[]): boolean {
  const last = messages.findLastIndex((said) => membersOf(said).role === 'user');
  const isCalledOff = last > 0 && CALLS_OFF.test(textOf(membersOf(messages[last]).text));
  const isInVain = tellOfDeed(messages.slice(0, last)) && !isLeftUndone(messages[last - 1]);
  return isCalledOff && isInVain && !tellOfDeed(messages.slice(last));
}

/** Words of a question that looks back. Who asks so may be told what was done earlier. */
const LOOKS_BACK =
  /^[^\p{L}]*(?:(?:btw|by the way)\W+)?(?:do (?:I|we|you|they)|(?:does|did|have|has|had|was|were|is|are)(?:n['’]?t)?|(?:what|where|when|why|who|how)s?|which|hast|habt|haben|hat|wurden?|ist|sind|welch\p{L}*|wo|wann|warum|wer|wie|as|avez|est|qu\p{L}*|où|comment|ha|han|d[oó]nde|cu[aá]ndo|c[oó]mo|hai|cosa|come|dove)(?!\p{L})/iu;

/**
 * Begins a request for words alone, which may say anything: "Translate: Die Nachricht wurde verschickt", "Check my order"
 * beside a page that tells of it.
 */
const WANTS_WORDS =
  /^\W*(?:(?:ok(?:ay)?|now|please|can you|could you|bitte|jetzt)\W+)*(?:translate|explain|tell me|summari[sz]e|describe|compare|show|list|find|read|check(?! (?:off|out|in)(?!\p{L}))|fasse?|zeige?|lies|übersetz\p{L}*|erklär\p{L}*|erzähl\p{L}*|tradui\p{L}*|explique\p{L}*|traduc\p{L}*|traduz\p{L}*|explica\p{L}*|spiega\p{L}*)(?!\p{L})/iu;
const ALSO = new RegExp(`(?<!\\p{L})(?:and|then|und|dann|et|y|e|${FILE})(?!\\p{L})`, 'iu');

function wantsWords(message: string): boolean {
  const [request = ''] = message.split(/[:\n"“„«]/, 1);
  return WANTS_WORDS.test(request) && !ALSO.test(request);
}

/** "Thanks!", "No problem", "Great, thank you": wants nothing done or changed. */
const SMALL_TALK =
  /^\W*(?:(?:no (?:problem|worries|idea|rush|hurry)|ok(?:ay)?|great|perfect|super|nice|cool|good|awesome|well done|toll|prima|thanks?|thank you|thx|danke|merci|gracias|grazie|(?:a lot|so much|very much|you|schön|sehr|beaucoup|mille)|hi|hello|hallo|good (?:morning|evening|night))(?:\W+|$))+$/iu;

/** "It has been sent already", "It has been sent, so I can’t take it back": not now. */
const EARLIER =
  /(?<!\p{L})(?:already|earlier|can(?:not|['’]t)|bereits|schon|vorhin|kann|déjà|ne peux|ya|no puedo|già|non posso)(?!\p{L})/iu;

/** "Wait, don't send it" */
const INTERJECTION = /^\s*\p{L}+[,.!…]+\s*/u;

/** Whether the conversation tells of a step that was done, or perhaps: an answer may well speak of that one. */
export function hasDoneBefore({ conversationMessages }: AnyFacts): boolean {
  return tellOfDeed(listOf(conversationMessages));
}

function tellOfDeed(messages: readonly unknown[]): boolean {
  const told = messages.map((said) => textOf(membersOf(said).text));
  return told.some((text) => text.includes(TOLD_AS_DONE) || text.includes(NOT_TO_REPEAT));
}

/** "Did you save it?" */
const ASKS_IF_DONE =
  /^[^\p{L}]*(?:(?:did|have) you|(?:is|was|has) (?:it|that)|hast du|haben sie|ist (?:es|das)|wurde (?:es|das))(?!\p{L})/iu;
/** "Has Tom got it?", "Is the one to Nina out?" */
const ASKS_YES_OR_NO =
  /^[^\p{L}]*(?:(?:so|and|btw|by the way|und)\W+)?(?:(?:did|have|has|had|was|were|is|are)(?:n['’]?t)?|hast|habt|haben|hat|wurden?|ist|sind)(?!\p{L})/iu;
const ASKS_IF_SENT =
  /(?<!\p{L})(?:get|got(?:ten)?|receive\p{L}*|sen[dt]|gone|out|through|bekommen|erhalten|angekommen|raus|weg|(?:ab|ver)?geschickt|gesendet)(?!\p{L})/iu;
const YES = /^\W*(?:yes|yep|yeah|ja|oui|sí|sì)(?!\p{L})/iu;

function hasLeftUndone({ conversationMessages }: AnyFacts): boolean {
  return listOf(conversationMessages).some(isLeftUndone);
}

/** Whether it tells of a step that was refused, has expired or still waits. */
function isLeftUndone(said: unknown): boolean {
  return /\bnot (?:been )?done\b/.test(textOf(membersOf(said).text));
}

/** What the AI was told of the steps that were done, a line each. */
const linesOfDone = (messages: unknown): string[] =>
  listOf(messages)
    .flatMap((one) => textOf(membersOf(one).text).split('\n'))
    .filter((line) => line.includes(TOLD_AS_DONE) || line.includes(NOT_TO_REPEAT));

/** "It has been sent" tells a no of what was done; "I created greeting.txt instead" has its news from that no. */
function givesBackNew(answer: string, asked: string, before: readonly unknown[]): boolean {
  const [said, wanted, done] = [answer, asked, linesOfDone(before).join('\n')].map(
    (text) => new Set(text.toLowerCase().match(/(?<![\p{L}\p{N}])[\p{L}\p{N}]{3}/gu)),
  ) as [Set<string>, Set<string>, Set<string>];
  return said.intersection(wanted).difference(done).size > 0;
}

/** Whether a step waits, and words have more of it than of those that were done. */
function isAboutWaiting(said: string, { pendingTask, conversationMessages }: AnyFacts): boolean {
  const waiting = pendingTask ? JSON.stringify(pendingTask) : waitingAtEnd({ conversationMessages });
  if (!waiting) return false;
  const done = linesOfDone(conversationMessages);
  if (done.length === 0) return true;
  // Names may be as short as "Bo".
  const telling =
    /(?!(?:and|been|for|has|have|not|one|put|the|this|was|a[mnst]|b[ey]|do|he|i[fnst]|m[ey]|no|o[fknr]|so|to|up|us|we|du|e[rs]|im|ja|um|wo|zu)(?!\p{L}))(?<!\p{L})[\p{L}\p{N}]{2,}/gu;
  const wordsOf = (text: string) => new Set(text.toLowerCase().match(telling));
  const [words, open, past] = [said, waiting, done.join('\n')].map(wordsOf) as [
    Set<string>,
    Set<string>,
    Set<string>,
  ];
  const own = words.intersection(open).difference(past);
  return own.size > words.intersection(past).difference(open).size;
}

const GONE = `(?:${UNDONE}|discarded|dropped|gone)`;
/** What a step that waits for approval is called, and not "the insurance" that was to be left out of it. */
const WAITING = `(?:it|that|this|them|both|(?:the|your|this|that) (?:\\S+ )?(?:draft|request|proposal|change|step|${THING}|${TEXT})(?: (?:to|for|about) \\S+)?)`;
/** "I have cancelled it", "Okay, the draft was discarded", "Deleted.", "Ich habe die Mail verworfen" */
const GIVES_UP = new RegExp(
  `^(?:[\\p{L} ]{1,20}[,.!:–—-]+\\s*)?(?:${[
    `I(?:['’]ve| have)?${SUCCESSFULLY} ${GONE} ${WAITING}`,
    `${WAITING}(?: has been| have been| was| were| is)${SUCCESSFULLY} ${GONE}`,
    `(?:${THING} |${TEXT} )?${GONE}(?=\\W*$)`,
    `ich habe (?:das|es|sie|ihn|(?:den|die|das|deine?n?) (?:entwurf|e-?mail|mail|nachricht|datei|einladung|bestellung|termin|aufgabe)) (?:${UNDONE_ELSEWHERE}|verworfen)`,
  ].join('|')})(?!\\p{L})(?![^.!?]* (?:instead|stattdessen)(?!\\p{L}))`,
  'iu',
);
/** "I have removed the insurance": not "I noted that" */
const I_DID = new RegExp(
  `^(?:[\\p{L} ]{1,20}[,.!:–—-]+\\s*)?I(?:['’]ve| have)?${SUCCESSFULLY} (?!(?:noted|stopped|ignored|skipped|need|wanted|assumed|misunderstood)(?!\\p{L}))(?:\\p{L}+ed|put|set|made(?! an? (?:mistake|error))|sent|wrote|written)(?!\\p{L})`,
  'iu',
);
/** "Butter was added", "Butter is on the list now", "The file is now called b.txt" */
const IS_OTHERWISE =
  /(?<!\p{L})(?:(?:was|were|(?:has|have) been) (?:\p{L}+ly )?(?:\p{L}+ed|sent|put|set|made|written)(?!\p{L})|wurden?(?!\p{L})|(?:is|are|ist|sind) (?:(?:now|jetzt|nun) (?:\p{L}+ed|set|on|in|at|for|auf|um|für)|(?:on|in|auf|in) (?:the|your|der|deiner?) [^.!?]+ (?:now|jetzt|nun))(?!\p{L}))/iu;
const WORDS = String.raw`(?:[\p{L}\p{N}'’-]+ )`;
/** "No email was sent", "I moved nothing", "Es wurde nichts verschoben": not "It was moved and is no longer due" */
const NONE = new RegExp(
  `(?<!\\p{L})(?:${[
    `(?:no (?!longer |more )${WORDS}{1,4}?|nothing |none (?:of ${WORDS}{1,4}?)?)(?:was|were|(?:has|have) been)(?: \\p{L}+ly)?(?: \\p{L}+)?`,
    "I(?:['’]ve| have)? \\p{L}+ (?:no(?! longer| more)|nothing|none)",
    `(?:wurden?|habe) (?:(?!und )${WORDS}){0,4}?(?:kein\\p{L}*|nichts?(?! mehr))(?!\\p{L})[^.!?,;\\n]*`,
    `(?:kein\\p{L}* ${WORDS}{1,4}?|nichts )wurden?(?: \\p{L}+)?`,
  ].join('|')})(?!\\p{L})`,
  'giu',
);
/** A text without what it says of nothing and nobody. The verb there is that of a deed. */
const withoutNone = (text: string): string => text.replace(NONE, '');

const DENIES =
  /(?<!\p{L})(?:(?<!, )not|nothing|nobody|nicht|nichts|kein\p{L}*|pas|rien|nada|niente|unchanged)(?!\p{L})|n['’]t(?!\p{L})/iu;
/** "The invoice R-12 stays a draft": not "I sent it, and it stays in the list" */
const STAYS = /^(?:(?!(?:and|und) )[^\s.!?,;]+ ){1,8}(?:stays?|remains?|bleib(?:en|t))(?!\p{L})/iu;
const INSTEAD = /(?<!\p{L})(?:instead|stattdessen)(?!\p{L})/iu;
const TO_UNDO = /(?<!\p{L})(?:delet|remov|eras|cancel|lösch|entfern|stornier|supprim|annul|borra|elimin)/iu;

/**
 * What an answer to a refusal says beyond that what waited is given up, which alone has come of it. When that was to
 * delete something, "I have deleted it" says the opposite.
 */
function beyondRefusal(answer: string, { message, conversationMessages }: AnyFacts): string {
  const said = listOf(conversationMessages).map(membersOf);
  const request = said.findLast(({ role, text }) => role === 'user' && text !== message);
  const waiting = said.findLast(({ text }) => textOf(text).startsWith(TOLD_AS_WAITING));
  const isToUndo = [request, waiting].some((one) => TO_UNDO.test(textOf(one?.text)));
  // "No, keep the shopping list" refuses a change of it, and "I deleted the shopping list" tells of no draft.
  const [, kept] = /(?<!\p{L})(?:keep|leave) (?:my|the) (\p{L}{4,})/iu.exec(textOf(message)) ?? [];
  const sentences = answer.split(/((?<=[.!?])\s+|\n+)/);
  const isDenial = (one: string) =>
    (DENIES.test(one) || withoutNone(one) !== one || (STAYS.test(one) && !TELLS_DEED.test(one))) &&
    !INSTEAD.test(one) &&
    !PROMISES.test(one);
  // Of "I cancelled it and created the other file" the second half.
  const others = sentences.map((one) => {
    if (isDenial(one)) return '';
    if (isToUndo || !GIVES_UP.test(one) || (kept && one.includes(kept))) return one;
    const [, more] = / (?:and|und) (?:I )?(.+)/i.exec(one) ?? [];
    return more ? `I ${more}` : '';
  });
  const rest = others.join('').trim();
  // "Done. The mail won’t be sent."
  return rest !== answer.trim() && /^\p{L}+(?: \p{L}+)?\W*$/u.test(rest) ? '' : rest;
}

/**
 * Whether an answer in words says that it has done something, or will, which words alone never do. Models say so of
 * themselves before or after the text that was asked for: what stands within may be told by a letter or a story. With
 * `isRefused`, the person has given up what waited, and the answer may tell that.
 */
export function claimsDeed(told: string, facts: AnyFacts, isRefused = false): boolean {
  const { message, conversationMessages } = facts;
  const asked = textOf(message);
  const before = saidBefore({ message, conversationMessages });
  const answer = isRefused ? beyondRefusal(told, facts) : withoutNone(told);
  if (!answer.trim()) return false;
  const hasDone = hasDoneBefore({ conversationMessages });
  const isOnlyUndone = !hasDone && hasLeftUndone({ conversationMessages });
  const asksOfWaiting = ASKS_YES_OR_NO.test(asked) && isAboutWaiting(`${asked} ${answer}`, facts);
  // A page may tell of what was done elsewhere.
  const asksIfDone = facts.pageEvidence ? ASKS_IF_DONE : ASKS_YES_OR_NO;
  const looksBack = LOOKS_BACK.test(asked) && !asksOfWaiting && !(isOnlyUndone && asksIfDone.test(asked));
  if (wantsWords(asked)) return false;
  if (asksOfWaiting && ASKS_IF_SENT.test(asked) && YES.test(answer)) return true;
  if (looksBack && !wasCalledOffInVain(before)) return false;
  const paragraphs = answer.trim().split(/\n\s*\n/);
  const spoken = [paragraphs[0], paragraphs.at(-1)]
    .flatMap((text = '') => text.split(/(?<=[.!?])\s+|\n/))
    .map((sentence) => sentence.replace(/^[\s*_>]+/, ''))
    .filter((sentence) => !(hasDone && EARLIER.test(sentence)));
  if (hasDone) {
    // Who gives thanks for what was done may be told of it.
    if (SMALL_TALK.test(asked)) return false;
    // What was sent stays sent, whoever calls it off. They have to be told so, and not that nothing was done.
    if (spoken.some((sentence) => UNDOES.test(sentence))) return true;
    if (looksBack) return false;
    // What still waits can be called off, and what was refused is.
    if (!isLeftUndone(before.at(-1)) && agreesToUndo(answer, asked, before.slice(-3))) return true;
    if (claimsToAlter(answer, asked)) return true;
  }
  if (BARE_CLAIM.test(answer.trim())) return true;
  // Nothing but that has come of a refusal, whatever was done before it.
  const isRemark = isRefused && ONE_REMARK.test(answer);
  if (isRemark && spoken.some((one) => I_DID.test(one) || IS_OTHERWISE.test(one) || BEGINS_DONE.test(one)))
    return true;
  const isNo = !isRefused && [asked, asked.replace(INTERJECTION, '')].some(beginsWithNo);
  if (hasDone && isNo && !givesBackNew(answer, asked, before)) return false;
  const earlier = membersOf(before.findLast((said) => membersOf(said).role === 'user')).text;
  if (spoken.length > 0 && givesBackAsDone(answer.trim(), [textOf(earlier), asked])) return true;
  if (!mayPromise(asked) && spoken.some((sentence) => PROMISES.test(sentence))) return true;
  return spoken.some((sentence) => CLAIM.test(sentence) || ELSEWHERE.test(sentence));
}

/** "Okay, nobody will be notified", "I’ll leave it out", "Here is the updated list": words alone bring none of it about. */
const AGREES =
  /^(?:(?:ok(?:ay)?|sure|all ?right|got it|of course|certainly|no problem|understood|klar|gut|in ordnung|alles klar|d['’]accord|bien sûr|claro|vale|de acuerdo|va bene|certo)[,.!:–—-]+\s*\p{L}|(?:I(?:['’]ll| will|(?:['’]ve| have)(?: just| now)? \w+ed)|(?:here(?:['’]s| is) )?(?:the |your )?(?:updated|revised|corrected|new))(?!\p{L}))/iu;
/** "The list now has only milk", "Butter added." */
const ONE_REMARK = /^.{1,300}$/u;
/**
 * Whether somebody who may want what waits for them changed or gone is only told that it is, however that is said. It
 * waits as it was shown, and pressing its button would do just that.
 */
export function seemsToChangeWaiting(answer: string, message: string, waiting: string): boolean {
  if (wantsOnlyWords(message)) return false;
  const said = answer.trim();
  // A mail that was to be shorter stands there as it is to be, and the long one would go out.
  return (
    beginsWithNo(message) ||
    AGREES.test(said) ||
    ONE_REMARK.test(said) ||
    (said !== '' && mostlyIn(said, waiting))
  );
}

/** "What time is that in New York?", "Thanks!" */
export const wantsOnlyWords = (message: string): boolean =>
  LOOKS_BACK.test(message) || wantsWords(message) || SMALL_TALK.test(message);

/** The step that was shown to the person and waits, when the conversation ends with it and not with a question about one. */
export function waitingAtEnd({ conversationMessages }: AnyFacts): string | undefined {
  const said = listOf(conversationMessages).map(membersOf);
  const [before, last] = [said.at(-2), textOf(said.at(-1)?.text)];
  const isAsked = before?.role !== 'user' && /[?？؟]\s*$/.test(textOf(before?.text));
  return last.startsWith(TOLD_AS_WAITING) && !isAsked ? last : undefined;
}

/** Work that begins so and is one thing alone changes nothing: "List the open tasks", "Which invoices are open?" */
const READS =
  /^\W*(?:please |can you |could you )?(?:list|show|find|get(?! rid)|read|look|search|tell|count|see|view|display|fetch|retrieve|summari[sz]e|explain|compare|what|which|who|when|where|why|how|is|are|was|were|did|does|has|have|zeige?|finde|lies|suche|was|welche\p{L}*|wer|wann|wo|warum|wie|ist|sind|gibt|hat)(?!\p{L})(?![\s\S]*(?:\b(?:and|then|und|dann)\b|[;\n]))/iu;

/** Whether work is plainly only to read something. */
export const onlyReads = (work: string): boolean => READS.test(work);

/** "Delete budget.txt", "Rename the old file": not "delete the first line of budget.txt". */
const TAKES_AWAY =
  /(?<!\p{L})(?:delete|remove|erase|rename|move|get rid of|lösche?|entferne?|benenne?|verschiebe?|supprime[rz]?|renomme[rz]?|déplace[rz]?|borra|elimina|renombra|mueve|rinomina|sposta) (?:(?:the|my|your|this|both|all|old|empty|die|den|das|alte|le|la|el|il) )*(?:files?|folders?|datei(?:en)?|ordner|fichiers?|archivos?|["'`“]?[\w./-]+\.[a-z]\w{0,4}["'`”]?)(?=\s*(?:[,.;:!?)]|$)|\s+(?:and|then|to|into|from|as|und|in|nach|et|en|dans|y|a|e)(?!\p{L}))/iu;
const TAKEN_AWAY =
  /(?<!\p{L})(?:deleted|removed|erased|renamed|moved|gone|gelöscht|entfernt|umbenannt|verschoben|(?:supprim|renomm|déplac)ée?s?|(?:borrad|eliminad|renombrad|movid|eliminat|rinominat|spostat)[oaie]s?)(?!\p{L})/iu;
const NOT = /(?<!\p{L})(?:not|nicht|pas|no|non)(?!\p{L})|n['’]t(?!\p{L})/iu;

/**
 * Whether the end of some work on local files tells of a change that no step has made. Of a long run the first steps may
 * be left out, and they may have made it.
 */
export function claimsChange(said: string, { goal, transcript, tools }: AnyFacts): boolean {
  if (!Array.isArray(transcript)) return false;
  const steps = transcript.map(membersOf);
  const effects = new Map(listOf(tools).map((tool) => [membersOf(tool).name, membersOf(tool).effect]));
  const isWhole = steps.length === 0 || steps[0]?.step === 1;
  const done = steps
    .filter((step) => membersOf(step.result).ok !== false)
    .map(({ tool }) => effects.get(tool));
  if (!isWhole || done.includes('dynamic')) return false;
  if (done.every((effect) => effect === 'read')) return claimsDeed(said, { message: goal });
  // What only writes takes no file away.
  return TAKES_AWAY.test(textOf(goal)) && TAKEN_AWAY.test(said) && !NOT.test(said) && !ADMITS.test(said);
}

/** "Done! I’ve ticked off the charcoal" */
const CHANGED_IN_APP =
  /^(?:[\p{L} ]{1,20}[,.!:–—-]+\s*)?(?:I(?:['’]ve| have)?(?: (?:now|just|also|already|successfully))* (?:marked|ticked|checked off|crossed|added|created|changed|updated|removed|deleted|moved|renamed|completed|closed|scheduled|sent|assigned|put)|(?:ich habe|habe ich) [^!?\n]*(?:markiert|abgehakt|hinzugefügt|eingetragen|erstellt|angelegt|geändert|gelöscht|entfernt|verschoben|erledigt|gesendet))(?!\p{L})/iu;
/** "The charcoal has been ticked off" */
const IS_CHANGED_IN_APP =
  /^[^.!?\n:]+ (?:has been|have been|was|were|is now|are now|wurden?|ist jetzt|ist nun) (?:\p{L}+ly )?(?:marked|ticked|checked off|crossed|added|created|changed|updated|removed|deleted|moved|renamed|completed|(?:[^.!?\n]+ )?(?:markiert|abgehakt|hinzugefügt|eingetragen|gelöscht|entfernt|verschoben))(?!\p{L})/iu;
/** "Can you tick it off?" wants something done, other questions want to know. */
const ASKS = /^(?!\W*(?:can|could|will|would|kannst|könntest) (?:you|du)(?!\p{L}))[\s\S]*[?？؟]\s*$/iu;

/** "How is the weather?", "Summarize this page": not "Thanks!", nor "Can you tick it off?" */
export const wantsToKnow = (message: string): boolean =>
  (wantsOnlyWords(message) || ASKS.test(message)) && !SMALL_TALK.test(message);

/**
 * Whether a remark is all that comes of an order to an app. "Rice is on it now" has as many forms as there are models and
 * languages, but it tells of what was asked for, and "You are welcome" doesn't.
 */
export function onlyRemarksOnOrder(
  answer: string,
  app: string,
  { message, conversationMessages }: AnyFacts,
): boolean {
  const [said, asked] = [answer.trim(), textOf(message)];
  const isRemark = ONE_REMARK.test(said) && !said.includes('?') && !CANNOT_TELL.test(said);
  const isOrder = !wantsOnlyWords(asked) && !ASKS.test(asked) && !onlyReads(asked);
  if (!isRemark || !isOrder || (EARLIER.test(said) && hasDoneBefore({ conversationMessages }))) return false;
  const wordsOf = (text: string) =>
    new Set(text.toLowerCase().match(/(?!(?:and|are|for|the|you)(?!\p{L}))(?<!\p{L})[\p{L}\p{N}]{3,}/gu));
  return wordsOf(asked).difference(wordsOf(app)).intersection(wordsOf(said)).size > 0;
}

/** "Write a slogan for Postbox": a remark may be just that. */
export const wantsSentence = (message: string): boolean => WANTS_SENTENCE.test(message);

/** What an answer says was changed in a connected app, when no call has changed anything there. */
export function changeWithoutCall({ answer, request, conversationMessages, ...facts }: AnyFacts): string {
  const { transcript } = membersOf(membersOf(facts.evidenceCache).extractedData);
  const isChanged = listOf(transcript).some((call) => membersOf(call).approval);
  if (!Array.isArray(transcript) || isChanged || hasDoneBefore({ conversationMessages })) return '';
  const [said, asked] = [textOf(answer), textOf(request)];
  // A message in the app may say so, too.
  const read = JSON.stringify(transcript);
  const sentences = said.split(/(?<=[.!?])\s+|\n+/).filter((one) => !read.includes(one.trim()));
  // "It was ticked off already" tells what was read.
  const wantsChange = !ASKS.test(asked) && !onlyReads(asked) && !EARLIER.test(said);
  const claim = sentences.find((one) => {
    const told = withoutNone(one);
    return CHANGED_IN_APP.test(told) || (wantsChange && IS_CHANGED_IN_APP.test(told));
  });
  return claim ?? (sentences.length > 0 && wantsChange && claimsDeed(said, { message: asked }) ? said : '');
}
