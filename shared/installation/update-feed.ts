// The release feed: a folder on a web server with the downloads, and for each channel and system one signed file
// that names the newest release.
import { canonicalJson, sortedNames } from '../canonical-json.ts';
import { isIntegerWithin, isOneOf, listOf, matches, membersOf } from '../checks.ts';

export const UPDATE_CHANNELS = Object.freeze(['latest', 'beta', 'alpha', 'rc'] as const);
export type UpdateChannel = (typeof UPDATE_CHANNELS)[number];

/** As the names of the feed's files have them. */
export const UPDATE_SYSTEMS = Object.freeze({ darwin: 'mac', win32: 'windows', linux: 'linux' } as const);
export type UpdateSystem = (typeof UPDATE_SYSTEMS)[keyof typeof UPDATE_SYSTEMS];

export interface PublishedRelease {
  readonly channel: UpdateChannel;
  readonly system: UpdateSystem;
  readonly version: string;
  readonly files: readonly PublishedFile[];
}

export interface PublishedFile {
  /** Its name in the feed's folder. */
  readonly name: string;
  /** The processors it is for, as Node names them. */
  readonly arch: string;
  readonly size: number;
  /** In hexadecimal digits. */
  readonly sha512: string;
}

const LARGEST_FILE = 4 * 1024 ** 3;
const FILE_NAME = /^[\w+-][\w.+-]{0,199}$/;

export function releaseFileName(channel: UpdateChannel, system: UpdateSystem): string {
  return `${channel}-${system}.yml`;
}

/** What the signature is made over. Its first word keeps anything else that the same key signs from passing as a release. */
export function signedReleaseText(release: PublishedRelease): string {
  return `release:${canonicalJson(release, sortedNames)}`;
}

/** A release as the feed describes it; undefined for what is no release. */
export function readPublishedRelease(value: unknown): PublishedRelease | undefined {
  const { channel, system, version, files } = membersOf(value);
  if (!isOneOf(channel, UPDATE_CHANNELS) || !isOneOf(system, Object.values(UPDATE_SYSTEMS))) return undefined;
  const read = listOf(files).map(readFile);
  if (!validVersion(version) || !read.every((file) => file !== undefined)) return undefined;
  return { channel, system, version: validVersion(version), files: read };
}

function readFile(value: unknown): PublishedFile | undefined {
  const { name, arch, size, sha512 } = membersOf(value);
  return matches(name, FILE_NAME) &&
    matches(arch, /^\w{1,20}$/) &&
    isIntegerWithin(size, 1, LARGEST_FILE) &&
    matches(sha512, /^[0-9a-f]{128}$/)
    ? { name, arch, size, sha512 }
    : undefined;
}

/** The version that a text names; empty for a text that is no version. */
export function validVersion(value: unknown): string {
  const version = String(value ?? '').trim();
  return /^[A-Za-z0-9][A-Za-z0-9.+-]{0,63}$/.test(version) ? version : '';
}

const VERSION = /^(\d+\.\d+\.\d+)(?:-([\w.-]+))?(?:\+[\w.-]+)?$/;

/**
 * Whether one version is newer than the other, by the rules of semantic versions. What is no such version is newer than
 * nothing.
 */
export function isNewerVersion(candidate: string, current: string): boolean {
  const [one, other] = [VERSION.exec(candidate), VERSION.exec(current)];
  if (!one || !other) return false;
  const compare = new Intl.Collator('en', { numeric: true }).compare;
  const [, numbers = '', stage = ''] = one;
  const [, otherNumbers = '', otherStage = ''] = other;
  const difference = compare(numbers, otherNumbers);
  if (difference !== 0 || stage === otherStage) return difference > 0;
  // A release comes after all that led to it.
  return !stage || (otherStage !== '' && compare(stage, otherStage) > 0);
}
