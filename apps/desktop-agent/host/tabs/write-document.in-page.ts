/** Replaces the document with this markup. Runs in the page as source text. */
export function writeDocument(html: string): void {
  const written = new DOMParser().parseFromString(html, 'text/html');
  document.documentElement.replaceWith(written.documentElement);
}
