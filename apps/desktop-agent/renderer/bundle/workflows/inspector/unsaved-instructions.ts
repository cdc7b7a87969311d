import { membersOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import { maskTypedSecrets } from '#shared/secrets/typed-secrets.ts';
import { saveTypedLater } from '../../core/typed-saves.ts';

const PREFERENCE = 'unsavedAutomations';
const WRITE_DELAY_MS = 500;
const NEW = '';

/**
 * What was typed about an automation and not saved when its dialog closed, for the next opening. It also outlives the
 * page and the application; the host then has it without the secrets in it.
 */
export function createUnsavedInstructions() {
  const typed = new Map<string, string>();
  let isWritten = true;

  const kept = () => membersOf(parseJson(window.orvanBrowser?.getUiPreference?.(PREFERENCE) ?? ''));

  /** Another tab may have written about another automation. */
  function write(): void {
    isWritten = true;
    const own = [...typed].map(([id, command]) => [id, maskTypedSecrets(command)]);
    const all = Object.entries({ ...kept(), ...Object.fromEntries(own) }).filter(([, command]) => command);
    window.orvanBrowser?.setUiPreference?.(PREFERENCE, JSON.stringify(Object.fromEntries(all)));
  }

  return {
    of(automationId = NEW): string {
      const command = typed.get(automationId) ?? kept()[automationId];
      return typeof command === 'string' ? command : '';
    },
    keep(command: string, automationId = NEW): void {
      typed.set(automationId, command);
      // Each write waits for the host.
      if (isWritten) saveTypedLater(write, WRITE_DELAY_MS);
      isWritten = false;
    },
  };
}
