/** Words of a question. They are rare in a text and in most questions, so they would pass for telling. */
const ASKING_WORDS = /^(?:what|when|where|which|who|why|how|does|about|says?)$/;
/** A word tells little when more of the texts have it, whatever the language. */
const LARGEST_SHARE = 0.2;

/** The words of a text without their endings. Who asks when it will "close" means the line that says "closed". */
export const stemsIn = (text: string): ReadonlySet<string> =>
  new Set(
    text
      .toLowerCase()
      .match(/[\p{L}\p{N}]{3,}/gu)
      ?.map((word) => word.replace(/(?<=\p{L}{3})(?:ing|ed|es?|s)$/u, '')),
  );

/** The words of a question that tell which of some texts it is about. */
export function tellingWords(question: string, texts: readonly ReadonlySet<string>[]): string[] {
  const asked = question.replace(/[\p{L}\p{N}]+/gu, (word) =>
    ASKING_WORDS.test(word.toLowerCase()) ? '' : word,
  );
  return [...stemsIn(asked)].filter((word) => {
    const places = texts.filter((words) => words.has(word)).length;
    return places > 0 && places <= Math.max(1, texts.length * LARGEST_SHARE);
  });
}
