import { CONTROLLER_AREAS } from './areas.ts';
import { composePage } from './compose-page.ts';
import { startPage } from './start/first-screen.ts';

// The page controller: makes the page of its features, then shows it.
// As in the bundle, not while the whole script counts as a running function.
queueMicrotask(() => startPage(composePage(CONTROLLER_AREAS)));
