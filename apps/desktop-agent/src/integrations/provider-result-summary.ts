const LONGEST_SUMMARY = 1000;

/** What a provider's tool answered in words. */
export function providerResultSummary(
  result: { content?: readonly { type: string; text?: unknown }[] } | null | undefined,
): string {
  const texts = (result?.content ?? [])
    .filter(({ type }) => type === 'text')
    .map(({ text }) => String(text ?? '').trim());
  return texts.filter(Boolean).join('\n\n').slice(0, LONGEST_SUMMARY);
}
