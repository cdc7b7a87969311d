import { isFilledText } from '#shared/checks.ts';
import type { Broker } from '../../broker-config.ts';
import { brokerNotConfigured, type RequestCapability } from '../call/capability-call.ts';

export interface Recording {
  /** Bytes, or what JSON made of them, or base64 with or without the head of a data address. */
  readonly audio: unknown;
  readonly mimeType?: string;
}

export type TranscribeVoice = (recording: Recording) => Promise<string>;

const LONGEST_RECORDING = 12 * 1024 * 1024;

export function createTranscribeVoice(
  getAIClient: () => Broker | null,
  requestCapability: RequestCapability,
): TranscribeVoice {
  return async ({ audio, mimeType = 'audio/webm' }) => {
    const broker = getAIClient();
    if (!broker) throw brokerNotConfigured();
    const bytes = bytesOf(audio);
    if (!bytes.length) throw new Error('No voice recording was received.');
    if (bytes.length > LONGEST_RECORDING) throw new Error('Voice recording is too large.');

    const form = new FormData();
    form.set('schemaVersion', '1');
    form.set('file', new File([bytes], `orvan-voice.${extensionOf(mimeType)}`, { type: mimeType }));
    const { transcript } = await requestCapability(broker, 'voice.transcription', {
      headers: { 'x-orvanta-result-contract': '1' },
      body: form,
    });
    if (!isFilledText(transcript)) throw new Error('Voice transcript response is invalid.');
    return transcript;
  };
}

function bytesOf(audio: unknown): Uint8Array<ArrayBuffer> {
  if (ArrayBuffer.isView(audio)) {
    return new Uint8Array(new Uint8Array(audio.buffer, audio.byteOffset, audio.byteLength));
  }
  if (audio instanceof ArrayBuffer) return new Uint8Array(audio);
  if (typeof audio === 'object' && audio !== null) {
    const indexed = Object.entries(audio).filter(([key]) => /^\d+$/.test(key));
    return Uint8Array.from(indexed, ([, byte]) => Number(byte));
  }
  const text = String(audio ?? '').trim();
  return new Uint8Array(Buffer.from(text.replace(/^data:[^,]*;base64,/i, ''), 'base64'));
}

function extensionOf(mimeType: string): string {
  return ['mp4', 'ogg'].find((type) => mimeType.includes(type))?.replace('mp4', 'm4a') ?? 'webm';
}
