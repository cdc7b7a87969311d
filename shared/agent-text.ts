/** Fills `{{name}}` in a text that the service wrote. What a fact holds is never searched for names again. */
export function interpolateAgentText(
  template: unknown,
  facts: Readonly<Record<string, unknown>> = {},
): string {
  return String(template ?? '').replace(/\{\{(\w+)\}\}/g, (_, name: string) =>
    Object.hasOwn(facts, name) ? String(facts[name] ?? '') : '',
  );
}
