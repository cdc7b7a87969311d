import { BUNDLE_AREAS } from './areas.ts';
import { startAreas } from './core/bundle-area.tsx';
import { pageLifetime } from './core/page-lifetime.ts';
import { registry } from './core/registry.ts';

// The component bundle.
Object.defineProperty(window, 'OrvanRenderer', { value: registry, enumerable: true });
// Once the script has ended: for the place of an error, or of a request, the engine reads every function anew that is
// still running, and this whole file is one. Whoever waits for the script hears of it after this.
queueMicrotask(() => startAreas(BUNDLE_AREAS, pageLifetime.create(window)));
