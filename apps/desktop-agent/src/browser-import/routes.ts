/*
 * Serves two HTTP routes: one reports the import status, the other runs an import of a browser
 * profile and replies with its result. After a successful import the summary is handed to Home to
 * seed saved apps, and whatever that step yields is added to the result without undoing the
 * import. The run is then logged, answered and announced through the callback, in that order.
 */
import type { ImportedBrowserData, ImportRefusal } from '#shared/browser-import/contract.ts';
import { CHROME_IMPORT_LIMITS } from '#shared/browser-import/contract.ts';
import { textOf } from '#shared/checks.ts';
import { errorCode } from '#shared/coded-error.ts';
import type { Home } from '../home/contract.ts';
import { readJsonRequest } from '../runtime/body-readers.ts';
import type { RouteHandler } from '../runtime/route.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { sendJson } from '../runtime/send-json.ts';
import { logAction } from '../storage/action-log.ts';
import type { BrowserImport } from './contract.ts';

export function createBrowserImportRoutes(
  rootDir: string,
  browserImport: BrowserImport,
  home: () => Pick<Home, 'seedSavedAppsFromChrome'>,
  imported: () => void,
): RouteHandler {
  /** Fills the apps library with the sites that matter most. The import stands, whatever comes of that. */
  async function withApps(result: ImportedBrowserData | ImportRefusal) {
    // A refusal passes through unchanged, so Home is not asked and no apps member is added.
    if (!result.ok) return result;
    const appsPending = { ...result, appsPending: true } as const;
    // While the ranking is pending the summary is not handed to Home, and the result only says
    // that the apps are still to come.
    if (result.summary.rankingPending) return appsPending;
    try {
      return { ...result, savedApps: await home().seedSavedAppsFromChrome(result.summary) };
    } catch (error) {
      // This one code is treated like a pending ranking. Other errors become a warning, and in
      // both cases the result keeps its ok: true.
      if (errorCode(error) === 'PRODUCT_POLICY_UNAVAILABLE') return appsPending;
      const warning =
        'Bookmarks were imported, but Apps could not be refreshed. You can try importing again.';
      return { ...result, warning };
    }
  }

  return createRouteTable({
    'GET /api/browser-import/status': async (_request, reply) =>
      sendJson(reply, 200, { ok: true, ...(await browserImport.getBrowserImportStatus()) }),

    async 'POST /api/browser-import/run'(request, reply) {
      const { browserId, profileId, confirm, includeOpenTabs, limit } = readJsonRequest(request);
      // Taken before the import starts, since the log entry is written only after the import and
      // the seeding are over.
      const startedAt = new Date().toISOString();
      const result = await withApps(
        await browserImport.importBrowserProfile({
          browserId: textOf(browserId),
          profileId: profileId === null || profileId === undefined ? null : textOf(profileId),
          confirm: Boolean(confirm),
          includeOpenTabs: includeOpenTabs === true,
          limit: Number(limit ?? CHROME_IMPORT_LIMITS.historyDefault),
        }),
      );
      const logged = {
        ok: result.ok,
        action: 'browser_profile_import',
        source: result.ok ? result.browser.id : 'unsupported_browser',
        reason: result.ok ? null : result.reason,
      };
      await logAction(rootDir, 'import browser profile', logged, startedAt);
      sendJson(reply, 200, result);
      // Refusals are also sent with status 200, so the callback depends on the result itself. It
      // also runs when the apps are pending or carry a warning.
      if (result.ok) imported();
    },
  });
}
