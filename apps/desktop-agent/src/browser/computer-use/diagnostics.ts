import { isRecord } from '#shared/checks.ts';

const OMITTED = /^(?:image_url|encrypted_content|authorization|cookie|password|token|apiKey)$/i;

/** A debug line of computer use, for a developer who asked for them. */
export function computerUseDiagnostic(event: string, data: unknown, env = process.env): void {
  if (env.ORVAN_ENV !== 'local' || env.ORVAN_COMPUTER_USE_DEBUG !== '1') return;
  try {
    console.info(JSON.stringify({ event: `computer_use_debug.${event}`, data }, withoutSecrets));
  } catch {
    // A debug line never stops a run.
  }
}

function withoutSecrets(key: string, value: unknown): unknown {
  if (OMITTED.test(key)) return '[omitted]';
  return isRecord(value) && value.type === 'reasoning' ? { type: value.type, id: value.id } : value;
}
