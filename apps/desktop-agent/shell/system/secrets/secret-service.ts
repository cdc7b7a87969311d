import type { Failure, Outcome } from '../../types/index.ts';
import type { runProgram } from '../run-program.ts';
import { KEY_BYTES, type KeyKeeper } from './key-keeper.ts';

/** How long to look for the keyring: that is quick, or nobody is there. */
const LOOK_LIMIT_MS = 3_000;

const TOOL = 'secret-tool';

/** The keyring of a Linux desktop, through the tool that comes with its library. */
export function createSecretService(name: string, run: typeof runProgram): KeyKeeper {
  const attributes = ['application', name, 'purpose', 'secrets-key'];
  // Searching shows what is there without unlocking anything.
  const search = () => run(TOOL, ['search', ...attributes], { timeoutMs: LOOK_LIMIT_MS });

  return Object.freeze<KeyKeeper>({
    backend: 'secret-service',
    mark: 2,
    isThere: async () => (await search()).exitCode === 0,

    async read(): Promise<Outcome<Buffer | undefined>> {
      const found = await search();
      if (found.exitCode !== 0) return unavailable(found.complaint);
      if (found.output === '') return { ok: true, value: undefined };
      const { output, complaint } = await run(TOOL, ['lookup', ...attributes]);
      const key = Buffer.from(output, 'base64');
      if (key.length === KEY_BYTES) return { ok: true, value: key };
      // The tool says nothing when the person does not unlock the keyring.
      return complaint === '' && output === ''
        ? { ok: false, code: 'denied', message: 'The keyring was not unlocked.' }
        : {
            ok: false,
            code: 'failed',
            message: complaint.trim() || 'The key for stored secrets is damaged.',
          };
    },

    async keep(key: Buffer): Promise<Outcome<undefined>> {
      const { exitCode, complaint } = await run(TOOL, ['store', `--label=${name}`, ...attributes], {
        input: key.toString('base64'),
      });
      if (exitCode === 0) return { ok: true, value: undefined };
      return /dismissed|locked/i.test(complaint)
        ? { ok: false, code: 'denied', message: 'The keyring was not unlocked.' }
        : { ok: false, code: 'failed', message: complaint.trim() || 'The keyring did not take the key.' };
    },
  });
}

function unavailable(complaint: string): Failure {
  return { ok: false, code: 'unavailable', message: complaint.trim() || 'The keyring does not answer.' };
}
