/** A recording on its way to be transcribed, with the recording's own bytes. */
export type VoiceUpload = {
  readonly audio: Uint8Array;
  readonly seconds: number;
  readonly meetingId: string;
  readonly mimeType: string;
};

/**
 * A request body as the bridge can carry it. Form data is only ever used to upload a recording; everything else
 * passes as it is. Self-contained, because the host also sends it into pages as source text.
 */
export async function serializeBridgeBody(body: unknown): Promise<unknown> {
  if (!(body instanceof FormData)) return body;
  const audio = body.get('audio');
  const file = audio instanceof Blob ? audio : undefined;
  return {
    audio: file ? new Uint8Array(await file.arrayBuffer()) : new Uint8Array(),
    seconds: Number(body.get('seconds')) || 0,
    meetingId: String(body.get('meetingId') ?? ''),
    mimeType: file?.type || 'audio/webm',
  } satisfies VoiceUpload;
}
