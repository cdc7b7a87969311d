// biome-ignore-all lint/suspicious/noTemplateCurlyInString: these are the texts of programs
import { expect, test, vi } from 'vitest';

import { unknownExecutionOutcome } from '../../execution/failure.ts';
import { getRequestCancellationSignal } from '../../execution/request-cancellation.ts';
import { type ProgramRun, runDynamicCode } from './run-program.ts';
import { executableSource, validateDynamicCode } from './validate-program.ts';

// A second of computing takes many on a busy machine.
vi.setConfig({ testTimeout: 120_000 });

const program = (body: string) => `const dynamicCode = async (input) => { ${body} };`;
const run = (body: string, options: Partial<ProgramRun> = {}) =>
  runDynamicCode({ code: program(body), onRequest: async (request) => ({ echo: request }), ...options });

test.each([
  ['', 'empty or too large'],
  ['function dynamicCode(input) { return 1 }', 'only the required dynamicCode function'],
  [program('return `a ${ { b: `${process.env}` }.b }`'), 'capability "process"'],
  [program('return "dynamicCode(1)"'), 'must not invoke'],
  [program('input.a'), 'must return a result'],
])('the program %j is refused', (code, why) => {
  expect(() => validateDynamicCode(code)).toThrow(why);
});

test('comments and literals may hold any word', () => {
  const code = 'a /* eval\n*/ "fetch\\"" `x ${b({ c })} import` // process\nd';
  expect(executableSource(code)).toHaveLength(code.length);
  expect(executableSource(code).replace(/ +/g, ' ')).toBe('a b({ c }) \nd');
});

test('a program has its frozen input, its requests and its log', async () => {
  const { result, logs } = await run(
    `input.deep.n = 2;
     for (let line = 0; line < 60; line++) console.log('line', line);
     const refusal = await api.request('no').catch((error) => error.message);
     return [input.deep.n, await Promise.all([api.request(1), api.request(2)]), refusal, typeof hostRequest];`,
    {
      input: { deep: { n: 1 } },
      onRequest: async (request) => (request === 'no' ? Promise.reject(new Error('Not that.')) : request),
    },
  );
  expect(result).toEqual([1, [1, 2], 'Not that.', 'undefined']);
  expect(logs).toHaveLength(50);
  expect(logs[49]).toEqual(['line', 49]);
});

test.each([
  ['return', null],
  [`return [toBase64('Grüße'), fromBase64('4pyTIEdyw7zDn2U_')]`, ['R3LDvMOfZQ==', '✓ Grüße?']],
  ['return "x".repeat(199_999)', { ok: false, error: 'Generated API result exceeded its size limit.' }],
  ['const a = {}; a.a = a; return a', { ok: false, error: expect.stringContaining('circular') }],
  [
    'return Object["const" + "ructor"]("return [typeof process, typeof require]")()',
    ['undefined', 'undefined'],
  ],
])('%s gives its result', async (body, expected) => {
  expect((await run(body)).result).toEqual(expected);
});

test.concurrent.for([
  ['await api.request(1); for (;;) {} return 1', /interrupted/],
  ['const all = []; for (let i = 0; i < 100; i++) all.push(new Uint8Array(1e6)); return 1', /memory|failed/],
  ['const down = () => down() + 1; return down()', /stack/],
  ['api.request(1); return 1', /must await every provider request/],
  ['throw new Error("Mine."); return 1', /^Mine\.$/],
] as const)('%s fails', async ([body, why]) => {
  await expect(run(body, { timeoutMs: 100_000 })).rejects.toThrow(why);
});

test('a program cannot flood the runtime with requests, logs or a failure', async () => {
  const sizes: number[] = [];
  const { logs } = await run(
    `const big = 'x'.repeat(600_000);
     console.log(big);
     await Promise.allSettled([big, ...Array(500).fill('x')].map(api.request));
     return 1`,
    { onRequest: async (request) => sizes.push(String(request).length) },
  );
  expect(sizes).toEqual(Array(100).fill(1));
  expect(JSON.stringify(logs).length).toBeLessThan(5000);
  await expect(run('throw "x".repeat(600_000); return 1')).rejects.toThrow(/^x{4000}$/);
});

test('a program that waits for ever ends at the time limit', async () => {
  await expect(run('return new Promise(() => {})', { timeoutMs: 200 })).rejects.toThrow('time limit');
});

test('cancelling ends the run and its request', async () => {
  const stop = new AbortController();
  let ofRequest: AbortSignal | null = null;
  function onRequest() {
    ofRequest = getRequestCancellationSignal();
    stop.abort(new Error('Stopped.'));
    return new Promise(() => {});
  }
  await expect(run('return api.request(1)', { signal: stop.signal, onRequest })).rejects.toThrow('Stopped.');
  expect(ofRequest).toMatchObject({ aborted: true });
});

test('a write that has perhaps arrived is not the program’s to try again', async () => {
  let sent = 0;
  const onRequest = () => Promise.reject(unknownExecutionOutcome(++sent));
  const running = run('return api.request(1).catch(() => api.request(1))', { onRequest });
  await expect(running).rejects.toMatchObject({ outcomeUnknown: true });
  expect(sent).toBe(1);
});
