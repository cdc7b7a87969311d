import type { AreaContract, Done } from '../contracts/area-contract.ts';
import type { ViewBounds } from '../tabs/surface.ts';

/** The form of the page composer: normal, minimized or expanded. */
export interface ComposerState {
  readonly minimized: boolean;
  readonly expanded: boolean;
}

export interface ComposerOptions extends Partial<ComposerState> {
  readonly visible?: boolean;
  /** Where it stands in the window in its normal form. */
  readonly bounds?: ViewBounds;
  /** The area that it must stay in. */
  readonly containerBounds?: ViewBounds;
}

export interface PageToolsContract extends AreaContract {
  methods: {
    openDevTools(pageId: string): Done;
    setComposer(options: ComposerOptions): Done & Omit<ComposerOptions, 'containerBounds'>;
  };
  events: {
    /** The person wants a bookmark. Both are empty when no website is in front. */
    bookmarkPage: { readonly url: string; readonly title: string };
    composerSubmit: string;
    composerVoiceMode: undefined;
  };
}
