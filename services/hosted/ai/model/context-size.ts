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
  const suspected = new Set<number>();

  /** A size that only a count suggests is believed when it shows again: one that is round by chance doesn't. */
  function suspect(tokens: number): number {
    if (suspected.has(tokens)) size = Math.min(size, tokens);
    suspected.add(tokens);
    return tokens;
  }

  return {
    /** By how many tokens a prompt is too long, also for a size that only this question has met. */
    excessOf: (messages: readonly ChatMessage[], met = size) =>
      tokensIn(messages) - Math.min(size, met) * SHARE_OF_PROMPT,

    learnFrom({ contextTokens: told }: ModelRefusal, refused: readonly ChatMessage[]): void {
      // Pictures may have been what was too large.
      const hasPictures = refused.some(({ content }) => typeof content !== 'string');
      const most = told ?? (hasPictures ? size : Math.max(tokensIn(refused), SMALLEST_GUESS));
      size = Math.min(size, most);
    },

    /** The size, when the model seems to have read or written only what fits into one. */
    sizeMetBy(sent: readonly ChatMessage[], { text, isCutOff, usage }: ChatReply): number | undefined {
      const expected = tokensIn(sent);
      const { input_tokens: read = 0, output_tokens: written = 0 } = usage ?? {};
      // Less may also have been read because the server remembered the rest. A context has a round size.
      if (read >= SMALLEST_GUESS && read % 1024 === 0 && expected > read) return suspect(read);
      if (!isCutOff || text.length >= SHORT_REPLY || expected <= SHORT_PROMPT) return undefined;
      const all = read + written;
      return all >= SMALLEST_GUESS && all % 256 === 0 ? suspect(all) : expected * SHARE_OF_PROMPT;
    },
  };
}

export type ContextSize = ReturnType<typeof createContextSize>;
