export function taskAddress(taskId: string): string {
  return `orvanta://tasks/${encodeURIComponent(taskId)}`;
}

/** The task that an address names, or the empty text. */
export function taskIdOfAddress(value: string): string {
  const url = URL.parse(value);
  if (url?.protocol !== 'orvanta:' || url.host !== 'tasks') return '';
  if (url.search || url.hash || url.username || url.password) return '';
  const segment = /^\/([^/]+)\/?$/.exec(url.pathname)?.[1];
  try {
    return decodeURIComponent(segment ?? '');
  } catch {
    return '';
  }
}
