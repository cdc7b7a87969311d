import { answerTo, atom, connectToDisplay, numbersIn, readProperty } from './client.ts';

/** How long to wait for the program whose content it is; without one the display server answers at once. */
const PATIENCE_MS = 5_000;
/** What the engine notes down with everything that is copied from a page. */
const OWN_NOTES = /^chromium\/x-(?!web-custom-data)/;

/** The names of all forms in which the clipboard offers its content. Empty when nobody offers any. */
export async function readClipboardFormats(): Promise<readonly string[]> {
  const { client, root } = await connectToDisplay();
  try {
    const [clipboard, targets, answer] = await Promise.all(
      ['CLIPBOARD', 'TARGETS', 'ORVANTA_FORMATS'].map((name) => atom(client, name)),
    );
    const window = client.AllocID();
    client.CreateWindow(window, root, 0, 0, 1, 1);
    const told = new Promise<boolean>((resolve) => {
      client.on('event', ({ name, property }) => {
        if (name === 'SelectionNotify') resolve(property !== 0);
      });
      setTimeout(() => resolve(false), PATIENCE_MS).unref();
    });
    client.ConvertSelection(window, clipboard ?? 0, targets ?? 0, answer ?? 0, 0);
    if (!(await told)) return [];
    const ids = numbersIn(await readProperty(client, window, 'ORVANTA_FORMATS'));
    const names = await Promise.all(
      ids.map((id) => answerTo<string>((done) => client.GetAtomName(id, done)).catch(() => '')),
    );
    return [...new Set(names.flatMap(formatOf))];
  } finally {
    client.terminate();
  }
}

/**
 * What a format of the clipboard is to us, if anything. Programs offer one text in many encodings and one
 * picture in many formats, beside what is no content at all.
 */
function formatOf(target: string): string[] {
  const [name = ''] = target.toLowerCase().split(';');
  if (['utf8_string', 'string', 'text', 'compound_text'].includes(name)) return ['text/plain'];
  if (!name.includes('/') || OWN_NOTES.test(name)) return [];
  return [name.startsWith('image/') ? 'image/png' : name];
}
