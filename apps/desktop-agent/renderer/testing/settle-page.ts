import { afterAll } from 'vitest';

// The page's own, whatever a test has put in their place.
const { requestAnimationFrame, setTimeout } = globalThis;

// No test page is laid out, so nothing in it ever changes its size.
globalThis.ResizeObserver ??= class {
  observe() {}
  unobserve() {}
  disconnect() {}
};

// Components go on with their effects after the next frame: not when the page of the test is gone.
afterAll(() => new Promise<void>((resolve) => requestAnimationFrame(() => setTimeout(resolve))));
