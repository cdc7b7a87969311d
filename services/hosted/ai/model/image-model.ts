/*
 * Asks an images endpoint for one picture and turns what comes back, a thrown request included,
 * into a result or a failure value with status 502. Without a model it ends before any request is
 * made. Otherwise the facts become one request body, and the helper that posts it reduces the
 * server's reply to a picture and a reason, either of which may be empty.
 */
import type { AnyFacts } from '#shared/ai/operations.ts';
import { MODEL_FAILED } from '#shared/ai/operations.ts';
import type { WrittenReply } from '#shared/ai/replies/replies.ts';
import { listOf, membersOf, textOf } from '#shared/checks.ts';
import type { OperationFailure, OperationQuestion, OperationResult } from '../operation.ts';
import type { ModelServer } from './chat-model.ts';

const PATIENCE_MS = 5 * 60_000;

/** Asks the server that the person connected for one picture. Whoever receives it checks that it is one. */
export async function drawImage(
  model: ModelServer | undefined,
  question: OperationQuestion,
): Promise<OperationResult<WrittenReply<'generateImageWithAI'>> | OperationFailure> {
  if (!model) return failure('No image model is connected. docs/language-model.md tells how to connect one.');
  const { prompt, size, document }: AnyFacts = membersOf(question.facts);
  const { instruction, title } = membersOf(document);
  // A prompt of its own wins; without one, the document's instruction and title make up the
  // prompt.
  const request = {
    ...(model.name && { model: model.name }),
    prompt: textOf(prompt) || `${textOf(instruction)}\n\nA picture for a text titled: ${textOf(title)}`,
    size: textOf(size) || '1024x1024',
    n: 1,
  };
  // Both attempts below share this signal, so the five minutes cover them together.
  const signal = AbortSignal.any([question.signal, AbortSignal.timeout(PATIENCE_MS)]);
  try {
    let answer = await post(model, { ...request, response_format: 'b64_json' }, signal);
    // Servers that always answer so may refuse to be told.
    if (answer.reason.includes('response_format')) answer = await post(model, request, signal);
    if (answer.imageBase64) {
      return { result: { ok: true, imageBase64: answer.imageBase64, mimeType: 'image/png' } };
    }
    // The key is masked before the cut to 300 characters, since a cut through the key would leave
    // a part that no longer matches.
    const reason = model.key ? answer.reason.replaceAll(model.key, '…') : answer.reason;
    return failure(`The image model sent no picture. ${reason.slice(0, 300)}`.trim());
  } catch {
    return failure(
      signal.aborted
        ? 'The image model took too long. Try again.'
        : 'The image model could not be reached. Check its address, ORVAN_IMAGE_MODEL_URL.',
    );
  }
}

async function post({ url, key }: ModelServer, body: object, signal: AbortSignal) {
  const response = await fetch(`${url.replace(/\/+$/, '')}/images/generations`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', ...(key && { authorization: `Bearer ${key}` }) },
    body: JSON.stringify(body),
    signal,
  });
  // A body that is no JSON becomes null, and the status then serves as the reason.
  const { data, error } = membersOf(await response.json().catch(() => null));
  const said = typeof error === 'string' ? error : textOf(membersOf(error).message);
  return {
    imageBase64: textOf(membersOf(listOf(data)[0]).b64_json),
    reason: said || (response.ok ? '' : `It answered with status ${response.status}.`),
  };
}

function failure(message: string): OperationFailure {
  return { status: 502, error: { message, code: MODEL_FAILED, retryable: false } };
}
