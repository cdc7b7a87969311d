import type { Bounds, PageView, ShellWindow } from '#shell/types/index.ts';
import type { PageField } from './target/dictation-target.ts';

export type { PageField } from './target/dictation-target.ts';

export interface Voice {
  /** The window that shows the voice assistant. Its page may use the bridge, though it has no tabs. */
  readonly overlayWindow: ShellWindow | undefined;
  /** Whether dictation into fields is possible here and switched on. */
  readonly dictationAvailable: () => boolean;
  /**
   * Dictates into a field of a web page, whose place is given in the page's own pixels. Refused while the page isn't
   * the one that the person sees, and while a question or dictation runs.
   */
  startFieldDictation(
    page: PageView,
    area: FieldArea,
    field: Pick<PageField, 'insert'>,
  ): Promise<{ readonly ok: boolean }>;
}

export interface FieldArea extends Pick<Bounds, 'width' | 'height'> {
  readonly left: number;
  readonly top: number;
}
