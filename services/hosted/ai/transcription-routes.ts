import type { TranscriptAnswer } from '#shared/ai/replies/capability-reply.ts';
import type { RequireAccess } from '../accounts/require-access.ts';
import type { Reply, Routes, ServiceRequest } from '../http/route.ts';
import type { AnswerOperation } from './operation.ts';
import { isFailure } from './operation-events.ts';
import { refuseOperation } from './refuse-operation.ts';

/** Takes recordings as a form and answers with what was said. */
export function transcriptionRoutes(requireAccess: RequireAccess, answer: AnswerOperation): Routes {
  return { 'POST /capabilities/voice.transcription': requireAccess(transcribe) };

  async function transcribe(request: ServiceRequest): Promise<Reply> {
    const form = await readForm(request);
    const file = form?.get('file');
    if (form?.get('schemaVersion') !== '1' || !(file instanceof File)) return refuseOperation(NO_RECORDING);
    const facts = { file, prompt: form.get('prompt') };
    const reply = await answer({ operation: 'voice.transcription', facts, signal: request.signal });
    if (isFailure(reply)) return refuseOperation(reply);
    if ('pieces' in reply) throw new Error('A transcript is no stream.');
    const { result: transcript, cost, usage } = reply;
    const body: TranscriptAnswer = { transcript, cost, usage };
    return { status: 200, body };
  }
}

const NO_RECORDING = {
  status: 400,
  error: { message: 'There is no recording in this request.', code: 'AI_REQUEST_INVALID' },
};

async function readForm({ body, headers }: ServiceRequest): Promise<FormData | undefined> {
  if (!(body instanceof Uint8Array)) return undefined;
  const type = headers['content-type'] ?? '';
  const form = new Response(Buffer.from(body), { headers: { 'content-type': type } }).formData();
  return form.catch(() => undefined);
}
