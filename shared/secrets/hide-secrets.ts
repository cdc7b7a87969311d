// No model is told a secret, whoever typed or shows it: a password, a key, a code. It works with stand-ins.
import { MODEL_FAILED } from '../ai/operations.ts';
import { partsOf, withShown } from '../ai/told-words.ts';
import { isRecord, textOf } from '../checks.ts';
import { codedError } from '../coded-error.ts';
import { parseJson, withTextsOf } from '../parse-json.ts';
import { isAmount } from './named-secrets.ts';
import { isOwnWords } from './secret-members.ts';
import { SECRET_NAMES } from './secret-names.ts';
import { isNumberOfOther } from './spoken-secrets.ts';
import { MASK, secretsInMessage, secretsInText } from './typed-secrets.ts';

/**
 * A stand-in for a secret. Models write one as their sentence wants it: "Hidden-secret-1 is …", "HIDDEN
 * SECRET 1".
 */
const STAND_IN = /(?<![a-z\d])hidden[\s_\\\p{Pd}]{1,2}secret[\s_\\\p{Pd}]{1,2}(\d{1,4})(?!\d)/giu;
const EXACT_STAND_IN = /^hidden-secret-\d+$/i;
/** A picture as text, which has no words. */
const PICTURE = /^(?:data:image\/[^,]{0,40},)?[\w+/=]{1000}/;

/**
 * A question in which stand-ins are in place of all secrets: those that one of its texts tells, and those that the person
 * is known to have typed. `restore` puts them back into what is answered, so that a step types what was meant. It fails
 * for an answer with a stand-in for nothing: nobody's form or file should get that word. `onShown` hears of each that an
 * answer has. Those that are `isSure` are hidden wherever they stand.
 */
export function hideSecrets<Question>(
  question: Question,
  typed: readonly string[] = [],
  onShown: (secret: string) => void = () => {},
  isSure = (_secret: string) => false,
) {
  const told = toldIn(question);
  /** The highest number of a stand-in that the person has spoken of themselves. */
  let spokenOf = 0;
  mapTexts(question, (text) => {
    for (const [, number] of text.matchAll(STAND_IN)) spokenOf = Math.max(spokenOf, Number(number));
    return text;
  });
  const secrets = [...new Set([...told, ...typed])];
  // A word that the person gave as a password in this conversation is one wherever it stands.
  const isSureHere = (secret: string) =>
    isSure(secret) || (told.has(secret) && (isNumber(secret) || typed.includes(secret)));
  const replace = createReplacer(secrets, isSureHere);
  /**
   * The secrets hidden in this question. A model that mistakes the number gets none of another conversation.
   */
  const hidden = new Set<string>();
  const standInFor = (secret: string) => {
    hidden.add(secret);
    return `hidden-secret-${spokenOf + secrets.indexOf(secret) + 1}`;
  };
  const hide = (text: string, name?: string, isOwn?: boolean) => replace(text, standInFor, name, isOwn);
  const show = (text: string) =>
    text.replace(STAND_IN, (standIn, number) => {
      const meant = secrets[Number(number) - spokenOf - 1] ?? '';
      const secret = hidden.has(meant) ? meant : undefined;
      if (secret === undefined && Number(number) > spokenOf && EXACT_STAND_IN.test(standIn)) {
        throw unusable();
      }
      if (secret !== undefined) onShown(secret);
      return secret ?? standIn;
    });
  // An app may take a key or the code of a gift card as its `id`.
  const hideTerm = (term: string) =>
    isNoTerm(term) && secrets.includes(term) && (!isFewDigits(term) || isSureHere(term))
      ? standInFor(term)
      : term;
  const showTerm = (term: string) => (term.replace(STAND_IN, '') === '' ? show(term) : term);
  return {
    question: mapTexts(question, hide, hideTerm) as Question,
    restore: (answer: unknown) => mapTexts(answer, show, showTerm),
  };
}

const unusable = () =>
  codedError(MODEL_FAILED, 'The answer of the language model could not be used. Try again.');

/**
 * Fails for an answer that opens an address with a secret in it, which its site would get to know at once. A page may have
 * talked the model into it. What the person or a page gives as an address is fine.
 */
export function refuseSecretsInAddresses(answer: unknown, question: unknown): void {
  mapTexts(answer, (text, name = '') => {
    if (/^url(?:_or_query)?$/.test(name) && text.search(STAND_IN) >= 0) {
      // Models write a bare address with a slash behind it.
      const address = text.trim().replace(/^https?:\/\/|\/$/gi, '');
      if (!/\s/.test(address) && !JSON.stringify(question).includes(address))
        throw codedError(
          MODEL_FAILED,
          'Stopped: a website would have got one of your secrets in its address.',
        );
    }
    return text;
  });
}

const IN_ADDRESS = String.raw`(?:${STAND_IN.source}|[^\s<>\u3000-\u9fff\uac00-\ud7af\uff00-\uffef])*`;
/** Where a link in an answer leads. Nobody sees it in the words to press. */
const BEHIND_LINK = new RegExp(
  String.raw`(?<=\](?:\(|:)\s*)(?:<(?:https?:)?\/\/[^>\n]*|(?:https?:)?\/\/${IN_ADDRESS})`,
  'giu',
);
/** An address in the words themselves, which is a link as well: "https://shop.example/…", "shop.example/…" */
const BARE_ADDRESS = new RegExp(
  [
    // In code it is none.
    String.raw`^ {0,3}(?<fence>\x60{3,})[^\x60\n]*\n(?:[^]*?^ {0,3}\k<fence>\x60*[ \t]*$|[^]*)`,
    String.raw`(?<=^|[\s(])\x60[^\x60\n]+\x60(?!\x60)`,
    String.raw`https?:\/\/${IN_ADDRESS}`,
    String.raw`(?<![\p{L}\d@.-])(?:[\p{L}\d-]+\.)+\p{L}{2,}(?::\d+)?[/?#]${IN_ADDRESS}`,
    String.raw`(?<![\p{L}\d@.-])(?:[\p{L}\d-]+\.)*${STAND_IN.source}(?:\.[a-z\d-]+)*\.[a-z]{2,}(?![\p{L}\d])(?:[/?#]${IN_ADDRESS})?`,
  ].join('|'),
  'gimu',
);
/** The same answer, but no link takes a secret to its site that the address doesn't have in the question. */
export function withoutSecretsInLinks(answer: unknown, question: unknown): unknown {
  const mask = (text: string, addresses: RegExp, inPlace: string) =>
    text.replace(addresses, (address) => {
      const open = /^ *`/.test(address) ? address : address.replace(STAND_IN, inPlace);
      if (open === address) return address;
      const [known = address] = /[^<][^>]*?(?=[)\]>.,;:!?"'*_~”’/]*$)/.exec(address) ?? [];
      return JSON.stringify(question).includes(known) ? address : open;
    });
  return mapTexts(answer, (text, name) => {
    if (text.search(STAND_IN) < 0) return text;
    const linked = mask(text, BEHIND_LINK, '');
    // What is written into a file, such as a script that the person wants their key in, is no answer to press.
    return name === 'content' ? linked : mask(linked, BARE_ADDRESS, MASK);
  });
}

/** A copy of what the person wrote with something else in place of each secret that one of its texts tells, or is `known`. */
export function replaceToldSecrets<Value>(
  value: Value,
  standIn: (secret: string) => string,
  known: readonly string[] = [],
): Value {
  const replace = createReplacer([...toldIn(value, true).union(new Set(known))], () => true);
  return mapTexts(value, (text, name) => replace(text, standIn, name, true)) as Value;
}

/** What a member is called tells of its text as the words before it do, but for one that only calls it a text. */
const secretsOf = (text: string, name: string, isOwn: boolean): readonly string[] => [
  ...secretsInText(name === 'message' || name === 'text' ? text : `${name}: ${text}`),
  ...(isOwn ? secretsInMessage(text) : []),
];

export function toldIn(value: unknown, isAllOwn = false): Set<string> {
  const told = new Set<string>();
  mapTexts(value, (text, name = '', isOwn = false) => {
    for (const secret of secretsOf(text, name, isOwn || isAllOwn)) told.add(secret);
    return text;
  });
  for (const table of tablesIn(value)) for (const secret of secretsInText(table)) told.add(secret);
  return told;
}

/** The tables of a page, whose rows are lists of cells, as text: there the name of a column tells of what is below it. */
function tablesIn(value: unknown): string[] {
  if (Array.isArray(value)) {
    const isTable = value.length > 1 && value.every((row) => Array.isArray(row) && row.every(isText));
    return isTable ? [value.map((row) => row.join('\t')).join('\n')] : value.flatMap(tablesIn);
  }
  return isRecord(value) ? Object.values(value).flatMap(tablesIn) : [];
}
const isText = (value: unknown) => typeof value === 'string';

/** The stand-ins in a text, however they are spelled there. */
export const standInsIn = (text: string): ReadonlySet<string> =>
  new Set(Array.from(text.matchAll(STAND_IN), ([, number]) => `hidden-secret-${number}`));

/**
 * Whether a text still has what is secret in the one that it is to replace, and none of it more often. Either may have
 * stand-ins for them.
 */
export function keepsSecrets(before: string, after: string): boolean {
  const spelled = (one: string) => one.replace(STAND_IN, 'hidden-secret-$1');
  const [source, text] = [spelled(before), spelled(after)] as const;
  const secrets = new Set([...secretsInText(source), ...(source.match(STAND_IN) ?? [])]);
  return [...secrets].every((secret) => {
    const count = text.split(secret).length - 1;
    return count > 0 && count <= source.split(secret).length - 1;
  });
}

/** Takes these secrets out of texts, for where they are kept. Those that are `isSure` go wherever they stand. */
export function createSecretMask(
  secrets: readonly string[],
  isSure?: (secret: string) => boolean,
): (text: string) => string {
  const replace = createReplacer(secrets, isSure);
  return (text) => replace(text, () => MASK);
}

type Replace = (text: string, standIn: (secret: string) => string, name?: string, isOwn?: boolean) => string;

/**
 * Replaces secrets wherever they stand. A plain word, a year or a small number is taken for the secret only where it stands
 * alone or a secret is spoken of: whoever has "kettle" as a password may order one, too. So are few digits but where they
 * are `isSure`, and an amount is none even there: a door may open with 1200, and the rent be 1200 euro. A longer number stays
 * where it isn't `isSure`, and a text that speaks of no secret says what else it is: "order number 4006381333931".
 */
function createReplacer(secrets: readonly string[], isSure = (_secret: string) => false): Replace {
  if (secrets.length === 0) return (text) => text;
  const longestFirst = secrets.toSorted((one, other) => other.length - one.length);
  const anywhere = new RegExp(
    `(?:(?<!\\w)|(?<=\\s-p))(?:${longestFirst.map(RegExp.escape).join('|')})(?!\\w)`,
    'g',
  );
  return (text, standIn, name = '', isOwn = false) => {
    if (text.search(anywhere) < 0) return text;
    const told = secretsOf(text, name, isOwn);
    return text.replace(anywhere, (secret, at: number) => {
      const end = at + secret.length;
      const [before, after] = [text.slice(Math.max(0, at - 60), at), text.slice(end, end + 60)];
      const isFew = isFewDigits(secret);
      // "Use 741963 by 5 pm" tells no size.
      const mayBeOther = isNumber(secret) && !isSure(secret) && !SPOKEN_OF.test(text) && !/^ by /.test(after);
      if ((isFew || mayBeOther) && (isAmount(before, after) || isPartOfNumber(before, after))) return secret;
      if (mayBeOther && isNumberOfOther(before)) return secret;
      const isMeant =
        (isUnlikeOthers(secret) && (!isFew || isSure(secret))) ||
        told.includes(secret) ||
        isAlone(text, at, end) ||
        (secret.length >= 6 && (isSure(secret) || SPOKEN_OF.test(text))) ||
        (isSure(secret) && isAnswer(text, at, end));
      return isMeant ? standIn(secret) : secret;
    });
  };
}

/**
 * Whether digits are a part of a longer number, such as order 4711-0815 or 1250.40. A secret that is written so is known as
 * a whole.
 */
const isPartOfNumber = (before: string, after: string) =>
  /\d-$/.test(before) || /^(?:-\d|[.,]\d\d?(?!\d))/.test(after);

const SPOKEN_OF = new RegExp(SECRET_NAMES, 'i');
export const isUnlikeOthers = (secret: string) =>
  secret.length >= 4 && /[^\p{L}]/u.test(secret) && !/^(?:19|20)\d\d$/.test(secret);
/** Whether a secret is a few digits. They may be anything in another conversation. */
export const isFewDigits = (secret: string) => /^\d{1,5}$/.test(secret);
/** Whether a secret is a number. Where nothing may get out it is hidden, whatever the text says that it is. */
export const isNumber = (secret: string) => /^\d+$/.test(secret);

/** Whether a text is a word between programs, which a page might call a password to break what they mean. */
export const isTerm = (name: string, value: unknown) =>
  /^(?:kind|status|state|action|capability|role|tool|op|effect|actionEffect|type|control|format|mode|responseMode|id|\w+Id|recipeKey|ref|target)$/.test(
    name,
  ) &&
  typeof value === 'string' &&
  /^[\w.-]+$/.test(value);

/** Whether a secret is unlike any word between programs. A page might call "read-only" a password. */
export const isNoTerm = (secret: string) => isUnlikeOthers(secret) && /[^a-z_.-]/.test(secret);

/**
 * Whether a word is an answer of few words, or a part of one: "4471 and Tiger", "Tiger, please". There a
 * short word means nothing else.
 */
const isAnswer = (text: string, start: number, end: number) =>
  text.length < 60 &&
  /^(?:.*(?:[,;/\n]|['’]s|\s(?:and|und|is|ist))\s+)?$/isu.test(text.slice(0, start)) &&
  /^(?:[.!]?$|\s*[,;/\n]|\s+(?:and|und)\s)/iu.test(text.slice(end));

/**
 * Whether a word stands alone: it is the whole text, the words between quotes, or what a field holds in the
 * text of a page: `- textbox "Gate" [ref=e5]: 4711`.
 */
const isAlone = (text: string, start: number, end: number) =>
  (start === 0 || /(?:["'`]|\]: )$/.test(text.slice(Math.max(0, start - 3), start))) &&
  (end === text.length || /["'`\n]/.test(text.charAt(end)));

/**
 * A copy of any data with its texts changed. `name` says what a text is called where it stands, `isOwn` that the person
 * wrote it to the agent. Words between programs stay, but for what `changeTerm` makes of them.
 */
export function mapTexts(
  value: unknown,
  change: (text: string, name?: string, isOwn?: boolean) => string,
  changeTerm = (term: string) => term,
): unknown {
  return look(value);

  function look(value: unknown, name = '', isOwn = false): unknown {
    if (Array.isArray(value)) return value.map((item) => look(item, name));
    if (isRecord(value)) {
      return Object.fromEntries(
        Object.entries(value).map(([member, its]) => {
          if (isTerm(member, its)) return [member, changeTerm(String(its))];
          const field = member === 'value' ? textOf(value.label ?? value.name) : '';
          return [member, look(its, field || member, isOwnWords(value, member))];
        }),
      );
    }
    if (typeof value !== 'string' || PICTURE.test(value)) return value;
    // In the text of a record quotes and line breaks are spelled otherwise. What was shown for approval travels as one, …
    const { said, shown } = partsOf(value);
    if (shown !== undefined) return withShown(change(said, name, isOwn), look(shown));
    // … and so does what a step is to do. It may as well be a file, which stays as its person has written it.
    const data = /^[{[]/.test(value) ? parseJson(value) : null;
    if (typeof data !== 'object' || data === null) return change(value, name, isOwn);
    return withTextsOf(look(data), value);
  }
}
