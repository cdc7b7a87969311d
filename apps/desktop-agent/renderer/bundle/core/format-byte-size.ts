const KB = 1024;
const MB = KB * KB;

export function formatByteSize(bytes: number): string {
  const size = Number.isFinite(bytes) ? Math.max(0, bytes) : 0;
  if (size < KB) return `${size} B`;
  if (size < MB) return `${Math.round(size / KB)} KB`;
  return `${(size / MB).toFixed(size < 10 * MB ? 1 : 0)} MB`;
}
