import { join } from 'node:path';
import { createAutomation } from './automation/automation.ts';
import type { Internals } from './internals.ts';
import { createPartitions } from './partitions/partitions.ts';
import { createShellCore, type ShellCore } from './shell-core.ts';
import { createClipboard } from './system/clipboard.ts';
import { createDialogs } from './system/dialogs.ts';
import { createMenus } from './system/menus.ts';
import { createPanels } from './system/panels/panels.ts';
import { runProgram } from './system/run-program.ts';
import { createKeyFile } from './system/secrets/key-file.ts';
import { createSecretService } from './system/secrets/secret-service.ts';
import { createSecrets } from './system/secrets/secrets.ts';
import type { Secrets, Shell, ShellOptions } from './types/index.ts';

/** What stands of the shell so far. */
export type ShellSoFar = ShellCore['parts'] &
  Pick<Shell, 'secrets' | 'automation' | 'partitions' | 'clipboard' | 'dialogs' | 'menus'>;

const insides = new WeakMap<ShellSoFar, Internals>();

export function createShell(options: ShellOptions): ShellSoFar {
  const { parts, internals } = createShellCore(options);
  const panels = createPanels({ ...parts, ...internals });
  const dialogs = createDialogs(panels);
  const shell: ShellSoFar = Object.freeze({
    ...parts,
    clipboard: createClipboard(internals),
    dialogs,
    menus: createMenus({ ...parts, ...internals, panels }),
    partitions: createPartitions({ ...parts, internals, dialogs }),
    secrets: placesForSecrets(options),
    automation: createAutomation(internals, parts.views),
  });
  insides.set(shell, internals);
  return shell;
}

/** For tests, which act as the person in front of the shell's own dialogs. */
export function insideOf(shell: ShellSoFar): Internals {
  const internals = insides.get(shell);
  if (!internals) throw new Error('This is no shell.');
  return internals;
}

function placesForSecrets({ name, folder, headless }: ShellOptions): Secrets {
  const keyFile = createKeyFile(join(folder, 'secrets.key'));
  // Without a display nobody could unlock a keyring.
  const hasKeyring = process.platform === 'linux' && !headless;
  return createSecrets(hasKeyring ? [createSecretService(name, runProgram), keyFile] : [keyFile]);
}
