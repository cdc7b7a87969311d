import { registry } from './registry.ts';

// First of all: everything after this registers itself here.
Object.defineProperty(window, 'OrvanRenderer', { value: registry, enumerable: true });
