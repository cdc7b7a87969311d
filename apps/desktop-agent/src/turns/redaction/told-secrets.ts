// Which secrets a message tells. Asked for a password, people answer with it alone, and often correct it: there only what
// was said before tells what it is.
import { secretsFollowing } from '#shared/secrets/following-secrets.ts';
import { NAMES, OTHER_NOUNS, SECRET_CODE, SECRET_NAMES } from '#shared/secrets/secret-names.ts';
import { isAside, isProduct, isRemark } from '#shared/secrets/secret-words.ts';
import { OTHER_THING } from '#shared/secrets/spoken-secrets.ts';
import { ANY_MASK, secretsInMessage, sureSecretsInMessage } from '#shared/secrets/typed-secrets.ts';

export interface ToldSecrets {
  readonly sure: readonly string[];
  /** Numbers and words that may be something else. */
  readonly guesses: readonly string[];
}

/** What was typed as a secret in the conversation before. */
export interface EarlierSecrets {
  readonly all: readonly string[];
  /** The last one that surely is one. */
  readonly last: string;
  /** A text without them. */
  hide(text: string): string;
}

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
  /(?<!\p{L})(?:please|bitte|(?:tell|give|send) (?:me|us)|i(?:['’]ll)? (?:(?!never)\p{L}+ )?need|(?:sag|nenn|gib)e? mir|ich (?:brauche|benötige))(?!\p{L})|:\s*$/iu;
/**
 * A question whose answer may be anything: "Shall I save the password?", "Log in with it on the page, then
 * tell me".
 */
const ASKS_ABOUT =
  /^\P{L}*(?:(?:and|so|but|und)\P{L}+)?(?:shall|should|is|are|do you want|would you like|where|who|when|how|why|soll|ist|möcht\p{L}+|willst|wo|wer|wann|(?:which|welche[rs]?) \p{L}+ (?:has|needs?|hat|braucht))(?!\p{L})|(?<!\p{L})(?:yourself|on the page|in the browser|then (?:tell|let|say)|selbst|auf der seite)(?!\p{L})/iu;
/**
 * A question for another thing that only mentions a code: "Which phone number should the code go to?", "the confirmation
 * code of your booking"
 */
const ASKS_FOR_THING =
  /^\P{L}*(?:(?:and|so|but|und|an|auf|to)\P{L}+)?(?:which|what|whose|welche[rs]?)\s+(?:phone|mobile|e-?mail|address|name|telefon|handy|adresse)\p{L}*(?!\p{L})(?!.*(?<!\p{L})(?:and|und)(?!\p{L}))|(?=.*confirmation code).*(?<!\p{L})(?:order|booking|reservation|flight|hotel|ticket)(?!\p{L})/iu;
/** "My order number is …": whoever was asked for a code may tell this in its place. */
const TELLS_NUMBER =
  /^\W*(?:my|our|the|meine?|unsere?|die)\s+([\p{L} -]{1,30}(?:number|no\.?|nummer|nr\.?))(?::| is| ist| lautet)\s/iu;
const tellsOther = (answer: string): boolean => {
  const thing = TELLS_NUMBER.exec(answer)?.[1] ?? '';
  return OTHER_THING.test(thing) && !SECRET.test(thing);
};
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

/** The secrets that a message tells. `said` are the latest words of the person and the answer to them. */
export function secretsTold(message: string, said: readonly string[], earlier: EarlierSecrets): ToldSecrets {
  const asked = latestRequest(said.at(-1) ?? '', answerParts(message).length);
  const isAboutOne = SECRET.test(asked) && !ASKS_FOR_THING.test(asked);
  const isAsked = isAboutOne && !ASKS_ABOUT.test(asked);
  const isOtherCode = !isAboutOne && /code/i.test(asked);
  const code = CODE_ALONE.exec(message)?.[1];
  if (code && !isOtherCode) return { sure: [code], guesses: [] };

  const wasAboutSecret = said.some(
    (text) => ANY_MASK.test(text) || secretsInMessage(text).length > 0 || earlier.hide(text) !== text,
  );
  const isOtherAnswer = isOtherCode || (ASKS_FOR_OTHER.test(asked) && !/\p{L}\d|\d\p{L}/u.test(message));
  const isCorrection = CORRECTS.test(message) && (isAboutOne || (!isOtherAnswer && wasAboutSecret));
  // Only what was said before calls it a secret.
  const answers = isAsked ? answersIn(message, asked) : [message];
  const told =
    isAsked || isCorrection
      ? answers.map((answer) => (tellsOther(answer) ? answer : `The code ${answer}`)).join('\n')
      : message;
  const named = secretsInMessage(message);
  // "Use Helvetica12 instead" corrects a font.
  const isMeant = (secret: string) => isAsked || !isProduct(secret) || named.includes(secret);
  const found = secretsInMessage(told).filter(isMeant);
  // "The wifi is Hafenblick" may tell its name, which is needed in other tasks.
  const surelyFound = isAsked ? found : sureSecretsInMessage(told.replace(WIFI_IS, 'place')).filter(isMeant);

  const answered = isAsked ? answeredWith(message, asked) : [];
  const words = answered.length > 0 ? answered : [replacedBy(message, said, earlier, wasAboutSecret)];
  const sure = [...words.filter(isPlainPassword), ...surelyFound];
  const following = wasAboutSecret && !isOtherAnswer ? likeEarlier(message, said, earlier) : [];
  return { sure, guesses: [...found, ...following].filter((secret) => !sure.includes(secret)) };
}

const isPlainPassword = (word: string): boolean =>
  word !== '' && !isAside(word) && secretsInMessage(`The password is ${word}`).includes(word);

/** Whether a password was spoken of. What is corrected once more is named no more, but a code has no letters. */
const wasPassword = (said: readonly string[], { last }: EarlierSecrets): boolean =>
  /\p{L}/u.test(last) || said.some((text) => PASSWORD.test(text));

/** The word with which a message replaces an earlier password. */
function replacedBy(
  message: string,
  said: readonly string[],
  earlier: EarlierSecrets,
  wasAboutSecret: boolean,
): string {
  const hidden = earlier.hide(message);
  const next = TAKES_ITS_PLACE.exec(hidden)?.[1];
  if (next || !wasPassword(said, earlier)) return next ?? '';
  const corrected = wasAboutSecret && correctedWith(message, hidden, earlier.last);
  if (corrected) return corrected;
  return (STATES_PASSWORD.test(earlier.hide(said[0] ?? '')) && CHANGES_TO.exec(message)?.[1]) || '';
}

/** What a message has of the same kind as the secrets before it. */
function likeEarlier(message: string, said: readonly string[], earlier: EarlierSecrets): readonly string[] {
  const alike = [...earlier.all, ...said.filter((text) => ANY_MASK.test(text)).flatMap(kindsIn)];
  return secretsFollowing(
    message,
    alike.length > 0 ? alike : [wasPassword(said, earlier) ? 'kettle25' : '4711'],
    said.some((text) => TELLS_TIME.test(text)),
  );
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
function correctedWith(message: string, hidden: string, last: string): string | undefined {
  const words = CORRECTS_WITH.exec(hidden)?.[1] ?? '';
  const mayBeSeveral = /^\p{L}+[ -]\p{L}/u.test(last) && !/change (?:it|that) to/i.test(message);
  return (mayBeSeveral ? /^[\p{Ll} -]+$/u : /^\p{Ll}+$/u).exec(words)?.[0];
}
