/** One content in several forms; the picture as base64. */
export interface ClipboardForms {
  readonly text?: string;
  readonly html?: string;
  readonly png?: string;
}

export async function readForms(): Promise<ClipboardForms> {
  const read = navigator.clipboard.read as (options: object) => Promise<ClipboardItem[]>;
  // Everything that programs have put there, not only what a web page may see.
  const items = await read.call(navigator.clipboard, { unsanitized: ['text/html'] });
  const find = async (type: string) => {
    const item = items.find(({ types }) => types.includes(type));
    return item?.getType(type);
  };
  const [text, html, png] = await Promise.all(['text/plain', 'text/html', 'image/png'].map(find));
  return {
    ...(text && { text: await text.text() }),
    ...(html && { html: await html.text() }),
    ...(png && { png: await toBase64(png) }),
  };

  async function toBase64(blob: Blob): Promise<string> {
    const bytes = new Uint8Array(await blob.arrayBuffer());
    let binary = '';
    for (let start = 0; start < bytes.length; start += 0x8000)
      binary += String.fromCharCode(...bytes.subarray(start, start + 0x8000));
    return btoa(binary);
  }
}

export async function writeForms({ text, html, png }: ClipboardForms): Promise<void> {
  const forms: Record<string, Blob> = {};
  if (text !== undefined) forms['text/plain'] = new Blob([text], { type: 'text/plain' });
  if (html !== undefined) forms['text/html'] = new Blob([html], { type: 'text/html' });
  if (png !== undefined) {
    const bytes = Uint8Array.from(atob(png), (character) => character.charCodeAt(0));
    forms['image/png'] = new Blob([bytes], { type: 'image/png' });
  }
  await navigator.clipboard.write([new ClipboardItem(forms)]);
}
