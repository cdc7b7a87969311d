import type { SavedAppLibrary } from './saved-apps.ts';
import type { Spaces } from './spaces.ts';
import type { Todos } from './todos.ts';

export type { TodoTurns } from './todo-turns.ts';
export type { UserPlaces } from './user-places.ts';

/** What other areas ask of Home's stores. */
export type Home = Pick<SavedAppLibrary, 'listSavedApps' | 'seedSavedAppsFromChrome'> &
  Pick<Spaces, 'listSpaces'> &
  Pick<Todos, 'addTodo' | 'updateTodo' | 'deleteTodo' | 'settleTodosOf'>;
