import { BUNDLE_AREAS } from './areas.ts';
import { startAreas } from './core/bundle-area.tsx';
import { pageLifetime } from './core/page-lifetime.ts';
import { registry } from './core/registry.ts';

// The component bundle.
Object.defineProperty(window, 'OrvanRenderer', { value: registry, enumerable: true });
startAreas(BUNDLE_AREAS, pageLifetime.create(window));
