import { chmodSync, mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';

import { copyConsoleTo } from './console-copy.ts';

test('copies what is printed, keeps details to itself, and prints on when it cannot', () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvan-console-'));
  const print = vi.fn();
  const target = { log: print, info: print, warn: print, error: print, debug: print };
  copyConsoleTo(join(folder, 'logs/console.log'), target);
  target.warn('Odd:', { port: 1 });
  target.debug('step 2');
  expect(readFileSync(join(folder, 'logs/console.log'), 'utf8')).toMatch(
    /^\S+Z \[warn\] Odd: \{"port":1\}\n\S+Z \[debug\] step 2\n$/,
  );
  const mode = () => statSync(join(folder, 'logs/console.log')).mode & 0o777;
  if (process.platform !== 'win32') {
    expect(mode()).toBe(0o600);
    chmodSync(join(folder, 'logs/console.log'), 0o644);
    copyConsoleTo(join(folder, 'logs/console.log'), { ...target });
    expect(mode()).toBe(0o600);
  }
  rmSync(folder, { recursive: true });
  target.warn('gone');
  expect(print.mock.calls).toEqual([['Odd:', { port: 1 }], ['gone']]);
});
