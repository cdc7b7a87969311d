import { IMAGE_CAPABILITIES } from '#shared/ai/billing-capabilities.ts';
import type { AIOperationFacts } from '#shared/ai/operations.ts';
import type { AIReply } from '#shared/ai/replies/replies.ts';
import { isOneOf } from '#shared/checks.ts';
import type { TaskBilling } from '../../credits/task-billing.ts';
import { decodeGeneratedImage } from '../decode-generated-image.ts';
import type { AskOperation } from './ask-operation.ts';

/** The picture as the service gives it, with its `width` and `height`. */
export type GenerateImage = (
  facts: AIOperationFacts<'generateImageWithAI'>,
) => Promise<AIReply<'generateImageWithAI'> & { readonly width?: number; readonly height?: number }>;

export function createGenerateImage(ask: AskOperation, { billTask }: TaskBilling): GenerateImage {
  return async (facts) => {
    const { billingCapability } = await ask('imageOptions', facts);
    if (!isOneOf(billingCapability, IMAGE_CAPABILITIES)) throw new Error('Invalid image credit policy.');
    const draw = async () => {
      const image = await ask('generateImageWithAI', facts);
      if (image.ok !== true) return image;
      const { width, height } = await decodeGeneratedImage(image);
      return { ...image, width, height };
    };
    // Pictures have a price of their own, whatever task they are for.
    return billTask(billingCapability, draw, { independent: true });
  };
}
