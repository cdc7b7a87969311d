import { maskText } from '#shared/secrets/typed-secrets.ts';
import type { CrashEvent } from './optional-diagnostics.ts';

const MAXIMUM_LENGTH = 500;

const PERSONAL: readonly (readonly [pattern: RegExp, replacement: string])[] = [
  [/https?:\/\/\S*/gi, '[url]'],
  // Matches start at a word's beginning only, or a long text without any address would take for ever.
  [/(?<![\w.+-])[\w.+-]+@[\w.-]+\.[a-z]{2,}/gi, '[email]'],
  [/(?:\/Users\/|\/home\/|[A-Z]:\\Users\\)\S*/g, '[local-path]'],
];

/** Takes secrets, addresses, e-mail addresses and paths in a person's own folder out of a text. */
export function scrubDiagnosticText(value: unknown): string {
  return PERSONAL.reduce(
    (text, [pattern, replacement]) => text.replace(pattern, replacement),
    maskText(String(value ?? '')),
  ).slice(0, MAXIMUM_LENGTH);
}

/** What may leave this computer of a crash report. */
export function scrubDiagnosticEvent(event: CrashEvent): CrashEvent {
  const { request: _request, user: _user, message, exception, ...rest } = event;
  return {
    ...rest,
    ...(message !== undefined && { message: scrubDiagnosticText(message) }),
    ...(exception && {
      exception: {
        ...exception,
        values: exception.values?.map((entry) => ({ ...entry, value: scrubDiagnosticText(entry.value) })),
      },
    }),
    breadcrumbs: [],
  };
}
