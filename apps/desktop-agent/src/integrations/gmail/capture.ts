// The conversation that is open in a Gmail tab, as the material of a task.
import type { Frame } from 'playwright-core';

import type { CapturePage } from '../../browser/contract.ts';
import { readFrameText, readOpenConversation } from './gmail.in-page.ts';

const LONGEST_TEXT = 256 * 1024;
const DEEPEST_FRAME = 4;
const MOST_FRAMES = 20;

export const captureGmailMessagePage: CapturePage = async (page) => {
  const { url, title, metadata, text } = await page.evaluate(readOpenConversation);
  const parts = text
    ? [`Rendered Gmail message headers (source evidence):\n${JSON.stringify(metadata)}`, text]
    : [];
  let truncated = false;
  let framesRead = 0;

  function requireWithinBounds(isWithin: boolean): void {
    truncated ||= !isWithin;
    if (!isWithin) throw new Error('Message frame exceeds source bounds');
  }

  async function readFrame(frame: Frame, depth: number): Promise<string> {
    requireWithinBounds(depth <= DEEPEST_FRAME && ++framesRead <= MOST_FRAMES);
    if (!(await withElementOf(frame, (element) => element.isVisible()))) return '';
    const own = await frame.evaluate(readFrameText);
    requireWithinBounds(own.length <= LONGEST_TEXT);
    const texts = [own];
    for (const child of frame.childFrames()) texts.push(await readFrame(child, depth + 1));
    return texts.filter(Boolean).join('\n\n');
  }

  // A body's own text does not hold that of the frames in it.
  const supplements: string[] = [];
  for (const frame of page.mainFrame().childFrames()) {
    const id = await withElementOf(frame, (element) =>
      element.evaluate((node: Element) =>
        node.closest('.a3s')?.closest('[data-legacy-message-id]')?.getAttribute('data-legacy-message-id'),
      ),
    ).catch(() => null);
    const owner = metadata.messages.find(({ messageId, bodyVisible }) => messageId === id && bodyVisible);
    if (!owner) continue;
    const read = await readFrame(frame, 1).catch(() => null);
    owner.bodyComplete = read !== null && owner.bodyComplete !== false;
    if (read) supplements.push(`${JSON.stringify({ messageId: id })}\n${read}`);
  }
  if (supplements.length > 0)
    parts.push(`Rendered message frame bodies (source evidence):\n${supplements.join('\n\n')}`);

  const content = parts.join('\n\n');
  return {
    url,
    title,
    metadata,
    content: content.slice(0, LONGEST_TEXT),
    truncated: truncated || content.length > LONGEST_TEXT,
  };
};

async function withElementOf<Result>(
  frame: Frame,
  use: (element: Awaited<ReturnType<Frame['frameElement']>>) => Promise<Result>,
): Promise<Result> {
  const element = await frame.frameElement();
  return use(element).finally(() => element.dispose().catch(() => {}));
}
