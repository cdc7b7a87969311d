import type { Runtime, RuntimeArea } from '../area.ts';
import { createAppFolders } from './app-folders.ts';
import { createBookmarks } from './bookmarks.ts';
import type { Home } from './contract.ts';
import { createHomeActivityRoute, createSuggestionsRouteHandler } from './home-routes.ts';
import {
  createAppFolderRouteHandler,
  createLibraryRouteHandler,
  createSpacesRouteHandler,
} from './library-routes.ts';
import { createSavedAppLibrary } from './saved-apps.ts';
import { createSpaceDeletion } from './space-deletion.ts';
import { createSpaces } from './spaces.ts';
import { createTodoRouteHandler } from './todo-routes.ts';
import { createTodoTurns } from './todo-turns.ts';
import { createTodos } from './todos.ts';

export function create({ rootDir, productPolicy, ai, areas, host, proposals }: Runtime): RuntimeArea<Home> {
  const library = createSavedAppLibrary(rootDir, productPolicy);
  const spaces = createSpaces(rootDir);
  const folders = createAppFolders(rootDir);
  const deletion = createSpaceDeletion(spaces, folders);
  const todos = createTodos(rootDir, ai.prepareTodoGroundworkWithAI, () =>
    host.send({ type: 'orvan-home:todos-changed' }),
  );
  const isStepWaiting = async (threadId: string) =>
    (await proposals.standings(threadId)).some(({ state }) => state === 'waits');
  const readBrowserImportSummary = () => areas.browserImport.readBrowserImportSummary();

  return {
    service: { ...library, ...spaces, ...todos },
    turn: {
      userPlaces: { listSavedApps: library.listSavedApps, readBrowserImportSummary },
      todoTurns: createTodoTurns(todos, isStepWaiting),
    },
    routes: [
      {
        step: 15,
        name: 'library',
        create: () => createLibraryRouteHandler(library, createBookmarks(rootDir), readBrowserImportSummary),
      },
      { step: 15, name: 'appFolders', create: () => createAppFolderRouteHandler(folders, deletion) },
      { step: 16, name: 'spaces', create: () => createSpacesRouteHandler(spaces, deletion) },
      { step: 19, name: 'suggestions', create: createSuggestionsRouteHandler },
      { step: 20, name: 'todos', create: (services) => createTodoRouteHandler(todos, services) },
      { step: 30, name: 'homeActivity', create: createHomeActivityRoute },
    ],
    start: () => todos.reopenInterruptedTodos(),
  };
}
