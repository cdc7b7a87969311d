import { constants, copyFileSync, readFileSync, statSync } from 'node:fs';
import { dirname } from 'node:path';

import { scheduleQuietly } from '#common/schedule.ts';
import { atomicWriteSync } from '#common/storage/atomic-write-sync.ts';
import { setAsideSync } from '#common/storage/damage-reports.ts';
import { keepCopySync } from '#common/storage/second-copy.ts';
import { logFailure, STORE_TOO_NEW } from '#common/storage/storage-trouble.ts';
import { isUiPreferenceKey, UI_PREFERENCES, type UiPreference } from '#shared/app/ui-preferences.ts';
import { isPlainRecord } from '#shared/bridge/bounded-value.ts';
import { codedError, errorCode } from '#shared/coded-error.ts';
import { parseJson } from '#shared/parse-json.ts';

export const UI_PREFERENCE_STORE_VERSION = 1;

export type PreferenceValues = Readonly<Record<string, string | boolean>>;

/**
 * Small choices of one profile in one file. Pages wait for the answers, so everything happens at once; every
 * operation reads the file anew. A damaged file is set aside, one of a newer version is refused and left alone.
 */
export interface UiPreferenceStore {
  readonly version: number;
  read(): PreferenceValues;
  /** Null without a value. */
  getString(key: string): string | null;
  /** False when the key or the value is refused; anything else that keeps it from being stored is an error. */
  setString(key: string, value: unknown): boolean;
  /** All or nothing. */
  setStrings(patch: Readonly<Record<string, unknown>>): boolean;
  getBoolean(key: string, fallback?: boolean): boolean;
  setBoolean(key: string, enabled: unknown): boolean;
  /** All or nothing. */
  setBooleans(patch: Readonly<Record<string, unknown>>): boolean;
}

const COMMON_LIMIT = 120;

/** How long after a failure the disk is asked again. */
const WRITE_AGAIN_MS = 5_000;

export function createUiPreferenceStore(
  file: string,
  keys: {
    readonly allowedStringKeys?: readonly string[];
    readonly allowedBooleanKeys?: readonly string[];
    /** What holds from then on when the file was damaged. */
    readonly afterDamage?: PreferenceValues;
  },
): UiPreferenceStore {
  const stringKeys = new Set(keys.allowedStringKeys);
  const booleanKeys = new Set(keys.allowedBooleanKeys);
  /** Choices that the disk has refused. It holds already, and goes along with whatever is written next. */
  let held: PreferenceValues = {};
  let cancelWrite = () => {};

  const read = (): PreferenceValues => ({ ...readFile(), ...held });

  function readFile(): PreferenceValues {
    const text = readText(file);
    if (text === undefined) return {};

    const found = parseJson(text);
    if (!isPlainRecord(found)) return setAside();
    const storedVersion = Number(found.version || 0);
    if (storedVersion > UI_PREFERENCE_STORE_VERSION) {
      throw codedError(
        STORE_TOO_NEW,
        `UI preference store version ${storedVersion} is newer than supported version ${UI_PREFERENCE_STORE_VERSION}.`,
      );
    }
    if (storedVersion < UI_PREFERENCE_STORE_VERSION) {
      backUpOnce(file, storedVersion);
      return sanitizeValues(found);
    }
    return isPlainRecord(found.values) ? sanitizeValues(found.values) : setAside();
  }

  function merge(patch: PreferenceValues, { isHeld = false } = {}): true {
    const values = sanitizeValues({ ...read(), ...patch });
    try {
      write(values);
      held = {};
    } catch (error) {
      if (!isHeld) throw error;
      logFailure(error);
      held = { ...held, ...patch };
      writeAgainSoon();
    }
    return true;
  }

  function write(values: PreferenceValues): void {
    const document = { version: UI_PREFERENCE_STORE_VERSION, values };
    atomicWriteSync(file, `${JSON.stringify(document, null, 2)}\n`);
    keepCopySync(file);
  }

  function writeAgainSoon(): void {
    cancelWrite();
    cancelWrite = scheduleQuietly(() => {
      if (Object.keys(held).length === 0) return;
      try {
        merge({});
      } catch {
        writeAgainSoon();
      }
    }, WRITE_AGAIN_MS);
  }

  function sanitizeValues(values: Readonly<Record<string, unknown>>): PreferenceValues {
    const kept: Record<string, string | boolean> = {};
    for (const [key, value] of Object.entries(values)) {
      if (booleanKeys.has(key)) kept[key] = value === true || value === 'true';
      if (!stringKeys.has(key)) continue;
      const text = fitted(key, asText(value));
      if (text !== undefined) kept[key] = text;
    }
    return kept;
  }

  /**
   * Sets a damaged file aside and begins a new one. Whatever keeps the old one from moving, the next write
   * replaces it anyway.
   */
  function setAside(): PreferenceValues {
    const { afterDamage } = keys;
    try {
      if (setAsideSync(file, 'settings')) return read();
      if (afterDamage) write(afterDamage);
    } catch {}
    return afterDamage ?? {};
  }

  function getString(key: string): string | null {
    if (!stringKeys.has(key)) return null;
    const value = read()[key];
    return value === undefined ? null : String(value);
  }

  function setString(key: string, value: unknown): boolean {
    const text = stringKeys.has(key) ? fitted(key, asText(value)) : undefined;
    if (text === undefined) return false;
    return merge({ [key]: text }, { isHeld: rulesOf(key).heldUntilWritten });
  }

  function setStrings(patch: Readonly<Record<string, unknown>>): boolean {
    return isPatchOf(patch, fitsWhole) && merge(patch);
  }

  function fitsWhole(key: string, value: unknown): value is string {
    return stringKeys.has(key) && typeof value === 'string' && value.length <= rulesOf(key).longest;
  }

  function getBoolean(key: string, fallback = false): boolean {
    if (!booleanKeys.has(key)) return false;
    return Boolean(read()[key] ?? fallback);
  }

  function setBoolean(key: string, enabled: unknown): boolean {
    return booleanKeys.has(key) && merge({ [key]: enabled === true });
  }

  function setBooleans(patch: Readonly<Record<string, unknown>>): boolean {
    return isPatchOf(patch, isSwitch) && merge(patch);
  }

  function isSwitch(key: string, value: unknown): value is boolean {
    return booleanKeys.has(key) && typeof value === 'boolean';
  }

  return Object.freeze({
    version: UI_PREFERENCE_STORE_VERSION,
    read,
    getString,
    setString,
    setStrings,
    getBoolean,
    setBoolean,
    setBooleans,
  });
}

function rulesOf(key: string): UiPreference & { readonly longest: number } {
  return { longest: COMMON_LIMIT, ...(isUiPreferenceKey(key) && UI_PREFERENCES[key]) };
}

/** The text as far as it may be kept. Undefined for one that is refused. */
function fitted(key: string, text: string): string | undefined {
  const { longest, whole } = rulesOf(key);
  if (text.length <= longest) return text;
  return whole ? undefined : text.slice(0, longest);
}

function asText(value: unknown): string {
  return String(value ?? '');
}

function isPatchOf<Value extends string | boolean>(
  patch: unknown,
  accepts: (key: string, value: unknown) => value is Value,
): patch is Record<string, Value> {
  return isPlainRecord(patch) && Object.entries(patch).every(([key, value]) => accepts(key, value));
}

/** The file's text. Undefined when there is no file yet. */
function readText(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8');
  } catch (error) {
    if (errorCode(error) !== 'ENOENT' || !canBeCreatedIn(dirname(file))) throw error;
    return undefined;
  }
}

/**
 * Whether a file could be made in a folder. A file where that should be, or a drive that is gone, is not the same as a
 * profile without choices.
 */
function canBeCreatedIn(folder: string): boolean {
  const found = statSync(folder, { throwIfNoEntry: false });
  if (found) return found.isDirectory();
  return dirname(folder) !== folder && canBeCreatedIn(dirname(folder));
}

function backUpOnce(file: string, storedVersion: number): void {
  const backup = `${file}.backup-v${storedVersion}-to-v${UI_PREFERENCE_STORE_VERSION}`;
  try {
    copyFileSync(file, backup, constants.COPYFILE_EXCL);
  } catch (error) {
    if (errorCode(error) !== 'EEXIST') throw error;
  }
}
