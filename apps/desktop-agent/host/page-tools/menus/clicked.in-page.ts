// What the context menu does to the thing that was clicked. Each runs in its frame as source text.
import type { MediaAction } from './menu-templates.ts';

export function runMediaAction(x: number, y: number, action: MediaAction): void {
  const media = document.elementsFromPoint(x, y).find((element) => element instanceof HTMLMediaElement);
  if (!media) return;
  if (action === 'mute') media.muted = !media.muted;
  else if (action === 'loop') media.loop = !media.loop;
  else if (media.paused) media.play().catch(() => {});
  else media.pause();
}

/** The image or video frame at the point as a PNG file. For another site's, which a page may not read, its place. */
export async function pictureAt(x: number, y: number) {
  const picture = document
    .elementsFromPoint(x, y)
    .find((element) => element instanceof HTMLImageElement || element instanceof HTMLVideoElement);
  if (!picture) return {};
  const canvas =
    picture instanceof HTMLImageElement
      ? new OffscreenCanvas(picture.naturalWidth, picture.naturalHeight)
      : new OffscreenCanvas(picture.videoWidth, picture.videoHeight);
  try {
    canvas.getContext('2d')?.drawImage(picture, 0, 0);
    return { png: new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer()) };
  } catch {
    const { left, top, width, height } = picture.getBoundingClientRect();
    return { area: { x: left, y: top, width, height } };
  }
}

/** Turns an image file into a PNG file. In the page, because a stranger's file is not for the host to decode. */
export async function toPng(file: Uint8Array): Promise<Uint8Array> {
  const image = await createImageBitmap(new Blob([new Uint8Array(file)]));
  const canvas = new OffscreenCanvas(image.width, image.height);
  canvas.getContext('2d')?.drawImage(image, 0, 0);
  return new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer());
}

/** The word at the caret of a field whose English spelling is checked, else the empty text. */
export function wordAtCaret(select: boolean): string {
  let field = document.activeElement;
  while (field?.shadowRoot?.activeElement) field = field.shadowRoot.activeElement;
  if (!(field instanceof HTMLElement) || !field.spellcheck) return '';
  if (!/^(en\b|$)/i.test(field.closest('[lang]')?.getAttribute('lang') ?? '')) return '';
  if (field instanceof HTMLInputElement && field.type !== 'text' && field.type !== 'search') return '';
  const plain = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement ? field : undefined;
  const selection = getSelection();
  const node = selection?.anchorNode;
  const text = plain?.value ?? (node instanceof Text ? node.data : '');
  const caret = plain?.selectionStart ?? selection?.anchorOffset ?? 0;
  const found = [...text.matchAll(/\p{L}+(?:['’]\p{L}+)*/gu)].find(
    (match) => match.index <= caret && caret <= match.index + match[0].length,
  );
  if (!found) return '';
  const end = found.index + found[0].length;
  if (select && plain) plain.setSelectionRange(found.index, end);
  else if (select && node) selection?.setBaseAndExtent(node, found.index, node, end);
  return found[0];
}
