/*
 * Turns a description into a stored picture and reports the outcome as a task result. A blank
 * description ends in a question to the person before the generator is called. Otherwise the
 * generator's bytes go to the asset store, and the result carries the id that comes back. Failed
 * and refused generation become results with reasons of their own, while a cancelled request is
 * thrown on.
 */
import { BRAND_NAME } from '#shared/brand-config.ts';
import { membersOf, textOf } from '#shared/checks.ts';
import { errorCode, errorMessage } from '#shared/coded-error.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { TaskInputs } from '#shared/turns/plan.ts';
import type { GenerateImage } from '../../hosted/ai/operations/images.ts';
import type { ActionPrompts } from '../../planner/action-prompts.ts';
import type { ImageAssets } from './image-assets.ts';

export interface ImageTools {
  /** Has proved that the picture can be shown, and charges only then. */
  readonly generate: GenerateImage;
  readonly assets: ImageAssets;
  readonly prompts: ActionPrompts;
}

const action = 'generate_image';

/** The executor of `generate_image`. Its result names the stored picture and never holds it. */
export async function generateConversationImage(
  { description }: TaskInputs,
  { generate, assets, prompts }: ImageTools,
): Promise<TaskExecution> {
  const prompt = textOf(description).trim();
  if (!prompt) {
    const missingFields = ['description'];
    return {
      ok: false,
      action,
      needsUserInput: true,
      reason: 'missing_input',
      missingFields,
      pendingTask: { action, description: null },
      message: prompts.promptForActionFields(action, missingFields),
    };
  }

  let image: Awaited<ReturnType<GenerateImage>>;
  try {
    image = await generate({ prompt, profile: 'conversation' });
  } catch (error) {
    // A cancellation is no failure to tell the person about, so it must reach the caller as an
    // error and not as a result.
    if (errorCode(error) === 'REQUEST_CANCELLED') throw error;
    const { status } = membersOf(error);
    const message = errorMessage(error) || `${BRAND_NAME} couldn't create the image. Try again.`;
    const failure = { ok: false, action, reason: 'image_generation_failed', message } as const;
    // The status is added only where the error had a numeric one, so the member is absent rather
    // than undefined.
    return typeof status === 'number' ? { ...failure, status } : failure;
  }
  if (image.ok !== true) {
    const message = textOf(image.error) || `${BRAND_NAME} image generation is not available right now.`;
    return { ok: false, action, reason: 'image_generation_unavailable', message };
  }

  const bytes = Buffer.from(textOf(image.imageBase64), 'base64');
  // This is outside the `try`: a picture that can't be stored rejects the whole task and isn't
  // reported as a failed generation.
  const { assetId } = await assets.saveGeneratedImageAsset(bytes);
  return {
    ok: true,
    action,
    presentation: 'conversation',
    message: "Here's your image.",
    generatedImage: { assetId, mimeType: 'image/png', width: image.width, height: image.height, prompt },
  };
}
