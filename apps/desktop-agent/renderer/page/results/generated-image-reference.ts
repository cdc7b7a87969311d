import { isIntegerWithin, matches, membersOf } from '#shared/checks.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { ConversationMessage } from '../../contracts/tasks/conversation/conversation.ts';

const ASSET_ID = /^[0-9a-f]{32}$/;
const LARGEST_SIDE = 4096;

export interface GeneratedImageReference {
  readonly assetId: string;
  readonly width: number | null;
  readonly height: number | null;
}

export function generatedImageReference(value: unknown): GeneratedImageReference | null {
  const { assetId, width, height } = membersOf(value);
  return matches(assetId, ASSET_ID) ? { assetId, width: side(width), height: side(height) } : null;
}

/** The image that a task made, or got from a connected app, also when another step of it waits or has failed. */
export function imageOfExecution(
  execution: Partial<TaskExecution> | null | undefined,
): GeneratedImageReference | null {
  return generatedImageReference(execution?.generatedImage);
}

/** The image of a result, or else the one that was saved with its answer. */
export function generatedImageForResult(
  execution: Partial<TaskExecution> | null | undefined,
  saved: unknown,
): ConversationMessage['generatedImage'] {
  const image = imageOfExecution(execution) ?? generatedImageReference(saved);
  return image && { ...image, filename: 'generated-image.png' };
}

function side(value: unknown): number | null {
  return isIntegerWithin(value, 1, LARGEST_SIDE) ? value : null;
}
