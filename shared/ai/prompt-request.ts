/** Names a prompt that only the hosted service holds. */
export interface PromptDescriptor {
  template: string;
  variables: Record<string, unknown>;
  /** What joins its parts. */
  separator: string;
}

export interface JoinedPrompt {
  parts: PromptPart[];
  separator: string;
}

/**
 * Joined prompts may be parts of others, and each level keeps its own separator.
 */
export type PromptPart = PromptDescriptor | JoinedPrompt | string;

export function getPrompt(template: string, variables: PromptVariables = {}): PromptDescriptor {
  return describe(template, variables, ' ');
}

/** A prompt whose parts stand on lines of their own. */
export function getPromptLines(template: string, variables: PromptVariables = {}): PromptDescriptor {
  return describe(template, variables, '\n');
}

export function joinPrompts(
  parts: readonly (PromptPart | null | undefined | false)[],
  separator = ' ',
): JoinedPrompt {
  // Drops null, undefined, false and empty text, so no separator is left doubled; the order stays.
  // A joined prompt without parts is an object and therefore remains.
  return { parts: parts.filter(isPart), separator };
}

type PromptVariables = Readonly<Record<string, unknown>>;

function isPart(part: PromptPart | null | undefined | false): part is PromptPart {
  return Boolean(part);
}

function describe(template: string, variables: PromptVariables, separator: string): PromptDescriptor {
  // JSON would leave out a variable that is undefined; as null it keeps its name. `??` spares 0,
  // false and empty text, which `||` would replace.
  const written = Object.entries(variables).map(([name, value]) => [name, value ?? null]);
  return { template, variables: Object.fromEntries(written), separator };
}
