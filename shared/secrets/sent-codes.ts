// One-time codes, as people pass them on: "They texted me 448201, type it in". Nobody calls them a code. They are known by
// how they came, and by standing alone: what is counted, or has a name, is another number.
import type { Candidate } from './named-secrets.ts';

const LENGTH = /^(?:[A-Z]-)?(?:\d[ -]?){4,8}$/;
const LONG = /(?:\d[ -]?){6}/;
const ROUND = /^\d{2,3}00$|000$/;
const TIME = /^(?:[01]\d|2[0-3])[0-5]\d$/;

const word = (...alternatives: string[]) =>
  new RegExp(String.raw`(?<!\p{L})(?:${alternatives.join('|')})(?!\p{L})`, 'iu');

const BY_TEXT = word(
  'texted|sms|whatsapp(?:ed)?|text messages?|(?:by|via|per|an?|the|this|that|in|last|new) text|authenticator(?:[- ]app)?',
);
const DEVICE = '(?:i?phone|mobile|cell(?:phone)?|handy|smartphone|watch)';
const ON_PHONE = word(
  `(?:on|from|to|auf|vom|am)(?: the| my| dem| meine?m?)? ${DEVICE}|aufs ${DEVICE}`,
  String.raw`(?:${DEVICE}|(?:\p{L}+-)?app) (?:(?:now|just|jetzt|is) )?(?:shows?|showing|says?|said|displays?|reads?|gives?|zeigt|sagt|meldet|steht)`,
);
const RECEIVED = word(
  'got|received|gave me|sent|bekommen|bekam|erhalten|gekriegt|geschickt|gesendet|zugeschickt|schickte?|(?:the|my|from|die|der|meine) bank|bank says',
);
const TO_ENTER = word(
  '(?:enter|type|put|fill|key|use) (?:it|that|this)(?: in)?|(?:enter|type) (?=[^a-z]{0,3}\\d)|(?:gib|tippe?|trage?) (?:es|das|ihn|sie)|ein(?:geben|tragen|tippen)',
);
/** "I got 56088 for 123 * 456" */
const CALCULATED =
  /\d ?[*×x+÷=] ?\d|(?<!\p{L})(?:calculat|comput|add(?:ed)? up|sum|total|result|score|berechn|ergebnis)/iu;

const BEFORE = new RegExp(
  String.raw`(?:^|[.,;:!?\n(–—-]\s*|(?<!\p{L})(?:${[
    'me|us|here you go|(?:type|put) in|got|get|received?|gave|says?|said|reads?|shows?|showed|showing|displays?|sent|texted|sms|is|was|it|have|now|just|use|enter|type|put|try|with',
    "(?:it|that|there)[’']?s|mir|uns|sagt|zeigt|steht|stand|ist|war|lautet|habe?|hat|wurden?|kam|bekam|schickte?|nimm|gib|tippe?|gerade|eben|jetzt|authenticator",
  ].join('|')})[ \t]+)["'“„(*]*$`,
  'iu',
);
const AFTER = new RegExp(
  String.raw`^["'”“)*]*(?:[.,;:!?)]|\s*$|\s*\n|\s+(?:[–—-]|(?:${[
    'is|was|came|comes?|arrived|on|from|by|via|in|into|over|right|just|now|as|to|and|but|so|please|what|that|which|again|then|it|they|thanks|an? (?:minute|moment|second)',
    'per|aufs?|vo[mn]|aus|kam|kommt|ist|war|steht|stand|bekommen|erhalten|gekriegt|geschickt|gesendet|zugeschickt|gesagt|ein|eingeben|und|bitte|danke|jetzt|gerade|als',
  ].join('|')})(?!\p{L})))`,
  'iu',
);
/** "448201, type it in", but not "My customer number is 448201, type it in" */
const ALONE =
  /(?:^|[.,;:!?\n(–—-]\s*|(?<!\p{L})(?:(?:it|that|here)(?:['’]?s| is)|es ist|das ist|(?:the|die) (?:number|nummer|zahl)(?: [^.,;!?\n]{1,30})? (?:is|ist)|enter|type(?: in)?|told me|gib|tippe?)[ \t]+)["'“„(]*$/iu;
/** "Revenue was 182340, they sent me the report" */
const OF_THING = /(?<!\p{L})(?:is|was|ist|war)[ \t]+$/iu;
/** "Call me on my phone: 555-0134" */
const PHONE_NUMBER = new RegExp(`${DEVICE}(?: is|:| ist)* $`, 'iu');

/**
 * Whether a number is a code that was sent. Few digits may be money that came from the bank, or the time that
 * a phone shows. Then more has to speak for a code.
 */
export function isSentCode({ word, before, after }: Candidate): boolean {
  if (!LENGTH.test(word) || ROUND.test(word) || !BEFORE.test(before) || !AFTER.test(after)) return false;
  if (PHONE_NUMBER.test(before) && LONG.test(word)) return false;
  const around = `${before}0${after}`;
  if (BY_TEXT.test(around)) return true;
  const isToEnter = TO_ENTER.test(around);
  if (ON_PHONE.test(around)) return isToEnter || !TIME.test(word);
  const isReceived = RECEIVED.test(around);
  if (!LONG.test(word)) return isReceived && isToEnter;
  const isCode = isReceived ? !OF_THING.test(before) || ALONE.test(before) : isToEnter && ALONE.test(before);
  return isCode && !CALCULATED.test(around);
}
