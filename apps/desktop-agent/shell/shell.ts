import { join } from 'node:path';
import { createAutomation } from './automation/automation.ts';
import { createDisplayCapture } from './capture/capture.ts';
import type { Engine } from './engine/engine.ts';
import type { Internals } from './internals.ts';
import { createPartitions } from './partitions/partitions.ts';
import { createShellCore } from './shell-core.ts';
import { createClipboard } from './system/clipboard.ts';
import { createDialogs } from './system/dialogs.ts';
import { createMenus } from './system/menus.ts';
import { createNotifications } from './system/notifications.ts';
import { createPanels } from './system/panels/panels.ts';
import { runProgram } from './system/run-program.ts';
import { createKeyFile } from './system/secrets/key-file.ts';
import { createSecretService } from './system/secrets/secret-service.ts';
import { createSecrets } from './system/secrets/secrets.ts';
import { createSystem } from './system/system.ts';
import type { Secrets, Shell, ShellOptions } from './types/index.ts';

const insides = new WeakMap<Shell, Internals>();

/** Makes the shell around an engine, which may be on its way already. */
export function createShell(engine: Engine): Shell {
  const { parts, internals } = createShellCore(engine);
  const panels = createPanels({ ...parts, ...internals });
  const dialogs = createDialogs(panels);
  const shell: Shell = Object.freeze({
    ...parts,
    clipboard: createClipboard(internals),
    dialogs,
    notifications: createNotifications(internals.framePages),
    system: createSystem(internals),
    menus: createMenus({ ...parts, ...internals, panels }),
    partitions: createPartitions({ ...parts, internals, dialogs }),
    secrets: placesForSecrets(engine.options),
    automation: createAutomation(internals, parts.views),
    displayCapture: createDisplayCapture({ ...parts, internals }),
  });
  insides.set(shell, internals);
  return shell;
}

/** The insides of a shell, for tests, which act as the person in front of its own dialogs. */
export function insideOf(shell: Shell): Internals {
  const internals = insides.get(shell);
  if (!internals) throw new Error('This is no shell.');
  return internals;
}

function placesForSecrets({ name, folder, headless }: ShellOptions): Secrets {
  const keyFile = createKeyFile(join(folder, 'secrets.key'));
  // Without a display nobody could unlock a keyring.
  const hasKeyring = process.platform === 'linux' && !headless;
  const unasked = createSecrets([keyFile]);
  if (!hasKeyring) return { ...unasked, unasked };
  return { ...createSecrets([createSecretService(name, runProgram), keyFile]), unasked };
}
