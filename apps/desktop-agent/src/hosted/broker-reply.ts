import { isFilledText, isRecord, type JsonRecord, membersOf, textOf, withoutAbsent } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';

/** A reply of the account service. One that is no JSON object has no members. */
export interface BrokerReply<Body = JsonRecord> {
  readonly status: number;
  /** The service did what it was asked. */
  readonly ok: boolean;
  readonly isJson: boolean;
  readonly body: Body;
  /** How long to wait, where the service says so. */
  readonly retryAfterSeconds?: number;
}

export async function readBrokerReply(response: Response): Promise<BrokerReply> {
  const json = parseJson(await response.text());
  const body = membersOf(json);
  return {
    status: response.status,
    ok: response.ok && body.ok === true,
    isJson: json !== undefined,
    body,
    retryAfterSeconds: retryAfterSeconds(body, response.headers),
  };
}

/**
 * After how many seconds to try again: from the error, the reply or its header, whichever says it first. A header may
 * also hold a date, which says nothing here.
 */
export function retryAfterSeconds(body: JsonRecord, headers: Headers): number | undefined {
  const inError = membersOf(body.error).retryAfterSeconds;
  return Number(inError || body.retryAfterSeconds || headers.get('retry-after')) || undefined;
}

/** What the service says of a failure. It names one by a text or by a record that holds one. */
export function brokerErrorMessage(error: unknown, fallback: string): string {
  const { message, error: inner, detail } = membersOf(error);
  const text = [error, message, inner, detail].find((candidate) => isFilledText(candidate));
  return text === undefined ? fallback : textOf(text).trim();
}

export interface BrokerReplyError extends Error {
  readonly status: number;
  readonly code?: string;
  readonly retryAfterSeconds?: number;
}

/** Carries the status and the code, for those who answer with them or tell failures apart. */
export function brokerReplyError(
  { status, body, retryAfterSeconds }: BrokerReply,
  fallback: string,
): BrokerReplyError {
  const error = new Error(brokerErrorMessage(body.error, fallback));
  return Object.assign(error, withoutAbsent({ status, code: brokerErrorCode(body), retryAfterSeconds }));
}

/** The code of a failed reply; undefined when it has none. */
export function brokerErrorCode({ code, errorCode, error }: JsonRecord): string | undefined {
  const own = code ?? errorCode ?? (isRecord(error) ? error.code : undefined);
  return textOf(own) || undefined;
}
