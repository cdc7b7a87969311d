import { stringify } from 'yaml';

import { BRAND_NAME } from '../brand-config.ts';
import { LONGEST_DESCRIPTION, MANIFEST_FILE, MANIFEST_KEY } from './agent-skill-document.ts';
import { agentSkillSlug } from './agent-skill-slug.ts';
import { trimmedText } from './package-values.ts';

/** What of a manifest its document tells. */
interface DescribedSkill {
  readonly id?: unknown;
  readonly name?: unknown;
  readonly schemaVersion?: unknown;
  /** What the skill is for and how to go about it, in its author's words. */
  readonly notes?: unknown;
}

interface DocumentTexts {
  readonly name?: string;
  readonly description?: string;
  readonly license?: string;
  readonly compatibility?: string;
}

/** The SKILL.md of a skill that came as a mere manifest. */
export function createAgentSkillDocument(manifest: DescribedSkill, texts: DocumentTexts = {}): string {
  const name = texts.name || agentSkillSlug(manifest.id);
  const notes = trimmedText(manifest.notes);
  const description =
    notes ||
    trimmedText(texts.description) ||
    `${trimmedText(manifest.name)}. Use for the matching ${BRAND_NAME} action.`;
  const frontMatter = {
    name,
    description: shortened(description),
    license: texts.license || 'Apache-2.0',
    compatibility:
      texts.compatibility || `Requires ${BRAND_NAME} with the matching reviewed execution capability.`,
    metadata: {
      author: 'orvanta',
      version: String(manifest.schemaVersion ?? 1),
      [MANIFEST_KEY]: MANIFEST_FILE,
    },
  };
  const yaml = stringify(frontMatter, { schema: 'core', lineWidth: 0, aliasDuplicateObjects: false }).trim();
  return `---\n${yaml}\n---\n\n# ${trimmedText(manifest.name) || name}\n\n${description}\n`;
}

/** Cut to what a document may say of itself, at a whole character. The instructions below it are complete. */
function shortened(description: string): string {
  if (description.length <= LONGEST_DESCRIPTION) return description;
  return description
    .slice(0, LONGEST_DESCRIPTION)
    .replace(/[\uD800-\uDBFF]$/, '')
    .trimEnd();
}
