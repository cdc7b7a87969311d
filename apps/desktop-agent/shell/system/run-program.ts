import { spawn } from 'node:child_process';

export interface ProgramEnd {
  /** `undefined` when the program is not there or was ended by a signal. */
  readonly exitCode: number | undefined;
  readonly output: string;
  readonly complaint: string;
}

export interface RunOptions {
  readonly input?: string;
  readonly timeoutMs?: number;
  readonly env?: NodeJS.ProcessEnv;
}

/** Runs one of the system's tools to its end. Never fails: a missing tool is an answer too. */
export function runProgram(
  program: string,
  args: readonly string[],
  { input = '', timeoutMs, env }: RunOptions = {},
): Promise<ProgramEnd> {
  return new Promise((resolve) => {
    const child = spawn(program, args, { stdio: 'pipe', timeout: timeoutMs, env });
    let output = '';
    let complaint = '';
    child.stdout.setEncoding('utf8').on('data', (text) => (output += text));
    child.stderr.setEncoding('utf8').on('data', (text) => (complaint += text));
    child.once('error', ({ message }) => resolve({ exitCode: undefined, output, complaint: message }));
    child.once('close', (code) => resolve({ exitCode: code ?? undefined, output, complaint }));
    // A tool that does not want the input has closed its end.
    child.stdin.on('error', () => {}).end(input);
  });
}
