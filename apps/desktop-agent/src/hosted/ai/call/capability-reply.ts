import type { CapabilityReply, UnreadSnapshots } from '#shared/ai/replies/capability-reply.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { isRecord, membersOf, type UnreadMembers } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { parseJson } from '#shared/parse-json.ts';
import { runtimeLog } from '../../../runtime/runtime-log.ts';
import { brokerError } from './broker-error.ts';
import { readOperationStream } from './operation-stream.ts';

export interface AnsweredCall {
  readonly capability: string;
  /** The service's own reference. */
  readonly requestId: string | null;
  readonly mayStream: boolean;
  readonly showEvents?: ((events: UnreadSnapshots) => void) | undefined;
}

/** The record that the service answered with, however it sent it. Fails when the service refused. */
export async function readCapabilityReply(
  response: Response,
  { capability, requestId, mayStream, showEvents }: AnsweredCall,
): Promise<UnreadMembers<CapabilityReply>> {
  const isStream = mayStream && response.ok && isEventStream(response);
  const payload = isStream
    ? await readOperationStream(response, capability, showEvents)
    : parseJson(await response.text());
  if (response.ok && isRecord(payload)) return payload;

  const about = { capability, status: response.status, requestId };
  if (response.ok) {
    logFailure('capability returned an invalid response', about);
    throw new Error(`${BRAND_NAME} AI broker returned an invalid response.`);
  }
  const refusal = brokerError(membersOf(payload), response);
  logFailure('capability request failed', { ...about, message: errorMessage(refusal) });
  throw refusal;
}

function isEventStream({ headers }: Response): boolean {
  return (headers.get('content-type') ?? '').includes('text/event-stream');
}

function logFailure(text: string, details: object): void {
  runtimeLog.error(`${BRAND_NAME} AI broker`, text, details);
}
