// The values that the user may pick for an argument, such as the authors of a site. Only reviewed reads supply them.
import type { InputChoiceSource } from '#shared/policy/execution/input-choices.ts';
import type { Transcript } from '#shared/providers/plan.ts';
import type { InputChoice } from '#shared/providers/tools.ts';
import { dataOfEntry, isErrorEntry, recordsAt, usableValues } from '../tools/results.ts';

/**
 * What the user may pick for missing inputs, by field, for the given site or else the one that was read last. A field
 * without values is left out.
 */
export function providerInputChoices(
  sources: readonly InputChoiceSource[] = [],
  transcript: Transcript,
  site?: unknown,
): Map<string, InputChoice[]> {
  const fields = new Map<string, InputChoice[]>();
  for (const source of sources) {
    const found = [...(fields.get(source.field) ?? []), ...choicesOf(source, transcript, site)];
    // A value keeps its first place and its newest label.
    const choices = [...new Map(found.map((choice) => [choice.value, choice])).values()];
    if (choices.length > 0) fields.set(source.field, choices.slice(0, 100));
  }
  return fields;
}

function choicesOf(source: InputChoiceSource, transcript: Transcript, site: unknown): InputChoice[] {
  const { actionField, executionAction, operationField, operation, siteField } = source;
  const reads = transcript.filter((entry) => {
    const args = entry.arguments ?? {};
    return (
      entry.tool === source.tool &&
      (!actionField || args[actionField] === executionAction) &&
      (!operationField || args[operationField] === operation) &&
      (args[siteField] ?? null) !== null &&
      !isErrorEntry(entry)
    );
  });
  const selected = String(site ?? reads.at(-1)?.arguments?.[siteField]);
  return reads
    .filter((read) => String(read.arguments?.[siteField]) === selected)
    .flatMap((read) => recordsAt(dataOfEntry(read), source.recordPaths))
    .flatMap((record) => {
      const [value] = usableValues(record, source.idFields);
      if (!value) return [];
      const [label = value] = usableValues(record, source.labelFields);
      const [description = ''] = usableValues(record, source.descriptionFields);
      return { value, label, description: description === label ? '' : description };
    });
}
