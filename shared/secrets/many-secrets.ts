// Several secrets under one name, as programs tell them: "recovery_codes": ["k3f9-22ab", "77xq-91cd"], and the same over
// several lines.
import type { Mask } from './mask.ts';
import { NAMES } from './secret-names.ts';
import { isCode, isRemark, looksSecret } from './secret-words.ts';

const KINDS = [
  `(?<passwords>${NAMES.password}|pass(?:word|code|phrase)s)`,
  `(?<codes>${NAMES.codes}|(?:door|gate|alarm|access|totp|otp|mfa|2fa)[ _-]?codes?|(?<![a-z])(?:pin|otp|tan)s?(?:_codes?)?)`,
  `(?:${NAMES.key})s?`,
  // "Tokens" may as well be words or colours.
  String.raw`(?<![a-z])(?:tokens|secrets)(?=\W{0,40}[^\s"',\]]*\d\p{L})`,
].join('|');
const MASKED = String.raw`\[redacted[^\]]*\]`;
const MANY = new RegExp(
  [
    String.raw`(?<lead>(?:${KINDS})\\?["'\x60]?[ \t]*[:=][ \t]*)`,
    String.raw`(?<list>\[(?!redacted)(?:${MASKED}|[^\]]){3,4000}\]`,
    String.raw`|(?:\r?\n[ \t]*- ["']?[^\s"']{3,200}["']?[ \t]*(?=\r?\n|$))+|"[^"\s]{3,200}"|[\w.+-]{3,200}(?![^]))`,
  ].join(''),
  'giu',
);
/** An item of a list, or a member of one, with the name that it has of its own */
const ITEM = new RegExp(
  [
    String.raw`${MASKED}|(?:"(?<name>[\w -]{1,40})"\s*:\s*)?`,
    String.raw`(?:(?<quote>\\?["'])(?<text>(?:(?!\k<quote>)(?:[^\\\n]|\\.))+)\k<quote>|(?<![^\s[,])(?<word>[^\s"',[\]{}]+))`,
  ].join(''),
  'gu',
);
const IS_VALUE = /key|value|secret|token|code|pass|pin/i;

export const maskMany = (text: string, mask: Mask): string =>
  text.replace(MANY, (_whole, ...found) => {
    const { lead, list = '', passwords, codes }: Record<string, string | undefined> = found.at(-1);
    const masked = list.replace(ITEM, (item: string, ...its) => {
      const { name, text: quoted, word = '' }: Record<string, string | undefined> = its.at(-1);
      const secret = quoted ?? word;
      const isPlain = /^\p{L}{5,}$/u.test(quoted ?? '') && !isRemark(secret) && !isCode(secret);
      const isKey = codes === undefined && passwords === undefined;
      const isSecret =
        (passwords !== undefined && isPlain) ||
        (!/\s|\[redacted/.test(secret) &&
          looksSecret(secret) &&
          (!isKey || /^(?=.*\p{L}).{8}/u.test(secret)));
      if (!isSecret || (name !== undefined && !IS_VALUE.test(name))) return item;
      const at = item.lastIndexOf(secret);
      return item.slice(0, at) + mask(secret) + item.slice(at + secret.length);
    });
    return lead + masked;
  });
