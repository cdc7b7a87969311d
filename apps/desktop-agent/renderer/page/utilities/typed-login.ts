// The names and passwords that people type or paste with an address. Nobody but the site may get them.
import { maskMessage } from '#shared/secrets/typed-secrets.ts';

/** Behind a scheme; the password may have blanks. After a port comes the rest of a sentence. */
const AFTER_SCHEME =
  /(\/\/)[^\s/?#@:[]*:(?!\d+[/?#])(?:\S*@|(?!\d+\s)[^\s@]+(?:\s+[^\s@]+){1,3}@(?=[\p{L}\p{N}[]))/gu;
/** A name and a password, which may hold any sign, before a whole address. */
const BEFORE_WHOLE_ADDRESS =
  /^([a-z][a-z0-9+.-]*:\/\/)[^\s/?#@:[]+:(?!\d+(?:[\s/?#]|$))(?:[\s\S]*@(?=[^\s@]+$|[^\s@/]+\/[^@]*$)|\S*@(?=\S)|[^@]*[^\s@]@(?=\S))/i;
/**
 * The same where no scheme is typed. What stands before a port is no name, nor is what says for whom a message is or where
 * to search.
 */
const BEFORE_ADDRESS =
  /^(?!(?:mailto|https?|file|orvanta|npm|site|from|to|b?cc|e?mail):|\d\d?:\d\d@)[^\s/?#:[]+:(?!\/\/|\d+(?:[\s/?#]|$))(?:[^\n]*@[^\n]*(?=@(?:[^\s@]+|[^\s@/]+\/[^\n@]*)$)|\S*|[^\s@]+(?:\s+[^\s@]+){1,5})@(?=[^\s@])/i;
/** Within a sentence, perhaps with blanks. An e-mail address has no password, and "12:30@noon" names no host. */
const IN_SENTENCE =
  /(^|\s)(?!(?:mailto|npm|site|from|to|b?cc|e?mail):|\d\d?:\d\d)[^\s/?#:[]+:(?!\/\/|\d+[/?#])(?:\S+|[^\s@]+(?:\s+[^\s@]+){1,3})@(?=[\p{L}\p{N}[])/giu;

/** Whether a text that names no scheme begins with a name and a password. */
export function beginsWithLogin(text: string): boolean {
  return BEFORE_ADDRESS.test(text);
}

export function withoutCredentials(text: string): string {
  return text
    .replace(BEFORE_WHOLE_ADDRESS, '$1')
    .replace(BEFORE_ADDRESS, '')
    .replace(AFTER_SCHEME, '$1')
    .replace(IN_SENTENCE, '$1');
}

/** A login as addresses have it. One with blanks or slashes in its password is hidden in part at best. */
const IS_PLAIN = /^(?:[a-z][a-z0-9+.-]*:\/\/)?[^\s/?#@:]+:[^\s/?#@]+@$/i;

/**
 * A message without the login that it begins with, if that would reach a model. What is hidden there as any other password
 * stays, as a task may need it: "mongodb://ada:secret@db/orders, write this into a file". All its words stay, too:
 * "todo:write to ann@example.com" begins with no login.
 */
export function withoutSignIn(message: string): string {
  const masked = maskMessage(message);
  const isHidden = (login: string) => IS_PLAIN.test(login) && !masked.startsWith(login);
  return message
    .replace(BEFORE_WHOLE_ADDRESS, (login, scheme) => (isHidden(login) ? login : scheme))
    .replace(BEFORE_ADDRESS, (login) => (/\s/.test(login) || isHidden(login) ? login : ''));
}
