export interface TurnOptions {
  readonly fixedResponse?: unknown;
  readonly suppressUserMessageCount?: unknown;
  readonly suppressInitialUserMessage?: unknown;
  readonly continuation?: unknown;
  readonly userMessageId?: string | null;
}

export interface UserMessage {
  readonly hasMessage: boolean;
  readonly options?: TurnOptions;
  readonly createId?: () => string;
}

/** The id under which a turn's message counts once, however often it is sent. Null when it must not count. */
export function userMessageIdFor({
  hasMessage,
  options = {},
  createId = () => crypto.randomUUID(),
}: UserMessage): string | null {
  const { fixedResponse, suppressUserMessageCount, suppressInitialUserMessage, continuation } = options;
  const isFixed = typeof fixedResponse === 'string' && fixedResponse.trim() !== '';
  if (isFixed || !hasMessage || suppressUserMessageCount || suppressInitialUserMessage || continuation)
    return null;
  if (options.userMessageId) return options.userMessageId;
  try {
    return createId();
  } catch {
    return null;
  }
}

export function userMessageIdHeader(id: unknown): Record<string, string> {
  return typeof id === 'string' && id ? { 'x-orvan-user-message-id': id } : {};
}
