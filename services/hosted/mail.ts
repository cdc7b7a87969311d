import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

export interface Mail {
  readonly to: string;
  readonly subject: string;
  readonly text: string;
}

/** Gives the file in which the mail waits, when there is one. */
export type SendMail = (mail: Mail) => Promise<string | undefined>;

/**
 * Keeps the mails that the service sends. There is no post office here: mail waits where the person at this
 * machine can read it.
 */
export function createOutbox(folder: string | undefined) {
  const mails: Mail[] = [];

  async function send(mail: Mail): Promise<string | undefined> {
    mails.push(mail);
    if (!folder) return undefined;
    const file = join(folder, `${new Date().toISOString().replaceAll(':', '-')}.txt`);
    await mkdir(folder, { recursive: true });
    await writeFile(file, `To: ${mail.to}\nSubject: ${mail.subject}\n\n${mail.text}\n`, { mode: 0o600 });
    // Without the address: the desktop may keep this in its journal, where deleting all local data doesn't reach.
    console.log(`[hosted service] Mail waits in ${file}`);
    return file;
  }

  return Object.freeze({ mails, send });
}
