import { textOf } from '../checks.ts';
import { hyphenated } from '../hyphenated.ts';
import type { KnownWorkflowId } from './known-ids.ts';

interface PublicWorkflow {
  readonly slug: string;
  readonly name: string;
}

const LONGEST_SLUG = 120;

/** Workflows that are known under another name than their own. */
const PRESENTATIONS: ReadonlyMap<string, PublicWorkflow> = new Map([
  [
    'default.engineering-performance-report' satisfies KnownWorkflowId,
    { slug: 'jira-engineering-insights', name: 'Jira Engineering Insights' },
  ],
]);

/** Under what links and the public pages know a workflow of the catalog. */
export function publicWorkflowPresentation(workflow: { id?: unknown; name?: unknown }): PublicWorkflow {
  const name = textOf(workflow.name);
  return PRESENTATIONS.get(textOf(workflow.id)) ?? { slug: slugOf(name), name };
}

export function publicWorkflowSlug(workflow: { id?: unknown; name?: unknown }): string {
  return publicWorkflowPresentation(workflow).slug;
}

/** A name as a part of an address. Accents and apostrophes go, so that they don't tear a word apart. */
function slugOf(name: string): string {
  const plain = name.normalize('NFKD').replace(/[\u0300-\u036f'’]/g, '');
  return hyphenated(plain).slice(0, LONGEST_SLUG).replace(/-$/, '');
}
