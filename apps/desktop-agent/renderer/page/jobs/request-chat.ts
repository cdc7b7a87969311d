// One turn of the job search's conversation. What goes wrong on the way never loses what the user has answered.
import { isRecord, type JsonRecord, membersOf, textOf } from '#shared/checks.ts';
import type { JobSearchChatReply, JobSearchChatRequest } from '#shared/jobs/job-search.ts';
import type { ResumeInputGlobal } from '../../contracts/jobs/contract.ts';

/** How the agent signs what it says. */
export const AGENT_NAME = 'Job Search Agent';
const JOB_SEARCH_CHAT_TIMEOUT_MS = 90_000;

const STREAM_TYPE = 'application/x-ndjson';
const KEPT = 'Your answers are preserved';
const TOO_OLD = `This running app does not support Job Search chat yet. Restart the local app to load the update, then try again. ${KEPT}.`;
const INTERRUPTED = `The connection to Job Search was interrupted. ${KEPT}; try again.`;
const NOT_FINISHED = `Job Search could not finish this search. ${KEPT}; try again.`;
const UNREADABLE = `Job Search returned an unreadable response. ${KEPT}; try again.`;
const INCOMPLETE = `Job Search returned an incomplete response. ${KEPT}; try again.`;
const TOO_LONG = `Job Search took too long to respond. ${KEPT}; try again in a moment.`;
const NOT_REACHED = `Could not reach Job Search. Check that the local app is running, then try again. ${KEPT}.`;

/** Carries what the user is told. */
class ChatFailure extends Error {}

export const requestChat: ResumeInputGlobal['requestChat'] = async (
  request,
  given = {},
  onProgress = () => {},
  signal = undefined,
) => {
  const body = given.choice === 'retry' ? (given.state?.retryRequest ?? {}) : given;
  try {
    const waiting = request('/api/job-search/chat', {
      method: 'POST',
      headers: { 'content-type': 'application/json', accept: STREAM_TYPE },
      body,
      signal,
    });
    const response = await withinTimeLimit(waiting);
    const { ok, status, headers } = response;
    if (!ok) {
      const refused = `Job Search could not complete the request (HTTP ${status}). ${KEPT}; try again.`;
      throw new ChatFailure(status === 404 || status === 405 ? TOO_OLD : refused);
    }
    const isStream = headers.get('content-type')?.includes(STREAM_TYPE) && response.body;
    const reply = isStream
      ? await readStream(response.body, onProgress, signal)
      : await response.json().catch(() => {
          throw new ChatFailure(UNREADABLE);
        });
    if (!isRecord(membersOf(membersOf(reply).execution).jobSearchState)) throw new ChatFailure(INCOMPLETE);
    return reply as JobSearchChatReply;
  } catch (error) {
    return blockedReply(body, error instanceof ChatFailure ? error.message : NOT_REACHED);
  }
};

async function withinTimeLimit<Response>(waiting: Promise<Response>): Promise<Response> {
  const { promise: late, reject } = Promise.withResolvers<never>();
  const timer = setTimeout(() => reject(new ChatFailure(TOO_LONG)), JOB_SEARCH_CHAT_TIMEOUT_MS);
  try {
    return await Promise.race([waiting, late]);
  } finally {
    clearTimeout(timer);
  }
}

/** The result of the stream's last record. Aborting ends the wait, although the search itself runs on. */
async function readStream(
  stream: ReadableStream<Uint8Array>,
  onProgress: (text: string) => void,
  signal: AbortSignal | undefined,
): Promise<unknown> {
  const reader = stream.getReader();
  const leave = () => void reader.cancel().catch(() => {});
  signal?.addEventListener('abort', leave, { once: true });
  if (signal?.aborted) leave();
  const tell = progressTeller(onProgress);
  const decoder = new TextDecoder();
  let pending = '';
  try {
    for (;;) {
      const { done, value } = await reader.read().catch(() => {
        throw new ChatFailure(INTERRUPTED);
      });
      pending += done ? decoder.decode() : decoder.decode(value, { stream: true });
      const lines = pending.split('\n');
      pending = done ? '' : (lines.pop() ?? '');
      for (const { type, result, progress } of lines.filter((line) => line.trim()).map(readLine)) {
        if (type === 'result') return result;
        if (type === 'error') throw new ChatFailure(NOT_FINISHED);
        if (type === 'progress' && isRecord(progress)) tell(progress);
      }
      if (done) return undefined;
    }
  } finally {
    signal?.removeEventListener('abort', leave);
    leave();
  }
}

function readLine(line: string): JsonRecord {
  try {
    return membersOf(JSON.parse(line));
  } catch {
    throw new ChatFailure(UNREADABLE);
  }
}

const SOURCE_STATES: Readonly<Record<string, (source: string) => string>> = {
  searching: (source) => `- Searching ${source}…`,
  completed: (source) => `- ${source}: search complete`,
};

function progressTeller(onProgress: (text: string) => void): (progress: JsonRecord) => void {
  const sources = new Map<string, string>();
  const textFor = ({ phase, source, status, checked, total }: JsonRecord): string => {
    if (phase === 'profile') return 'Reviewing your saved background…';
    if (phase === 'verification') return `Checking application pages: ${checked} of ${total}…`;
    if (phase === 'ranking') return 'Ranking your verified matches…';
    const name = textOf(source);
    const line = SOURCE_STATES[textOf(status)] ?? (() => `- ${name}: unavailable`);
    if (phase === 'source') sources.set(name, line(name));
    return [...sources.values()].join('\n');
  };
  return (progress) => {
    const text = textFor(progress);
    try {
      onProgress(text);
    } catch {
      // Whoever listens must not end the search.
    }
  };
}

/** Tells that a request could not be carried out, and offers to send it again. */
function blockedReply(request: JobSearchChatRequest, message: string): JobSearchChatReply {
  const { inputs = {}, presentation } = request.state ?? {};
  const again = { id: 'retry', label: 'Try again' } as const;
  return {
    ok: false,
    status: 'blocked',
    assistantMessage: message,
    execution: {
      action: 'job_search_chat',
      agentName: AGENT_NAME,
      presentation: 'conversation',
      jobSearchState: {
        stage: 'retry',
        inputs,
        presentation: { ...presentation, choices: [again] } as NonNullable<typeof presentation>,
        retryRequest: request,
      },
    },
  };
}
