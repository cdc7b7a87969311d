// What a page may be offered to capture: other tabs of its own storage, and what is on the desktop.
import type { DesktopSource, DisplayCapture, DisplayCaptureGrant } from '#shell/types/index.ts';
import { browserPageTitle, type Tab, type Tabs } from '../../tabs/contract.ts';

export type ShareKind = 'tab' | 'window' | 'screen';

export interface ShareSource {
  readonly id: string;
  readonly kind: ShareKind;
  readonly name: string;
  /** Whether it is still the same page, window or screen. */
  isAvailable(): boolean;
  /** Undefined when there is no picture of it. */
  readonly readPreview?: () => Promise<string | undefined>;
  grant(shareAudio: boolean): DisplayCaptureGrant;
}

export interface SourceList {
  readonly sources: readonly ShareSource[];
  /** For windows and screens, all at once: pictures and icons as data addresses. */
  readDesktopPreviews(): Promise<readonly SourcePictures[]>;
}

export interface SourcePictures {
  readonly id: string;
  readonly preview?: string | undefined;
  readonly icon?: string | undefined;
}

export function createShareSources(parts: {
  readonly tabs: Pick<Tabs, 'all' | 'isLive' | 'windowOf'>;
  readonly displayCapture: Pick<DisplayCapture, 'sources'>;
}) {
  const { tabs, displayCapture } = parts;

  /** Fails only when there is nothing to offer because the system refuses to tell. */
  return async (requester: Tab, { withDesktop }: { withDesktop: boolean }): Promise<SourceList> => {
    const offered = tabSources(requester, tabs);
    const desktop = !withDesktop
      ? []
      : await displayCapture.sources().catch((error: unknown) => {
          if (offered.length > 0) return [];
          throw error;
        });
    return {
      sources: [...offered, ...desktop.map(desktopSource)],
      async readDesktopPreviews() {
        if (desktop.length === 0) return [];
        const seen = await displayCapture.sources({ previews: true });
        return seen.map(({ id, preview, icon }) => ({
          id,
          preview: imageAddress(preview, 'jpeg'),
          icon: imageAddress(icon, 'png'),
        }));
      },
    };
  };
}

function tabSources(requester: Tab, tabs: Pick<Tabs, 'all' | 'isLive' | 'windowOf'>): ShareSource[] {
  const isOffered = (tab: Tab) =>
    tab !== requester &&
    tab.userVisible &&
    !tab.discardedPage &&
    tab.partition === requester.partition &&
    /^https?:\/\//i.test(tab.currentUrl);
  return tabs
    .all()
    .filter(isOffered)
    .map((tab) => {
      const { currentUrl: url, resourceDocumentEpoch: document, view } = tab;
      const window = tabs.windowOf(tab);
      const isAvailable = () =>
        tabs.isLive(tab) &&
        tab.resourceDocumentEpoch === document &&
        tab.currentUrl === url &&
        tabs.windowOf(tab) === window;
      return {
        id: `tab:${view.id}`,
        kind: 'tab',
        name: browserPageTitle(tab) || URL.parse(url)?.host || '',
        isAvailable,
        async readPreview() {
          if (!isAvailable()) return undefined;
          const { bytes } = await view.capture({ format: 'jpeg', quality: 50 });
          return imageAddress(bytes, 'jpeg');
        },
        grant: (shareAudio) => ({ video: view, ...(shareAudio && { audio: view }) }),
      } satisfies ShareSource;
    });
}

/**
 * A screen or window as the picker lists it. The shell itself makes sure that it is still there. Its sound
 * can't be had from this engine.
 */
function desktopSource(source: DesktopSource): ShareSource {
  return {
    id: source.id,
    kind: source.id.startsWith('screen:') ? 'screen' : 'window',
    name: source.name || 'Untitled window',
    isAvailable: () => true,
    grant: () => ({ video: source }),
  };
}

function imageAddress(bytes: Uint8Array | undefined, format: string): string | undefined {
  return bytes && `data:image/${format};base64,${Buffer.from(bytes).toString('base64')}`;
}
