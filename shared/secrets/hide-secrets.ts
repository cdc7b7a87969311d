// No model is told a secret, whoever typed or shows it: a password, a key, a code. It works with stand-ins.
import { isRecord, textOf } from '../checks.ts';
import { parseJson } from '../parse-json.ts';
import { secretsIn } from './typed-secrets.ts';

/** A shorter one may elsewhere as well be a year or a price, which the model needs. */
const SHORTEST_EVERYWHERE = 6;
const STAND_IN = /\bhidden-secret-(\d+)\b/g;
/** Pictures travel as text too, and have no words. */
const PICTURE = /^(?:data:image\/[^,]{0,40},)?[\w+/=]{1000}/;

/**
 * A question in which stand-ins are in place of all secrets. Each is looked for in every text, and hidden wherever else
 * it stands too. A short one, such as a PIN, is hidden only where the text calls it a secret or it stands alone, as in a
 * field. `restore` puts them back into what is answered, so that a step types what was meant.
 */
export function hideSecrets<Question>(question: Question) {
  const found = new Set<string>();
  mapTexts(question, (text, name) => {
    // What a member is called tells of its text as the words before it do.
    for (const secret of secretsIn(name ? `${name}: ${text}` : text)) found.add(secret);
    return text;
  });
  const secrets = [...found].toSorted((one, other) => other.length - one.length);
  if (secrets.length === 0) return { question, restore: (answer: unknown) => answer };

  const spelled = secrets.map(RegExp.escape).join('|');
  const anywhere = new RegExp(`(?<!\\w)(?:${spelled})(?!\\w)`, 'g');
  const hide = (text: string, name = '') => {
    const named = text.search(anywhere) < 0 ? [] : secretsIn(`${name}: ${text}`);
    return text.replace(anywhere, (secret, at: number) =>
      secret.length >= SHORTEST_EVERYWHERE || named.includes(secret) || isAlone(text, at, at + secret.length)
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

/** The whole text, the words between quotes, or what a field holds in the text of a page: `- textbox "Gate" [ref=e5]: 4711`. */
const isAlone = (text: string, start: number, end: number) =>
  (start === 0 || /(?:["'`]|\]: )$/.test(text.slice(Math.max(0, start - 3), start))) &&
  (end === text.length || /["'`\n]/.test(text.charAt(end)));

function mapTexts(value: unknown, change: (text: string, name?: string) => string, name?: string): unknown {
  if (Array.isArray(value)) return value.map((item) => mapTexts(item, change, name));
  if (isRecord(value)) {
    return Object.fromEntries(
      Object.entries(value).map(([member, its]) => {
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
