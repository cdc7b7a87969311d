import { cp, mkdir, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { basename, dirname, extname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { renderBrandTemplate } from '#shared/brand-config.ts';
import { inAscii } from '../../../../scripts/bundles/in-ascii.ts';
import { deferMarkdownEngine } from './defer-markdown-engine.ts';
import { readMainPage } from './main-page.ts';
import { RUNTIME_SCRIPTS, type RuntimeScript } from './runtime-scripts.ts';

const RENDERER = fileURLToPath(new URL('..', import.meta.url));
const { resolve } = createRequire(import.meta.url);
const TYPEFACE = resolve('inter-ui/variable/InterVariable.woff2');
/** For the small pages of the host, which carry it in their text. */
const SMALL_TYPEFACE = resolve('inter-ui/variable-latin/InterVariable-subset.woff2');
/** One for each kind of page. */
const STYLE_SHEETS = ['app', 'voice-overlay'];
const FORMULA_STYLES = resolve('katex/dist/katex.min.css');

/** Builds the folder that the page server serves, and puts it in place whole. */
export async function buildPages(
  folder: string,
  assetVersion: string,
  { sourceMaps = true } = {},
): Promise<void> {
  const work = `${folder}.${process.pid}`;
  await rm(work, { recursive: true, force: true });
  await mkdir(join(work, 'fonts'), { recursive: true });

  const written = await readdir(join(RENDERER, 'page/scripts'));
  await Promise.all([
    buildScripts(work, written, sourceMaps),
    buildStyles(work, assetVersion),
    copyPublicFiles(work, assetVersion),
    cp(TYPEFACE, join(work, 'fonts/InterVariable.woff2')),
    cp(SMALL_TYPEFACE, join(work, 'fonts/InterVariable-latin.woff2')),
    copyFormulaStyles(work),
  ]);

  await replaceFolder(folder, work);
}

async function replaceFolder(folder: string, successor: string): Promise<void> {
  await rm(folder, { recursive: true, force: true });
  try {
    await rename(successor, folder);
  } catch {
    // Another build of the same sources was a moment faster.
    await rm(successor, { recursive: true, force: true });
  }
}

async function buildScripts(work: string, written: readonly string[], sourceMaps: boolean): Promise<void> {
  const { outputFiles } = await build({
    absWorkingDir: RENDERER,
    entryPoints: [
      ...written.map((file) => ({
        in: `page/scripts/${file}`,
        out: `scripts/${basename(file, extname(file))}`,
      })),
      { in: 'bundle/main.ts', out: 'scripts/components' },
      { in: 'controller/main.ts', out: 'scripts/app' },
      { in: 'bundle/passwords/vault/main.tsx', out: 'scripts/password-manager' },
    ],
    outdir: work,
    bundle: true,
    write: false,
    format: 'iife',
    target: 'chrome130',
    jsx: 'automatic',
    jsxImportSource: 'preact',
    minify: true,
    sourcemap: sourceMaps && 'linked',
    legalComments: 'none',
    plugins: [deferMarkdownEngine],
    logLevel: 'warning',
  });
  await mkdir(join(work, 'scripts'), { recursive: true });
  await Promise.all(outputFiles.map(inAscii).map(({ path, contents }) => writeFile(path, contents)));
  // The components' styles come out beside their script.
  await mkdir(join(work, 'styles'), { recursive: true });
  await rename(join(work, 'scripts/components.css'), join(work, 'styles/components.css'));
}

async function buildStyles(work: string, assetVersion: string): Promise<void> {
  const { outputFiles } = await build({
    absWorkingDir: RENDERER,
    entryPoints: STYLE_SHEETS.map((name) => `public/styles/${name}.css`),
    outdir: 'styles',
    bundle: true,
    write: false,
    external: ['/fonts/*', '/images/*'],
    target: 'chrome130',
    minify: true,
    logLevel: 'warning',
  });
  await mkdir(join(work, 'styles'), { recursive: true });
  for (const { path, text } of outputFiles) {
    // The very address that the page fetches ahead; the bundler drops a query written in the source.
    const styles = text.replace(/\/fonts\/[\w.-]+/g, '$&?v={{ASSET_VERSION}}');
    await writeFile(join(work, 'styles', basename(path)), fillPage(styles, assetVersion));
  }
}

/** The typesetter's own styles and typefaces, in the one format that the engine asks for. */
async function copyFormulaStyles(work: string): Promise<void> {
  const styles = await readFile(FORMULA_STYLES, 'utf8');
  const otherFormats = /,url\([^)]+\.(?:woff|ttf)\) format\("\w+"\)/g;
  await mkdir(join(work, 'styles'), { recursive: true });
  await Promise.all([
    writeFile(
      join(work, 'styles/formulas.css'),
      styles.replace(otherFormats, '').replaceAll('url(fonts/', 'url(/fonts/'),
    ),
    cp(join(dirname(FORMULA_STYLES), 'fonts'), join(work, 'fonts'), {
      recursive: true,
      filter: (file) => !/\.(?:woff|ttf)$/.test(file),
    }),
  ]);
}

async function copyPublicFiles(work: string, assetVersion: string): Promise<void> {
  const files = await readdir(join(RENDERER, 'public'), { withFileTypes: true });
  await Promise.all(
    files.map(async (file) => {
      const from = join(RENDERER, 'public', file.name);
      const to = join(work, file.name);
      if (file.name === 'styles') return;
      if (extname(file.name) !== '.html') return cp(from, to, { recursive: true });
      const page = file.name === 'index.html' ? await readMainPage() : await readFile(from, 'utf8');
      await writeFile(to, fillPage(page, assetVersion));
    }),
  );
}

function fillPage(page: string, assetVersion: string): string {
  return renderBrandTemplate(page)
    .replaceAll('{{RUNTIME_SCRIPTS}}', () => RUNTIME_SCRIPTS.map(placeholder).join('\n    '))
    .replaceAll('{{ASSET_VERSION}}', () => encodeURIComponent(assetVersion));
}

/** A type that no page runs: the readiness gate loads these in order once the runtime can answer them. */
function placeholder({ name, isEssential }: RuntimeScript): string {
  const version = name === 'app' ? '?v={{ASSET_VERSION}}' : '';
  const mark = isEssential ? '="essential"' : '';
  return `<script type="application/x-orvan-runtime" data-runtime-script${mark} src="/scripts/${name}.js${version}"></script>`;
}
