import { browserRoots, findImportBrowser } from '#common/browser-import/browsers.ts';
import { detectChromiumProfiles, type SourceProfile } from '#common/browser-import/chromium.ts';

export type { SourceProfile };

const PASSWORD_SOURCES: ReadonlySet<string> = new Set(['chrome', 'comet', 'dia']);

/** The profiles of another browser whose passwords can be imported; none where it isn't installed. */
export async function detectPasswordImportProfiles(browserId: string): Promise<SourceProfile[]> {
  if (!PASSWORD_SOURCES.has(browserId)) return [];
  return detectChromiumProfiles(browserRoots(findImportBrowser(browserId)));
}

export const detectChromeProfiles = (): Promise<SourceProfile[]> => detectPasswordImportProfiles('chrome');
