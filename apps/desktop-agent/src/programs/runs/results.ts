// What the user is told of a run: what it proposes, what it found, or how far its writes came.
import { BRAND_NAME } from '#shared/brand-config.ts';
import { isFilledText, membersOf, textOf } from '#shared/checks.ts';
import type { GooglePermission } from '#shared/integrations/google.ts';
import type { DynamicApiPlan, WriteRecord } from '#shared/programs/contract.ts';
import { googleWorkspaceAccessRequest } from '../../integrations/contract.ts';
import { recipientsOf, shownArguments } from '../../turns/approvals/shown-arguments.ts';
import { shortDigest } from '../../turns/permissions/permission-key.ts';
import type { ProviderDefinition, ProviderSession } from '../requests/providers.ts';
import { sentBody } from './mails-at-stake.ts';
import { nameOfItem } from './name-of-item.ts';
import { readableMail } from './readable-mail.ts';
import type { AttemptedWrite } from './request-handler.ts';
import { PROGRAM_RESULT, type ProgramResult, type ProgramTools } from './types.ts';

const plural = (count: number, word: string) => (count === 1 ? word : `${word}s`);

export const isUnsubscription = ({ path }: WriteRecord) => path.endsWith(':oneClickUnsubscribe');

/** Asks for just the permission that the program needs: with another one, a second sign-in would follow. */
export async function signInRequest(
  { google }: Pick<ProgramTools, 'google'>,
  { label }: ProviderDefinition,
  permission: GooglePermission,
): Promise<ProgramResult> {
  const { url } = await google().account.offerSignIn([permission], '');
  return googleWorkspaceAccessRequest(PROGRAM_RESULT.action, label, [permission], url);
}

export async function approvalRequest(
  plan: DynamicApiPlan,
  session: ProviderSession,
  writes: readonly WriteRecord[],
  read: readonly unknown[],
): Promise<ProgramResult> {
  const { id, label, domain } = session;
  const count = writes.length;
  const bodies = await Promise.all(
    writes.map((write, index) =>
      id === 'gmail' ? readableMail(sentBody(write, writes.slice(0, index), read)) : write.body,
    ),
  );
  const shown = bodies.map((body) => shownArguments(body));
  const senders = writes.every(isUnsubscription) && writes.map(describeUnsubscription).join('\n');
  return {
    ok: false,
    ...PROGRAM_RESULT,
    reason: 'permission_required',
    needsUserInput: true,
    permission: {
      action: PROGRAM_RESULT.action,
      risk: plan.risk === 'sensitive_state_change' ? plan.risk : 'state_change',
      domain,
      label: `Run ${count} reviewed ${label} ${plural(count, 'change')}`,
      scope: shortDigest(JSON.stringify({ code: plan.code, writes })),
    },
    subject: {
      what: `Make ${count} ${plural(count, 'change')} in ${label}`,
      where: plan.accountEmail ? `${label} of ${plan.accountEmail}` : domain,
      toWhom: recipientsOf(bodies),
    },
    dynamicApiPlan: {
      ...plan,
      approvedWrites: writes,
      approvedDomain: domain,
      approvedContent: shortDigest(JSON.stringify(bodies)),
    },
    approvalPreview: {
      provider: label,
      summary: senders ? `Review these ${count} one-click unsubscribe requests:\n${senders}` : plan.summary,
      ...(!senders && {
        fields: writes.flatMap((write, index) => {
          const item = nameOfItem(write, read);
          return [
            requestOf(write),
            ...(item ? [{ label: 'Item', value: item }] : []),
            ...(shown[index]?.fields ?? []),
          ];
        }),
      }),
      ...(shown.some(({ isWhole }) => !isWhole) && { isCut: true }),
      requests: writes.map(({ method, path, body }) => ({ method, path, body })),
    },
    message: senders
      ? `Review these ${count} promotional senders before sending one-click unsubscribe requests:\n\n${senders}\n\nNothing has been sent. Approve this exact batch to continue.`
      : `I prepared ${count} ${label} ${plural(count, 'change')}. Review and approve ${count === 1 ? 'it' : 'them'} before ${BRAND_NAME} updates the account.`,
  };
}

/** Says what a request changes. Its address tells what is changed or deleted. */
const requestOf = ({ method, path }: WriteRecord) => ({ label: 'Change', value: `${method} ${path}` });

/** Says what an unsubscription does. A sender chose these words, so none of them may count as Markdown. */
function describeUnsubscription({ body }: WriteRecord, place: number): string {
  const plain = (text: unknown) => textOf(text).replace(/[\\`*_{}[\]()#+.!|>~-]/g, '\\$&');
  const { sender, subject, destination } = membersOf(body);
  return `${place + 1}. ${plain(sender)} — ${subject ? plain(subject) : '(no subject)'} (${plain(destination)})`;
}

export function writeEvidence(write: AttemptedWrite) {
  const { method, path, status, body } = write;
  return { method, path, status, ...(isUnsubscription(write) && { sender: membersOf(body).sender }) };
}

export function partialProviderWriteFailure(
  { id, label }: ProviderSession,
  attempted: readonly AttemptedWrite[],
): ProgramResult {
  const completed = attempted.filter(({ outcome }) => outcome === 'completed');
  const rejected = attempted.filter(({ outcome }) => outcome === 'rejected');
  const outcomeUnknown = attempted.length > completed.length + rejected.length;
  const partial = rejected.length < attempted.length;
  const statuses = [...new Set(rejected.map(({ status }) => status))].join(', ');
  const sentences = [
    `${completed.length} approved ${label} ${completed.length === 1 ? 'change was' : 'changes were'} confirmed before the task stopped.`,
    statuses &&
      `The provider rejected ${rejected.length} ${plural(rejected.length, 'request')} (HTTP ${statuses}).`,
    outcomeUnknown && 'One or more additional requests may have reached the provider.',
    'Review the account result before retrying.',
  ];
  return {
    ok: false,
    ...PROGRAM_RESULT,
    provider: id,
    partial,
    outcomeUnknown,
    reason: partial ? 'partial_provider_write' : 'provider_write_rejected',
    completedCount: completed.length,
    attemptedCount: attempted.length,
    output: {
      completed: completed.map(writeEvidence),
      rejected: rejected.map(({ method, status }) => ({ method, status })),
    },
    message: sentences.filter(Boolean).join(' '),
  };
}

function numbersOf(result: unknown, ...except: string[]): [string, number][] {
  const members = typeof result === 'object' && result !== null ? Object.entries(result) : [];
  return members.filter(([name, value]) => Number.isFinite(value) && !except.includes(name));
}

export function hasQuantitativeOutcome(result: unknown): boolean {
  return Number.isFinite(result) || numbersOf(result, 'ok', 'status').length > 0;
}

/**
 * What a program's result says. Where the goal asks for a number, those that the program's own words leave
 * out are added.
 */
export function resultMessage(result: unknown, fallback: string, isNumeric: boolean): string {
  const { message, summary } = membersOf(result);
  const said = [result, message, summary].find((text) => isFilledText(text))?.trim();
  if (!said) {
    const json = JSON.stringify(result ?? {});
    return json === '{}' ? fallback || 'The connected API task completed.' : json.slice(0, 4000);
  }
  const written: string[] = said.replace(/(?<=\d),(?=\d{3})/g, '').match(/\d+(\.\d+)?/g) ?? [];
  const parts = numbersOf(
    isNumeric && result,
    'ok',
    'message',
    'summary',
    'needsUserInput',
    'noChangesNeeded',
    'error',
  )
    .filter(([, value]) => !written.some((number) => Number(number) === Math.abs(value)))
    .slice(0, 10)
    .map(([name, value]) => `${readable(name)}: ${value}.`);
  return [said, ...parts].join(' ');
}

function readable(name: string): string {
  const words =
    name
      .replace(/([a-z\d])([A-Z])/g, '$1 $2')
      .replace(/[_-]+/g, ' ')
      .trim() || 'Result';
  return words.charAt(0).toUpperCase() + words.slice(1);
}
