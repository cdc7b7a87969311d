export type CodedError<Code extends string = string> = Error & { code: Code };

/** An ordinary error that callers tell apart by its code, not by its words. */
export function codedError<Code extends string, Fields extends object = object>(
  code: Code,
  message: string,
  fields?: Fields & { cause?: unknown },
): CodedError<Code> & Fields {
  const { cause, ...own } = fields ?? ({} as { cause?: unknown });
  const error = new Error(message, cause === undefined ? undefined : { cause });
  return Object.assign(error, own as Fields, { code });
}

/** The code an error carries, else the empty text. Anything may have been thrown. */
export function errorCode(error: unknown): string {
  return String((error as Partial<CodedError> | null | undefined)?.code ?? '');
}

export function errorMessage(error: unknown): string {
  return String((error as Partial<Error> | null | undefined)?.message ?? '');
}
