// The secrets that a person typed, such as a password or a key, are told to no model. It works with stand-ins.
import { isRecord, membersOf, textOf } from '../checks.ts';
import { parseJson } from '../parse-json.ts';
import { secretsIn } from './typed-secrets.ts';

/** Members of a question that hold the person's own words. */
const OWN_WORDS =
  /^(?:messages?|latestUserMessage|conversationMessages|goal|instructions?|request|userRequest|command|original(?:Request|Command))$/;
/** A shorter one may elsewhere as well be a year or a price, which the model needs. */
const SHORTEST_EVERYWHERE = 6;
const STAND_IN = /\bhidden-secret-(\d+)\b/g;

/**
 * Facts in which stand-ins are in place of the secrets in the person's own words, wherever else these stand too. A short
 * one, such as a PIN, is hidden only in texts that call it a secret. `restore` puts them back into what is answered, so
 * that a step types what was meant.
 */
export function hideTypedSecrets<Facts>(facts: Facts) {
  const secrets = [...new Set(wordsOfPerson(facts).flatMap(secretsIn))].toSorted(
    (one, other) => other.length - one.length,
  );
  if (secrets.length === 0) return { facts, restore: (answer: unknown) => answer };

  const spelled = secrets.map(RegExp.escape).join('|');
  const typed = new RegExp(`(?<!\\w)(?:${spelled})(?!\\w)`, 'g');
  const hide = (text: string) => {
    const named = text.search(typed) < 0 ? [] : secretsIn(text);
    return text.replace(typed, (secret) =>
      secret.length >= SHORTEST_EVERYWHERE || named.includes(secret)
        ? `hidden-secret-${secrets.indexOf(secret) + 1}`
        : secret,
    );
  };
  const show = (text: string) =>
    text.replace(STAND_IN, (standIn, number) => secrets[Number(number) - 1] ?? standIn);
  return {
    facts: mapTexts(facts, hide) as Facts,
    restore: (answer: unknown) => mapTexts(answer, show),
  };
}

/** A text that is to be written better stands in the question itself. */
const wordsOfPerson = (facts: unknown) => [...ownWords(facts), textOf(membersOf(facts).text)];

function ownWords(value: unknown, areOwn = false): string[] {
  if (typeof value === 'string') return areOwn ? [value] : [];
  if (Array.isArray(value)) return value.flatMap((item) => ownWords(item, areOwn));
  if (!isRecord(value)) return [];
  return Object.entries(value).flatMap(([name, member]) => ownWords(member, areOwn || OWN_WORDS.test(name)));
}

function mapTexts(value: unknown, change: (text: string) => string): unknown {
  if (Array.isArray(value)) return value.map((item) => mapTexts(item, change));
  if (isRecord(value)) {
    return Object.fromEntries(
      Object.entries(value).map(([name, member]) => [name, mapTexts(member, change)]),
    );
  }
  if (typeof value !== 'string') return value;
  // What a step is to do travels as the text of a record, in which a quote is spelled otherwise.
  const members = value.startsWith('{') ? parseJson(value) : null;
  if (!isRecord(members)) return change(value);
  const changed = JSON.stringify(mapTexts(members, change));
  return changed === JSON.stringify(members) ? value : changed;
}
