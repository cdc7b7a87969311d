import type { TaskExecution } from '#shared/turns/execution.ts';
import type { PlannedTask } from '#shared/turns/plan.ts';
import type { ContentPublishing, WordpressBlogs } from '../providers/contract.ts';

export * from './content-media.ts';
export { createContentPublishing } from './content-publishing.ts';

export interface Publishing {
  /** Saved documents, and what is special about publishing them through a connected app. */
  readonly content: ContentPublishing;
  readonly blogs: WordpressBlogs;
  /** Prepares a post on one of the user's own blogs, up to the approval. */
  prepareTask(task: PlannedTask): Promise<TaskExecution>;
}
