import { MODEL_FAILED } from '#shared/ai/operations.ts';
import { membersOf, textOf } from '#shared/checks.ts';
import { NO_TRANSCRIPTION_MODEL } from '#shared/voice/contract.ts';
import type { OperationFailure, OperationQuestion, OperationReply } from '../operation.ts';
import type { ModelServer } from './chat-model.ts';

const PATIENCE_MS = 2 * 60_000;

/** Has the server that the person connected write down what was said in a recording. */
export async function transcribe(
  model: ModelServer | undefined,
  question: OperationQuestion,
): Promise<OperationReply> {
  if (!model) {
    return failure(NO_TRANSCRIPTION_MODEL);
  }
  const { file, prompt } = membersOf(question.facts);
  if (!(file instanceof File)) return failure('There is no recording in this request.');
  const form = new FormData();
  form.set('file', file);
  if (model.name) form.set('model', model.name);
  if (prompt) form.set('prompt', textOf(prompt));
  form.set('response_format', 'json');

  const signal = AbortSignal.any([question.signal, AbortSignal.timeout(PATIENCE_MS)]);
  try {
    const response = await fetch(`${model.url.replace(/\/+$/, '')}/audio/transcriptions`, {
      method: 'POST',
      headers: model.key ? { authorization: `Bearer ${model.key}` } : {},
      body: form,
      signal,
    });
    const { text, error } = membersOf(await response.json().catch(() => null));
    if (response.ok && typeof text === 'string') {
      // Nobody has to pay for silence, nor read it as an answer.
      return text.trim() ? { result: text } : { status: 422, error: NO_SPEECH };
    }
    const said = typeof error === 'string' ? error : textOf(membersOf(error).message);
    const reason = said || `It answered with status ${response.status}.`;
    const withoutKey = model.key ? reason.replaceAll(model.key, '…') : reason;
    return failure(`The transcription model sent no text. ${withoutKey.slice(0, 300)}`);
  } catch {
    return failure(
      signal.aborted
        ? 'The transcription model took too long. Try again.'
        : 'The transcription model could not be reached. Check its address, ORVAN_TRANSCRIPTION_URL.',
    );
  }
}

/** The error when nothing was said. Callers look for these words. */
const NO_SPEECH: OperationFailure['error'] = {
  message: 'No speech was detected.',
  code: 'AI_NO_SPEECH',
  retryable: false,
};

function failure(message: string): OperationFailure {
  return { status: 502, error: { message, code: MODEL_FAILED, retryable: false } };
}
