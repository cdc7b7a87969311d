// The routes of what the sidebar shows: saved apps, bookmarks, folders and Spaces.
import { storageTrouble } from '#common/storage/storage-trouble.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { ApiFailure } from '#shared/contracts/routes.ts';
import { GENERAL_SPACE_KEY } from '#shared/home/contract.ts';
import { hasJsonContentType, readJsonRequest } from '../runtime/body-readers.ts';
import type { RouteHandler, RouteReply } from '../runtime/route.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { queryOf } from '../runtime/route-target.ts';
import { sendJson } from '../runtime/send-json.ts';
import type { AppFolders } from './app-folders.ts';
import type { Bookmarks } from './bookmarks.ts';
import type { SavedAppLibrary } from './saved-apps.ts';
import type { SpaceDeletion } from './space-deletion.ts';
import type { Spaces } from './spaces.ts';
import { refuse } from './store.ts';
import type { UserPlaces } from './user-places.ts';

export function createLibraryRouteHandler(
  library: SavedAppLibrary,
  bookmarks: Bookmarks,
  readBrowserImportSummary: UserPlaces['readBrowserImportSummary'],
): RouteHandler {
  const imported = async () => (await readBrowserImportSummary())?.bookmarks;
  const withApps = async <Result>(result: Result) => ({ ...result, apps: await library.listSavedApps() });

  return createRouteTable({
    async 'GET /api/saved-apps'(_request, reply) {
      const summary = await readBrowserImportSummary();
      const apps = await library.ensureSavedAppsFromChrome(summary);
      sendJson(reply, 200, { ok: true, apps, importPending: summary?.rankingPending === true });
    },
    'POST /api/saved-apps'(request, reply) {
      const body = readJsonRequest(request);
      return answer(reply, async () => withApps({ app: await library.saveApp(body) }));
    },
    'PUT /api/saved-apps/order'(request, reply) {
      const { ids } = readJsonRequest(request);
      return answer(reply, async () => ({ apps: await library.reorderSavedApps(ids) }));
    },
    'PUT /api/saved-apps/:id/last-visited-url'(request, reply, id) {
      const body = readJsonRequest(request);
      return answer(reply, async () => ({
        app: await library.updateSavedAppLastVisitedUrl(decoded(id), body),
      }));
    },
    'PUT /api/saved-apps/*'(request, reply, rest) {
      const [, appId, accountId] = /^([^/]+)\/accounts\/([^/]+)\/label$/.exec(rest) ?? [];
      if (!appId || !accountId) return sendJson(reply, 404, { ok: false, error: 'Not found.' });
      const body = readJsonRequest(request);
      return answer(reply, async () => ({
        app: await library.updateSavedAppAccountLabel(decoded(appId), decoded(accountId), body),
      }));
    },
    'DELETE /api/saved-apps/*'(_request, reply, rest) {
      const [, appId, accountId] = /^([^/]+)\/accounts\/([^/]+)$/.exec(rest) ?? [];
      return answer(reply, async () =>
        withApps(
          appId && accountId
            ? await library.removeSavedAppAccount(decoded(appId), decoded(accountId))
            : { app: await library.removeSavedApp(decoded(rest)) },
        ),
      );
    },

    async 'GET /api/bookmarks'(_request, reply) {
      sendJson(reply, 200, { ok: true, bookmarks: await bookmarks.listBookmarks(await imported()) });
    },
    'POST /api/bookmarks'(request, reply) {
      const body = readJsonRequest(request);
      return answer(reply, async () => bookmarks.addBookmark(body, await imported()));
    },
    'DELETE /api/bookmarks/*': (_request, reply, id) =>
      answer(reply, async () => bookmarks.removeBookmark(decoded(id), await imported())),
  });
}

export function createAppFolderRouteHandler(folders: AppFolders, deletion: SpaceDeletion): RouteHandler {
  return createRouteTable({
    'GET /api/app-folders': (_request, reply) => answer(reply, deletion.listLivingFolders),
    'POST /api/app-folders': (request, reply) =>
      answer(reply, async () => ({ folder: await folders.createAppFolder(readJsonRequest(request)) })),
    'PUT /api/app-folders/order': (request, reply) =>
      answer(reply, () => folders.reorderAppFolderRows(readJsonRequest(request))),
    'POST /api/app-folders/move-space': (request, reply) =>
      answer(reply, () => {
        const { fromSpaceId, toSpaceId, appIds } = readJsonRequest(request);
        return folders.moveFoldersToSpace(fromSpaceId, toSpaceId, appIds);
      }),
    'PUT /api/app-folders/assignment': (request, reply) =>
      answer(reply, async () => ({ assignment: await folders.assignAppToFolder(readJsonRequest(request)) })),
    'PATCH /api/app-folders/:id': (request, reply, id) =>
      answer(reply, async () => ({
        folder: await folders.updateAppFolder(decoded(id), readJsonRequest(request)),
      })),
    'DELETE /api/app-folders/:id': (_request, reply, id) =>
      answer(reply, async () => ({ folder: await folders.deleteAppFolder(decoded(id)) })),
  });
}

export function createSpacesRouteHandler(spaces: Spaces, deletion: SpaceDeletion): RouteHandler {
  const notFound = (reply: RouteReply<ApiFailure>) =>
    sendJson(reply, 404, { ok: false, error: 'Space route was not found.' });

  const handle = createRouteTable({
    'GET /api/spaces?'(request, reply) {
      const includeArchived = queryOf(request).get('includeArchived') === '1';
      return answer(reply, () => spaces.listSpaces({ includeArchived }));
    },
    'POST /api/spaces': (request, reply) =>
      answer(reply, async () => ({ space: await spaces.createSpace(readJsonRequest(request)) }), 201),
    'POST /api/spaces/active': (request, reply) =>
      answer(reply, async () => ({
        activeSpaceId: await spaces.setActiveSpace(readJsonRequest(request).spaceId),
      })),
    'PATCH /api/spaces/:id': (request, reply, id) =>
      answer(reply, async () => ({ space: await spaces.updateSpace(decoded(id), readJsonRequest(request)) })),
    'POST /api/spaces/:id/archive': (_request, reply, id) =>
      answer(reply, async () => ({ space: await spaces.setSpaceArchived(decoded(id), true) })),
    'POST /api/spaces/:id/restore': (_request, reply, id) =>
      answer(reply, async () => ({ space: await spaces.setSpaceArchived(decoded(id), false) })),
    'POST /api/spaces/__general__/hidden': (request, reply) =>
      answer(reply, async () => ({ hidden: await spaces.hideInGeneral(readJsonRequest(request)) }), 201),
    'POST /api/spaces/:id/resources': (request, reply, id) =>
      answer(
        reply,
        async () => ({ resource: await spaces.addSpaceResource(decoded(id), readJsonRequest(request)) }),
        201,
      ),
    'DELETE /api/spaces/*'(request, reply, rest) {
      const [id = '', list, entryId] = rest.split('?', 1)[0]!.split('/').filter(Boolean);
      if (entryId && list === 'hidden' && id === GENERAL_SPACE_KEY) {
        return answer(reply, async () => ({ removed: await spaces.showInGeneral(decoded(entryId)) }));
      }
      if (entryId && list === 'resources') {
        return answer(reply, async () => ({
          removed: await spaces.removeSpaceResource(decoded(id), decoded(entryId)),
        }));
      }
      if (!id || list) return notFound(reply);
      // A body that is overlooked would cost the folders that it was to move.
      if (!hasJsonContentType(request)) {
        return sendJson(reply, 415, { ok: false, error: 'Requests must use a supported content type.' });
      }
      return answer(reply, () => deletion.deleteSpace(decoded(id), readJsonRequest(request)));
    },
  });

  return async (request, reply) => {
    if (!/^\/api\/spaces(?:[/?]|$)/.test(request.url)) return false;
    if (!(await handle(request, reply))) notFound(reply);
    return true;
  };
}

/** Answers with what the work gives, or with the words in which a store refused it. */
async function answer<Payload>(
  reply: RouteReply<Payload | ApiFailure>,
  work: () => Promise<Omit<Exclude<NoInfer<Payload>, ApiFailure>, 'ok'>>,
  status = 200,
): Promise<void> {
  try {
    sendJson(reply, status, { ok: true, ...(await work()) } as Payload);
  } catch (error) {
    const failure: ApiFailure = { ok: false, error: storageTrouble(error) || errorMessage(error) };
    sendJson(reply, 400, failure);
  }
}

function decoded(segment: string): string {
  try {
    return decodeURIComponent(segment);
  } catch {
    return refuse('The address of the request is malformed.');
  }
}
