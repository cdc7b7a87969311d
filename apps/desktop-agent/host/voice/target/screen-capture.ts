// The picture that goes with a spoken question: the page that the person is looking at, else the display.
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { NoScreenPicture, ScreenPicture, VoiceScreenCapture } from '#shared/voice/overlay.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import type { Capture, Screens, ShellWindow } from '#shell/types/index.ts';
import type { MacAccess } from '../native/mac-access.ts';
import type { VoiceOrigin } from '../overlay/origin.ts';

const JPEG_QUALITY = 72;
/** How long the system may take for the picture. The person waits for it, and there is still the screen. */
const CAPTURE_LIMIT_MS = 5_000;
const WIDEST_PICTURE = 1600;
/** How long the system takes to redraw what lay under the overlay. */
const HIDING_MS = 160;

type Picture = Omit<ScreenPicture, 'privateSession'> | Omit<NoScreenPicture, 'privateSession'>;

export interface ScreenCaptureParts {
  readonly overlayWindow: () => ShellWindow | undefined;
  /** The overlay has something to show. */
  readonly overlayIsInUse: () => boolean;
  readonly origin: VoiceOrigin;
  readonly screens: Screens;
  readonly targetName: () => string | undefined;
  readonly platform: NodeJS.Platform;
  readonly macAccess: Pick<MacAccess, 'screenStatus'>;
  /** As the system lists the application for screen recording. */
  readonly screenName: string;
  readonly pause: (ms: number) => Promise<unknown>;
}

export function createScreenCapture(parts: ScreenCaptureParts) {
  const { origin, screens } = parts;
  const isMac = parts.platform === 'darwin';

  async function captureVoiceScreen(): Promise<VoiceScreenCapture> {
    const privateSession = origin.isPrivate;
    return { ...(await capture()), privateSession };
  }

  async function capture(): Promise<Picture> {
    const overlay = parts.overlayWindow();
    if (!overlay) return { ok: false, error: 'Voice Assistant is unavailable.' };
    if (origin.voiceOriginClosed)
      return { ok: false, error: 'The window this question started in was closed.' };
    if (origin.tab?.internalDocument?.kind === 'passwords')
      return { ok: false, error: 'Voice Assistant can’t see the Password Manager.' };
    const page = await captureActiveBrowserPageForVoice();
    if (page) return page;
    const status = isMac ? await parts.macAccess.screenStatus() : 'unknown';
    if (['denied', 'restricted'].includes(status)) return refusal(status);
    return (await captureDisplay(overlay).catch(() => undefined)) ?? refusal(status);
  }

  async function captureActiveBrowserPageForVoice(): Promise<Picture | undefined> {
    const { tab } = origin;
    const address = tab?.userVisible ? parseWebUrl(tab.view.state.url) : undefined;
    if (!tab || !address) return undefined;
    const options = { format: 'jpeg', quality: JPEG_QUALITY, timeoutMs: CAPTURE_LIMIT_MS } as const;
    const picture = await tab.view.capture(options).catch(() => undefined);
    const name = tab.view.state.title || address.hostname.replace(/^www\./i, '') || 'active browser page';
    return picture?.bytes.length ? { ...described(picture, name), source: 'active_browser_page' } : undefined;
  }

  async function captureDisplay(overlay: ShellWindow): Promise<Picture | undefined> {
    const { x, y, width, height } = overlay.state.bounds;
    const display = screens.displayAt({ x: x + width / 2, y: y + height / 2 });
    const scale = Math.min(1, WIDEST_PICTURE / Math.max(1, display.bounds.width));
    const scaled = (side: number) => Math.max(1, Math.round(side * scale));
    const size = { width: scaled(display.bounds.width), height: scaled(display.bounds.height) };
    const picture = await withoutOverlay(overlay, () => screens.capture(display));
    if (!picture.ok) return undefined;
    const { bytes } = await picture.value.toJpeg({ size, quality: JPEG_QUALITY });
    if (bytes.length === 0) return undefined;
    return described({ bytes, ...size }, parts.targetName() || 'current display');
  }

  async function withoutOverlay<Result>(overlay: ShellWindow, work: () => Promise<Result>): Promise<Result> {
    const { visible, focused } = overlay.state;
    if (!visible) return work();
    try {
      await overlay.hide();
      await parts.pause(HIDING_MS);
      return await work();
    } finally {
      // The question may have been cancelled meanwhile.
      if (!overlay.state.closed && parts.overlayIsInUse()) await overlay.show({ focus: focused });
    }
  }

  function refusal(permissionStatus: string): Picture {
    return {
      ok: false,
      reason: 'screen_permission_required',
      permissionStatus,
      canOpenSettings: isMac,
      error: isMac
        ? `Allow ${parts.screenName} in System Settings → Privacy & Security → Screen & System Audio Recording, then restart ${BRAND_NAME}.`
        : `${BRAND_NAME} could not capture the current display. Check screen-capture permission and try again.`,
    };
  }

  return captureVoiceScreen;
}

function described({ bytes, width, height }: Capture, targetName: string) {
  return {
    ok: true,
    screenshotBase64: Buffer.from(bytes).toString('base64'),
    mimeType: 'image/jpeg',
    targetName,
    width: Math.max(1, width),
    height: Math.max(1, height),
  } as const;
}
