import { textOf } from '#shared/checks.ts';

export function textOrNull(value: unknown): string | null {
  return textOf(value).trim() || null;
}

export function emailOrNull(value: unknown): string | null {
  return textOrNull(value)?.toLowerCase() ?? null;
}
