import { type ChildProcess, spawn } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { INSTALL_HOST } from './installation.ts';

export interface LaunchOptions {
  readonly program: string;
  /** The application's. */
  readonly name: string;
  readonly folder: string;
  readonly headless: boolean;
  readonly framePagePort: number;
  /** Of the command line, without the leading dashes. */
  readonly switches: ReadonlyMap<string, string>;
}

const WANTED_FEATURES = [
  'IsolatedWebApps',
  'IsolatedWebAppDevMode',
  'UnframedIwa',
  'DesktopPWAsAdditionalWindowingControls',
  'DesktopPWAsAdditionalWindowingControlsOnMove',
  // The first window waits for the network. On Linux its own process has no sandbox, so only its start is saved.
  ...(process.platform === 'linux' ? ['NetworkServiceInProcess2'] : []),
];

const UNWANTED_FEATURES = [
  // They would speak to the person, or look around in their network, beside the application.
  'Translate',
  'MediaRouter',
  // They ask the engine's maker for the time, and what it knows of the pages that are opened.
  'NetworkTimeServiceQuerying',
  'OptimizationHints',
  // The process it keeps ready suits none of our pages, which all have storage of their own.
  'SpareRendererForSitePerProcess',
  // With it a page's frame is made anew for each document, also of one site: some 15 ms of every load.
  'RenderDocument',
];

const UNWANTED_PAGE_FEATURES = [
  // Because of the debugging pipe every page would be told that a robot is using it, and sites refuse those.
  'AutomationControlled',
  // While file fields open our dialog, the engine refuses a site's own "Open…" and "Save as…" as if the person had
  // cancelled. Sites that don't find them use file fields and downloads.
  'FileSystemAccessLocal',
];

/**
 * The engine captures a window with this in its title, and the first screen, without asking the person: the host has
 * asked already. The same in every bundle of this process.
 */
export const SHARED_WINDOW_MARK = `orvanta-shares-${process.pid}`;

/**
 * Switches for an engine without a display. Nobody sees the pictures, so no process is spent on painting them quickly.
 */
export const WITHOUT_DISPLAY = [
  ['headless', 'new'],
  // The display that is assumed until the first window tells.
  ['screen-info', '{1440x900}'],
  ['disable-gpu', ''],
  ['in-process-gpu', ''],
  ['disable-software-rasterizer', ''],
] as const;

/** Where the engine keeps its profile, inside the shell's folder. */
export const ENGINE_FOLDER = 'engine';

/** Whether the engine can run in its sandbox, which it refuses to root. */
export function canHaveSandbox(): boolean {
  return process.getuid?.() !== 0;
}

/** The pipe's ends on our side. */
export const TO_ENGINE = 3;
export const FROM_ENGINE = 4;

/**
 * The folder with empty stand-ins for the desktop's tools. Installing would put a second Orvanta into the
 * desktop's menus, one that cannot start, and would take seconds for it. The engine finds these tools
 * instead, which do nothing.
 */
const NO_DESKTOP_TOOLS = join(import.meta.dirname, 'no-desktop-tools');

export function launchEngine(options: LaunchOptions): ChildProcess {
  return spawn(options.program, engineArguments(options), {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    env: process.platform === 'linux' ? withoutDesktopTools(process.env) : process.env,
  });
}

/** The version of the engine that last ran in this folder, for switches that depend on it; empty before the first. */
export function lastEngineVersion(folder: string): string {
  try {
    return readFileSync(join(folder, 'engine', 'Last Version'), 'utf8').trim();
  } catch {
    return '';
  }
}

function withoutDesktopTools(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return { ...env, PATH: [NO_DESKTOP_TOOLS, env.PATH].join(delimiter) };
}

export function engineArguments(options: LaunchOptions): string[] {
  const switches = new Map([
    ['remote-debugging-pipe', ''],
    // For the helper that pauses downloads; it only counts on our own pipe.
    ['enable-unsafe-extension-debugging', ''],
    ['user-data-dir', join(options.folder, ENGINE_FOLDER)],
    ['host-resolver-rules', `MAP ${INSTALL_HOST}:80 127.0.0.1:${options.framePagePort}`],
    // Docks and task lists find the application's icon by it.
    ['class', options.name],
    ['no-startup-window', ''],
    ['no-first-run', ''],
    ['no-default-browser-check', ''],
    ['hide-crash-restore-bubble', ''],
    // Nobody uses the browser's own extensions and accounts here; each would take its part of every start.
    ['disable-component-extensions-with-background-pages', ''],
    ['disable-default-apps', ''],
    ['disable-sync', ''],
    // At every start the engine would ask its maker's sign-in service who is there. It knows no port like this one.
    ['gaia-url', 'http://127.0.0.1:9'],
    // Crashes are the host's to report, and only when the person allows it.
    ['disable-breakpad', ''],
    ['disable-crash-reporter', ''],
    // Failed pages are tried again by the host, which knows when.
    ['disable-auto-reload', ''],
    ['auto-select-screen-capture-source', ''],
    ['auto-select-window-capture-source-by-title', SHARED_WINDOW_MARK],
    // Otherwise a page that has not painted yet swallows every key, the browser's own among them.
    ['allow-pre-commit-input', ''],
    // On Linux pages have a voice only so. It is looked for when one of them first speaks.
    ['enable-speech-dispatcher', ''],
    ...(options.headless ? WITHOUT_DISPLAY : []),
    ...(canHaveSandbox() ? [] : ([['no-sandbox', '']] as const)),
    ...options.switches,
  ]);
  const add = (name: string, features: readonly string[]) =>
    switches.set(name, [...features, switches.get(name)].filter(Boolean).join(','));
  add('enable-features', WANTED_FEATURES);
  add('disable-features', UNWANTED_FEATURES);
  add('disable-blink-features', UNWANTED_PAGE_FEATURES);
  return [...switches].map(([name, value]) => (value ? `--${name}=${value}` : `--${name}`));
}
