// The thread of one generated program. The program sees `input`, `api.request`, `console.log` and the two functions for
// texts in Base64, and nothing else.
import { on } from 'node:events';
import { parentPort, workerData } from 'node:worker_threads';
import interpreter from '@jitl/quickjs-wasmfile-release-sync';
import {
  newQuickJSWASMModuleFromVariant,
  newVariant,
  type QuickJSDeferredPromise,
  type QuickJSHandle,
  type QuickJSSyncVariant,
} from 'quickjs-emscripten-core';

import { membersOf, textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { type ApiResponse, MOST_LOG_ENTRIES, type ProgramMessage, type ProgramStart } from './messages.ts';

/**
 * The interpreter's memory, in pages of 64 KiB. Only this holds the program to 32 MiB: the interpreter's own
 * limit misses much.
 */
const MEMORY = { initial: 256, maximum: 512 };
const HEAP_BYTES = 32 * 1024 * 1024;
const STACK_BYTES = 512 * 1024;
/** How long the program may compute after each thing that it has heard. */
const SLICE_MS = 1000;
const LONGEST_RESULT = 200_000;
/**
 * The longest request of a program. What leaves the interpreter is copied into the runtime's memory, which
 * its limit does not cover.
 */
const LONGEST_REQUEST = 500_000;
const MOST_OPEN_REQUESTS = 100;
const LONGEST_REMARK = 4000;

/** Runs before the program: it takes what the thread has put on the global object, and the means to evaluate text. */
const PRELUDE = `const { input, api, console } = (() => {
  const { hostRequest, hostLog, inputText } = globalThis;
  const { parse, stringify } = JSON;
  for (const name of ['hostRequest', 'hostLog', 'inputText', 'eval', 'Function']) delete globalThis[name];
  return {
    input: parse(inputText, (_, value) => Object.freeze(value)),
    api: Object.freeze({ request: async (value) => parse(await hostRequest(stringify(value) ?? 'null')) }),
    console: Object.freeze({ log: (...values) => hostLog(stringify(values)) }),
  };
})();`;

/**
 * Calls the program and has its result leave the interpreter as JSON text. One that has none is told as a
 * failed result.
 */
const CALL = `Promise.resolve(dynamicCode(input)).then((value) => {
  try {
    return JSON.stringify(value) ?? 'null';
  } catch (error) {
    return JSON.stringify({ ok: false, error: error.message });
  }
})`;

const port = parentPort!;
const post = (message: ProgramMessage) => port.postMessage(message);

try {
  post({ type: 'result', value: await runProgram(workerData) });
} catch (error) {
  post({ type: 'error', error: errorMessage(error) });
}

/** The time that this thread really had: on a busy machine the clock would cut honest programs short. */
function computedMs(): number {
  const { user, system } = process.threadCpuUsage();
  return (user + system) / 1000;
}

/** Runs the program. Nothing is released here: the interpreter's memory goes with the thread. */
async function runProgram({ code, input }: ProgramStart): Promise<unknown> {
  const variant = newVariant(interpreter as unknown as QuickJSSyncVariant, {
    wasmMemory: new WebAssembly.Memory(MEMORY),
  });
  const context = (await newQuickJSWASMModuleFromVariant(variant)).newContext();
  const { runtime } = context;
  const inFlight = new Map<number, QuickJSDeferredPromise>();
  let deadline = 0;
  let interrupted = false;
  let requests = 0;
  let logs = 0;

  runtime.setMemoryLimit(HEAP_BYTES);
  runtime.setMaxStackSize(STACK_BYTES);
  runtime.setInterruptHandler(() => (interrupted ||= computedMs() > deadline));

  function failure(thrown: QuickJSHandle): Error {
    const value: unknown = context.dump(thrown);
    return new Error(
      textOf(typeof value === 'string' ? value : membersOf(value).message).slice(0, LONGEST_REMARK),
    );
  }

  function compute<Result>(work: () => Result): Result {
    deadline = computedMs() + SLICE_MS;
    const result = work();
    // An interrupt inside an asynchronous function can leave its promise open for ever.
    if (interrupted) throw new Error('interrupted');
    return result;
  }

  function runPendingJobs(): void {
    const { error } = compute(() => runtime.executePendingJobs());
    if (error) throw failure(error);
  }

  const globals = {
    inputText: context.newString(JSON.stringify(input ?? {})),
    hostRequest: context.newFunction('request', (request) => {
      if (inFlight.size >= MOST_OPEN_REQUESTS)
        throw new Error('Generated API code exceeded the request limit.');
      const serializedRequest = context.getString(request);
      if (serializedRequest.length > LONGEST_REQUEST)
        throw new Error('The generated API request body is too large.');
      const answer = context.newPromise();
      inFlight.set(++requests, answer);
      post({ type: 'api_request', id: requests, serializedRequest });
      return answer.handle;
    }),
    hostLog: context.newFunction('log', (values) => {
      if (++logs > MOST_LOG_ENTRIES) return;
      const whole = context.getString(values);
      const serializedValues =
        whole.length > LONGEST_REMARK ? JSON.stringify([`${whole.slice(0, LONGEST_REMARK)}…`]) : whole;
      post({ type: 'log', serializedValues });
    }),
  };
  for (const [name, value] of Object.entries(globals)) context.setProp(context.global, name, value);
  // Mail comes and goes in this form, and the interpreter has no means of its own for it.
  const converted = (name: string, from: BufferEncoding, to: BufferEncoding) =>
    context.newFunction(name, (given) => {
      const text = context.getString(given);
      if (text.length > LONGEST_REQUEST) throw new Error(`The text for ${name} is too large.`);
      return context.newString(Buffer.from(text, from).toString(to));
    });
  context.setProp(context.global, 'toBase64', converted('toBase64', 'utf8', 'base64'));
  context.setProp(context.global, 'fromBase64', converted('fromBase64', 'base64', 'utf8'));

  const responses = on(port, 'message');
  async function hearResponse(): Promise<void> {
    const [response] = (await responses.next()).value as [ApiResponse];
    const answer = inFlight.get(response.id);
    if (!answer) return;
    inFlight.delete(response.id);
    const value = response.ok
      ? context.newString(response.serializedValue)
      : context.newError(response.error || 'Provider request failed.');
    answer[response.ok ? 'resolve' : 'reject'](value);
    value.dispose();
    runPendingJobs();
  }

  const started = compute(() => context.evalCode(`${PRELUDE}\n${code}\n;${CALL}`));
  if (started.error) throw failure(started.error);
  runPendingJobs();
  let state = context.getPromiseState(started.value);
  while (state.type === 'pending') {
    await hearResponse();
    state = context.getPromiseState(started.value);
  }
  if (state.type === 'rejected') throw failure(state.error);

  const result = context.getString(state.value);
  if (inFlight.size > 0) {
    while (inFlight.size > 0) await hearResponse();
    throw new Error('Generated API code must await every provider request.');
  }
  if (result.length > LONGEST_RESULT)
    return { ok: false, error: 'Generated API result exceeded its size limit.' };
  return JSON.parse(result);
}
