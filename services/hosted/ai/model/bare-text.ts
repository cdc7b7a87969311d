import { unfenced } from './find-json.ts';

/** A label before an answer. All but the first are none where others follow, as in a dialogue. */
const LABEL = /^\**(?:Reply|(?:[Aa]ssistant|(?:Final )?[Aa]nswer)(?![\s\S]*\n\W*\w+\W*: )):\**\s+/;
export const withoutLabel = (said: string) => withoutTags(said).replace(LABEL, '');

/**
 * An answer without the tags around it. Some models put theirs into such, or forget the first. What begins
 * with another tag may be a document of its own.
 */
function withoutTags(said: string): string {
  const inside = said.replace(/^<answer>\s*(?![\s<])/i, '');
  return /<answer[\s>]/i.test(inside) ? said : inside.replace(/\s*<\/answer>$/i, '');
}

/** Only announces the text, on a line of its own, such as "Here is the corrected version:". */
const LEAD_IN =
  /^(?:(?:sure|certainly|of course|okay|absolutely|gerne?|natürlich|klar|bien sûr|claro|certo)(?!\p{L}).*|(?:here(?:['’]s| is| are| you go| it is)|hier (?:ist|sind|kommt)|voici|voilà|aquí (?:tienes?|está|va)|ecco)(?!\p{L}).*)[:：][*_]*\n\s*/iu;
/** The same in front of the text: "Corrected text: …", "Here's the new version: …", "→ …". */
const SAME_LINE =
  /^(?:\W{0,2}(?:(?:sure|certainly|of course|okay)\b[^:\n]{0,20})?(?:here(?:['’]s| is) )?(?:(?:the|your|a|my) )?(?:(?:correct(?:ed|ion)|revised|rewritten|improved|edited|fixed|final|new|text|version|sentence|paragraph|output|result)\s?){1,3}(?:is)?\**[:：]\**|→|[-=]>)\s*/i;

/** A last paragraph that speaks of the text: what was changed. */
const REMARK = new RegExp(
  [
    String.raw`(?:explanations?|(?:\w+ )?(?:changes|corrections) made)\W{0,2}[:：]`,
    String.raw`notes?\W{0,2}[:：].*(?:["“'‘\x60]|\bI\b|\b(?:text|version|original|grammar|tense)\b)`,
    String.raw`I(?:['’]ve| have)? (?:changed|corrected|fixed|replaced)\b.*(?:["“'‘\x60*]|grammar|spelling|punctuation|mistakes|errors)`,
  ]
    .map((pattern) => `^\\W*${pattern}`)
    .join('|'),
  'i',
);
/** What else the model could do, perhaps behind "I have saved it as ski.txt." */
const MORE =
  /^\W*(?:I hope [^.!\n]*[.!] *)?(?:I(?:['’]ve| have)? (?:saved|created|written) [^\n]*?[.!] +)?(?:please )?(?:let me know|feel free|would you like|if you)\b[^\n]*\b(?:changes|versions?|tone|adjustments?|edits|tweaks|revisions?|changed|adjusted)(?: (?:if|as) (?:needed|necessary|you (?:like|wish)))?\W*$/i;
/** The same of anything, behind a word of the file that it stands in. */
const SAVED =
  /^\W*I(?:['’]ve| have)? (?:saved|created|written) (?:it|this|the \w+|your [\w ]{1,30}) (?:as|in|to) \S+\.\w{1,5}[.!]+ +(?:please )?(?:let me know|feel free|would you like|if you)(?!\w)[^\n]*$/i;
/** A closing remark. In a text of the person's own it may be meant for whoever gets it. */
const CLOSING = /^\W*(?:I hope you (?:like|enjoy) (?:it|this)|enjoy)\W*$/i;
/** An offer to the person, behind a text that was announced to them. Alone, it may be the end of a letter. */
export const OFFER =
  /^\W*(?:(?:I )?hope (?:this|that|it) helps|let me know if|feel free to|would you like|(?:should|shall) I|do you want|enjoy your|have (?:fun|a (?:good|great|nice|safe))|soll ich|möchte(?:st du|n sie)|viel (?:spaß|erfolg|freude)|ich hoffe,|lass(?:en Sie)? mich wissen|sag(?:en Sie)? (?:mir )?(?:einfach )?bescheid|j['’]espère que|n['’]hésitez? pas|espero que|avísame|spero che|fammi sapere)(?!\p{L})[^\n]*$/iu;
/** A line that keeps the text apart from what is said about it below. */
const RULE_BELOW = /\n\s*(?:-{3,}|\*{3,})$/;
const RULE_ABOVE = /^(?:-{3,}|\*{3,})\n\s*/;
/** The end of a signed letter, and below a line what is said about it. */
const BELOW_LETTER = /\n\s*(?:-{3,}|\*{3,})\n[\s\S]*$/;
const LIST = /^\s*(?:[-*•]|\d+[.)])\s/;

const LETTER =
  /^(?:\W*(?:subject|betreff):.*\n\s*)?(?:hi|hello|hey|dear|good (?:morning|afternoon|evening)|hallo|liebe[rs]?|sehr geehrte[rs]?|guten|bonjour|ch(?:er|ère)s?|hola|querid[oa]s?|ciao|car[oaie])(?!\p{L})[^.?\n]{0,60}\n/iu;
/** The name at the end of a letter, or the line that parts the letter from what follows. */
const SIGNED = /(?:^|\n)(?!\s*(?:[-*•] |\d+[.)]))[^.!?:\n]{1,40}$/;

/** A fence around a whole text, and a last sentence or two behind it. */
const ONLY_FENCE = /^(```\w*\n(?:(?!```)[\s\S])*\n```)\s*(?:(?!```)[^\n])+$/;
/** The text in tags of its own, as it stood in the request. */
const TAGGED = /^<([\w-]+)[^<>]*>\s*([^<>]*?)\s*<\/\1>$/;

/** A quotation from its first line to its last. */
const QUOTED = /^>.*(?:\n(?:>.*|\s*))*$/;

const MARKS = [
  /^"([^"]+)"$/,
  /^“([^“”]+)”$/,
  /^„([^„“”]+)[“”]$/,
  /^«([^«»]+)»$/,
  /^\*\*([^*]+)\*\*$/,
  /^`([^`]+)`$/,
];

/**
 * The text that goes into the person's own, a file or a mail as it stands, without what models put around it. What the
 * text that it replaces has as well is no wrapping.
 */
export function bareText(said: string, own: string): string {
  const isOwn = (words: string) => mostlyIn(words, own);
  let text = withoutLabel(own) === own ? withoutLabel(said) : said;
  const announcements = own ? [LEAD_IN, SAME_LINE] : [LEAD_IN];
  for (const pattern of announcements) {
    const rest = text.replace(pattern, (words) => (isOwn(words) ? words : ''));
    text = rest === text ? text : rest.replace(RULE_ABOVE, '');
  }
  const isAnnounced = !own && LEAD_IN.test(withoutLabel(said));
  text = withoutRemarks(text, own, isAnnounced);
  // Whoever puts the text into a fence speaks to the person below it.
  if (!own.includes('```')) text = text.replace(ONLY_FENCE, '$1');
  if (QUOTED.test(text) && !/^>/m.test(own)) text = text.replace(/^> ?/gm, '');
  if (!own) return isAnnounced ? withoutMarks(text, own) : text;
  if (!own.includes('```')) text = unfenced(text);
  if (!own.includes('<')) text = text.replace(TAGGED, '$2');
  // Many show so what they have corrected.
  if (!own.includes('**')) text = text.replace(/\*\*(?! )([^*\n]+)(?<! )\*\*/g, '$1');
  return withoutMarks(text, own);
}

function withoutMarks(text: string, own: string): string {
  const marks = MARKS.find((pattern) => pattern.test(text) && !pattern.test(own.trim()));
  return marks ? text.replace(marks, '$1') : text;
}

/** Whether at least half of the words are in the other text as well. */
export function mostlyIn(words: string, own: string): boolean {
  const wordsOf = (text: string) => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
  const known = new Set(wordsOf(own));
  const all = wordsOf(words);
  return all.length > 0 && all.filter((word) => known.has(word)).length >= all.length / 2;
}

function withoutRemarks(text: string, own: string, isAnnounced: boolean): string {
  const paragraphsOf = (all: string) => all.trim().split(/\n\s*\n/);
  const isOffer = (paragraph: string) =>
    MORE.test(paragraph) ||
    SAVED.test(paragraph) ||
    (!own && CLOSING.test(paragraph)) ||
    (isAnnounced && OFFER.test(paragraph));
  const isRemark = (paragraph: string) => REMARK.test(paragraph) || isOffer(paragraph);
  const source = paragraphsOf(own);
  const owned = source.filter(isRemark);
  // What stays keeps its own blank lines.
  for (let left = text.trim(); ; ) {
    const paragraphs = paragraphsOf(left);
    const [before = '', last = ''] = paragraphs.slice(-2);
    const isTold = isRemark(last) || (LIST.test(last) && isRemark(before) && /[:：]\W*$/.test(before));
    const isOwned = owned.some((paragraph) => mostlyIn(last, paragraph));
    // "Let me know if you want any changes" is for whoever gets the letter, until it is signed.
    const isLetter = paragraphs.length <= source.length || (LETTER.test(left) && !LETTER.test(own));
    const isInLetter = isLetter && isOffer(last) && !SIGNED.test(before);
    const letter = left.replace(BELOW_LETTER, '').trimEnd();
    if (isInLetter && !isOwned && letter !== left && SIGNED.test(letter)) return letter;
    if (paragraphs.length < 2 || !isTold || isOwned || isInLetter) return left;
    left = left.slice(0, -last.length).trimEnd().replace(RULE_BELOW, '');
  }
}
