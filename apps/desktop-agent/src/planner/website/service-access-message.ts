import { listOf, membersOf, textOf } from '#shared/checks.ts';

/** What the user reads on how to use a service without a connection. */
export function serviceAccessMessage(guide: unknown): string {
  const { nativeAction, connectionSummary, website } = membersOf(guide);
  if (nativeAction) return textOf(connectionSummary);
  const { steps, unavailableHelp } = membersOf(website);
  const numbered = listOf(steps).map((step, index) => `${index + 1}. ${textOf(step)}`);
  return [
    textOf(connectionSummary),
    ['**Set up website access**', ...numbered].join('\n'),
    textOf(unavailableHelp),
  ].join('\n\n');
}
