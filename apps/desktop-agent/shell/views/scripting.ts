import type { Answer, EngineSession } from '../engine/connection.ts';
import { shellError } from '../engine/errors.ts';
import { WORLD } from '../pages/page-program.ts';
import { createValueCodec } from '../pages/values.in-page.ts';
import { values } from '../pages/values.ts';
import type { Frame, FrameScripting, ScriptOptions } from '../types/index.ts';

export interface ScriptPlace {
  readonly session: EngineSession;
  readonly frameId: string;
  readonly detached: boolean;
  /** Unique id of the context of a world, once the document has one. */
  context(world: 'page' | 'isolated'): string | undefined;
}

type Evaluated = Answer<'Runtime.evaluate'>;

/** The page's end of the value codec, for documents that may not have any of our scripts. */
const PAGE_CODEC = `(${createValueCodec})({
  encode: (bytes) => bytes.toBase64(),
  decode: (text) => Uint8Array.fromBase64(text),
})`;

export function createFrameScripting(place: ScriptPlace): FrameScripting & Pick<Frame, 'callWithAll'> {
  async function evaluate(expression: string, options: ScriptOptions = {}): Promise<unknown> {
    const { session } = place;
    const { result } = await run(options, (uniqueContextId) =>
      session.send('Runtime.evaluate', {
        expression,
        uniqueContextId,
        awaitPromise: true,
        userGesture: options.userGesture ?? false,
        ...(options.timeoutMs !== undefined && { timeout: options.timeoutMs }),
      }),
    );
    const { objectId } = result;
    if (objectId === undefined) return primitive(result);
    const encoded = await session.send('Runtime.callFunctionOn', {
      functionDeclaration: `function () { return ${PAGE_CODEC}.encode(this); }`,
      objectId,
      returnByValue: true,
    });
    void session.send('Runtime.releaseObject', { objectId }).catch(() => {});
    return values.decode(checked(encoded).result.value as string);
  }

  async function call<Args extends unknown[], Result>(
    script: (...args: Args) => Result,
    args: Args,
    options: ScriptOptions = {},
  ): Promise<Awaited<Result>> {
    const { result } = await run(options, (uniqueContextId) =>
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
    return values.decode(result.value as string) as Awaited<Result>;
  }

  const callWithAll: Frame['callWithAll'] = async (className, script, args) => {
    const { session } = place;
    const found = await run({ world: 'page' }, (uniqueContextId) =>
      session.send('Runtime.evaluate', { expression: `${className}.prototype`, uniqueContextId }),
    );
    const prototypeObjectId = found.result.objectId;
    if (!prototypeObjectId) return;
    const { objects } = await session.send('Runtime.queryObjects', { prototypeObjectId });
    try {
      const called = await session.send('Runtime.callFunctionOn', {
        // Calls the script with all objects of a class. The engine gives the prototypes of the classes below
        // it, too.
        functionDeclaration: `function (args) {
          const instances = this.filter((one) => one !== one.constructor?.prototype);
          (${script})(instances, ...${PAGE_CODEC}.decode(args));
        }`,
        arguments: [{ value: values.encode(args) }],
        objectId: objects.objectId,
        userGesture: true,
      });
      checked(called);
    } finally {
      for (const objectId of [prototypeObjectId, objects.objectId])
        if (objectId) void session.send('Runtime.releaseObject', { objectId }).catch(() => {});
    }
  };

  async function run(
    options: ScriptOptions,
    send: (uniqueContextId: string) => Promise<Evaluated>,
  ): Promise<Evaluated> {
    const world = options.world ?? 'isolated';
    const context = await contextOf(world);
    try {
      return checked(await limit(options.timeoutMs, send(context)));
    } catch (error) {
      if (!(error instanceof Error)) throw error;
      if (CONTEXT_MISSED.test(error.message)) {
        // The document changed before the script could begin: it is meant for the new one.
        await changed(world, context);
        return checked(await limit(options.timeoutMs, send(await contextOf(world))));
      }
      if (CONTEXT_LOST.test(error.message))
        throw shellError('gone', 'The document was left before the script ended.');
      throw error;
    }
  }

  async function contextOf(world: 'page' | 'isolated'): Promise<string> {
    const known = place.context(world);
    if (known) return known;
    // The blank document that a view begins with has no worlds of ours yet.
    await place.session.send('Page.createIsolatedWorld', { frameId: place.frameId, worldName: WORLD });
    const created = place.context(world);
    if (!created) throw shellError('gone', 'The document is gone.');
    return created;
  }

  async function changed(world: 'page' | 'isolated', from: string): Promise<void> {
    const isAwaited = () =>
      !place.detached && !place.session.closed && (place.context(world) ?? from) === from;
    for (let waited = 0; waited < NEXT_DOCUMENT_LIMIT_MS && isAwaited(); waited += 5)
      await new Promise((resolve) => setTimeout(resolve, 5));
  }

  return { evaluate, call, callWithAll };
}

const NEXT_DOCUMENT_LIMIT_MS = 5_000;
const CONTEXT_MISSED = /uniqueContextId not found|Cannot find context/;
const CONTEXT_LOST = /context was destroyed|navigated or closed|Promise was collected/;

async function limit(timeoutMs: number | undefined, work: Promise<Evaluated>): Promise<Evaluated> {
  if (timeoutMs === undefined) return work;
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(tooLate()), timeoutMs);
  });
  try {
    return await Promise.race([work, late]);
  } catch (error) {
    // The engine stops an endless script at about the same moment, in words of its own: now and then "Internal error".
    if (error instanceof Error && /terminated|timed out|internal error/i.test(error.message)) throw tooLate();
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
