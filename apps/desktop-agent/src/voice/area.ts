/*
 * Registers the voice and Auto Browse routes, both at step 7. The meeting notes go in as a
 * function, so they are looked up only once a request needs them.
 */
import type { Runtime, RuntimeArea } from '../area.ts';
import { createAutoBrowseRoutes } from './auto-browse-routes.ts';
import { createVoiceRoutes } from './voice-routes.ts';

export function create(runtime: Runtime): RuntimeArea {
  const meetingNotes = () => runtime.areas.meetings;
  return {
    routes: [
      { step: 7, name: 'voice', create: () => createVoiceRoutes(runtime, meetingNotes) },
      { step: 7, name: 'autoBrowse', create: () => createAutoBrowseRoutes(runtime) },
    ],
  };
}
