// What a search knows of the person: strengths that their own words prove. It is analysed again only when something
// that matters has changed.
import { join } from 'node:path';
import { resumesFolder } from '#common/documents/saved-files.ts';
import { sha256 } from '#common/sha256.ts';
import { listOf } from '#shared/checks.ts';
import type { JobSearchInputs } from '#shared/jobs/job-search.ts';
import {
  type EvidenceDocument,
  type Resume,
  type ResumeStrength,
  readProfile,
  resumeProfileFile,
  type StoredProfile,
  writePrivateFile,
} from '../../documents/contract.ts';
import type { NormalizedPreferences } from '../preferences.ts';

/**
 * The format of stored profiles. It counts up when they hold something else than before, so that old ones are
 * made again.
 */
const PROFILE_FORMAT = 4;

export interface Candidate {
  /** Without one the background was typed. */
  readonly resume: Resume | null;
  readonly text: string;
  readonly evidence: EvidenceDocument;
}

export interface ReusableProfile {
  readonly strengths: readonly ResumeStrength[];
  readonly contactProfile: readonly unknown[];
}

export interface ProfileDetails extends ReusableProfile {
  readonly preferences: string;
  readonly normalized: NormalizedPreferences;
  readonly inputs: JobSearchInputs;
}

export const latestProfileFile = (root: string): string => join(resumesFolder(root), 'latest-profile.json');

export function analysisKey({ text }: Candidate, preferences: string, revision: string): string {
  return sha256(JSON.stringify([text, preferences, revision, PROFILE_FORMAT]));
}

/** The stored analysis of a background, if it is about just this. */
export async function findProfile(
  root: string,
  candidate: Candidate,
  key: string,
): Promise<ReusableProfile | null> {
  const profile = await readProfile(profileFile(root, candidate));
  const strengths = listOf(profile.strengths) as unknown[] as ResumeStrength[];
  if (profile.analysisKey !== key || strengths.length === 0) return null;
  return { strengths, contactProfile: listOf(profile.contactProfile) };
}

export async function saveProfile(
  root: string,
  candidate: Candidate,
  key: string,
  { strengths, contactProfile, preferences, normalized, inputs }: ProfileDetails,
): Promise<void> {
  const { resume, text } = candidate;
  const { roles, locations, extra, isStructured } = normalized;
  const stored: StoredProfile = {
    analysisKey: key,
    resumeTextHash: sha256(text),
    contactProfile,
    resumeId: resume?.id ?? null,
    experience: resume ? undefined : text,
    preferences,
    roles,
    locations,
    linkedinUrl: inputs.linkedinUrl?.trim() || undefined,
    preferencesExtra: isStructured ? extra : undefined,
    strengths,
    analyzedAt: new Date().toISOString(),
  };
  const profile = JSON.stringify(stored);
  await writePrivateFile(profileFile(root, candidate), profile);
  await writePrivateFile(latestProfileFile(root), profile);
}

function profileFile(root: string, { resume }: Candidate): string {
  return resumeProfileFile(root, resume?.id ?? 'background');
}
