import { type RuntimeArea, vacant } from '../area.ts';
import { noUserPlaces } from './user-places.ts';

export function create(): RuntimeArea {
  return {
    turn: { userPlaces: noUserPlaces },
    routes: [
      { step: 15, name: 'library', create: vacant },
      { step: 15, name: 'appFolders', create: vacant },
      { step: 16, name: 'spaces', create: vacant },
      { step: 19, name: 'suggestions', create: vacant },
      { step: 20, name: 'todos', create: vacant },
      { step: 30, name: 'homeActivity', create: vacant },
    ],
  };
}
