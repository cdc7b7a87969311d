import { randomBytes } from 'node:crypto';
import * as v from 'valibot';
import { type JsonRecord, membersOf, textOf, type Unread } from '#shared/checks.ts';
import type { TaskHistoryEntry } from '#shared/turns/history.ts';
import { type AgentTurnRequest, MUSIC_SERVICES, TURN_CONTINUATIONS } from '#shared/turns/request.ts';
import { withoutHandoffCredential } from '#shared/web/handoff-fragment.ts';
import { hasUserInfo, parseWebUrl } from '#shared/web/web-url.ts';
import type { BodyOf } from '../../runtime/body-readers.ts';
import { validateThreadId } from '../thread/thread-id.ts';

/** The request of a turn, parsed. What stays `unknown` is read by the limits of a policy or a catalog, in its stage. */
export interface TurnRequest extends v.InferOutput<typeof Members> {
  readonly threadId: string;
  readonly turnId: string;
  /** The body as it came, without its files: what a page sends to try again. */
  readonly retryRequest: JsonRecord;
}

/**
 * Parses the body of a turn. Only ids that are none make it fail: a member of the wrong kind counts as left out, or
 * is refused by its stage, so that the turn still ends with a result.
 */
export function parseTurnRequest(body: BodyOf<'POST /api/agent-turn'>): TurnRequest {
  const { attachments, ...retryRequest } = body;
  // So that every member is read, also one that was left out.
  const given = Object.fromEntries(
    Object.keys(Members.entries).map((name) => [name, (body as JsonRecord)[name]]),
  );
  return {
    threadId: validateThreadId(body.threadId),
    turnId: body.streamTurnId ? validateThreadId(body.streamTurnId) : randomBytes(16).toString('hex'),
    ...v.parse(Members, {
      ...given,
      displayMessage: body.displayMessage || body.message,
      launchContext: body.launchContext ?? body.plannerDetails,
    }),
    retryRequest,
  };
}

function readBy<Value>(read: (value: unknown) => Value) {
  return v.pipe(v.unknown(), v.transform(read));
}

function orNull<Schema extends v.GenericSchema>(schema: Schema) {
  return v.fallback(v.nullable(schema), null);
}

const trimmed = (value: unknown) => textOf(value).trim();
const text = readBy(trimmed);
const filledText = readBy((value) => (value ? textOf(value) : null));
const flag = readBy((value) => value === true);

const Members = v.object({
  message: text,
  /** The message as the conversation shows it. */
  displayMessage: text,
  withoutQuestion: flag,
  attachments: v.unknown(),
  privateSession: flag,
  entrySurface: filledText,
  continuation: orNull(v.picklist(TURN_CONTINUATIONS)),
  nativeWorkspace: orNull(v.pipe(v.string(), v.maxLength(4096))),
  connectionSelection: v.pipe(
    readBy(membersOf),
    v.object({
      connectionId: orNull(
        v.pipe(
          v.string(),
          v.transform((id) => id.slice(0, 80)),
        ),
      ),
      hosting: orNull(v.literal('wordpress_com')),
      status: orNull(v.picklist(['draft', 'publish'])),
    }),
  ),
  providerRouteChoice: orNull(v.literal('browser')),

  activeBrowserUrl: readBy((url) => withoutHandoffCredential(trimmed(url)) || null),
  /** The tab that the turn names. */
  activeBrowserPageId: readBy((id) => trimmed(id) || null),
  activePageContext: flag,
  sourceWebsiteUrl: readBy((value) => {
    const url = parseWebUrl(value);
    return url && !hasUserInfo(url) ? url.href : null;
  }),
  applicationFill: flag,
  screenContext: v.unknown(),

  goalEffect: orNull(v.literal('read')),
  launchContext: v.unknown(),
  personalAgentId: filledText,
  personalAgentRevision: readBy(Number),
  personalAgentDraftId: filledText,
  launchedId: filledText,
  preferredMusicService: orNull(v.picklist(MUSIC_SERVICES)),
  responseMode: v.fallback(v.picklist(['voice', 'display']), 'display'),

  todoId: text,

  messages: orNull(v.array(v.unknown())),
  /** The task as the page knows it. */
  taskHistory: readBy((entry) => membersOf(entry as Unread<TaskHistoryEntry>)),
} satisfies { [Name in keyof Omit<Required<AgentTurnRequest>, ReadBefore>]: v.GenericSchema });

/** Members that `parseTurnRequest` reads itself. */
type ReadBefore = 'threadId' | 'streamTurnId' | 'plannerDetails';
