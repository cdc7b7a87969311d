import { execFile } from 'node:child_process';
import type { MacAnswer } from './default-browser.ts';

const ANSWERS: readonly string[] = ['completed', 'notChanged'] satisfies MacAnswer[];

/**
 * Asks macOS through the program that comes with the application. The system may want the person's word on it, and
 * waits as long as they do: whoever asks meanwhile gets the same answer.
 */
export function createMacDefaultBrowserRequest({
  helperPath,
  applicationPath,
}: {
  readonly helperPath: string;
  readonly applicationPath: string;
}): () => Promise<MacAnswer> {
  let running: Promise<MacAnswer> | undefined;

  function ask(): Promise<MacAnswer> {
    return new Promise((resolve) => {
      execFile(helperPath, [applicationPath], { maxBuffer: 1024 }, (error, output) => {
        const answer = output.trim();
        resolve(!error && ANSWERS.includes(answer) ? (answer as MacAnswer) : 'unavailable');
      });
    });
  }

  return () => {
    running ??= ask().finally(() => {
      running = undefined;
    });
    return running;
  };
}
