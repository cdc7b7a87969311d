/** A path into the agent's own folder. A name may have blanks in it, so it ends with its extension where it has one. */
const OWN_FILE =
  /(?<![^\s("“])(?:[A-Za-z]:)?[\\/](?:[^\n]*?[\\/])?profiles[\\/][^\s\\/]+[\\/]workspace(?:[\\/]([^\n]*?\.[A-Za-z]\w*(?![\w.]*\w)|[^\s]*[^\s.,;:]))?/g;

/** Tells where a file of the agent's lies as people do. Its whole path is long, and leads to where nobody looks. */
export function ownFilesInWords(text: string): string {
  return text.replace(OWN_FILE, (_, name?: string) =>
    name ? `${name} in your workspace` : 'your workspace',
  );
}
