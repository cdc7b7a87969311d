export interface IconPixels {
  readonly width: number;
  readonly height: number;
  /** Four bytes for each pixel, in base64. */
  readonly argb: string;
}

/** Runs in the frame page, which can read pictures. */
export async function readIconPixels(png: string, size: number): Promise<IconPixels> {
  const bytes = Uint8Array.from(atob(png), (character) => character.charCodeAt(0));
  const picture = await createImageBitmap(new Blob([bytes], { type: 'image/png' }), {
    resizeWidth: size,
    resizeHeight: size,
    resizeQuality: 'high',
  });
  const context = new OffscreenCanvas(size, size).getContext('2d');
  context?.drawImage(picture, 0, 0);
  const { data } = context?.getImageData(0, 0, size, size) ?? { data: [] };
  let argb = '';
  for (let at = 0; at < data.length; at += 4)
    argb += String.fromCharCode(data[at + 3] ?? 0, data[at] ?? 0, data[at + 1] ?? 0, data[at + 2] ?? 0);
  return { width: size, height: size, argb: btoa(argb) };
}
