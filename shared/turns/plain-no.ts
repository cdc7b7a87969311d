/** Begins with a word for no, or calls something off: "No, leave it", "Nein, lass das", "いいえ". */
const NO =
  /^[^\p{L}]*(?:(?:no(?! (?:problem|worries|idea|rush|hurry)\b)|nope|nah|stop|cancel|(?:don['’]?t|do not)(?! (?:worry|rush|hurry|forget)\b)|forget|never ?mind(?! (?:the|my|your|about|what|if)\b)|nein|nicht|lass|vergiss|non|annule[rz]?|oublie[rz]?|cancela|olvida|annulla|lascia|nee|nej|nei|nie|ne|hayır|não|нет|не)(?!\p{L})|いいえ|いや|やめ|不|别|取消|아니|취소|لا(?!\p{L}))/iu;

const MOST_WORDS = 4;

/** The word alone, before what is wanted instead. In "cancel my lunch" and "don't …" it belongs to an order. */
const ONLY_NO =
  /^[^\p{L}]*(?:(?:no|nope|nah|nein|non|nee|nej|nei|nie|ne|hayır|não|нет)(?!\p{L})|いいえ|いや|아니|لا)/iu;

export const beginsWithNo = (message: string): boolean => NO.test(message);

/**
 * Whether a message says nothing but no, so that nobody has to interpret it. A longer one may tell what is wanted
 * instead.
 */
export const isPlainNo = (message: string): boolean =>
  beginsWithNo(message) && !/\d/.test(message) && message.trim().split(/\s+/).length <= MOST_WORDS;

/** "No, room 14", "No thats the rent!", and not "No bread is left, so put it on my list". */
export function saysPlainNo(message: string): boolean {
  const [no] = ONLY_NO.exec(message) ?? [];
  return no !== undefined && (isPlainNo(message) || /^\s*[^\p{L}\p{N}\s]/u.test(message.slice(no.length)));
}

/** "Forget the boots in the list", "Vergiss die Stiefel nicht": what they are about may be anything. */
const FORGET =
  /^[^\p{L}]*(?:forget(?! (?:it|that|this|about it)\b)|vergiss(?! (?:es|das)\b)|lass(?! (?:es|das)\b)|oublie[rz]?|olvida|lascia)(?!\p{L})/iu;

/** "Cancel the dentist as well": an order, and not the end of the work. */
const CANCELS_OTHER =
  /^[^\p{L}]*(?:cancel|annule[rz]?|cancela|annulla)\s+(?!(?:it|that|this|everything|all|the (?:rest|order|e?mail|message|invitation))(?!\p{L}))\p{L}/iu;

/** Whether a message calls off what is under way. "No need to mention the juice" is a wish for what follows. */
export const callsOff = (message: string): boolean =>
  isPlainNo(message) ||
  saysPlainNo(message) ||
  (beginsWithNo(message) && !ONLY_NO.test(message) && !FORGET.test(message) && !CANCELS_OTHER.test(message));
