// Models are told no secret, so what they see of a page has none either.
import type { Frame, Page } from 'playwright-core';

import { isSecretField } from '#shared/browser/sensitive-fields.ts';
import { withHelper } from '#shared/browser/with-helper.ts';
import { isFewDigits, isUnlikeOthers } from '#shared/secrets/hide-secrets.ts';
import { secretsInText } from '#shared/secrets/typed-secrets.ts';
import { isTypedHere, notedSecrets } from '../../turns/redaction/noted-secrets.ts';
import { readBrowserContext } from '../safety/bounded-read.ts';
import { findSecretPlaces, type Place, readShownText } from './secret-places.in-page.ts';

/** The picture that `capture` takes of the page, with what is secret painted over. */
export async function pictureForModel(
  page: Page,
  format: 'png' | 'jpeg',
  capture: () => Promise<Buffer>,
): Promise<Buffer> {
  const texts = await Promise.all(page.frames().map((frame) => ask(() => frame.evaluate(readShownText))));
  const secrets = [
    ...new Set([
      ...texts.flatMap((text) => secretsInText(text ?? '')),
      ...notedSecrets().filter(
        (secret) => isUnlikeOthers(secret) && (!isFewDigits(secret) || isTypedHere(secret)),
      ),
    ]),
  ];
  // The page may move while its picture is taken.
  const before = await secretPlaces(page, secrets);
  const picture = await capture();
  const after = await secretPlaces(page, secrets);
  const places = [...before.places, ...after.places];
  if (places.length === 0) return picture;

  const { createCanvas, loadImage } = await import('@napi-rs/canvas');
  const image = await loadImage(picture);
  const canvas = createCanvas(image.width, image.height);
  const context = canvas.getContext('2d');
  context.drawImage(image, 0, 0);
  context.fillStyle = '#808080';
  const scale = image.width / (after.width || before.width);
  for (const { x, y, width, height } of places)
    context.fillRect(x * scale, y * scale, width * scale, height * scale);
  return format === 'png' ? canvas.encode('png') : canvas.encode('jpeg', 80);
}

async function secretPlaces(page: Page, secrets: readonly string[]) {
  const found = await Promise.all(page.frames().map((frame) => placesInFrame(frame, secrets)));
  return { width: found[0]?.width ?? 0, places: found.flatMap(({ places }) => places) };
}

/** Where the secrets of a frame stand, in the viewport of the whole page. */
async function placesInFrame(frame: Frame, secrets: readonly string[]) {
  const found = await ask(() => frame.evaluate(withHelper(isSecretField, findSecretPlaces), secrets));
  const { width = 0, places = [] } = found ?? {};
  if (places.length === 0 || !frame.parentFrame()) return { width, places };
  const box = await ask(async () => (await frame.frameElement()).boundingBox());
  const moved = ({ x, y, ...size }: Place): Place => ({
    x: x + (box?.x ?? 0),
    y: y + (box?.y ?? 0),
    ...size,
  });
  return { width, places: box ? places.map(moved) : [] };
}

/** A frame that is being replaced shows nothing. */
const ask = <Value>(read: () => Promise<Value>) => readBrowserContext(read).catch(() => null);
