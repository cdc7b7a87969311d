import { CONTROLLER_AREAS } from './areas.ts';
import { composePage } from './compose-page.ts';
import { startPage } from './start/first-screen.ts';

// The page controller: makes the page of its features, then shows it.
// When the script has ended, as in `bundle/main.ts`.
queueMicrotask(() => startPage(composePage(CONTROLLER_AREAS)));
