import { resolve } from 'node:path';
import type { Plugin } from 'esbuild';

/**
 * Puts off the code for Markdown and formulas. It is the largest part of the page, and no start waits for it: it is
 * there, but runs when the first engine is created.
 */
export const deferMarkdownEngine: Plugin = {
  name: 'defer-markdown-engine',
  setup({ onResolve, onLoad }) {
    onResolve({ filter: /\/markdown-engine\.ts$/ }, ({ path, kind, resolveDir }) =>
      kind === 'import-statement' ? { path: resolve(resolveDir, path), namespace: 'deferred' } : undefined,
    );
    onLoad({ filter: /.*/, namespace: 'deferred' }, ({ path }) => ({
      contents: `export const createMarkdownEngine = (settings) =>
        require(${JSON.stringify(path)}).createMarkdownEngine(settings);`,
      resolveDir: resolve(path, '..'),
    }));
  },
};
