// Mail that is sent with the Google grant: reviewed as a plan, then sent one message after the other, each at most once.

import { sha256 } from '#common/sha256.ts';
import { BRAND_DOMAIN, BRAND_NAME } from '#shared/brand-config.ts';
import { isOneOf, listOf, membersOf, textOf, type Unread } from '#shared/checks.ts';
import type { EmailMessage, MailPlan } from '#shared/integrations/contract.ts';
import type { ActionId } from '#shared/turns/action-definitions.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { TaskInputs } from '#shared/turns/plan.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import { isOutcomeUnknown } from '../../execution/failure.ts';
import { currentExecution } from '../../execution/scope.ts';
import type { ProductPolicy } from '../../hosted/policy/product-policy.ts';
import { type AccessFailure, type GoogleAccount, isAccessFailure } from '../google/account.ts';
import { GOOGLE } from '../google/addresses.ts';
import { type ApiPreparationResult, GOOGLE_WORKSPACE_DISABLED } from '../google/oauth-config.ts';
import { googleWorkspaceHasPermissions } from '../google/permissions.ts';
import { type GoogleReply, withGoogleWords } from '../google/request.ts';

/**
 * There is no half-valid result: either every message passed, or one reason stands for the whole
 * input.
 */
type Checked =
  | { readonly ok: true; readonly messages: readonly EmailMessage[] }
  | { readonly ok: false; readonly reason: Reason; readonly message: string };

/**
 * `index` counts from 0 in the plan, while the number in a Message-ID counts from 1.
 */
interface SentMail {
  readonly index: number;
  readonly recipient: string;
  readonly subject: string;
  readonly id: string;
  readonly threadId: string | null;
}

type Policy = Pick<ProductPolicy, 'requireFeatureProductPolicy'>;

export type GmailSending = ReturnType<typeof createGmailSending>;

/**
 * A part of an address, without the characters by which a header tells one from the next, or from a name or a
 * comment.
 */
const PLAIN = String.raw`[^\s\p{Cc}@,;:<>()[\]\\"]+`;
const ADDRESS = new RegExp(`^${PLAIN}@${PLAIN}\\.${PLAIN}$`, 'u');
/** What a sign-in has to give before mail can be sent. */
const GMAIL_ACCESS = { loginService: 'Gmail', requiredPermissions: ['gmail'] };

/** One address in lower case, or the empty text. */
export function emailAddressOf(value: unknown): string {
  const address = textOf(value).trim().toLowerCase();
  return ADDRESS.test(address) ? address : '';
}

/**
 * Captures the greeting and the one word after it. "Hi Ana," gives "Hi" and "Ana" and leaves the
 * comma in place, while "Hi Ana Maria," doesn't match, as a second word follows.
 */
const GREETING =
  /^(\s*(?:hi|hey|hello|hallo|dear|good (?:morning|afternoon|evening)))\s+(\p{L}+)(?=\s*[,!:\n])/iu;

/**
 * A message for each recipient. One to several people goes to each of them by itself, and "Hi Ana" only to
 * Ana.
 */
function forEachOne(message: TaskInputs): TaskInputs[] {
  const named = message.recipient || message.email;
  const people: readonly unknown[] = Array.isArray(named) ? named : textOf(named).split(/[,;]/);
  // With one recipient or none the message passes through as it is; whether that recipient is
  // valid is decided in `normalizeGmailMessages`.
  if (people.length < 2) return [message];
  const body = textOf(message.body);
  const [, greeting = '', name = ''] = GREETING.exec(body) ?? [];
  const isGreeted = (one: unknown) =>
    name !== '' && new RegExp(`^\\s*${name}(?!\\p{L})`, 'iu').test(textOf(one));
  // If the name fits nobody, as in "Hi team,", it is taken as meant for everyone and the body
  // stays the same for all.
  if (!people.some(isGreeted)) return people.map((recipient) => ({ ...message, recipient }));
  // "Hi Ana," becomes "Hi," for the others, and "Dear Ana," becomes "Hello,", since "Dear," can't
  // stand without a name.
  const toOthers = body.replace(GREETING, greeting.replace(/dear/i, 'Hello'));
  return people.map((recipient) => ({
    ...message,
    recipient,
    body: isGreeted(recipient) ? body : toOthers,
  }));
}

/**
 * The subject at the head of a letter. Models begin one with that, and often its recipient, which have fields
 * of their own.
 */
const SUBJECT_LINE =
  /^\s*(?:[*_#]*\s*(?:to|an|à|para|a|宛先)[*_]*\s*[:：].*\n\s*)?[*_#]*\s*(?:subject|betreff|objet|asunto|oggetto|件名)[*_]*\s*[:：].*\n\s*\n/i;

/**
 * A name that nobody has filled in. Models end a letter with "[Your Name]", which nobody is to read: the mail
 * says whom it is from.
 */
const NO_NAME =
  /\n(?:[*_ ]*\[[^\]\n]*\b(?:name|nom|nombre|nome|naam)\b[^\]\n]*\][*_ ]*)(?:\n[*_ ]*\[[^\]\n]{1,40}\][*_ ]*)*\s*$/i;

/** The mails to send: the input is one, or has them as `messages`. */
export function normalizeGmailMessages(input: TaskInputs, productPolicy: Policy): Checked {
  // Limits are read at each call. A plan that was fine at review is therefore measured again, by
  // the policy then in force, when it is sent.
  const { maxBatchMessages, maxSubjectChars, maxBodyChars, maxBatchBodyChars } =
    productPolicy.requireFeatureProductPolicy('workspaceOperations');
  const refuse = (reason: Reason, message: string) => ({ ok: false, reason, message }) as const;
  // Splitting comes before counting, so one message to thirty people counts as thirty against the
  // batch limit.
  const given = (
    Array.isArray(input.messages)
      ? input.messages.map((one) => membersOf(one as Unread<TaskInputs>))
      : [input]
  ).flatMap(forEachOne);
  if (given.length === 0)
    return refuse('gmail_messages_required', 'Add at least one email message before sending.');
  if (given.length > maxBatchMessages) {
    return refuse(
      'gmail_batch_too_large',
      `Gmail batches are limited to ${maxBatchMessages} separate messages.`,
    );
  }

  const messages: EmailMessage[] = [];
  let total = 0;
  // The first message at fault refuses the whole batch, so nobody is mailed while another message
  // still needs correcting.
  for (const one of given) {
    const recipient = emailAddressOf(one.recipient || one.email);
    // Line breaks become spaces as well, which keeps a subject from starting a header line of its
    // own.
    const subject = textOf(one.subject || one.title)
      .replace(/\s+/g, ' ')
      .trim();
    // A body of "Subject: Lunch", a blank line and "Hi" is reduced to "Hi", and a closing "[Your
    // Name]" line goes too. This comes before the checks, so a body with nothing else in it counts
    // as empty and the limits measure what is sent.
    const body = textOf(one.body || one.text)
      .replace(SUBJECT_LINE, '')
      .replace(NO_NAME, '')
      .trim();
    total += body.length;
    if (!recipient || !subject || !body) {
      return refuse(
        'gmail_message_details_invalid',
        'Every Gmail message needs one valid recipient, a subject, and a body.',
      );
    }
    if (subject.length > maxSubjectChars || body.length > maxBodyChars) {
      const message = `Each Gmail subject must be at most ${maxSubjectChars} characters and each body at most ${maxBodyChars} characters.`;
      return refuse('gmail_message_too_large', message);
    }
    if (total > maxBatchBodyChars) {
      return refuse(
        'gmail_batch_too_large',
        `The reviewed Gmail batch is limited to ${maxBatchBodyChars} body characters in total.`,
      );
    }
    // The addresses are already normalised here, so a difference in case or surrounding spaces
    // doesn't hide a duplicate.
    if (messages.some((earlier) => earlier.recipient === recipient)) {
      return refuse(
        'gmail_duplicate_recipient',
        `The batch contains ${recipient} more than once. Remove the duplicate before sending.`,
      );
    }
    // Just these three fields are kept, in this order. The fingerprint is a hash of their JSON, so
    // extra fields or another order would change it.
    messages.push({ recipient, subject, body });
  }
  return { ok: true, messages };
}

/** The same messages always get the same Message-IDs, and any change gives all of them new ones. */
function gmailSendPlan(messages: readonly EmailMessage[], accountEmail: string | null) {
  // Covers recipients, subjects, bodies and their order, but not the account, which is compared
  // when the mail is sent.
  const fingerprint = sha256(JSON.stringify(messages));
  // A brand name without a Latin letter or digit would leave the prefix empty, hence the fallback.
  const prefix = BRAND_NAME.toLowerCase().replace(/[^a-z0-9]/g, '') || 'orvan';
  return {
    version: 1,
    action: (messages.length === 1 ? 'send_email' : 'send_email_batch') satisfies ActionId,
    accountEmail,
    fingerprint,
    messages: messages.map((message, index) => ({
      ...message,
      messageId: `<${prefix}-${fingerprint.slice(0, 24)}-${index + 1}@${BRAND_DOMAIN}>`,
    })),
  };
}

/**
 * Preparing checks the input and makes a plan but sends nothing; running takes an approved plan
 * and sends it. Between the two, the plan travels through the review.
 */
export function createGmailSending(account: GoogleAccount, productPolicy: Policy, rootDir: string) {
  async function prepareGmailSend(input: TaskInputs): Promise<ApiPreparationResult> {
    const { mode, configured } = account.config();
    if (mode === 'disabled') return GOOGLE_WORKSPACE_DISABLED;
    // The mails are checked before the grant, so nobody signs in only to learn that an address is
    // missing.
    const checked = normalizeGmailMessages(input, productPolicy);
    if (!checked.ok)
      return { available: true, valid: false, reason: checked.reason, message: checked.message };
    if (mode === 'browser_fallback') return { available: false, fallback: true };
    if (!configured) {
      const message = 'Gmail API access is not configured in this build. Nothing was sent.';
      return { available: true, valid: false, reason: 'gmail_oauth_not_configured', message };
    }
    const grant = await account.readGrant();
    // The grant has to name its account as well as allow Gmail, because the plan records whom the
    // mail is from.
    if (grant?.email && googleWorkspaceHasPermissions(grant, ['gmail'])) {
      return { available: true, valid: true, plan: gmailSendPlan(checked.messages, grant.email) };
    }
    const { url, message } = await account.offerSignIn(['gmail'], 'Connect Gmail before sending messages.');
    return { available: true, valid: true, needsLogin: true, authorizationUrl: url, message };
  }

  async function runGmailSendPlan(approved: MailPlan): Promise<TaskExecution> {
    const { action } = approved;
    // An unknown version or action is a programming error and throws, whereas contents that no
    // longer hold give a result that can be shown.
    if (approved.version !== 1 || !isOneOf(action, ['send_email', 'send_email_batch'])) {
      throw new Error('The approved Gmail API action is invalid.');
    }
    // The plan is built anew from the approved messages, and its fingerprint has to come out the
    // same. Text changed since the review, or changed by normalising it again, stops here before
    // the first request. The Message-IDs are those of the new plan, not those handed in.
    const checked = normalizeGmailMessages({ messages: listOf(approved.messages) }, productPolicy);
    const plan = checked.ok && gmailSendPlan(checked.messages, textOf(approved.accountEmail) || null);
    if (!plan || plan.fingerprint !== approved.fingerprint) {
      const message = 'The approved Gmail message details are no longer valid. Nothing was sent.';
      return { ok: false, action, reason: 'gmail_message_details_invalid', message };
    }

    const sent: SentMail[] = [];
    // The index of the message whose request is under way, or -1 between requests.
    let sending = -1;
    const { doneSoFar } = currentExecution() ?? {};
    // Lets whoever interrupts the batch tell how far it got. `sending` is read at that moment:
    // during the second of three messages, the first is told as sent, the second as uncertain and
    // the third as not sent.
    if (doneSoFar && plan.messages.length > 1)
      doneSoFar.tell = () => (sending < 0 ? '' : whoGotIt({ outcomeUnknown: true }, plan.messages, sending));
    // One after the other, so that at most one message is in doubt when something breaks and those
    // after it are known to be unsent.
    for (const [index, message] of plan.messages.entries()) {
      const { recipient, subject } = message;
      sending = index;
      const unsent = sent.length > 0 ? 'Nothing else was sent.' : 'Nothing was sent.';
      const outcome = await send(message, plan.accountEmail, unsent);
      sending = -1;
      // An `id` marks success. Anything else ends the loop, so the messages in `sent` are the
      // first ones of the plan, without gaps, which `notAllSent` relies on.
      if (!('id' in outcome)) return { ...notAllSent(outcome, plan.messages, sent), action };
      sent.push({ index, recipient, subject, ...outcome });
    }
    return { ...allSent(sent), action };
  }

  // Turns each way a request can end into a value, so that the loop can report the earlier
  // messages even after an error.
  async function send(
    message: EmailMessage & { readonly messageId: string },
    expectedAccountEmail: string | null,
    unsent: string,
  ): Promise<TaskExecution | { id: string; threadId: string | null }> {
    try {
      // The key joins the account and the Message-ID, which comes from the contents. The same plan
      // run again therefore asks with the same keys, and a changed text with new ones.
      const reply = await account.request(
        { permissions: ['gmail'], expectedAccountEmail },
        `${GOOGLE.gmailMessages}/send`,
        {
          json: { raw: rawMessage(message) },
          effect: 'write',
          key: ['gmail_send', expectedAccountEmail, message.messageId],
          rootDir,
        },
      );
      // The `await` matters: without it, an error while offering the sign-in would get past the
      // catch below.
      if (isAccessFailure(reply)) return await withoutAccess(reply, unsent);
      if (!reply.ok) return refused(reply, unsent);
      // A success without an ID is told as uncertain and not as failed, because the mail may well
      // have gone out.
      if (reply.data.id) return { id: textOf(reply.data.id), threadId: textOf(reply.data.threadId) || null };
      const unverified = 'Gmail did not return a verifiable message ID. Check Gmail Sent before retrying';
      return uncertain('gmail_send_unverified', unverified);
    } catch (error) {
      const lost = `The send result for ${message.recipient} is uncertain because the connection failed. Check Gmail Sent before retrying this message`;
      // The error decides between two answers: an unknown outcome must not be repeated unchecked,
      // while otherwise nothing went out and a retry is allowed.
      if (isOutcomeUnknown(error)) return uncertain('gmail_send_uncertain', lost);
      const text = `Gmail could not authorize the next message. ${unsent}`;
      return { ok: false, reason: 'gmail_authorization_failed', retryable: true, message: text };
    }
  }

  async function withoutAccess(failure: AccessFailure, unsent: string): Promise<TaskExecution> {
    const signIn =
      failure.needsLogin &&
      (await account.offerSignIn(['gmail'], `Gmail needs to be reconnected before sending. ${unsent}`));
    const message = `Gmail could not authorize this message. ${unsent}`;
    // Later entries win: the failure's own message replaces the general one, and that of the
    // sign-in offer replaces both. Without an offer, `signIn` is falsy and adds nothing.
    return { message, ...failure, ...signIn, ...GMAIL_ACCESS };
  }

  return Object.freeze({ prepareGmailSend, runGmailSendPlan });
}

const evidenceOf = (sent: readonly SentMail[]) => ({ provider: 'Gmail API', messages: sent });

function allSent(sent: readonly SentMail[]): TaskExecution {
  const done = {
    ok: true,
    source: 'gmail_api',
    presentation: 'conversation',
    evidence: evidenceOf(sent),
  } as const;
  const [only, ...others] = sent;
  // One mail is told by its recipient and subject, with its ID as `messageId`; a batch gives
  // counts and the list.
  if (!only || others.length > 0) {
    const count = sent.length;
    const output = { status: 'sent', sentCount: count, totalCount: count, messages: sent };
    return { ...done, message: `Gmail sent ${count} separate messages.`, output };
  }
  const { recipient, subject, id: messageId, threadId } = only;
  const output = { recipient, subject, status: 'sent', messageId, threadId };
  return { ...done, message: `Email sent to ${recipient} with subject “${subject}”.`, output };
}

/** The result when a message could not be sent, with what became of those before it and after it. */
function notAllSent(
  outcome: TaskExecution,
  messages: readonly EmailMessage[],
  sent: readonly SentMail[],
): TaskExecution {
  // The number of sent messages is also the index of the one that failed: with two sent, the
  // third, at index 2, is at fault.
  const [index, count] = [sent.length, messages.length];
  const partial = index > 0;
  // Said just when the outcome is in doubt and others were waiting: for the second of three
  // messages, but not for the third.
  const stopped = outcome.outcomeUnknown && index < count - 1 ? ' No later messages were sent.' : '';
  const before = partial ? `Gmail sent ${index} of ${count} messages before stopping. ` : '';
  const recipient = messages[index]?.recipient;
  const failed = [{ index, recipient, reason: outcome.reason, uncertain: outcome.outcomeUnknown === true }];
  const told = { partial, sent, failed, evidence: evidenceOf(sent) };
  const message = before + outcome.message + stopped;
  // If the first message fails, its outcome keeps its own flags, so a sign-in or a retry may still
  // cover the whole batch. After a partial send that would mail people twice.
  if (!partial) return { ...outcome, ...told, message };
  return {
    ...stoppedHalfway(outcome, messages, index),
    ...told,
    message: `${message} ${whoGotIt(outcome, messages, index)}`,
  };
}

/**
 * The result when a batch stopped halfway. Whoever asks for all of it again mails people twice, so only the messages
 * that were not sent are offered.
 */
function stoppedHalfway(
  { url: _signIn, ...outcome }: TaskExecution,
  messages: readonly EmailMessage[],
  at: number,
): TaskExecution {
  // Going on after a sign-in would begin with the first message again.
  const ends = { ...outcome, needsLogin: false, needsUserInput: false, retryable: false };
  // With one message in doubt no rest is offered, since the rest would begin with that very
  // message. Gmail Sent has to be looked at first.
  if (outcome.outcomeUnknown) return ends;
  // With two of five sent, the last three remain. Their Message-IDs are left behind, as a new plan
  // makes its own.
  const rest = messages.slice(at).map(({ recipient, subject, body }) => ({ recipient, subject, body }));
  const pendingTask = { action: 'send_email_batch', messages: rest } as const;
  const command = `Send only the emails that were not sent yet: to ${namesOf(rest)}.`;
  // The sign-in has been taken off the result, so a reason that might ask for one is replaced too.
  // The next action leads to the pending task instead.
  return {
    ...ends,
    ...(outcome.needsLogin && { reason: 'gmail_authorization_failed' }),
    pendingTask,
    nextActions: [{ label: 'Send the rest', command, risk: 'draft', primary: true }],
  };
}

function whoGotIt(
  { outcomeUnknown }: Pick<TaskExecution, 'outcomeUnknown'>,
  messages: readonly EmailMessage[],
  at: number,
): string {
  // For index 1 of three, an uncertain outcome leaves the third message as unsent, and a plain
  // failure the second and third.
  const unsent = messages.slice(outcomeUnknown ? at + 1 : at);
  return [
    at > 0 && `Sent to: ${namesOf(messages.slice(0, at))}.`,
    outcomeUnknown && `Uncertain: ${namesOf(messages.slice(at, at + 1))}.`,
    unsent.length > 0 && `Not sent to: ${namesOf(unsent)}.`,
  ]
    .filter(Boolean)
    .join(' ');
}

const namesOf = (messages: readonly EmailMessage[]) => messages.map(({ recipient }) => recipient).join(', ');

function refused(reply: GoogleReply, unsent: string): TaskExecution {
  // An expired authorization is mended by signing in, so it asks for that rather than being marked
  // for a plain retry.
  if (reply.status === 401) {
    const message = `Gmail authorization expired. Reconnect Gmail, then retry. ${unsent}`;
    return {
      ok: false,
      reason: 'gmail_authorization_expired',
      needsLogin: true,
      needsUserInput: true,
      message,
      ...GMAIL_ACCESS,
    };
  }
  const reason = reply.status === 429 ? 'gmail_rate_limited' : 'gmail_api_failed';
  // A server that breaks down may have sent it first.
  const retryable = reply.status < 500;
  return {
    ok: false,
    reason,
    retryable,
    message: withGoogleWords('Gmail could not send the message', reply),
  };
}

/**
 * `advice` comes without a full stop, because the sentence is finished here. `retryable` is false
 * so that nothing is repeated before someone has looked.
 */
function uncertain(reason: Reason, advice: string): TaskExecution {
  const message = `${advice} to avoid duplicates.`;
  return { ok: false, reason, outcomeUnknown: true, retryable: false, needsUserInput: true, message };
}

/** A mail as Gmail takes it, which adds the sender and the date. */
function rawMessage({
  recipient,
  subject,
  body,
  messageId,
}: EmailMessage & { readonly messageId: string }): string {
  // `\r\n` is matched as one, so a line break that is already right isn't doubled, and a lone `\r`
  // or `\n` becomes `\r\n`.
  const text = Buffer.from(body.replace(/\r\n?|\n/g, '\r\n')).toString('base64');
  // The first empty entry is the blank line that ends the headers. The body follows in lines of at
  // most 76 characters: 100 characters of base64 make one of 76 and one of 24.
  const lines = [
    `To: ${recipient}`,
    `Subject: ${headerText(subject)}`,
    `Message-ID: ${messageId}`,
    'MIME-Version: 1.0',
    'Content-Type: text/plain; charset=UTF-8',
    'Content-Transfer-Encoding: base64',
    '',
    ...(text.match(/.{1,76}/g) ?? []),
    '',
  ];
  // The finished mail is encoded a second time, now in the URL alphabet that Gmail's `raw` field
  // takes.
  return Buffer.from(lines.join('\r\n')).toString('base64url');
}

/**
 * A text as a header takes it. Whatever is long, not plain ASCII or looks encoded goes as encoded words, each
 * of whole characters and on a line.
 */
function headerText(text: string): string {
  // "Subject: " and 68 characters make a line of 77. A plain text containing `=?` is encoded as
  // well, or a mail program might try to decode it.
  if (/^[ -~]{1,68}$/.test(text) && !text.includes('=?')) return text;
  // The `u` flag counts whole code points, so an emoji isn't cut into halves that can't be
  // encoded. Nine of up to 4 bytes are 36 bytes, or 48 characters of base64, and 60 with the 12
  // around them, below the 75 that an encoded word may have. Readers drop the line break and space
  // between two such words.
  const words = text.match(/.{1,9}/gsu) ?? [];
  return words.map((word) => `=?UTF-8?B?${Buffer.from(word).toString('base64')}?=`).join('\r\n ');
}
