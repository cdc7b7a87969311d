// What an app gives when it makes a key, a password or a door code, or looks one up. Apps say that in countless ways:
// `Created "build": …`, { "value": … }, or the secret alone. Surest is what the tool is called that was asked for it.
import { isRecord } from '../checks.ts';
import { parseJson } from '../parse-json.ts';
import { maskCandidates, YEAR } from './named-secrets.ts';
import { looksSecret } from './secret-words.ts';
import { secretsInText } from './typed-secrets.ts';

const MAKES =
  'create|generate|regenerate|make|issue|reissue|mint|new|add|rotate|reset|renew|refresh|roll|change|provision|request|insert';
/** What only lets somebody in, whatever is done with it: `get_secret`, `listApiKeys`, `door_codes` */
const SECRET = [
  'passwords?|passcodes?|passphrases?|secrets?|credentials?|otps?',
  '(?:api|access|secret|private|client|auth|bearer|bot|licen[cs]e|recovery|wifi|encryption|signing|deploy|personal|service|app|webhook)_?(?:keys?|tokens?)',
  '(?:access|door|gate|entry|lock|guest|alarm|safe|backup|recovery|security|verification|login|one_time|2fa|mfa)_(?:codes?|pins?)',
].join('|');
/** What may also be the name of something, unless it is made: `get_key`, `count_tokens` */
const MADE = `(?<=(?:^|_)(?:${MAKES})_(?:[a-z\\d]+_){0,3})(?<!(?:public|primary|foreign|partition|sort|cache|issue|project|object|translation|design|colou?r)_)(?:keys?|tokens?|pats?)|(?:keys?|tokens?)(?=_(?:${MAKES})(?:_|$))|(?<=(?:^|_)(?:generate|reset|rotate|change)_(?:[a-z\\d]+_){0,2})pins?`;
/** `create_key_for_user`, `api_keys_rotate`, but not `create_key_result` and `reset_password_policy` */
const GIVES_SECRET = new RegExp(
  `(?:^|_)(?:${SECRET}|${MADE})(?=$|_(?:for|of|to|in|on|by|with|from|and|values?|data|pairs?|versions?|v?\\d+|get|list|read|reveal|show|${MAKES})(?:_|$))`,
);
/** A list has names, too. */
const LISTS = /(?:^|_)(?:list|search|find)(?:_|$)/;
/** Secrets that may be digits alone */
const GIVES_DIGITS = /pass|code|pin|otp/;

/** Stands before what is no secret, though it may look like one: "id: key_7f3k2", "for build-2026", "expires on …" */
const OTHER = new RegExp(
  String.raw`(?<!\p{L})(?:${[
    'ids?|uuid|kid|name|title|label|description|note|user(?: ?name)?|e-?mail|owner|account|organi[sz]ation|team|workspace|project|app|site|server|host|device|room',
    'prefix|suffix|hint|preview|last(?: \\p{L}+)?|(?:end|start|begin)(?:s|ing)?(?: (?:in|with))?|fingerprint|hash|checksum|digest|etag|public(?: key)?|algorithm',
    'scopes?|permissions?|role|type|kind|status|state|version|revision|region|url|link|request|trace|order|ticket|reference',
    'expir\\p{L}*|valid|until|from|since|at|on|by|for|in',
  ].join('|')})["'”*]*(?: is)?[ \t]*[:=#]?[ \t]*["'“*\x60]*$`,
  'iu',
);
/** "S3_BUCKET_2", "2026-12-01T10:00:00Z", "v1.20.3" */
const IS_OTHER = /^(?:[A-Z][A-Z\d]*(?:_[A-Z\d]+)+|\d{4}-\d\d-\d\dT\S*|v?\d+(?:\.\d+)+\S{0,6})$/;
/** "QmLpTzRaWbNkXvQm": now and then a random one has no digit. */
const RANDOM_LETTERS = /^(?=.*[a-z][A-Z][a-z]?[A-Z][a-z])[A-Za-z]{12,}$/;
/** "tulip-garden-river" */
const JOINED_WORDS = /^(?=.{12})\p{L}{2,}(?:[-_.]\p{L}{2,}){2,}$/u;
/** Where such words can only be what was asked for: alone, behind a colon, or in "It is …" */
const TOLD_HERE = /(?:^|[:=\n→]|->|(?<!\p{L})(?:is|to|ist|lautet|auf))\s*["'“„*\x60]*$/iu;

const WORD = /[^\s"“”„«»\x60<>|]+/g;
/** What stands around a word, and the name before it in "key=…" */
const AROUND =
  /^((?:['‘’*([{]|[\w-]{0,30}(?:id|key|token|secret|pass\w{0,5}|value|code)[:=](?=[^\s/:=]))*)(.*?)((?:[.,;:?'’*}\]]|\)(?<![\p{L}\d]\([^()]*\)))*)$/isu;
/** "Blau(Wal7" would else pass for a piece of a program. */
const BRACKETS = /[()[\]{}]/g;

/** The secrets in the answer of an app's tool. What it was `sent` it doesn't give. */
export function secretsGiven(tool: string, sent: unknown, answer: unknown): string[] {
  const called = wordsOf(tool).replaceAll(' ', '_');
  if (!GIVES_SECRET.test(called)) return [];
  const known = JSON.stringify(sent) ?? '';
  const secrets = new Set<string>();
  const take = (secret: string) => {
    if (!known.includes(secret)) secrets.add(secret);
    return secret;
  };
  look(answer, '');
  return [...secrets];

  function look(value: unknown, name: string): void {
    if (Array.isArray(value)) for (const item of value) look(item, name);
    else if (isRecord(value)) for (const [member, its] of Object.entries(value)) look(its, wordsOf(member));
    else if (typeof value === 'number') read(String(value), name && `${name}: `);
    else if (typeof value === 'string') {
      const data = /^\s*[{[]/.test(value) ? parseJson(value) : null;
      if (typeof data === 'object' && data !== null) look(data, name);
      else read(value, name && `${name}: `);
    }
  }

  function read(text: string, label: string): void {
    for (const { 0: run, index } of text.matchAll(WORD)) {
      const [, lead = '', word = ''] = AROUND.exec(run) ?? [];
      const before = (label + text.slice(Math.max(0, index - 60), index) + lead).slice(-60);
      const isPhrase = !LISTS.test(called) && JOINED_WORDS.test(word) && TOLD_HERE.test(before);
      if ((isPhrase || isRandom(word)) && !OTHER.test(before)) take(word);
    }
    if (!GIVES_DIGITS.test(called)) return;
    // Nothing is masked here: that only takes what would be.
    maskCandidates(
      text,
      take,
      ({ word, before, isNumber }) => isNumber && !YEAR.test(word) && !OTHER.test(before),
      label,
    );
  }
}

/** A number as data has it, also in the text of a record */
const NUMBER_IN_DATA = /(?<!\\)("((?:[^"\\]|\\.){1,60})"\s*:\s*)(\d{4,12})(?=\s*[,}\]])/g;
/** "door_code", "PIN", but not "key", which mostly is that of a record, nor "building" */
const NAMES_DIGITS = /code|(?<![a-z])(?:pin|puk|tan|otp|cvc|cvv)(?![a-z])|password/i;

/**
 * An app's answer with the codes as texts that it tells as numbers. Only texts are hidden from models and on the disk.
 * `given` are the secrets that are known already.
 */
export function withCodesAsTexts<Answer>(answer: Answer, given: readonly string[]): Answer {
  // The whole rule takes its time, and a list has the same names again and again.
  const names = new Map<string, boolean>();
  const isCode = (name: string) => {
    const known =
      names.get(name) ?? (NAMES_DIGITS.test(name) && secretsInText(`${wordsOf(name)}: 4711`).length > 0);
    names.set(name, known);
    return known;
  };
  const inText = (text: string) =>
    text.replace(NUMBER_IN_DATA, (whole, lead, name, digits) =>
      given.includes(digits) || isCode(name) ? `${lead}"${digits}"` : whole,
    );
  return JSON.parse(inText(JSON.stringify(answer)), (_, value) =>
    typeof value === 'string' && /^\s*[{[]/.test(value) ? inText(value) : value,
  );
}

const isRandom = (word: string) =>
  RANDOM_LETTERS.test(word) ||
  (word.length > 5 && /\p{L}/u.test(word) && looksSecret(word.replace(BRACKETS, '')) && !IS_OTHER.test(word));

/** "createAPIKey", "api-keys.create" and "new_password" in plain words */
const wordsOf = (name: string) =>
  name
    .replace(/(?<=[a-z\d])(?=[A-Z])|(?<=[A-Z])(?=[A-Z][a-z])|[\W_]+/g, ' ')
    .trim()
    .toLowerCase();
