interface NamedTool {
  readonly name?: unknown;
  readonly title?: unknown;
  readonly description?: unknown;
}

/**
 * Of an app with more tools than can be sent, those whose words the request shares, in their order. A word that few
 * tools have counts most.
 */
export function toolsForRequest<Tool extends NamedTool>(
  tools: readonly Tool[],
  request: string,
  most: number,
): readonly Tool[] {
  if (tools.length <= most) return tools;
  const words = tools.map(({ name, title, description }) => stemsOf([name, title, description].join(' ')));
  const uses = new Map<string, number>();
  for (const word of words.flatMap((of) => [...of])) uses.set(word, (uses.get(word) ?? 0) + 1);
  const asked = [...stemsOf(request)];
  const fit = words.map((of) =>
    asked.reduce((sum, word) => sum + (of.has(word) ? 1 / (uses.get(word) ?? 1) : 0), 0),
  );
  const likeliest = [...tools.keys()].sort((a, b) => (fit[b] ?? 0) - (fit[a] ?? 0) || a - b).slice(0, most);
  return likeliest.sort((a, b) => a - b).flatMap((index) => tools[index] ?? []);
}

/** The beginnings of words without a plural's "s", so that "invoices" finds `getInvoice`, and "note" `notes.list`. */
function stemsOf(text: string): Set<string> {
  const words =
    text
      .replace(/(\p{Ll})(\p{Lu})/gu, '$1 $2')
      .toLowerCase()
      .match(/[\p{L}\p{N}]+/gu) ?? [];
  return new Set(words.filter((word) => word.length > 2).map((word) => word.replace(/s$/, '').slice(0, 5)));
}
