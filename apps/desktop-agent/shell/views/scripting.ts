import type { Answer, EngineSession } from '../engine/connection.ts';
import { hasCode, shellError } from '../engine/errors.ts';
import { WORLD } from '../pages/page-program.ts';
import { createValueCodec } from '../pages/values.in-page.ts';
import { values } from '../pages/values.ts';
import type { FrameScripting, ScriptOptions } from '../types/index.ts';

export interface ScriptPlace {
  readonly session: EngineSession;
  readonly frameId: string;
  /** Unique id of the context of a world, once the document has one. */
  context(world: 'page' | 'isolated'): string | undefined;
}

type Evaluated = Answer<'Runtime.evaluate'>;

/** The page's end of the value codec, for documents that may not have any of our scripts. */
const PAGE_CODEC = `(${createValueCodec})({
  encode: (bytes) => bytes.toBase64(),
  decode: (text) => Uint8Array.fromBase64(text),
})`;

export function createFrameScripting(place: ScriptPlace): FrameScripting {
  async function evaluate(expression: string, options: ScriptOptions = {}): Promise<unknown> {
    const uniqueContextId = await contextFor(options);
    const { session } = place;
    const answer = await limit(
      options,
      session.send('Runtime.evaluate', {
        expression,
        uniqueContextId,
        awaitPromise: true,
        ...common(options),
      }),
    );
    const { result } = checked(answer);
    if (result.objectId === undefined) return primitive(result);
    const encoded = await session.send('Runtime.callFunctionOn', {
      functionDeclaration: `function () { return ${PAGE_CODEC}.encode(this); }`,
      objectId: result.objectId,
      returnByValue: true,
    });
    void session.send('Runtime.releaseObject', { objectId: result.objectId }).catch(() => {});
    return values.decode(checked(encoded).result.value as string);
  }

  async function call<Args extends unknown[], Result>(
    script: (...args: Args) => Result,
    args: Args,
    options: ScriptOptions = {},
  ): Promise<Awaited<Result>> {
    const uniqueContextId = await contextFor(options);
    const answer = await limit(
      options,
      place.session.send('Runtime.callFunctionOn', {
        functionDeclaration: `async function (args) {
          const codec = ${PAGE_CODEC};
          return codec.encode(await (${script})(...codec.decode(args)));
        }`,
        arguments: [{ value: values.encode(args) }],
        uniqueContextId,
        awaitPromise: true,
        returnByValue: true,
        userGesture: options.userGesture ?? false,
      }),
    );
    return values.decode(checked(answer).result.value as string) as Awaited<Result>;
  }

  async function contextFor(options: ScriptOptions): Promise<string> {
    const world = options.world ?? 'isolated';
    const known = place.context(world);
    if (known) return known;
    // The blank document that a view begins with has no worlds of ours yet.
    await place.session.send('Page.createIsolatedWorld', { frameId: place.frameId, worldName: WORLD });
    const created = place.context(world);
    if (!created) throw shellError('gone', 'The document is gone.');
    return created;
  }

  return { evaluate, call };
}

function common(options: ScriptOptions) {
  return {
    userGesture: options.userGesture ?? false,
    ...(options.timeoutMs !== undefined && { timeout: options.timeoutMs }),
  };
}

async function limit(options: ScriptOptions, work: Promise<Evaluated>): Promise<Evaluated> {
  const { timeoutMs } = options;
  if (timeoutMs === undefined) return work;
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(tooLate()), timeoutMs);
  });
  try {
    return await Promise.race([work, late]);
  } catch (error) {
    // The engine stops an endless script at about the same moment, in words of its own.
    if (hasCode(error, 'failed') && /terminated|timed out/i.test((error as Error).message)) throw tooLate();
    throw error;
  } finally {
    clearTimeout(timer);
  }
}

function tooLate(): Error {
  return shellError('timeout', 'The page did not answer in time.');
}

function checked(answer: Evaluated): Evaluated {
  const { exceptionDetails: details } = answer;
  if (!details) return answer;
  const thrown = details.exception;
  const text = thrown?.description?.split('\n    at ')[0] ?? String(thrown?.value ?? details.text);
  throw shellError('failed', text.replace(/^Error: /, ''));
}

function primitive(result: Evaluated['result']): unknown {
  if (result.type === 'undefined') return undefined;
  const { unserializableValue: special } = result;
  if (special === undefined) return result.value;
  return result.type === 'bigint' ? BigInt(special.slice(0, -1)) : Number(special);
}
