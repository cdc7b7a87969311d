import { type ChatMessage, type ChatReply, type ModelRefusal, tokensIn } from './chat-model.ts';

/** What is left of the context for the answer, and for tokens that were not counted. */
const SHARE_OF_PROMPT = 0.75;
const SMALLEST_GUESS = 2048;
const SHORT_REPLY = 1500;
const SHORT_PROMPT = 1500;

/**
 * How much a model can read at once: as the person says, or as its server has let on. Not every server refuses what
 * is too long. Some cut it and tell only how much was read, and some end the answer when the context is full.
 */
export function createContextSize(contextTokens = Number.POSITIVE_INFINITY) {
  let size = contextTokens;

  return {
    /** By how many tokens a prompt is too long. */
    excessOf: (messages: readonly ChatMessage[]) => tokensIn(messages) - size * SHARE_OF_PROMPT,

    learnFrom({ contextTokens: told }: ModelRefusal, refused: readonly ChatMessage[]): void {
      // Pictures may have been what was too large.
      const hasPictures = refused.some(({ content }) => typeof content !== 'string');
      const most = told ?? (hasPictures ? size : Math.max(tokensIn(refused), SMALLEST_GUESS));
      size = Math.min(size, most);
    },

    /** Whether the model seems to have read or written only what fits, and would do better with a shorter prompt. */
    wasTooSmallFor(sent: readonly ChatMessage[], { text, isCutOff, usage }: ChatReply): boolean {
      const expected = tokensIn(sent);
      const { input_tokens: read = 0, output_tokens: written = 0 } = usage ?? {};
      // Less may also have been read because the server remembered the rest. Its context has a round size.
      const wasCut = read > 0 && read % 1024 === 0 && expected > 1.5 * read;
      const isFull = isCutOff && text.length < SHORT_REPLY && expected > SHORT_PROMPT;
      if (wasCut) size = Math.min(size, read);
      if (isFull && (read + written) % 256 === 0 && read > 0) size = Math.min(size, read + written);
      return wasCut || isFull;
    },
  };
}

export type ContextSize = ReturnType<typeof createContextSize>;
