import { membersOf, textOf, type Unread } from '#shared/checks.ts';
import type { ScreenContext } from '#shared/turns/request.ts';

const LONGEST_PICTURE = 5 * 1024 * 1024;
const LONGEST_SIDE = 10_000;

/** The picture of the screen that came with a request, or null when none did. */
export function normalizedScreenContext(value: unknown): ScreenContext | null {
  const { screenshotBase64, mimeType, targetName, width, height } = membersOf(value as Unread<ScreenContext>);
  const picture = textOf(screenshotBase64)
    .trim()
    .replace(/^data:[^,]*;base64,/i, '');
  if (!picture) return null;
  if (picture.length > LONGEST_PICTURE || !/^[A-Za-z0-9+/=]+$/.test(picture)) {
    throw new Error('Screen context is invalid or too large.');
  }
  return {
    screenshotBase64: picture,
    mimeType: mimeType === 'image/png' ? 'image/png' : 'image/jpeg',
    targetName: textOf(targetName).trim().slice(0, 120) || 'current display',
    width: sideOf(width),
    height: sideOf(height),
  };
}

function sideOf(value: unknown): number {
  return Math.min(Math.max(Number(value) || 1, 1), LONGEST_SIDE);
}
