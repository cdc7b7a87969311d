// Makes what people install: the application with its own Node.js, as a Debian package and as an archive to unpack.
import { execFile } from 'node:child_process';
import { cp, glob, mkdir, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { basename, join } from 'node:path';
import { promisify } from 'node:util';
import type { OutputFile } from 'esbuild';
import brand from '#shared/brand.json' with { type: 'json' };
import { BRAND_NAME } from '#shared/brand-config.ts';
import { readInstallation } from '../../apps/desktop-agent/host/app/installation.ts';
import { readReleaseConfig } from '../../apps/desktop-agent/host/app/release-config.ts';
import { buildPages } from '../../apps/desktop-agent/renderer/scripts/build-pages.ts';
import project from '../../package.json' with { type: 'json' };
import { bundleForPackage } from '../bundles/build-bundles.ts';
import { copyPackages } from './copy-packages.ts';

export interface BuiltPackage {
  readonly deb: string;
  readonly tarball: string;
  /** The folder that both hold. The program in it, `orvanta`, starts from any place. */
  readonly tree: string;
  /** Starts what is in `tree` with somebody inside who answers a test. No package holds it. */
  readonly testEntry: string;
}

const ROOT = join(import.meta.dirname, '../..');
const RENDERER = 'apps/desktop-agent/renderer';
const DEBIAN_NAMES: Readonly<Partial<Record<NodeJS.Architecture, string>>> = { x64: 'amd64', arm64: 'arm64' };

/** Chromium comes with Debian; the others are found as well. */
const ENGINES = ['chromium', 'chromium-browser', 'google-chrome-stable', 'microsoft-edge-stable'];
/** Dates, numbers and the language that websites hear are English without them. Two engines bring theirs along. */
const LANGUAGES = 'chromium-l10n | chromium-browser-l10n | google-chrome-stable | microsoft-edge-stable';
/** By which the whole application folder can be started. */
const START = 'dist/node/apps.desktop-agent.host.start-installed.js';
const BUNDLES = 'resources/app/dist/node';
const TEST_ENTRY = 'tests.fixture.inside.js';
const OF_ROOT = ['--owner=0', '--group=0'];
const OWNER_CHECK_POLICY = 'com.orvanta.passwords.policy';

/** Brings the program for each kind of processor in a package of its own. */
const nodePackage = createRequire(join(ROOT, 'node_modules/node/package.json'));
const run = promisify(execFile);

/** Fills the folder `out` anew. */
export async function buildPackage({
  out,
  compression = 6,
}: {
  readonly out: string;
  /** From 1, which is quick, to 9. */
  readonly compression?: number;
}): Promise<BuiltPackage> {
  const architecture = DEBIAN_NAMES[process.arch];
  if (process.platform !== 'linux' || !architecture)
    throw new Error('Packages can be made on Linux only, for x64 and arm64.');
  const { version } = project;
  const system = join(out, 'system');
  const tree = join(out, 'orvanta');
  const deb = join(out, `orvanta_${version}_${architecture}.deb`);
  const tarball = join(out, `orvanta-${version}-linux-${process.arch}.tar.gz`);

  await rm(out, { recursive: true, force: true });
  const bundles = await bundleForPackage();
  const isTestEntry = ({ path }: OutputFile) => path.includes(TEST_ENTRY);
  await fillTree(
    join(system, 'opt/orvanta'),
    bundles.filter((file) => !isTestEntry(file)),
  );
  await addSystemFiles(system);
  await run('chmod', ['-R', 'u=rwX,go=rX', system]);
  const { stdout: sizes } = await run('du', ['--apparent-size', '-sk', system]);
  await writeFile(join(system, 'DEBIAN/control'), debianControl(architecture, Number.parseInt(sizes, 10)));
  await Promise.all([
    run('dpkg-deb', ['--root-owner-group', '-Zgzip', `-z${compression}`, '--build', system, deb]),
    run('tar', [`-Igzip -${compression}`, '-cf', tarball, ...OF_ROOT, '-C', join(system, 'opt'), 'orvanta']),
  ]);
  await rename(join(system, 'opt/orvanta'), tree);
  await rm(system, { recursive: true });
  await writeBundles(tree, bundles.filter(isTestEntry));
  return { deb, tarball, tree, testEntry: join(tree, BUNDLES, TEST_ENTRY) };
}

async function fillTree(tree: string, bundles: readonly OutputFile[]): Promise<void> {
  const application = join(tree, 'resources/app');
  await mkdir(application, { recursive: true });
  const { name, version, type } = project;
  // The publisher's own file, where there is one.
  const ownConfig = readReleaseConfig(readInstallation(ROOT));
  const releaseConfig = {
    environment: 'production',
    // The usual channel offers what a publisher's service has reviewed. Without one there is nobody who reviews.
    ...(!ownConfig.brokerUrl && { releaseChannel: 'stable' }),
    ...ownConfig,
  };
  await Promise.all([
    cp(join(import.meta.dirname, 'orvanta'), join(tree, 'orvanta')),
    cp(process.execPath, join(tree, 'node')),
    cp(nodePackage.resolve(`node-linux-${process.arch}/LICENSE`), join(tree, 'LICENSE.node')),
    ...['README.md', 'ARCHITECTURE.md'].map((name) => cp(join(ROOT, name), join(tree, name))),
    cp(join(ROOT, 'docs'), join(tree, 'docs'), { recursive: true }),
    writeJson(join(tree, 'resources/release-config.json'), releaseConfig),
    writeJson(join(application, 'package.json'), { name, version, type, main: START, packaged: true }),
    buildPages(join(application, RENDERER, 'dist'), version, { sourceMaps: false }),
    copyReadFiles(application),
    writeBundles(tree, bundles),
    copyPackages(
      bundles.filter(({ path }) => path.endsWith('.js')).map(({ text }) => text),
      join(application, 'node_modules'),
    ),
  ]);
}

async function writeBundles(tree: string, files: readonly OutputFile[]): Promise<void> {
  await mkdir(join(tree, BUNDLES), { recursive: true });
  await Promise.all(
    files.map(({ path, contents }) => writeFile(join(tree, BUNDLES, basename(path)), contents)),
  );
}

/** Files that modules read beside themselves. */
async function copyReadFiles(application: string): Promise<void> {
  const patterns = ['apps/desktop-agent/{common,host,shell,src}/**/*', `${RENDERER}/public/**/*`];
  const code = ['**/*.{ts,mjs,md,json}', '**/{testing,fixtures}/**'];
  for await (const entry of glob(patterns, { cwd: ROOT, exclude: code, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    const file = join(entry.parentPath, entry.name).slice(ROOT.length + 1);
    await cp(join(ROOT, file), join(application, file));
  }
}

/** What a Debian system needs beside the application folder to offer the application. */
async function addSystemFiles(system: string): Promise<void> {
  const place = async (source: string, target: string) =>
    cp(source, join(system, target), { recursive: true });
  const share = 'usr/share';
  const host = join(ROOT, 'apps/desktop-agent/host');
  await Promise.all([
    place(join(import.meta.dirname, 'orvanta.desktop'), `${share}/applications/orvanta.desktop`),
    place(join(ROOT, RENDERER, 'public/brand-mark.svg'), `${share}/icons/hicolor/scalable/apps/orvanta.svg`),
    place(join(host, 'app/application-icon.png'), `${share}/pixmaps/orvanta.png`),
    place(
      join(host, `passwords/owner-check/${OWNER_CHECK_POLICY}`),
      `${share}/polkit-1/actions/${OWNER_CHECK_POLICY}`,
    ),
    mkdir(join(system, 'usr/bin'), { recursive: true }).then(() =>
      symlink('../../opt/orvanta/orvanta', join(system, 'usr/bin/orvanta')),
    ),
    place(join(import.meta.dirname, 'debian'), 'DEBIAN'),
  ]);
}

function debianControl(architecture: string, kilobytes: number): string {
  return `Package: ${project.name}
Version: ${project.version.replace('-', '~')}
Architecture: ${architecture}
Maintainer: ${BRAND_NAME} <${brand.helloEmail}>
Section: web
Priority: optional
Installed-Size: ${kilobytes}
Depends: ${ENGINES.join(' | ')}, libc6 (>= 2.28), libstdc++6
Recommends: xdg-utils, libsecret-tools, speech-dispatcher-espeak-ng, ${LANGUAGES}
Provides: www-browser
Description: ${project.description}
`;
}

function writeJson(file: string, value: unknown): Promise<void> {
  return writeFile(file, `${JSON.stringify(value, null, 2)}\n`);
}
