import type { TurnRequest } from './turn-request.ts';

/** The page that the user has open. */
export interface ActivePage {
  readonly activeBrowserUrl: string | null;
  /** The tab that the turn names. */
  readonly activeBrowserPageId: string | null;
  /** The turn is about the page. */
  readonly activePageContext: boolean;
  /** Where the content of the page came from. */
  readonly sourceWebsiteUrl: string | null;
}

export function readActivePage(request: TurnRequest): ActivePage {
  const { activeBrowserUrl, activeBrowserPageId } = request;
  const activePageContext = request.activePageContext && activeBrowserUrl !== null;
  const sourceWebsiteUrl = activePageContext ? request.sourceWebsiteUrl : null;
  return { activeBrowserUrl, activeBrowserPageId, activePageContext, sourceWebsiteUrl };
}
