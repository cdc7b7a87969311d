// Passwords that stand beside the address that they belong to, of a machine or of a person.
import type { Mask } from './mask.ts';
import { looksChosen, looksSecret } from './secret-words.ts';

/** "nas", "nas:5000" and "nas.example/photos": a machine that one signs in to. An e-mail address has none of these. */
const MACHINE = String.raw`(?:\d+(?:\.\d+){3}|\[[\da-f:.]+\]|(?!sha\d)[\p{L}\d-]*\p{L}[\p{L}\d-]*(?![\p{L}\d-]|\.[\p{L}\d]|:\D)|[\p{L}\d-]+(?:\.[\p{L}\d-]+)+(?::\d{2,5}|/))`;
const USER = String.raw`(?!(?:\d+|mailto|npm|workspace|patch|from|to|b?cc|e?mail):)[^\s/?#:@[\]"'<>]{1,60}:(?!//)`;
/** "admin:secret@nas:5000/photos", but no end of one text of a record and the beginning of another */
const LOGIN_BEFORE_MACHINE = new RegExp(
  String.raw`((?<![^\s"'„“(])${USER})((?:(?!"[,:}\]])[^\s/?#]){2,200})(?=@${MACHINE})`,
  'giu',
);
/** A login with blanks in its password. Only a line that is nothing else may have one. */
const LOGIN_WITH_BLANKS = new RegExp(String.raw`^(${USER})(\S[^\n]{1,80})(?=@${MACHINE}\S*$)`, 'gimu');

/**
 * What shows that a sentence goes on, as in "Tell ada@shop.example, PROJ-12 is done": the sentence goes on
 * with the name of an issue or a channel.
 */
const NEXT_TOPIC = String.raw`(?<=[,;:] )(?:[A-Z][A-Z\d]{1,9}-\d{1,5}|#[a-z\d_-]+) [a-z]`;
/** "My logins are google ada@shop.example hunter22 and …" */
const LOGINS = '(?:[Ll]ogins|[Aa]ccounts|[Cc]redentials|Zugänge|Zugangsdaten)(?::| are | sind )';
/** "ada@shop.example / hunter2", or with a blank alone before what can only be a password */
const BEHIND_ADDRESS = new RegExp(
  [
    String.raw`(\b[\w.+-]{1,64}@[\p{L}\w-]{1,63}(?:\.[\p{L}\w-]{1,63}){1,5}`,
    String.raw`(?: ?[/|:,;] |:|\s(?=[^\s.?]{0,30}\d)(?=[^\s.?]{0,30}[A-Za-z])(?=[^\s.?]{0,30}[!#$%^*+~§](?:\w|\s|$))| (?=[^\s@/]{6,40}[ \t]*(?:\n|$))| (?=[^\s@/]{6,40}(?:,| and | und ))(?<=${LOGINS}[^]{0,300})))`,
    String.raw`(?!${NEXT_TOPIC})([^\s"',;/]{3,63}[^\s"',;/.)])`,
  ].join(''),
  'gu',
);

/** "ada@shop.example, 0731 123456, 89073 Ulm, B204": a phone number, a postcode or a room */
const IN_CONTACT = /(?:[,;] ?\d|[\s/|:]0)\d*$|[,;|] ?[A-Z]\d{2,3}$/;
/** "ada@shop.example, #team-2", "…, @kim_99", "…, bob@intranet", "…, U04ABCDEFGH": somebody else who gets a message */
const IN_LIST = /[,;] (?:#[\p{Ll}\d_-]+|@[\p{Ll}\d_.-]+|[\p{Ll}\d_.+-]{2,}@[\p{Ll}-]+|[A-Z]0[A-Z\d]{7,9})$/u;

/** "Disney - ada@shop.example - Kettle25", "… -> Kettle25", or parted by a tab or a wide blank */
const BESIDE_ADDRESS =
  /((?<![\w.+-])[\w.+-]{1,64}@[\p{L}\w-]{1,63}(?:\.[\p{L}\w-]{1,63}){1,5}(?:[ \t]{1,9}(?:[-–—→]|[-=]>)[ \t]{1,9}|[ \t]{0,9}\t[ \t]{0,9}| {3,40}))([^\s"',;/]{5,39}[^\s"',;/.)])(?=[.,;!?)]*(?:\s|$))/gu;

/** A login as people note it: the address, and in the line below it the password. */
const BELOW_ADDRESS =
  /(\b[\w.+-]{1,64}@[\w-]{1,63}(?:\.[\w-]{1,63}){1,5}[ \t]{0,9}\n[ \t]{0,9})(?![\w.-]+=)([^\s@+][^\s@]{5,63})(?=[ \t]{0,9}(?:\n|$))/g;

/** Masks the password in a login of a machine, and what can only be one beside an email address. */
export const maskBesideAddresses = (text: string, mask: Mask): string =>
  text
    .replace(LOGIN_WITH_BLANKS, (_whole, user, password) => user + mask(password))
    .replace(LOGIN_BEFORE_MACHINE, (_whole, user, password) => user + mask(password))
    .replace(BEHIND_ADDRESS, (whole, address, word) =>
      looksSecret(word) && !IN_CONTACT.test(whole) && !IN_LIST.test(whole) ? address + mask(word) : whole,
    )
    .replace(BESIDE_ADDRESS, (whole, address, word) => (looksChosen(word) ? address + mask(word) : whole))
    .replace(BELOW_ADDRESS, (whole, address, word) =>
      /[a-z]/.test(word) && looksSecret(word) ? address + mask(word) : whole,
    );
