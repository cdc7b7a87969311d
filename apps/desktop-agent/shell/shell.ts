import { join } from 'node:path';
import { createAutomation } from './automation/automation.ts';
import { createPartitions } from './partitions/partitions.ts';
import { createShellCore, type ShellCore } from './shell-core.ts';
import { createClipboard } from './system/clipboard.ts';
import { runProgram } from './system/run-program.ts';
import { createKeyFile } from './system/secrets/key-file.ts';
import { createSecretService } from './system/secrets/secret-service.ts';
import { createSecrets } from './system/secrets/secrets.ts';
import type { Secrets, Shell, ShellOptions } from './types/index.ts';

/** What stands of the shell so far. */
export type ShellSoFar = ShellCore['parts'] &
  Pick<Shell, 'secrets' | 'automation' | 'partitions' | 'clipboard'>;

export function createShell(options: ShellOptions): ShellSoFar {
  const { parts, internals } = createShellCore(options);
  return Object.freeze({
    ...parts,
    clipboard: createClipboard(internals),
    partitions: createPartitions(internals, parts.views),
    secrets: placesForSecrets(options),
    automation: createAutomation(internals, parts.views),
  });
}

function placesForSecrets({ name, folder, headless }: ShellOptions): Secrets {
  const keyFile = createKeyFile(join(folder, 'secrets.key'));
  // Without a display nobody could unlock a keyring.
  const hasKeyring = process.platform === 'linux' && !headless;
  return createSecrets(hasKeyring ? [createSecretService(name, runProgram), keyFile] : [keyFile]);
}
