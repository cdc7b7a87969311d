import { type JsonRecord, textOf } from '#shared/checks.ts';
import { withoutHandoffCredential } from '#shared/web/handoff-fragment.ts';
import { hasUserInfo, parseWebUrl } from '#shared/web/web-url.ts';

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

export function readActivePage(request: JsonRecord): ActivePage {
  const activeBrowserUrl = withoutHandoffCredential(textOf(request.activeBrowserUrl).trim()) || null;
  const activePageContext = request.activePageContext === true && activeBrowserUrl !== null;
  return {
    activeBrowserUrl,
    activeBrowserPageId: textOf(request.activeBrowserPageId).trim() || null,
    activePageContext,
    sourceWebsiteUrl: activePageContext ? readSourceWebsite(request.sourceWebsiteUrl) : null,
  };
}

function readSourceWebsite(value: unknown): string | null {
  const url = parseWebUrl(value);
  return url && !hasUserInfo(url) ? url.href : null;
}
