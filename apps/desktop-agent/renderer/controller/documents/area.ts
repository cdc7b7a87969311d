import type { None } from '../../contracts/pending.ts';
import { feature } from '../feature.ts';
import type { ControllerArea, PageParts } from '../page-parts.ts';

const NO_FILES = 'Files can’t be attached yet, but you can paste text from them.';

export type DocumentsParts = None;

export const documentsArea: ControllerArea<DocumentsParts> = {
  parts: {},
  start: refuseFiles,
};

/** Nobody should attach a file that the agent cannot read, and learn it from the answer. */
function refuseFiles({ lifetime }: PageParts): void {
  const attachments = feature('chatAttachments');
  attachments.setUnavailable(NO_FILES);
  for (const field of document.querySelectorAll('#start-command, #command')) {
    lifetime.listen(field, 'paste', ({ clipboardData }) => {
      // Copied text may come with a picture of itself, and is pasted as text.
      const isFile = clipboardData?.types.includes('Files') && !clipboardData.types.includes('text/plain');
      if (isFile) attachments.setError(NO_FILES);
    });
  }
}
