// A post is handed over by its id. What it says, and where it goes, was put out by the step that prepared it.
import { membersOf, type Unread, type UnreadMembers } from '#shared/checks.ts';
import type { PreparedPost } from '#shared/publishing/contract.ts';
import type { WorkflowRun, WorkflowStep } from '#shared/workflows/contract.ts';
import { resolveBindings } from './bindings.ts';

interface FoundPost {
  readonly post: UnreadMembers<PreparedPost>;
  /** The step that prepared it. */
  readonly preparedBy: string;
}

/** The post that a step is to publish; null for a step that publishes none. */
export function preparedPost(
  run: Pick<WorkflowRun, 'inputs' | 'output'>,
  { inputs }: Pick<WorkflowStep, 'inputs'>,
): FoundPost | null {
  const asked = membersOf(resolveBindings(inputs, run) as Unread<PreparedPost>);
  const { documentId, revision, connectionRevision } = asked;
  if (!documentId || !revision || !connectionRevision) return null;
  for (const [preparedBy, output] of Object.entries(run.output)) {
    const post = membersOf(output as Unread<PreparedPost>);
    const isSame =
      post.documentId === documentId &&
      post.revision === revision &&
      post.connectionRevision === connectionRevision;
    if (isSame) return { post, preparedBy };
  }
  return null;
}

/** Whether a post becomes public. A step that doesn't say so means what was prepared. */
export const postStatus = (
  { status }: { readonly status?: unknown },
  prepared: UnreadMembers<PreparedPost>,
) => status || prepared.status;
