import { textOf } from '#shared/checks.ts';
import { LABELLED_SECRET } from '#shared/text/before-a-secret.ts';
import { redactGithubCredentials } from './credential-patterns.ts';

/** An API and its secret as the person typed them into a message. Lives in memory for one turn only. */
export interface InlineExecutionContext {
  /** The last encrypted address of the message. */
  apiUrl: string | null;
  urls: string[];
  credential: InlineCredential | null;
  redactedMessage: string;
}

export interface InlineCredential {
  value: string;
  /** How the message says that it is sent. */
  scheme: 'bearer' | 'header' | 'unspecified';
  headerName: string | null;
}

/** Masks what a text introduces as an API key, a bearer token or the like. */
export function redactInlineExecutionSecrets(value: unknown): string {
  return redactGithubCredentials(textOf(value)).replace(LABELLED_SECRET, '$1 [redacted]');
}

export function extractInlineExecutionContext(message: unknown): InlineExecutionContext {
  const text = textOf(message);
  const urls = text.match(/https?:\/\/[^\s"'<>`]+/gi) ?? [];
  return {
    apiUrl: urls.findLast((url) => /^https:/i.test(url)) ?? null,
    urls,
    credential: findCredential(text),
    redactedMessage: redactInlineExecutionSecrets(text),
  };
}

function findCredential(text: string): InlineCredential | null {
  const [, label = '', value = ''] = [...text.matchAll(LABELLED_SECRET)].at(-1) ?? [];
  if (!value) return null;
  const named = text.match(/\b(?:in|using|as)\s+(x-[a-z\d-]+|authorization)\b/i)?.[1]?.toLowerCase() ?? null;
  if (/bearer|access\s+token/i.test(label) || named === 'authorization') {
    return { value, scheme: 'bearer', headerName: 'authorization' };
  }
  return { value, scheme: named ? 'header' : 'unspecified', headerName: named };
}
