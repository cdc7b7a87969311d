import { maskText } from '#shared/secrets/typed-secrets.ts';

const MINIMUM_SECRET_LENGTH = 6;
const MAXIMUM_TEXT_LENGTH = 8000;
const MAXIMUM_DEPTH = 4;

/** Everything else that looks like a secret, whoever it belongs to. Beginnings are fixed so that long texts stay cheap. */
const SECRET_LOOKS: readonly (readonly [pattern: RegExp, replacement: string])[] = [
  [/\bBearer\s+[^\s"',;]+/gi, 'Bearer [redacted]'],
  [/\beyJ[\w.-]{8,}/g, '[redacted token]'],
  [/(?<![\w-])[\w-]{12,}\.[\w-]{12,}\.[\w-]{8,}(?![\w-])/g, '[redacted token]'],
  [
    /((?:access[_-]?token|refresh[_-]?token|api[_-]?key|client[_-]?secret|password)["']?\s*[:=]\s*)(?:"[^"]*"|'[^']*'|[^\s,;}]+)/gi,
    '$1[redacted]',
  ],
  [/<Buffer(?:\s+[\da-f]{2})+[^>]*>/gi, '[redacted binary]'],
];
const ADDRESS = /[a-z][a-z\d+.-]{0,30}:\/\/[^\s"'<>]+/gi;

/** Every text in a value that is long enough to be a secret. */
export function credentialDebugSecrets(value: unknown): string[] {
  const seen = new Set<object>();

  function collect(item: unknown, depth: number): string[] {
    if (typeof item === 'string') return item.length >= MINIMUM_SECRET_LENGTH ? [item] : [];
    if (typeof item !== 'object' || item === null || depth >= MAXIMUM_DEPTH || seen.has(item)) return [];
    seen.add(item);
    return Object.values(item).flatMap((entry) => collect(entry, depth + 1));
  }

  return collect(value, 0);
}

/** Makes a text fit for a report that leaves the computer. */
export function redactEnrollmentDebug(value: unknown, secrets: readonly string[] = []): string {
  const known = [...new Set(secrets)]
    .filter((secret) => secret.length >= MINIMUM_SECRET_LENGTH)
    .sort((a, b) => b.length - a.length);
  let text = String(value ?? '');
  for (const secret of known) text = text.replaceAll(secret, '[redacted]');
  for (const [pattern, replacement] of SECRET_LOOKS) text = text.replace(pattern, replacement);
  return maskText(text.replace(ADDRESS, bareAddress)).slice(0, MAXIMUM_TEXT_LENGTH);
}

function bareAddress(text: string): string {
  const url = URL.parse(text);
  if (!url) return '[redacted URL]';
  url.username = '';
  url.password = '';
  url.search = '';
  url.hash = '';
  return url.href;
}
