const MASK = '[redacted]';

const PASSWORD = String.raw`\b(?:pass(?:word|phrase|code)|passwd)`;
/** What people say about a password in place of telling it. */
const REMARK = String.raw`(?:[a-z]{2,20}(?:ed|ing|ly)|a|an|the|not|no|now|in|on|at|for|too|very|still|also|what|that|my|your|wrong|incorrect|correct|invalid|valid|weak|strong|secure|safe|empty|lost|set|sent|shown|hidden|long|short|optional)[.,;:!?]?(?:\s|$)`;
const WORD = String.raw`(?!\[redacted)(?:"[^"\n]{1,200}"|'[^'\n]{1,200}'|\S{0,200}[^\s.,;])`;

/** Each finds what leads up to a secret, then the secret. None looks far ahead: whole pages pass through them. */
const SECRETS: readonly RegExp[] = [
  /()-----BEGIN [A-Z ]{0,30}PRIVATE KEY[A-Z ]{0,10}-----(?:[^-]|-(?!----))*(?:-----END [A-Z ]{0,50}-----)?/g,
  /(\b[a-z][a-z\d+.-]{0,20}:\/\/[^\s/?#:@]{0,200}:)[^\s/?#]{1,200}(?=@)/gi,
  /([?&#](?:(?:access|refresh|id|auth)_?token|token|api_?key|client_secret|password)=)[^\s&#"'<>[)]+/gi,
  /(\bauthorization["']?[ \t]{0,4}[:=][ \t]{0,4}["']?(?:bearer|basic|token) )[\w.~+/=-]{8,}/gi,
  /(\bBearer )(?=[\w.~+/-]{0,200}\d)[\w.~+/=-]{16,}/g,
  /(\b(?:[A-Z][A-Z\d_]{0,60}_)?(?:API_?KEY|(?:ACCESS|SECRET|PRIVATE)_KEY|TOKEN|SECRET|PASSWORD)=["']?)[^\s"'$<[][^\s"']{3,}/g,
  /()\b(?:AKIA|ASIA)[A-Z\d]{16}\b/g,
  /(\b(?:aws_)?secret[ _]access[ _]key(?: is|["']? ?[:=])? ?["']?)[\w+/]{30,}/gi,
  new RegExp(
    String.raw`(${PASSWORD}(?: for \S{1,100})?(?: is:?| ?[:=]) ?(?<! is))(?!${REMARK})${WORD}`,
    'gi',
  ),
];

/** As the card schemes number theirs, whole or in groups; not a piece of a longer number, an id or an address. */
const CARD_NUMBER =
  /(?<![\w/=#.-])(?:[2-6]\d{3}([ -]?)\d{4}\1\d{4}\1\d{4}|3[47]\d\d([ -]?)\d{6}\2\d{5})(?![\w/-]|\.\d)/g;

/**
 * Masks passwords, keys, tokens and card numbers in a text that is stored or logged. The turn itself works with them
 * unmasked: the person typed them for the task to use.
 */
export function maskTypedSecrets(text: string): string {
  return SECRETS.reduce((masked, secret) => masked.replace(secret, `$1${MASK}`), text).replace(
    CARD_NUMBER,
    (number) => (hasCheckDigit(number) ? MASK : number),
  );
}

function hasCheckDigit(number: string): boolean {
  const digits = [...number.replace(/\D/g, '')].map(Number).reverse();
  const sum = digits.reduce(
    (total, digit, place) => total + (place % 2 ? ((digit * 2) % 10) + Number(digit > 4) : digit),
    0,
  );
  return sum % 10 === 0;
}
