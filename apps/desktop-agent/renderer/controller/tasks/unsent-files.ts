import { filesOf, type UnsentText, withFilesNamed } from '#shared/tasks/unsent-text.ts';
import type { ChatAttachment, WithAttachments } from '../../contracts/tasks/composer/chat-attachments.ts';

/** Leaves the files of unsent texts with the host, and fetches them again. */
export function createUnsentFiles() {
  /** The ids of files, by what is in them: one that was queued or taken back is another object. */
  let ids: ReadonlyMap<string, string> = new Map();
  const onTheirWay = new Set<UnsentText>();

  async function fetchFiles(unsent: UnsentText): Promise<WithAttachments<UnsentText>> {
    const attachments: ChatAttachment[] = [];
    const gone: string[] = [];
    for (const { id, ...file } of filesOf(unsent)) {
      const answer = await window.orvanBrowser?.readUnsentFile?.(id).catch(() => null);
      if (answer?.dataUrl) attachments.push({ ...file, dataUrl: answer.dataUrl });
      else gone.push(file.filename);
    }
    return { ...unsent, text: withFilesNamed(unsent.text, gone), attachments };
  }

  return {
    /**
     * The texts as the host keeps them, with those whose files are still on their way here. What is in new files is to
     * be handed over after that: the host keeps nothing that no text has.
     */
    referTo(all: readonly WithAttachments<UnsentText>[]) {
      const known = ids;
      const next = new Map<string, string>();
      function reference({ dataUrl, ...file }: ChatAttachment) {
        const id = next.get(dataUrl) ?? known.get(dataUrl) ?? crypto.randomUUID();
        next.set(dataUrl, id);
        return { ...file, id };
      }
      const texts = all.map(({ attachments = [], ...unsent }) =>
        attachments.length > 0 ? { ...unsent, files: attachments.map(reference) } : unsent,
      );
      ids = next;
      return {
        texts: [...onTheirWay, ...texts],
        handOver(): void {
          for (const [dataUrl, id] of next)
            if (!known.has(dataUrl)) window.orvanBrowser?.keepUnsentFile?.(id, dataUrl).catch(reportError);
        },
      };
    },
    /** Gives the texts with their files, without those that turn out to have been sent. */
    async fetchAll(
      texts: readonly UnsentText[],
      hasArrived: (unsent: UnsentText) => Promise<boolean>,
    ): Promise<readonly WithAttachments<UnsentText>[]> {
      for (const unsent of texts) onTheirWay.add(unsent);
      const fetched = texts.map(async (unsent) =>
        (await hasArrived(unsent)) ? [] : [await fetchFiles(unsent)],
      );
      const whole = (await Promise.all(fetched)).flat();
      for (const unsent of texts) onTheirWay.delete(unsent);
      return whole;
    },
  };
}
