// Secrets that show what they are, by their own form or by what leads up to them.
import { RUN_SECRET_PREFIX } from '../processes/own-listener.ts';
import { BEFORE_A_SECRET, JIRA_CREDENTIAL } from '../text/before-a-secret.ts';
import type { Mask } from './mask.ts';
import { ON_BACK, TOKEN_PARAMETER } from './secret-names.ts';
import { isRemark, looksSecret } from './secret-words.ts';

/** Letters and digits as no word has them: "Zt81QmPx44Lk", but not "button-2000-xl". */
const RANDOM_SIGNS = String.raw`(?=[\w~%+=.-]{0,60}?(?:\d[a-z]+\d|[a-z]\d+[a-z]))[\w~%+=-]{10,}(?:\.[\w~%+=-]+)*`;

/**
 * Small letters in groups of four, but not "that will work with": behind their name, or alone on a line below it. In a
 * snapshot that is `- code [ref=e5]: pzrt wlkd hqvm xbcn`.
 */
const inFours = (names: string, beginsWith = '') =>
  new RegExp(
    [
      String.raw`(\b(?:${names})\b(?:[^.!?\n]{0,40}?[\s:"'„“(]`,
      String.raw`|[^]{0,200}?\n[ \t]*(?:- (?!row)[a-z]+(?: \[[^\]\n]{1,40}\])*:? )?["']?(?=[a-z2-7 ]{19,39}["']?(?: \[|\s*$))))`,
      String.raw`(?!(?:[a-z]{4} ){0,3}(?:that|this|they|will|with|your|from|have|when|must|need|does|work|code)\b)`,
      String.raw`${beginsWith}(?:[a-z2-7]{4} ){3}[a-z2-7]{4}(?:(?: [a-z2-7]{4}){4})?(?![\w-])`,
    ].join(''),
    'gim',
  );

const FOUR = String.raw`[A-Za-z\d]{4}`;
/** Such as "wGKM" or "1Gg8", but not "Word", "WORD" or "2027". */
const NO_WORD = String.raw`(?!(?:[A-Z]?[a-z]+|[A-Z]+|\d+)\b)${FOUR}`;
/**
 * What sites make for other programs in six groups, "Qvgo wGKM 1Gg8 nwUQ 9rZ5 pQUU", whatever stands around it. Account
 * numbers and fingerprints have no small letters beside large ones.
 */
const SIX_GROUPS = new RegExp(
  [
    String.raw`()(?<![\w-])(?=[^a-z\n]{0,28}[a-z])(?=[^A-Z\n]{0,28}[A-Z])(?![A-Z]{2}\d\d (?:[A-Z\d]{4} ){3})`,
    String.raw`(?=(?:${FOUR} ){0,4}${NO_WORD} (?:${FOUR} ){0,4}${NO_WORD})(?:${FOUR} ){5}${FOUR}(?![\w-])`,
  ].join(''),
  'g',
);

/** Secrets that show what they are: what leads up to one, then the secret. None looks far ahead: whole pages pass here. */
const SHAPES: readonly RegExp[] = [
  SIX_GROUPS,
  // As mail services make them for other programs: "my gmail app password pzrt wlkd hqvm xbcn"
  inFours(
    "app(?:lication)?[ -]?(?:specific )?(?:password|passwort|kennwort)|mot de passe d['’]appli(?:cation)?",
  ),
  // With a digit: "authenticator setup key: jbsw y3dp ehpk 3pxp"
  inFours('authenticator|setup[ -]?key|2fa|totp', '(?=[a-z2-7 ]{0,18}(?:[a-z][2-7]|[2-7][a-z]))'),
  /()-----BEGIN [A-Z ]{0,30}PRIVATE KEY[A-Z ]{0,10}-----(?:[^-]|-(?!----))*(?:-----END [A-Z ]{0,50}-----)?/g,
  /(\b[a-z][a-z\d+.-]{0,20}:\/\/[^\s/?#:@]{0,200}:)[^\s/?#]{1,200}(?=@)/gi,
  new RegExp(
    String.raw`([?&#](?:[\w-]{0,30}${TOKEN_PARAMETER}|api_?key|(?:client_)?secret|password|pa?ss?wd|pwd)=)[^\s&#"'<>[)]*[^\s&#"'<>[).,;:!?]`,
    'gi',
  ),
  // A code may also stand for a country, and a signature for its kind.
  new RegExp(
    String.raw`([?&#](?:[\w-]{0,20}sig(?:nature)?|code|key|invite|magic|reset|auth|ticket|session(?:_?id)?)=)${RANDOM_SIGNS}`,
    'gi',
  ),
  /([?&#](?:(?:(?:verification|auth|login|sms|confirmation|security)[_-]?)?code|otp)=)\d{6,8}(?![\w.-])/gi,
  new RegExp(
    String.raw`(\/(?:(?:[\w-]{1,20}[_-])?(?:reset|magic|verify|confirm)(?:[_-][\w-]{1,20})?|activate|invite|login)\/)${RANDOM_SIGNS}`,
    'gi',
  ),
  // Whoever has this part of its address may ask the hosted service of this machine.
  new RegExp(String.raw`(${RUN_SECRET_PREFIX})[\da-f]{48}\b`, 'g'),
  /(\/\/hooks\.[\w.-]{3,60}\/[a-z]{1,20}\/|\/webhooks\/\d{5,25}\/)[\w/-]{16,}/gi,
  new RegExp(String.raw`(\b(?:set-)?cookie: ?[^\s=;]{1,60}=)${RANDOM_SIGNS}`, 'gi'),
  /(\bauthorization["']?[ \t]{0,4}[:=][ \t]{0,4}["']?(?:bearer|basic|token) )[\w.~+/=-]{8,}/gi,
  /(\bBearer )(?=[\w.~+/-]{0,200}\d)[\w.~+/=-]{16,}/gi,
  /(\b(?:[A-Z][A-Z\d_]{0,60}_)?(?:API_?KEY|(?:ACCESS|SECRET|PRIVATE|SESSION|ENCRYPTION|SIGNING|MASTER|AUTH|APP)_KEY(?:_BASE)?|TOKEN|SECRET)=["']?)[^\s"'$<[][^\s"']{3,}/g,
  /(\b(?:aws_)?secret[ _]access[ _]key(?: is|["']? ?[:=])? ?["']?)[\w+/]{30,}/gi,
  /(\bcurl\b[^\n]{0,300}?[ \t](?:-u|--user)[ =]?["']?[^\s:"']{1,100}:)[^\s"'[$]+/g,
  // The code behind a card's number and its last month.
  /((?<!\d)(?:\d[ -]?){13,16}[ ,;]{1,3}(?:[a-zäöü.]{1,8} ){0,2}(?:0\d|1[0-2]) ?[/-] ?(?:20)?\d\d[ ,;]{1,3})\d{3,4}(?![\w%€$]|[.,:-]\d)/gi,
  // "…, the number on the back is 983"
  new RegExp(
    String.raw`((?<!\d)(?:\d[ -]?){13,16}(?!\d)[^\n]{0,80}?(?:${ON_BACK})[^\d.!?\n]{0,25}[ :])\d{3}(?![\w%€$]|[.,:-]\d)`,
    'gi',
  ),
  // "I got this by text: 448201"
  /(\b(?:(?:by|via|per) (?:text|sms)(?: message)?:|sms (?:says|said):?) ?)\d{3}[ -]?\d{3}(?![\w-]|[.,]\d)/gi,
  // Whoever reads the code of a gift card has its money: "Redeem gift card AQ3K-7F2M9P-LL4D".
  /(\b(?:[Gg]ift ?[Cc]ards?|[Vv]ouchers?|[Rr]edeem|[Gg]eschenkkarte|(?:[Gg]eschenkg|[Gg])utschein)\b[^.!?\n]{0,40}?[\s:"'„“(])(?=[A-Z\d-]{0,30}(?:[A-Z]\d|\d[A-Z]))(?:[A-Z\d]{3,8}(?:-[A-Z\d]{3,8}){2,5}|(?=(?:[A-Z]*\d){3})[A-Z\d]{12,20})(?![\w-])/g,
  /(\bpackstation \d{3},? (?:pick-?up|abholung|abholen)(?: with| mit)?:? )\d{4}(?!\d)/gi,
  // Keys for an authenticator, in groups of four.
  /()(?<![\w-])(?=(?:[A-Z]{4} ){0,2}(?:[A-Z]+[2-7]|[2-7]+[A-Z]))(?:[A-Z2-7]{4} ){3,15}[A-Z2-7]{2,4}(?![\w-])/g,
  /()(?<![\w-])(?=(?:[a-z]{4} ){0,6}(?:[a-z]+[2-7]|[2-7]+[a-z]))(?:[a-z2-7]{4} ){7}[a-z2-7]{4}(?![\w-])/g,
  /(\b(?:mysql\w{0,8}\b[^\n]{0,200}? -p|sshpass -p ?))[^\s$[]+/g,
  new RegExp(
    String.raw`(\b(?:bearer|access|api)\s+(?:key|token)${BEFORE_A_SECRET})[\w.=+~-][\w.=+/~-]{10,}[\w=+/~-]`,
    'gi',
  ),
  new RegExp(String.raw`(\bgithub\s+access\s+key${BEFORE_A_SECRET})[\w.=-]{11,}[\w=-]`, 'gi'),
  new RegExp(JIRA_CREDENTIAL, 'gi'),
  // Tokens in the forms that their makers publish.
  /()\bATATT3x[\w=-]{20,}\b/g,
  /()\b(?:github_pat|gh[pousr])_\w{12,}\b/gi,
  /(\b(?:AKIA|ASIA)[A-Z\d]{16}[^\w\n]{1,4}(?:(?:and|und) )?)[\w+/]{40}(?![\w+/])/g,
  /()\b(?:AKIA|ASIA)[A-Z\d]{16}\b/g,
  /()\beyJ[\w-]{8,}\.[\w-]{8,}(?:\.[\w-]*)?/g,
  /()(?<![\w-])sk-(?=[\w-]{0,200}\d)[\w-]{16,}/g,
  /()\b(?:(?:[sr]k_(?:live|test)|whsec|npm|hf|shpat|dop_v1)_|(?:glpat|xox[a-z]|xapp)-|AIza|ya29\.|SG\.)(?=[\w.-]{0,200}\d)[\w.-]{10,}/g,
  /()(?<![\w:])\d{8,10}:AA[\w-]{30,}/g,
];

/** Masks whatever has the form of a secret. */
export const maskShaped = (text: string, mask: Mask): string =>
  SHAPES.reduce(
    (left, shape) =>
      // The sentence may end or go on right behind one: "…?token=8f7a6b, open it".
      left.replace(shape, (whole, lead) => lead + whole.slice(lead.length).replace(/^.*[^.,;:]/s, mask)),
    text,
  );

const SETTING = 'passw(?:or)?d|pwd|secret|api[_-]?key|token';
/** As files of settings tell them: define('DB_PASSWORD', '…'), <password>…</password>, name="password" value="…" */
const IN_SETTINGS = new RegExp(
  [
    String.raw`(\b(?:define\( ?["'][\w-]{0,40}(?:pass|key|salt|${SETTING})|(?:putenv|env|set\w{0,20})\( ?["'][\w.-]{0,40}(?:${SETTING}))["'], {0,12}["']`,
    String.raw`|\b(?:auth ?= ?|log_?in|authenticate)\( ?["'][^"'\n]{1,60}["'], ?["']`,
    String.raw`|<[\w.:-]{0,40}(?:${SETTING})>`,
    String.raw`|\b(?:key|name)=["'][\w.:-]{0,40}(?:${SETTING})["'] value=["'])`,
    String.raw`([^"'\n]{4,200}?)(?=["']|<\/)`,
  ].join(''),
  'gi',
);
const isSetting = (lead: string, value: string) =>
  looksSecret(value) ||
  (/pass/i.test(lead) && !/^[a-z_ ]*[_ ][a-z_ ]*$|^[$<{%]/.test(value) && !isRemark(value));

/** Masks what files of settings and programs give as a password, a key or the like. */
export const maskSettings = (text: string, mask: Mask): string =>
  text.replace(IN_SETTINGS, (whole, lead, value) => (isSetting(lead, value) ? lead + mask(value) : whole));
