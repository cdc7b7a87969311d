/*
 * Sends a recording to the voice service and gives back its text, or throws with the words of the
 * service where it gave any. The recording goes as a form together with its length in seconds,
 * which the caller tells or, failing that, decoding finds out. The answer is read as text first
 * and parsed after, so a reply that is no JSON can still be quoted.
 */
import { BRAND_NAME } from '#shared/brand-config.ts';
import { isRecord, membersOf, textOf } from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import { AUTO_BROWSE_TRACE_HEADER } from '#shared/voice/auto-browse.ts';
import type {
  Transcription,
  TranscriptionOptions,
  TranscriptionRequest,
} from '../../contracts/voice/voice-capture.ts';

export async function transcribe(
  recording: Blob | null | undefined,
  request: TranscriptionRequest | undefined,
  { traceId, seconds, signal }: TranscriptionOptions = {},
): Promise<Transcription> {
  if (!recording?.size) throw new Error('The recording was too short. Speak for a moment, then try again.');
  if (!request) throw new Error('Voice transcription is unavailable.');
  const response = await request('/api/voice/transcribe', {
    method: 'POST',
    body: await transcriptionFormData(recording, seconds),
    ...(traceId && { headers: { [AUTO_BROWSE_TRACE_HEADER]: traceId } }),
    ...(signal && { signal }),
  });
  const reply = readReply(await response.text(), response.status);
  const text = textOf(reply.text).trim();
  // Blank text counts as a failure even when the service says ok. The code goes along with the
  // error, for the turn recorder tells silence from other failures by it.
  if (response.ok && reply.ok && text) return Object.freeze({ ...reply, text });
  throw codedError(textOf(reply.code), textOf(reply.error) || `${BRAND_NAME} could not hear a request.`);
}

function readReply(text: string, status: number) {
  try {
    const reply: unknown = JSON.parse(text || '{}');
    if (isRecord(reply)) return reply;
  } catch {
    // Something on the way answered in its own words.
    throw new Error(text.trim().slice(0, 240) || `Voice service returned HTTP ${status}.`);
  }
  return membersOf(null);
}

export async function transcriptionFormData(recording: Blob, seconds?: number): Promise<FormData> {
  const form = new FormData();
  form.set('audio', recording, `orvan-voice.${extensionOf(recording.type)}`);
  const told = Number(seconds);
  // A missing length is NaN by now and leads to decoding; 0.4 is raised to 1.
  const length = Number.isFinite(told) && told > 0 ? Math.max(1, told) : await decodedSeconds(recording);
  if (length !== undefined) form.set('seconds', String(length));
  return form;
}

/**
 * How long a recording lasts. Undefined in a browser that decodes nothing. What it can't decode counts as one second.
 */
async function decodedSeconds(recording: Blob): Promise<number | undefined> {
  if (typeof AudioContext === 'undefined') return undefined;
  const context = new AudioContext();
  try {
    const { duration } = await context.decodeAudioData(await recording.arrayBuffer());
    return Number.isFinite(duration) && duration > 0 ? Math.max(1, duration) : 1;
  } catch {
    return 1;
  } finally {
    // Runs after either return; a failure to close must not replace the length found.
    context.close().catch(() => {});
  }
}

/**
 * An empty type ends up as webm too.
 */
function extensionOf(mimeType: string): string {
  if (mimeType.includes('ogg')) return 'ogg';
  return mimeType.includes('mp4') ? 'm4a' : 'webm';
}
