import { createHash } from 'node:crypto';

import { type EveryMember, listOf, membersOf, textOf, type Unread } from '#shared/checks.ts';
import type { AgentAppearance, AgentProfile } from '#shared/skills/contract.ts';
import { mergeItems, mergeText } from '#shared/text/merge-changes.ts';

const LONGEST: Readonly<Record<Exclude<keyof AgentProfile, 'starters' | 'capabilityPolicy'>, number>> = {
  name: 160,
  description: 500,
  instructions: 16_000,
  boundaries: 4000,
};
const COLORS = ['violet', 'blue', 'teal', 'amber', 'rose'] as const;

export function cleanText(value: unknown, longest: number): string {
  return textOf(value).replaceAll('\r', '').trim().slice(0, longest);
}

/** The fields of a profile that the value has, cleaned. */
export function partialProfile(value: unknown): Partial<AgentProfile> {
  const given = membersOf(value);
  const texts = Object.entries(LONGEST)
    .filter(([field]) => Object.hasOwn(given, field))
    .map(([field, longest]) => [field, cleanText(given[field], longest)]);
  const starters = [
    ...new Set(
      listOf(membersOf(value as Unread<AgentProfile>).starters).flatMap(
        (starter) => cleanText(starter, 240) || [],
      ),
    ),
  ];
  return {
    ...Object.fromEntries(texts),
    ...(Object.hasOwn(given, 'starters') && { starters: starters.slice(0, 4) }),
    capabilityPolicy: 'all',
  };
}

/**
 * What the person and the Agent Builder have both made of a profile that was as `before`. An agent has one name: the
 * person's.
 */
export function mergeProfiles(
  before: Partial<AgentProfile>,
  persons: Partial<AgentProfile>,
  builders: Partial<AgentProfile>,
): Partial<AgentProfile> {
  const text = (field: 'description' | 'instructions' | 'boundaries') =>
    mergeText(before[field] ?? '', persons[field] ?? '', builders[field] ?? '');
  const isNamed = (persons.name ?? '') !== (before.name ?? '');
  return partialProfile({
    name: isNamed ? persons.name : builders.name,
    description: text('description'),
    instructions: text('instructions'),
    boundaries: text('boundaries'),
    starters: mergeItems(before.starters ?? [], persons.starters ?? [], builders.starters ?? []),
  });
}

/** Throws unless every field is there. The order of the fields is part of a revision's checksum. */
export function completeProfile(value: unknown): AgentProfile {
  const { name, description, instructions, boundaries, starters } = partialProfile(value);
  if (name && description && instructions && boundaries && starters?.length) {
    return {
      name,
      description,
      instructions,
      boundaries,
      starters,
      capabilityPolicy: 'all',
    } satisfies EveryMember<AgentProfile>;
  }
  throw new Error(
    'Complete the name, description, instructions, boundaries, and at least one conversation starter.',
  );
}

export function appearanceOf(id: string): AgentAppearance {
  const firstByte = createHash('sha256').update(id).digest().readUInt8();
  return { icon: 'spark', color: COLORS[firstByte % COLORS.length]! };
}
