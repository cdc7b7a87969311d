import { parse } from 'yaml';

import { isFilledText, isRecord } from '../checks.ts';
import { hyphenated } from '../hyphenated.ts';

/** Under this key of its metadata a skill's document names the file with the skill's manifest. */
export const MANIFEST_KEY = 'orvanta.manifest';
export const MANIFEST_FILE = 'orvanta.json';

export const LONGEST_DESCRIPTION = 1024;
const LARGEST_DOCUMENT_BYTES = 512 * 1024;

/** Front matter between two lines of three hyphens, then the body. */
const LAYOUT = /^---[^\S\n]*\n(?<frontMatter>.*?)(?<=\n)---[^\S\n]*(?:\n(?<body>.*))?$/s;

/** A SKILL.md: what a skill is for, and instructions for whoever carries it out. */
export interface AgentSkillDocument {
  readonly name: string;
  readonly description: string;
  readonly license: string | null;
  readonly compatibility: string | null;
  readonly metadata: Readonly<Record<string, string>>;
  readonly allowedTools: string | null;
  readonly body: string;
}

interface ParseOptions {
  /** What messages call the document. */
  readonly file?: string;
  /** The folder that the document lies in: both must go by one name. */
  readonly directoryName?: string;
}

/** Reads a SKILL.md. Throws the first fault it finds, also one of the YAML reader. */
export function parseAgentSkillDocument(
  document: string,
  { file = 'SKILL.md', directoryName }: ParseOptions = {},
): AgentSkillDocument {
  const label = `Agent Skill ${file}`;
  if (isTooLargeDocument(document)) throw new Error(`${label} is too large.`);
  const { frontMatter, body = '' } = document.replace(/^\uFEFF/, '').match(LAYOUT)?.groups ?? {};
  if (frontMatter === undefined) throw new Error(`${label} must contain YAML frontmatter.`);
  const fields: unknown = parse(frontMatter, { schema: 'core', logLevel: 'error' });
  if (!isRecord(fields)) throw new Error(`${label} frontmatter must be a mapping.`);

  const name = boundedText(fields.name, 64, `${label} name`);
  if (name !== hyphenated(name)) {
    throw new Error(`${label} name must use lowercase letters, numbers, and single hyphens.`);
  }
  if (directoryName !== undefined && name !== directoryName) {
    throw new Error(`${label} name must match its parent directory.`);
  }
  return {
    name,
    description: boundedText(fields.description, LONGEST_DESCRIPTION, `${label} description`),
    license: optionalText(fields.license, 500, `${label} license`),
    compatibility: optionalText(fields.compatibility, 500, `${label} compatibility`),
    allowedTools: optionalText(fields['allowed-tools'], 2048, `${label} allowed-tools`),
    metadata: fields.metadata === undefined ? {} : textMap(fields.metadata, `${label} metadata`),
    body: body.trim(),
  };
}

export function isTooLargeDocument(document: string): boolean {
  return new TextEncoder().encode(document).length > LARGEST_DOCUMENT_BYTES;
}

function boundedText(value: unknown, longest: number, label: string): string {
  if (!isFilledText(value, longest)) throw new Error(`${label} must be between 1 and ${longest} characters.`);
  return value.trim();
}

function optionalText(value: unknown, longest: number, label: string): string | null {
  return value === undefined ? null : boundedText(value, longest, label);
}

function textMap(value: unknown, label: string): Record<string, string> {
  if (!isRecord(value)) throw new Error(`${label} must be a string map.`);
  const entries = Object.entries(value).map(([key, text]) => {
    if (typeof text !== 'string') throw new Error(`${label}.${key} must be a string.`);
    return [key, text];
  });
  return Object.fromEntries(entries);
}
