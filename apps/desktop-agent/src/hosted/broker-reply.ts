import { isFilledText, isRecord, type JsonRecord, membersOf, textOf, withoutAbsent } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';

/** A reply of the account service. One that is no JSON object has no members. */
export interface BrokerReply {
  readonly status: number;
  /** The service did what it was asked. */
  readonly ok: boolean;
  readonly isJson: boolean;
  readonly body: JsonRecord;
}

export async function readBrokerReply(response: Response): Promise<BrokerReply> {
  const json = parseJson(await response.text());
  const body = membersOf(json);
  return { status: response.status, ok: response.ok && body.ok === true, isJson: json !== undefined, body };
}

/** The service names a failure by a text or by a record that holds one. */
export function brokerErrorMessage(error: unknown, fallback: string): string {
  const { message, error: inner, detail } = membersOf(error);
  const text = [error, message, inner, detail].find((candidate) => isFilledText(candidate));
  return text === undefined ? fallback : textOf(text).trim();
}

/** Carries the status and the code, for those who answer with them or tell failures apart. */
export function brokerReplyError({ status, body }: BrokerReply, fallback: string): Error {
  const error = new Error(brokerErrorMessage(body.error, fallback));
  return Object.assign(error, withoutAbsent({ status, code: brokerErrorCode(body) }));
}

/** Undefined when the reply has none. */
export function brokerErrorCode({ code, errorCode, error }: JsonRecord): string | undefined {
  const own = code ?? errorCode ?? (isRecord(error) ? error.code : undefined);
  return textOf(own) || undefined;
}
