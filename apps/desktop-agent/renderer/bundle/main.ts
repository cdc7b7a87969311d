import { BUNDLE_AREAS } from './areas.ts';
import { startAreas } from './core/bundle-area.tsx';
import { pageLifetime } from './core/page-lifetime.ts';
import { registry } from './core/registry.ts';

// The component bundle.
Object.defineProperty(window, 'OrvanRenderer', { value: registry, enumerable: true });
// Not before the script has ended, and still before its `load` event. For the place of an error or a request the engine
// parses each function again that is running then, and the whole script is one.
queueMicrotask(() => startAreas(BUNDLE_AREAS, pageLifetime.create(window)));
