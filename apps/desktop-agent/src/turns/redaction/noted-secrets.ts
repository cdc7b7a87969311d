import { secretsFollowing } from '#shared/secrets/following-secrets.ts';
import { secretsGiven, withCodesAsTexts } from '#shared/secrets/given-secrets.ts';
import { createSecretMask, isFewDigits, isNoTerm, isUnlikeOthers } from '#shared/secrets/hide-secrets.ts';
import { NAMES, OTHER_NOUNS, SECRET_CODE, SECRET_NAMES } from '#shared/secrets/secret-names.ts';
import { isAside, isProduct, isRemark } from '#shared/secrets/secret-words.ts';
import { codesInProfile } from '#shared/secrets/spoken-secrets.ts';
import { ANY_MASK, secretsInMessage, sureSecretsInMessage } from '#shared/secrets/typed-secrets.ts';
import { currentBrowserExecutionOwner } from '../../browser/contract.ts';

const MOST = 200;
/**
 * A code without any words. Whoever was asked for the one that came by SMS answers with nothing else. A round
 * number is an amount.
 */
const CODE_ALONE = /^\s*(\d{3}[ -]?(?!000)\d{3})[\s.]*$/;

/** A message that corrects a secret, as "No, it's Kettle26", "Oops, 4472", "kettle-25!" */
const CORRECTS =
  /^\s*\S+\s*$|(?<!\p{L})(?:no|not|sorry|oops|oh|wait|actually|meant?|new one(?= is|['’]s|:)|try|use|with|it['’]?s|it is|nein|nicht|doch|ach|mit|es ist|das neue)(?!\p{L})/iu;

const PASSWORD = new RegExp(`${NAMES.password}|${NAMES.phrase}|${NAMES.wifi}`, 'iu');
const CODE = new RegExp(`${NAMES.digits}|${SECRET_CODE}`, 'iu');
const LOGIN = String.raw`log-?in(?!\p{L})|credentials|(?:zugangs|anmelde)daten`;
const USER = new RegExp(`user|mail|benutzer|${LOGIN}`, 'iu');
const SECRET = new RegExp(
  String.raw`(?:${SECRET_NAMES}|${LOGIN}|number (?:of|for|to) (?:the|your) (?:\p{L}+ )?(?:safe|alarm|keypad|(?:pad)?lock(?:box|er)?|key ?box)(?!\p{L})|${SECRET_CODE}(?! (?:run|do|work|in\?|be \p{L})))(?![ -]${OTHER_NOUNS})`,
  'iu',
);
const REQUESTS =
  /(?<!\p{L})(?:please|bitte|(?:tell|give|send) (?:me|us)|i(?:['’]ll)? (?:\p{L}+ )?need|(?:sag|nenn|gib)e? mir|ich (?:brauche|benötige))(?!\p{L})|:\s*$/iu;
/**
 * A question whose answer may be anything: "Shall I save the password?", "Log in with it on the page, then
 * tell me".
 */
const ASKS_ABOUT =
  /^\P{L}*(?:(?:and|so|but|und)\P{L}+)?(?:shall|should|is|are|do you want|would you like|where|who|when|how|why|soll|ist|möcht\p{L}+|willst|wo|wer|wann|(?:which|welche[rs]?) \p{L}+ (?:has|needs?|hat|braucht))(?!\p{L})|(?<!\p{L})(?:yourself|on the page|in the browser|then (?:tell|let|say)|selbst|auf der seite)(?!\p{L})/iu;
/**
 * A question about something else, as "At what time should it begin?": a bare number answers that, and
 * corrects nothing that was said before.
 */
const ASKS_FOR_OTHER =
  /(?<!\p{L})(?:what|which|when|where|who|how|was|welche[rs]?|wann|wo|wer|wie)(?!\p{L})/iu;
/** A text that tells a time. After one, "make it 1530" may be about that. */
const TELLS_TIME =
  /(?<![\d.,])(?:[01]?\d|2[0-3])(?::[0-5]\d| ?(?:[ap]m|uhr|o['’]clock)(?!\p{L}))|(?<!\p{L})(?:at|um|from|ab|until|bis) (?:[01]?\d|2[0-3])(?:[0-5]\d)?(?!\d)|(?<!\p{L})for (?:[01]\d|2[0-3])[0-5]\d(?!\d)|(?<!\p{L})(?:meeting|appointment|reminder|termin)/iu;
/** One plain word, or several and nothing else */
const WORDS = String.raw`["'“„]?(\p{L}{4,}(?=["'”“]*(?:[.,!]|\s*$))|\p{L}{3,}(?:[ -]\p{L}{3,}){1,4}(?=["'”“]*[.!]?\s*$))`;
/** An answer in words, as "Amaretto", "it's velvet river", "the wifi is Krabbe" */
const ANSWERS_WITH = new RegExp(
  String.raw`^\s*(?:(?:sorry|oh|ah|well|maybe)[,.! ]+)?(?:(?:(?:it|that)(?:['’]s| is)|es ist|try|use|nimm|(?:(?:the|das) )?(?:wi-?fi|wlan)(?: is| ist|:)?)\s+)?${WORDS}`,
  'iu',
);
/** "The wifi is", which may lead to its name as well as to its password. */
const WIFI_IS = /(?<!\p{L})(?:wi-?fi|wlan)(?= (?:is|ist)(?!\p{L})|:| =)/giu;
/** What parts several answers, as in "Which door code, and which wifi key?" and "4471 and Seestern". */
const BETWEEN = /(?:\s*[,;?\n]|\s+(?:and|und|&|\/)(?=\s))+\s*/iu;
/** An answer with a name and a password, as "anna and biscuit", "anna.berg marzipan", "anna.k Brick42" */
const ANSWERS_WITH_LOGIN = /^\s*([^\s,:]{3,})(?:[,:]| and| und| \/|(?<=[._@\d]\S*))\s+(\S{4,}?)[.!]?\s*$/iu;
const CORRECTS_BY =
  "(?:(?:(?:no|sorry|oops|oh|wait|actually|nein|ach)[,.! ]+)+(?:it(?:['’]s| is)|es ist|(?:i )?meant?|ich meinte|change (?:it|that) to)|i meant?|ich meinte|change (?:it|that) to|the (?:right|correct) one is|(?:change|replace|not) \\[redacted\\](?:,| to| with| by| but)?)";
/**
 * A correction in words, as "Sorry, it is amaretto", "Change it to sambuca", "I meant grappa", "Grappa, not
 * sambuca"
 */
const CORRECTS_WITH = new RegExp(
  String.raw`^\s*(?:${CORRECTS_BY}\s+|(?=[^,]+, not \[redacted\]))${WORDS}`,
  'iu',
);
/**
 * A sentence that only states a password: "My wifi password is …", and no more. What changes then is the
 * password, also to "Sommerwind". "My Disney …" names an app.
 */
const STATES_PASSWORD =
  /^\W*(?:[Mm]y|[Oo]ur|[Tt]he|[Mm]ein|[Uu]nser|[Dd]as)(?: (?:\p{Ll}|W[Ii]|WLAN|Passwor|Kennwort)[^\s.!?]*)+ \[redacted\]\W*$/u;
const CHANGES_TO =
  /^\s*(?:(?:change|set|switch) (?:it|that) to|(?:ae|ä)ndere? (?:es|das) (?:auf|in|zu)|use|nimm)\s+["'“„]?(\p{L}\p{Ll}{4,})["'”“]?(?: instead| please| stattdessen| bitte)?[.!]?\s*$/iu;
/** What takes the place of a secret that is known already: "I changed it from Tulpe77 to Rose88" */
const TAKES_ITS_PLACE =
  /(?<!\p{L})(?:from|von|(?:chang|replac|updat|switch|swap|änder|ersetz)[^.!?\n]{0,40}) ["'“„]?\[redacted\]["'”“]? (?:to|with|by|for|auf|in|zu|durch|->|→) ["'“„]?(?=\S*[\d!#$%&*+=?§])(\S{3,}?[^\s"'”“.,;:?)])(?=["'”“.,;:?)]*(?:\s|$))/iu;

/** Each secret with the threads in which it was typed. One from a page has none. */
const noted = new Map<string, ReadonlySet<string>>();
/** Numbers that may be something else. They are hidden only in the thread in which they were typed. */
let guessed: readonly { readonly secret: string; readonly threadId: string }[] = [];
/** What hides the secrets of each thread. They are made when they are needed. */
const masks = new Map<string, (text: string) => string>();

/**
 * Remembers, as long as the process runs, what was typed as a secret: it may come back in any text, such as a result, a
 * question or a log line, where nothing calls it one. `said` are the latest words of the person and the answer to them.
 */
export function noteTypedSecrets(message: string, threadId: string, said: readonly string[] = []): void {
  const { sure, guesses } = typedSecrets(message, threadId, said);
  if (sure.length + guesses.length === 0) return;
  for (const secret of sure) {
    const threads = noted.get(secret) ?? [];
    noted.delete(secret);
    noted.set(secret, new Set([...threads, threadId]));
  }
  for (const secret of [...noted.keys()].slice(0, -MOST)) noted.delete(secret);
  guessed = [...guessed, ...guesses.map((secret) => ({ secret, threadId }))].slice(-MOST);
  masks.clear();
}

function typedSecrets(message: string, threadId: string, said: readonly string[]) {
  const asked = latestRequest(said.at(-1) ?? '', answerParts(message).length);
  const isAboutOne = SECRET.test(asked);
  const isAsked = isAboutOne && !ASKS_ABOUT.test(asked);
  const isOtherCode = !isAboutOne && /code/i.test(asked);
  const code = CODE_ALONE.exec(message)?.[1];
  if (code && !isOtherCode) return { sure: [code], guesses: [] };
  const isAboutSecret = (text: string) =>
    ANY_MASK.test(text) || secretsInMessage(text).length > 0 || withoutNotedSecrets(text, threadId) !== text;
  const isOtherAnswer = isOtherCode || (ASKS_FOR_OTHER.test(asked) && !/\p{L}\d|\d\p{L}/u.test(message));
  const isFollowUp =
    isAsked || (CORRECTS.test(message) && (isAboutOne || (!isOtherAnswer && said.some(isAboutSecret))));
  // What is corrected once more is named no more. A code has no letters.
  const last = [...noted].findLast(([, threads]) => threads.has(threadId))?.[0] ?? '';
  const isPassword = /\p{L}/u.test(last) || said.some((text) => PASSWORD.test(text));
  const answered = isAsked ? answeredWith(message, asked) : [];
  const password =
    TAKES_ITS_PLACE.exec(withoutNotedSecrets(message, threadId))?.[1] ||
    (isPassword && said.some(isAboutSecret) && correctedWith(message, threadId, last)) ||
    (isPassword &&
      STATES_PASSWORD.test(withoutNotedSecrets(said[0] ?? '', threadId)) &&
      CHANGES_TO.exec(message)?.[1]);
  const words = (answered.length > 0 ? answered : [password || '']).filter(
    (word) => word && !isAside(word) && secretsInMessage(`The password is ${word}`).includes(word),
  );
  // Only what was said before calls it a secret.
  const answers = isAsked ? answersIn(message, asked) : [message];
  const told = isFollowUp ? answers.map((answer) => `The code ${answer}`).join('\n') : message;
  const named = secretsInMessage(message);
  // "Use Helvetica12 instead" corrects a font.
  const isMeant = (secret: string) => isAsked || !isProduct(secret) || named.includes(secret);
  // "The wifi is Hafenblick" may tell its name, which is needed in other tasks.
  const surelyTold = sureSecretsInMessage(told.replace(WIFI_IS, 'place'));
  const sure = [...words, ...(isAsked ? secretsInMessage(told) : surelyTold).filter(isMeant)];
  const alike = [...typedIn(threadId), ...said.filter((text) => ANY_MASK.test(text)).flatMap(kindsIn)];
  const following =
    isOtherAnswer || !said.some(isAboutSecret)
      ? []
      : secretsFollowing(
          message,
          alike.length > 0 ? alike : [isPassword ? 'kettle25' : '4711'],
          said.some((text) => TELLS_TIME.test(text)),
        );
  const guesses = [...secretsInMessage(told).filter(isMeant), ...following].filter(
    (secret) => !sure.includes(secret),
  );
  return { sure, guesses };
}

/**
 * Something of each kind that a text names. Of what was typed before a restart, and of what a card shows from an app, only
 * the words around it tell what it was.
 */
const kindsIn = (text: string): string[] => [
  ...(PASSWORD.test(text) ? ['kettle25'] : []),
  ...(CODE.test(text) ? ['4711'] : []),
];

/** The words of "What is it?" and "Could you tell me?", which leave it to the sentence before what they ask for. */
const NAMING_NOTHING = new Set(
  'what s which is are was it its that them they do does can could would will should you i me to use enter type have know give tell send share please wie lautet lauten ist er sie es das ihn mir du ich soll kannst könntest hast kennst weißt bitte geben sagen nennen eingeben nehmen'.split(
    ' ',
  ),
);
const namesNothing = (asked: string): boolean =>
  (asked.toLowerCase().match(/\p{L}+/gu) ?? []).every((word) => NAMING_NOTHING.has(word));

/**
 * The last sentence that asks for something, with the one before it for "Do you have another one?" Several answers may be to
 * earlier questions, too.
 */
function latestRequest(answer: string, answers: number): string {
  // "What is your password for shop.example?" is one sentence.
  const sentences = answer.slice(-300).split(/(?<=[.!?]\W*)\s+(?=\W*\p{Lu})/u);
  const at = sentences.findLastIndex(
    (one) => one.includes('?') || (REQUESTS.test(one) && (SECRET.test(one) || /code/i.test(one))),
  );
  const asked = sentences[at] ?? '';
  const isOfBefore =
    /(?<!\p{L})(?:one|what are they)(?!\p{L})/iu.test(asked) ||
    (namesNothing(asked) && !ASKS_ABOUT.test(asked));
  if (isOfBefore) return `${sentences[at - 1] ?? ''} ${asked}`;
  const before = sentences
    .slice(0, Math.max(0, at))
    .filter((one) => one.includes('?') && SECRET.test(one) && !ASKS_ABOUT.test(one));
  return [...(answers > 1 ? before.slice(1 - answers) : []), asked].join(' ');
}

/** The secrets in an answer to a question. A plain word is a password only where it is asked for as one. */
function answeredWith(message: string, asked: string): string[] {
  const [, user = '', password] = (USER.test(asked) && ANSWERS_WITH_LOGIN.exec(message)) || [];
  if (password && !isAside(user)) return [password];
  if (!PASSWORD.test(asked)) return [];
  // "Seestern and send it to Tom"
  return answersIn(message, asked).flatMap(
    (answer) => ANSWERS_WITH.exec(answer.replace(/\s(?:and|und)\s.*/isu, ''))?.[1] ?? [],
  );
}

const answerParts = (message: string) => message.split(BETWEEN).filter((part) => !isRemark(part));

/**
 * The secrets in an answer. Whoever is asked for several things answers with one behind the other, and not
 * each is a secret: "Seestern, on Friday"
 */
function answersIn(message: string, asked: string): string[] {
  const questions = asked.split(BETWEEN).filter(Boolean);
  const answers = answerParts(message);
  if (questions.length === 1 || answers.length > 4) return [message];
  const isOther = (question = '') => ASKS_FOR_OTHER.test(question) && !SECRET.test(question);
  return answers.filter((_, at) => questions.length !== answers.length || !isOther(questions[at]));
}

/**
 * The secret with which a message corrects the last one. A name or a day corrects something else, and several
 * words only what had several: "Change it to bullet points"
 */
function correctedWith(message: string, threadId: string, last: string): string | undefined {
  const words = CORRECTS_WITH.exec(withoutNotedSecrets(message, threadId))?.[1] ?? '';
  const mayBeSeveral = /^\p{L}+[ -]\p{L}/u.test(last) && !/change (?:it|that) to/i.test(message);
  return (mayBeSeveral ? /^[\p{Ll} -]+$/u : /^\p{Ll}+$/u).exec(words)?.[0];
}

/**
 * A page's secret that an answer tells: what called it one stays behind on the page. A short one may be anything in another
 * conversation.
 */
export function noteShownSecret(secret: string): void {
  if (isUnlikeOthers(secret)) noteFromOutside(secret, secret.length >= 6);
}

/**
 * Notes the secrets that a tool of an app gives, such as a new key: the words of its answer often don't call them that.
 * Returns the answer in a form in which they can be hidden.
 */
export function noteGivenSecrets<Answer>(tool: string, sent: unknown, answer: Answer): Answer {
  const given = secretsGiven(tool, sent, answer);
  for (const secret of given) noteFromOutside(secret, secret.length >= 6 && isUnlikeOthers(secret));
  return withCodesAsTexts(answer, given);
}

/** `isUnique`: it means nothing else in any conversation. */
function noteFromOutside(secret: string, isUnique: boolean): void {
  if (!isUnique) {
    const threadId = currentBrowserExecutionOwner()?.taskId;
    if (!threadId || isTypedIn(threadId, secret)) return;
    guessed = [...guessed, { secret, threadId }].slice(-MOST);
  } else {
    if (noted.has(secret) || noted.size >= MOST) return;
    noted.set(secret, new Set());
  }
  masks.clear();
}

/** The secrets that the work at hand has to hide. */
export const notedSecrets = (threadId = currentBrowserExecutionOwner()?.taskId): readonly string[] => [
  ...noted.keys(),
  ...guessed.flatMap((guess) => (guess.threadId === threadId ? guess.secret : [])),
];

const typedIn = (threadId: string) => notedSecrets(threadId).filter((secret) => isTypedIn(threadId, secret));
const isTypedIn = (threadId: string, secret: string): boolean =>
  noted.get(secret)?.has(threadId) ||
  guessed.some((guess) => guess.threadId === threadId && guess.secret === secret);

/** Whether what stands where programs have their words is a secret: an app may take a key as its `id`. */
export const isNotedTerm = (term: string, threadId = ''): boolean =>
  isNoTerm(term) && ((noted.has(term) && !isFewDigits(term)) || isTypedIn(threadId, term));

/**
 * Codes in the profile of the agent at work. The Agent Builder may have written one there in words that don't call it a code,
 * and after a restart nobody knows that it was typed as one.
 */
export function secretsInProfile(profile: unknown): ReadonlySet<string> {
  const text = JSON.stringify(profile ?? '');
  return new Set([
    ...notedSecrets().filter((secret) => isFewDigits(secret) && text.includes(secret)),
    ...codesInProfile(text),
  ]);
}

/** Whether it was typed in the conversation that the work at hand is for, perhaps in words that don't call it a secret. */
export function isTypedHere(secret: string): boolean {
  const threadId = currentBrowserExecutionOwner()?.taskId;
  return threadId !== undefined && isTypedIn(threadId, secret);
}

/**
 * Whether data have something that the person typed as a secret, and not in the request that the data are for. What a page
 * or an app says may have talked the model into it.
 */
export function tellsOtherSecret(data: unknown, request: string): boolean {
  const others = [...noted].flatMap(([secret, threads]) =>
    threads.size === 0 || request.includes(secret) ? [] : secret,
  );
  const text = JSON.stringify(data) ?? '';
  return createSecretMask(others, isFewDigits)(text) !== text;
}

/**
 * A text without the noted secrets. In its own thread a password that is a plain word goes wherever it stands,
 * elsewhere only where it is meant.
 */
export function withoutNotedSecrets(text: string, threadId = ''): string {
  if (noted.size + guessed.length === 0) return text;
  const thread = notedSecrets(threadId).some((secret) => isTypedIn(threadId, secret)) ? threadId : '';
  const mask =
    masks.get(thread) ?? createSecretMask(notedSecrets(thread), (secret) => isTypedIn(thread, secret));
  masks.set(thread, mask);
  return mask(text);
}
