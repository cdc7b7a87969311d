// The instruction may be spoken. Audio leaves the device as text does, so it needs what a request needs.
import { isNumberWithin, matches } from '#shared/checks.ts';
import { record, text } from '#shared/shapes.ts';
import type { DictationRefusal, PanelRecordingMessage, WritingPanelRequests } from '#shared/writing/panel.ts';
import type { InputGate } from '../contract.ts';
import type { WritingPolicy } from '../policy/writing-policy.ts';
import { senderOf, type WritingPanelSession } from './session.ts';

const DICTATION_WINDOW_MS = 120_000;
const MAX_DICTATION_SECONDS = 90;
const MAX_DICTATION_CHARS = 4000;
const MAX_DICTATION_BYTES = 3 * 1024 * 1024;
/** The longest recording as text, which is a third longer. */
export const MAX_DICTATION_BASE64 = 4 * Math.ceil(MAX_DICTATION_BYTES / 3);

const isRecording = record({
  id: text(),
  audio: (value) => text(MAX_DICTATION_BASE64)(value) && matches(value, /^[A-Za-z0-9+/]+={0,2}$/),
  mimeType: (value) => matches(value, /^audio\/(?:webm|ogg|mp4)(?:;[\w=.\- ]{0,60})?$/),
  seconds: (value) => isNumberWithin(value, Number.MIN_VALUE, MAX_DICTATION_SECONDS),
});

export interface Transcript {
  /** Of the runtime's answer. */
  readonly status?: number | undefined;
  readonly ok: boolean;
  readonly text: string;
}

/** Has a recording written down. Null when the runtime gave no answer. */
export type Transcribe = (
  recording: Pick<PanelRecordingMessage, 'audio' | 'mimeType' | 'seconds'>,
) => Promise<Transcript | null>;

type Started = ReturnType<WritingPanelRequests['dictateStart']>;
type Finished = ReturnType<WritingPanelRequests['dictateFinish']>;

export function createPanelDictation(parts: {
  readonly transcribe: Transcribe;
  readonly policy: Pick<WritingPolicy, 'stillCurrent'>;
  readonly inputGate: Pick<InputGate, 'consume'>;
  readonly panelViewId: () => number | undefined;
  readonly isCurrent: (session: WritingPanelSession) => boolean;
  readonly nextId: () => string;
  readonly now: () => number;
}) {
  const { transcribe, policy, inputGate, isCurrent, nextId, now } = parts;
  const isOpen = ({ recording }: WritingPanelSession) => recording !== undefined && now() < recording.expires;
  const holds = (session: WritingPanelSession) => policy.stillCurrent(session.opened, senderOf(session));

  function start(session: WritingPanelSession): Started {
    if (session.running) return refuse('busy');
    const viewId = parts.panelViewId();
    if (viewId === undefined || !inputGate.consume(viewId)) return refuse('no_user_action');
    const { opened } = session;
    const isOffered = opened.allowed && opened.aiWrite === 'available' && !session.private;
    if (!isOffered || !holds(session)) return refuse('denied');
    const id = nextId();
    session.recording = { id, expires: now() + DICTATION_WINDOW_MS };
    return { ok: true, id };
  }

  async function finish(session: WritingPanelSession, message: PanelRecordingMessage): Promise<Finished> {
    if (!isOpen(session) || message?.id !== session.recording?.id) return refuse('not_started');
    // One recording for a press, whatever comes of it.
    session.recording = undefined;
    if (!isRecording(message)) return refuse('invalid');
    if (!holds(session)) return refuse('context_changed');
    const { audio, mimeType, seconds } = message;
    const [plainType = mimeType] = mimeType.split(';');
    const answer = await transcribe({ audio, mimeType: plainType, seconds }).catch(() => null);
    if (!isCurrent(session) || !holds(session)) return refuse('gone');
    return answer ? heard(answer) : refuse('unavailable');
  }

  return Object.freeze({
    start,
    finish,
    cancel(session: WritingPanelSession, id: unknown): void {
      if (id === session.recording?.id) session.recording = undefined;
    },
    isOpen,
  });
}

function heard({ status, ok, text }: Transcript): Finished {
  const spoken = text.trim();
  if (status === 200 && ok && spoken) {
    return spoken.length <= MAX_DICTATION_CHARS ? { ok: true, text: spoken } : refuse('too_long');
  }
  if (status === 402) return refuse('quota');
  return refuse(status === 401 || status === 403 ? 'sign_in_required' : 'failed');
}

const refuse = (reason: DictationRefusal) => ({ ok: false, reason }) as const;
