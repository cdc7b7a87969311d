// Passwords and keys with signs in them that elsewhere part words: "Blau=Wal7", "k7/Qp2", "Blau(Wal7". Where a text names
// one, it goes as a whole.
import type { Mask } from './mask.ts';
import { isTold } from './named-secrets.ts';
import { NAMES, nameOf } from './secret-names.ts';
import { looksSecret } from './secret-words.ts';

const PARTS = /[%()/:<=[\]{}|`"'\\]/g;
/** What stands between quotes, or else between blanks: there a quote among letters belongs to the word. */
const RUN = new RegExp(
  [
    String.raw`(?<=(?<quote>["'\x60]))(?:(?!\k<quote>)[^\s\\]|\\\S)+(?=\k<quote>)`,
    String.raw`(?:[^\s"„“”«»]|(?<=[\p{L}\d])"(?=[\p{L}\d]))+`,
  ].join('|'),
  'gu',
);
/** The signs around a word that are the sentence's. A bracket that begins in the word is not. */
const AROUND = /^(['‘’*(#`]*)(.*?)((?:[.,;:?!'’*`]|\)(?<![\p{L}\d]\([^()]*\)))*)$/su;
/** "password=", "DB_PASSWORD:", "host=db1;password=" */
const ASSIGNS = /^(?:.*?[;&,{(*])?[\w.-]{0,60}(?:pass\w{0,9}|pw|pwd|kennwort|secret|key|token)[:=](?=\S)/i;
/** "…;user=ada" */
const NEXT = /[;&,](?=[\w-]+[:=]).*$/s;

/** "<password1>", "$PASS1", "hash(pw1)", "[ref=e5]", "https://…", "/home/ada/x1", "3x/month" */
const STANDS_FOR_ONE =
  /^[\w$.]*(?:<.*>|\{.*\}|\[.*\]|\(.*\)|%.*%)$|^\$[A-Z{(]|^[\d.]+\p{Ll}?\/|:\/\/|^[./~]*\/.*\/|\[redacted/su;
/** "hash(pw1, salt)": the bracket ends behind the word. */
const isCut = (word: string, after: string) =>
  /[([{<][^)\]}>]*$/.test(word) && /^[^\n([{<"'`]*[)\]}>]/.test(after);

const PASSWORD = [NAMES.password, NAMES.wifi, NAMES.network].join('|');
const PASSWORDS = 'pass(?:words|wörter)|kennwörter';
/** "Password: ", "login ada / ": whatever stands there was made up by somebody. */
const SPEAKS_OF_PASSWORD = new RegExp(
  String.raw`${PASSWORD}|${PASSWORDS}|(?<!\p{L})(?:pass(?=:)|psk|(?:log-?in|wi-?fi|wlan|zugang\p{L}*):?[ \t]+(?:is |ist )?\S+ ?/)`,
  'iu',
);
const SPEAKS_OF_KEY = new RegExp(NAMES.key, 'iu');
/** Keys are random. "12k/month" and "read:files2" are told of them. */
const isKey = (word: string) => /^(?!\d{4}-\d\d-)(?=.*\p{Lu})(?=.*\p{Ll})(?=.*\d).{12,}$/su.test(word);
/** Its name in the line above, a list of passwords, or "Tom: what's the wifi password?" and below it "Anna: …" */
const BELOW_NAME = new RegExp(
  [
    String.raw`(?:^|\n)[ \t]*${nameOf(PASSWORD)}[*:]*[ \t]*\n\s{0,8}$`,
    String.raw`(?:^|\n)[ \t#*]*(?:(?:my|our|meine|unsere) )?(?:${PASSWORDS})[*:]*[ \t\r]*\n(?:[^\n]+\n)*[^\s]+[ \t]$`,
    String.raw`: (?:and|what|und|was|wie)(?!\p{L})[^\n]*(?:${PASSWORD})\?[ \t]*\n[^\n:\d]{1,30}: $`,
  ].join('|'),
  'iu',
);

const ENDS_SENTENCE = /[.;!?]\s/;

export function maskWholeWords(text: string, mask: Mask): string {
  let last = text.length;
  const isNamed = (word: string, at: number) => {
    const before = text.slice(Math.max(0, at - 120), at);
    const after = text.slice(at + word.length, at + word.length + 60);
    if (isCut(word, after)) return false;
    if (/^[ \t]*(?:\n|$)/.test(after) && BELOW_NAME.test(before)) return true;
    const beside = `${before.split(ENDS_SENTENCE).at(-1)} ${after.split(ENDS_SENTENCE, 1)[0]}`;
    const isSpokenOf = SPEAKS_OF_PASSWORD.test(beside) || (SPEAKS_OF_KEY.test(beside) && isKey(word));
    return isSpokenOf && isTold({ word, before, after, between: text.slice(last, at), isNumber: false });
  };
  return text.replace(RUN, (run, quote: string | undefined, at: number) => {
    if (run.length < 5 || run.length > 300 || !/\d/.test(run) || run.search(PARTS) < 0) return run;
    const [assigns = ''] = ASSIGNS.exec(run) ?? [];
    for (const [lead, part] of [
      ['', run],
      [assigns, run.slice(assigns.length).replace(NEXT, '')],
    ] as const) {
      const [, opens = '', word = ''] = quote ? ['', '', part] : (AROUND.exec(part) ?? []);
      const start = lead.length + opens.length;
      if (word.search(PARTS) < 0 || !/\p{L}/u.test(word) || STANDS_FOR_ONE.test(word)) continue;
      if (!looksSecret(word.replace(PARTS, '')) || !isNamed(word, at + start)) continue;
      last = at + start + word.length;
      return run.slice(0, start) + mask(word) + run.slice(start + word.length);
    }
    return run;
  });
}
