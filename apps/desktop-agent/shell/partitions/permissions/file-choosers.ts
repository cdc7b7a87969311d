import { shownPageUrl } from '#shared/web/page-context-url.ts';
import { webHost } from '#shared/web/web-url.ts';
import type { EngineSession, Payload } from '../../engine/connection.ts';
import type { Dialogs, FileChooserRequest, Frame, PageView } from '../../types/index.ts';
import type { Post } from '../../views/questions.ts';

export interface OpenedChooser {
  readonly session: EngineSession;
  readonly view: PageView;
  readonly frame: Frame | undefined;
  readonly chooser: Payload<'Page.fileChooserOpened'>;
  readonly dialogs: Dialogs;
  readonly answer: Post<FileChooserRequest, readonly string[]> | undefined;
}

/** Asks the person for the files that a page wants, and gives them to it. */
export async function chooseFiles(opened: OpenedChooser): Promise<void> {
  const { session, view, frame, chooser, dialogs, answer } = opened;
  const { backendNodeId, mode } = chooser;
  if (backendNodeId === undefined) return;
  const { node } = await session.send('DOM.describeNode', { backendNodeId });
  const attributes = new Map<string, string>();
  for (const [index, name] of (node.attributes ?? []).entries())
    if (index % 2 === 0) attributes.set(name, node.attributes?.[index + 1] ?? '');
  const accept = (attributes.get('accept') ?? '')
    .split(',')
    .map((one) => one.trim())
    .filter(Boolean);
  const multiple = mode === 'selectMultiple';

  const askPerson = async () => {
    const { window } = view;
    // A link from elsewhere may bring another page to the front meanwhile. The application's own pages are on this machine.
    const site = webHost(shownPageUrl(view.state.url));
    const titled = (what: string) =>
      site && site !== '127.0.0.1' ? { title: `Choose ${what} for ${site}` } : {};
    if (!attributes.has('webkitdirectory'))
      return dialogs.openFiles({
        window,
        multiple,
        filters: filtersOf(accept),
        ...titled(multiple ? 'files' : 'a file'),
      });
    const folder = await dialogs.openFolder({ window, ...titled('a folder') });
    return folder === undefined ? [] : [folder];
  };
  const files = answer?.filled ? await answer.ask({ view, frame, multiple, accept }) : await askPerson();
  if (files.length > 0) await session.send('DOM.setFileInputFiles', { files: [...files], backendNodeId });
}

const KINDS: Partial<Record<string, readonly string[]>> = {
  'image/*': ['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg', 'avif', 'bmp'],
  'audio/*': ['mp3', 'm4a', 'ogg', 'wav', 'flac', 'opus'],
  'video/*': ['mp4', 'webm', 'mkv', 'mov', 'ogv'],
  'application/pdf': ['pdf'],
  'text/plain': ['txt'],
  'text/csv': ['csv'],
};

/**
 * The filters of the file dialog: what the page named first; every file stays within reach, since pages often
 * name too little.
 */
function filtersOf(accept: readonly string[]) {
  const extensions = accept.flatMap((kind) => (kind.startsWith('.') ? [kind.slice(1)] : (KINDS[kind] ?? [])));
  const every = { name: 'All files', extensions: ['*'] };
  return extensions.length > 0 ? [{ name: 'Suitable files', extensions }, every] : [every];
}
