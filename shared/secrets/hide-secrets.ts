// No model is told a secret, whoever typed or shows it: a password, a key, a code. It works with stand-ins.
import { isRecord, textOf } from '../checks.ts';
import { parseJson } from '../parse-json.ts';
import { MASK, SECRET_NAMES, secretsIn } from './typed-secrets.ts';

/** Elsewhere a year, a small number or a short word hardly means the secret. */
const isTelling = (secret: string) =>
  secret.length >= 6 || (/^(?=.*\d).{4,}$/.test(secret) && !/^(?:19|20)\d\d$/.test(secret));
const STAND_IN = /\bhidden-secret-(\d+)\b/g;
/** Pictures travel as text too, and have no words. */
const PICTURE = /^(?:data:image\/[^,]{0,40},)?[\w+/=]{1000}/;

/**
 * A question in which stand-ins are in place of all secrets. Each is looked for in every text, and hidden wherever else
 * it stands too. One that may as well be a year or a word is hidden only where the text calls it a secret or it stands
 * alone, as in a field. `restore` puts them back into what is answered, so that a step types what was meant.
 */
export function hideSecrets<Question>(question: Question) {
  const found = new Set<string>();
  mapTexts(question, (text, name) => {
    // What a member is called tells of its text as the words before it do.
    for (const secret of secretsIn(name ? `${name}: ${text}` : text)) found.add(secret);
    return text;
  });
  const secrets = [...found];
  if (secrets.length === 0) return { question, restore: (answer: unknown) => answer };

  const anywhere = patternOf(secrets);
  const hide = (text: string, name = '') => {
    const named = text.search(anywhere) < 0 ? [] : secretsIn(`${name}: ${text}`);
    return text.replace(anywhere, (secret, at: number) =>
      isTelling(secret) || named.includes(secret) || isAlone(text, at, at + secret.length)
        ? `hidden-secret-${secrets.indexOf(secret) + 1}`
        : secret,
    );
  };
  const show = (text: string) =>
    text.replace(STAND_IN, (standIn, number) => secrets[Number(number) - 1] ?? standIn);
  return {
    question: mapTexts(question, hide) as Question,
    restore: (answer: unknown) => mapTexts(answer, show),
  };
}

/**
 * Takes these secrets out of texts, for where they are kept. A plain word is taken for the secret only where it stands alone or
 * a secret is spoken of: whoever has "kettle" as a password may order one, too.
 */
export function createSecretMask(secrets: readonly string[]): (text: string) => string {
  if (secrets.length === 0) return (text) => text;
  const anywhere = patternOf(secrets);
  return (text) =>
    text.replace(anywhere, (secret, at: number) => {
      const isPlain = !isTelling(secret) || /^\p{L}+$/u.test(secret);
      return !isPlain || isAlone(text, at, at + secret.length) || SPOKEN_OF.test(text) ? MASK : secret;
    });
}
const SPOKEN_OF = new RegExp(SECRET_NAMES, 'i');

function patternOf(secrets: readonly string[]): RegExp {
  const longestFirst = secrets.toSorted((one, other) => other.length - one.length);
  return new RegExp(`(?<!\\w)(?:${longestFirst.map(RegExp.escape).join('|')})(?!\\w)`, 'g');
}

/** Words between programs, which a page might call a password to break what they mean. */
export const isTerm = (name: string, value: unknown) =>
  /^(?:kind|status|state|action|capability|role|tool|op|effect|actionEffect|type|control|format|mode|responseMode|id|\w+Id|recipeKey|ref|target)$/.test(
    name,
  ) &&
  typeof value === 'string' &&
  /^[\w.-]+$/.test(value);

/** The whole text, the words between quotes, or what a field holds in the text of a page: `- textbox "Gate" [ref=e5]: 4711`. */
const isAlone = (text: string, start: number, end: number) =>
  (start === 0 || /(?:["'`]|\]: )$/.test(text.slice(Math.max(0, start - 3), start))) &&
  (end === text.length || /["'`\n]/.test(text.charAt(end)));

function mapTexts(value: unknown, change: (text: string, name?: string) => string, name?: string): unknown {
  if (Array.isArray(value)) return value.map((item) => mapTexts(item, change, name));
  if (isRecord(value)) {
    return Object.fromEntries(
      Object.entries(value).map(([member, its]) => {
        if (isTerm(member, its)) return [member, its];
        const field = member === 'value' ? textOf(value.label ?? value.name) : '';
        return [member, mapTexts(its, change, field || member)];
      }),
    );
  }
  if (typeof value !== 'string' || PICTURE.test(value)) return value;
  // What a step is to do travels as the text of a record, in which a quote is spelled otherwise.
  const members = value.startsWith('{') ? parseJson(value) : null;
  if (!isRecord(members)) return change(value, name);
  const changed = JSON.stringify(mapTexts(members, change));
  return changed === JSON.stringify(members) ? value : changed;
}
