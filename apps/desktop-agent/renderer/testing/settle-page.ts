import { afterAll } from 'vitest';

// The page's own, whatever a test has put in their place.
const { requestAnimationFrame, setTimeout } = globalThis;

// Components go on with their effects after the next frame: not when the page of the test is gone.
afterAll(() => new Promise<void>((resolve) => requestAnimationFrame(() => setTimeout(resolve))));
