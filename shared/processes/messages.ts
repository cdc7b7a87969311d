import type { BrowserExecutionMessage } from '../browser/contract.ts';
import type { PersonalData } from '../damaged-data.ts';
import type { ConversationChange } from '../turns/history.ts';
import type { ProposalChange } from '../turns/proposal.ts';
import type { BrowsingInsightSummary } from '../usage/browsing-insights.ts';
import type { ApiDispatchResult } from './api-dispatch.ts';
import type { CredentialAnswer, CredentialOperation } from './credentials.ts';

/**
 * Everything that host and runtime say to each other over the child's message channel. The channel carries
 * structured values, so bytes stay bytes. A request has a `requestId` of the asker's choice, which the answer
 * repeats; a notice has neither. Both sides ignore types they don't know.
 */
export type HostToRuntimeMessage = HostRequest | HostNotice | AnswerOf<RuntimeRequests>;
export type RuntimeToHostMessage = RuntimeRequest | RuntimeNotice | AnswerOf<HostRequests>;

/** Requests of the runtime, by type, with their fields, the type of the answer and its fields. */
export interface RuntimeRequests {
  'orvan-profile:activate': Exchange<
    { profileId: string },
    'orvan-profile:activate-result',
    Outcome<{ profileId: string }>
  >;
  'orvan-credentials:request': Exchange<
    /** `service` is checked by the host; `value` is the secret to write for "set", else null. */
    { operation: CredentialOperation; service: string; value: unknown; profileId: string | null },
    'orvan-credentials:result',
    CredentialAnswer
  >;
  'orvan-browser:set-hosted-session': Exchange<
    /** `expiresIn` in seconds. */
    { url: string; token: string; expiresIn: number },
    'orvan-browser:set-hosted-session-result',
    Outcome<object>
  >;
  'orvan-default-browser:read-status': Exchange<
    object,
    'orvan-default-browser:status-result',
    { status: DefaultBrowserStatus }
  >;
  'orvan-network:status': Exchange<object, 'orvan-network:status-result', { online: boolean }>;
  'orvan-browsing-activity:summary': Exchange<
    { range: string },
    'orvan-browsing-activity:summary-result',
    Outcome<{ enabled: boolean; summary: BrowsingInsightSummary }>
  >;
  'orvan-browser:get-google-session-cookies': Exchange<
    object,
    'orvan-browser:google-session-cookies-result',
    | { cookies: readonly { domain: string; name: string }[]; error?: undefined }
    | { cookies?: undefined; error: string }
  >;
  'orvan-browser:create-page': Exchange<
    { incognito: boolean },
    'orvan-browser:create-page-result',
    /** `marker` is the address by which the runtime finds the page over the debugging protocol. */
    { marker: string; error?: undefined } | { marker?: undefined; error: string }
  >;
  'orvan-browser:render-lease': Exchange<
    /** Only "acquire" is answered. A release names the same `requestId` as its acquire. */
    { operation: 'acquire'; targetId: string } | { operation: 'release'; token?: string },
    'orvan-browser:render-lease-result',
    { targetId: string; token: string | null }
  >;
  'orvan-browser:capture-viewport': Exchange<
    { targetId: string; format: 'png' | 'jpeg' },
    'orvan-browser:capture-viewport-result',
    { targetId: string } & ViewportCapture
  >;
  'orvan-browser:resolve-page-target': Exchange<
    { pageId: string; targetIds: readonly string[] },
    'orvan-browser:resolve-page-target-result',
    /** `crashed`: nobody can work in the page before it is loaded anew. */
    { available: boolean; crashed: boolean; loading: boolean; targetId: string | null }
  >;
  'orvan-browser:open-tabs': Exchange<
    object,
    'orvan-browser:open-tabs-result',
    /** Those that the person sees in their window, in the order of the strip. */
    { tabs: readonly OpenTabFact[] }
  >;
  'orvan-browser:devtools-context': Exchange<
    { targetId: string; url: string },
    'orvan-browser:devtools-context-result',
    { context: DevToolsContext | null }
  >;
  'orvan-browser:is-filled-in': Exchange<
    { targetId: string },
    'orvan-browser:is-filled-in-result',
    { isFilledIn: boolean }
  >;
  'orvan-browser:is-choosing': Exchange<
    { targetId: string },
    'orvan-browser:is-choosing-result',
    /** The person has a list open over the page that closes when somebody else does something there. */
    { isChoosing: boolean }
  >;
  'orvan-browser:task-page': Exchange<
    { taskId: string },
    'orvan-browser:task-page-result',
    /** The page that was opened for the task. Null when it has none, or works in a tab of the person's. */
    { targetId: string | null }
  >;
  'orvan-safari-import:request': Exchange<
    { action: 'status' | 'read'; profileRoot: string; includeOpenTabs: boolean; limit?: number },
    'orvan-safari-import:result',
    { result: unknown }
  >;
}

/** What the planner is told of a tab. */
export interface OpenTabFact {
  readonly title: string;
  readonly url: string;
  readonly active: boolean;
  /** Which one it is in the strip, from 1 on. The planner hears of the active one first. */
  readonly place?: number;
}

/** Requests of the host. Progress of a dispatched call comes as notices before its answer. */
export interface HostRequests {
  'orvan-api:dispatch': Exchange<
    { method: string; url: string; headers: Readonly<Record<string, string>>; body?: unknown },
    'orvan-api:dispatch-result',
    ApiDispatchResult
  >;
}

export type HostNotice =
  | { readonly type: 'orvan-api:cancel'; readonly requestId: string }
  /** The user asks to try a recoverable start again. */
  | { readonly type: 'orvan-runtime:retry' }
  /** The UI has finished loading its scripts. */
  | { readonly type: 'orvan-runtime:renderer-ready' }
  /** Answered by a `RuntimeResourceSample`, matched by process id. */
  | { readonly type: 'orvan-runtime:resource-sample' };

export type RuntimeNotice =
  | { readonly type: 'orvan-api:progress'; readonly requestId: string; readonly progress: unknown }
  | { readonly type: 'orvan-runtime:startup-stage'; readonly stage: string }
  /** The runtime had to set a file of the person's aside. */
  | { readonly type: 'orvan-runtime:data-damaged'; readonly data: PersonalData }
  /** A step was put before the person, or decided. */
  | { readonly type: 'orvan-turns:proposal-changed'; readonly proposal: ProposalChange }
  | { readonly type: 'orvan-turns:conversation-changed'; readonly change: ConversationChange }
  | { readonly type: 'orvan-home:todos-changed' }
  | { readonly type: 'orvan-workflows:changed' }
  /** The hosted service can be used for the first time in this run, and its configuration is there. */
  | { readonly type: 'orvan-runtime:service-connected' }
  /** An app no longer takes the access that it had given. */
  | { readonly type: 'orvan-runtime:connections-changed' }
  /** We have written to the person's calendar. */
  | { readonly type: 'orvan-calendar:changed' }
  | RuntimeResourceSample
  | RuntimeOperationFailure
  | BrowserExecutionNotice
  | { readonly type: 'orvan-browser:show-provider-login'; readonly url: string }
  | { readonly type: 'orvan-browser:close-provider-login' };

export interface RuntimeResourceSample {
  readonly type: 'orvan-runtime:resource-result';
  readonly pid: number;
  readonly rssBytes: number;
  readonly heapUsedBytes: number;
  readonly heapTotalBytes: number;
  readonly externalBytes: number;
  readonly arrayBuffersBytes: number;
  readonly cpuUserMicros: number;
  readonly cpuSystemMicros: number;
}

export interface RuntimeOperationFailure {
  readonly type: 'orvan-runtime:operation-failure';
  readonly kind: string;
  readonly operation: string;
  readonly stage: string;
  readonly origin: string;
  readonly reason: string;
  readonly code: string;
  readonly transportStage?: string;
  readonly httpStatus?: number;
}

/** Which page an execution is driving and how far it got, for the window that shows the page. */
export interface BrowserExecutionNotice extends Omit<BrowserExecutionMessage, 'id'> {
  readonly type: 'orvan-browser:show-execution';
  readonly targetId?: string;
}

export interface DefaultBrowserStatus {
  readonly ok: true;
  /** False when the system or an unpackaged build cannot be the default browser. */
  readonly available: boolean;
  /** Null when the host could not tell. */
  readonly isDefault: boolean | null;
  readonly message: string;
}

export type ViewportCapture =
  | { readonly status: 'ready'; readonly reason: null; readonly image: Uint8Array }
  | {
      readonly status: 'waiting';
      readonly reason: 'navigation_pending' | 'frame_pending';
      readonly image: null;
    }
  | { readonly status: 'unavailable'; readonly reason: 'target_unavailable'; readonly image: null };

/** Bounded and redacted by the host. */
export interface DevToolsContext {
  readonly console: readonly {
    readonly level: string;
    readonly text: string;
    readonly url: string;
    readonly line: number;
  }[];
  readonly network: readonly {
    readonly url: string;
    readonly method: string;
    readonly status: number;
    readonly type: string;
    readonly failed: boolean;
    readonly duration: number;
    readonly error: string;
  }[];
  /** Names of the parts that could not be read. */
  readonly unavailable: readonly string[];
}

export type RuntimeRequestType = keyof RuntimeRequests;
export type HostRequestType = keyof HostRequests;
export type RuntimeRequest<Type extends RuntimeRequestType = RuntimeRequestType> = RequestOf<
  RuntimeRequests,
  Type
>;
export type RuntimeRequestAnswer<Type extends RuntimeRequestType = RuntimeRequestType> = AnswerOf<
  RuntimeRequests,
  Type
>;
export type HostRequest<Type extends HostRequestType = HostRequestType> = RequestOf<HostRequests, Type>;

interface Exchange<Fields extends object, AnswerType extends string, Answer extends object> {
  readonly fields: Fields;
  readonly answerType: AnswerType;
  readonly answer: Answer;
}

type Outcome<Success extends object> = ({ ok: true } & Success) | { ok: false; error: string };

type RequestOf<Requests, Type extends keyof Requests = keyof Requests> = {
  [T in Type]: Requests[T] extends Exchange<infer Fields, string, object>
    ? { readonly type: T; readonly requestId: string } & Readonly<Fields>
    : never;
}[Type];

type AnswerOf<Requests, Type extends keyof Requests = keyof Requests> = {
  [T in Type]: Requests[T] extends Exchange<object, infer AnswerType, infer Answer>
    ? { readonly type: AnswerType; readonly requestId: string } & Readonly<Answer>
    : never;
}[Type];

/** The type of the answer to each of the runtime's requests. */
export const RUNTIME_REQUEST_ANSWERS = Object.freeze({
  'orvan-profile:activate': 'orvan-profile:activate-result',
  'orvan-credentials:request': 'orvan-credentials:result',
  'orvan-browser:set-hosted-session': 'orvan-browser:set-hosted-session-result',
  'orvan-default-browser:read-status': 'orvan-default-browser:status-result',
  'orvan-network:status': 'orvan-network:status-result',
  'orvan-browsing-activity:summary': 'orvan-browsing-activity:summary-result',
  'orvan-browser:get-google-session-cookies': 'orvan-browser:google-session-cookies-result',
  'orvan-browser:create-page': 'orvan-browser:create-page-result',
  'orvan-browser:render-lease': 'orvan-browser:render-lease-result',
  'orvan-browser:capture-viewport': 'orvan-browser:capture-viewport-result',
  'orvan-browser:resolve-page-target': 'orvan-browser:resolve-page-target-result',
  'orvan-browser:open-tabs': 'orvan-browser:open-tabs-result',
  'orvan-browser:devtools-context': 'orvan-browser:devtools-context-result',
  'orvan-browser:is-filled-in': 'orvan-browser:is-filled-in-result',
  'orvan-browser:is-choosing': 'orvan-browser:is-choosing-result',
  'orvan-browser:task-page': 'orvan-browser:task-page-result',
  'orvan-safari-import:request': 'orvan-safari-import:result',
} as const satisfies { [Type in RuntimeRequestType]: RuntimeRequests[Type]['answerType'] });

/** Who takes each notice of the runtime: an area of the host, or whoever waits for a call or for the start. */
export const RUNTIME_NOTICES = Object.freeze({
  'orvan-api:progress': 'caller',
  'orvan-runtime:startup-stage': 'caller',
  'orvan-runtime:data-damaged': 'listener',
  'orvan-turns:proposal-changed': 'listener',
  'orvan-turns:conversation-changed': 'listener',
  'orvan-home:todos-changed': 'listener',
  'orvan-workflows:changed': 'listener',
  'orvan-runtime:service-connected': 'listener',
  'orvan-runtime:connections-changed': 'listener',
  'orvan-calendar:changed': 'listener',
  'orvan-runtime:resource-result': 'listener',
  'orvan-runtime:operation-failure': 'listener',
  'orvan-browser:show-execution': 'listener',
  'orvan-browser:show-provider-login': 'listener',
  'orvan-browser:close-provider-login': 'listener',
} as const satisfies { [Type in RuntimeNotice['type']]: 'caller' | 'listener' });
