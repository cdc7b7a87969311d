import type { ApiProgressPayload, BridgeEventMessage, BridgeReply } from '#shared/bridge/protocol.ts';
import type { ApiDispatchResult } from '#shared/processes/api-dispatch.ts';
import type {
  VOICE_OVERLAY_EVENTS,
  VOICE_OVERLAY_REQUESTS,
  VoiceOverlayHost,
} from '#shared/voice/overlay.ts';
import type { PageConnection } from '#shell/types/index.ts';

export interface OverlayChannels {
  readonly requests: typeof VOICE_OVERLAY_REQUESTS;
  readonly events: typeof VOICE_OVERLAY_EVENTS;
  readonly bridge: string;
  readonly pushes: string;
  readonly progressEvent: string;
  readonly proposalEvent: string;
  readonly version: number;
}

/** Runs in the voice overlay's page as source text: self-contained. */
export function publishVoiceOverlayHost(
  connection: PageConnection,
  { requests, events, bridge, pushes, progressEvent, proposalEvent, version }: OverlayChannels,
): void {
  type OnProgress = (progress: unknown) => void;
  const progressCallbacks = new Map<string, OnProgress>();
  let calls = 0;
  const request = <Answer>(channel: string, ...args: unknown[]) =>
    connection.request(channel, ...args) as Promise<Answer>;
  const text = (value: unknown) => String(value ?? '');

  const host: VoiceOverlayHost = {
    setExpanded: (expanded, options) =>
      request(requests.setExpanded, Boolean(expanded), {
        preserveShortcut: Boolean(options?.preserveShortcut),
      }),
    setLayout: (layout) => request(requests.setLayout, layout === 'result' ? 'result' : 'ready'),
    openTask: (taskId) => request(requests.openTask, text(taskId)),
    insertText: (dictated) => request(requests.insertText, text(dictated)),
    submitText: () => request(requests.submitText),
    captureScreen: () => request(requests.captureScreen),
    openScreenSettings: () => request(requests.openScreenSettings),
    openMicrophoneSettings: () => request(requests.openMicrophoneSettings),
    duckMediaPlayback: (token) => request(requests.duckMediaPlayback, text(token)),
    restoreMediaPlayback: (token) => request(requests.restoreMediaPlayback, text(token)),
    finishShortcut: (options) => request(requests.finishShortcut, { hide: options?.hide !== false }),
    reportDiagnostic: (event, details) =>
      request(requests.reportDiagnostic, {
        event: text(event) || 'unknown',
        details: typeof details === 'object' && details !== null ? details : {},
      }),
    onState: (listener) => connection.on(events.state, (state) => listener(state as never)),
    onShortcutDictation: (listener) =>
      connection.on(events.shortcut, (message) => {
        console.info(JSON.stringify(message));
        listener(message as never);
      }),
    onProposalChanged: (listener) =>
      connection.on(pushes, (message) => {
        const { event, payload } = message as BridgeEventMessage;
        if (event === proposalEvent) listener(payload as never);
      }),
  };

  connection.on(pushes, (message) => {
    const { event, payload } = message as BridgeEventMessage<ApiProgressPayload>;
    if (event === progressEvent) progressCallbacks.get(payload.id)?.(payload.progress);
  });

  async function call(
    resource = '/',
    options: RequestInit = {},
    onProgress?: OnProgress,
  ): Promise<ApiDispatchResult> {
    const headers = Object.fromEntries(new Headers(options.headers));
    const id = `${Date.now().toString(36)}-voice-${++calls}`;
    if (onProgress) progressCallbacks.set(id, onProgress);
    const reply = await request<BridgeReply<ApiDispatchResult> | undefined>(bridge, {
      id,
      version,
      kind: 'call',
      namespace: 'api',
      method: `${(options.method ?? 'GET').toUpperCase()} ${resource}`,
      args: [{ headers, body: parsed(options.body, headers['content-type']) }],
    }).finally(() => progressCallbacks.delete(id));
    if (!reply?.ok) throw new Error(reply?.error || 'API bridge call failed.');
    return reply.result;
  }

  function parsed(body: unknown, type = ''): unknown {
    if (typeof body !== 'string' || !type.includes('application/json')) return body ?? undefined;
    try {
      return JSON.parse(body);
    } catch {
      return body;
    }
  }

  const objects = { orvanVoiceOverlay: host, __orvanApiBridge: { call } };
  for (const [name, value] of Object.entries(objects))
    Object.defineProperty(globalThis, name, { value: Object.freeze(value), enumerable: true });
}
