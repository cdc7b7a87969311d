export interface TargetRest {
  /** Between the slashes, decoded. */
  readonly segments: readonly string[];
  readonly query: URLSearchParams;
}

/** Reads what follows the prefix of a route. What cannot be decoded names nothing that exists. */
export function readTargetRest(rest: string): TargetRest {
  const [path = '', query = ''] = splitOnce(rest, '?');
  return { segments: path.split('/').map(decode), query: new URLSearchParams(query) };
}

function splitOnce(text: string, separator: string): string[] {
  const at = text.indexOf(separator);
  return at < 0 ? [text] : [text.slice(0, at), text.slice(at + 1)];
}

function decode(segment: string): string {
  try {
    return decodeURIComponent(segment);
  } catch {
    return '';
  }
}
