import { type JsonRecord, membersOf } from '#shared/checks.ts';
import { oneLine } from '#shared/text/one-line.ts';
import { type ExecutionFetchOptions, fetchExecutionResponse } from '../../execution/execution-fetch.ts';

export interface GoogleReply {
  readonly ok: boolean;
  readonly status: number;
  /** Empty when the body is no JSON record. */
  readonly data: JsonRecord;
  readonly text: string;
}

export interface GoogleRequest extends ExecutionFetchOptions {
  readonly token?: string;
  readonly query?: Readonly<Record<string, string | undefined>>;
  /** Either makes it a POST. */
  readonly json?: unknown;
  readonly form?: Readonly<Record<string, string>>;
}

/** One request to Google: a read, unless it says otherwise. Only a failure of the transport is thrown. */
export async function requestGoogle(address: string, request: GoogleRequest = {}): Promise<GoogleReply> {
  const { token, query = {}, json, form, ...options } = request;
  const url = new URL(address);
  for (const [name, value] of Object.entries(query)) if (value) url.searchParams.set(name, value);
  const type = form ? 'application/x-www-form-urlencoded' : 'application/json';
  const body = form ? String(new URLSearchParams(form)) : JSON.stringify(json);
  const headers = {
    ...(token && { authorization: `Bearer ${token}` }),
    ...(body && { 'content-type': type }),
  };
  const { response, text } = await fetchExecutionResponse(
    url.href,
    { method: body ? 'POST' : 'GET', headers, body },
    { effect: 'read', ...options },
  );
  return { ok: response.ok, status: response.status, data: jsonRecordOf(text), text };
}

export function jsonRecordOf(text: string): JsonRecord {
  try {
    return membersOf(JSON.parse(text));
  } catch {
    return {};
  }
}

/** Google's words after our own, as a sentence that others may follow. */
export function withGoogleWords(text: string, reply: Pick<GoogleReply, 'data'>): string {
  const said = googleFailureText(reply);
  return `${text}${said && `: ${said}`}`.replace(/[.!?]?$/, (end) => end || '.');
}

/** What Google says of a failure, in one line. */
export function googleFailureText({ data }: Pick<GoogleReply, 'data'>, longest = 240): string {
  return oneLine(membersOf(data.error).message || data.error_description, longest);
}
