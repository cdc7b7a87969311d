import { sha256 } from '#common/sha256.ts';
import type { ToolArguments } from '#shared/browser/tool-arguments.ts';
import { indentationOf, withoutFocus } from '../session/snapshot-text.ts';
import type { FieldState } from '../targets/field-state.ts';

export interface ReadOnPage {
  readonly url: string;
  readonly snapshot: string;
  readonly fieldState: FieldState;
  readonly surfaces: readonly { readonly id: string; readonly hash: string }[];
  readonly tool: string;
  readonly args: ToolArguments;
}

const REFERENCE = /\[ref=((?:f\d+)?e\d+)\]/g;
const TARGET_ARGUMENTS = ['target', 'startTarget', 'endTarget'];

/**
 * The read-progress key: equal for two reads that can learn nothing different. Renumbered references, a moved focus
 * and what a lookup field held before it is typed into again are no news.
 */
export function browserReadProgressKey({
  url,
  snapshot,
  fieldState,
  surfaces,
  tool,
  args,
}: ReadOnPage): string {
  const references = new Set([...snapshot.matchAll(REFERENCE)].map(([, reference]) => reference));
  const aliases = new Map<unknown, string>([...references].map((name, rank) => [name, `control-${rank}`]));
  const typed =
    tool === 'browser_type' && aliases.has(args.target)
      ? fieldState.find(({ target, readOnly, disabled }) => target === args.target && !readOnly && !disabled)
      : undefined;

  const text = (typed ? withoutValue(snapshot, typed.target) : snapshot).replace(
    REFERENCE,
    (_, reference) => `[ref=${aliases.get(reference)}]`,
  );
  const fields = fieldState.map((field) => ({
    ...field,
    target: aliases.get(field.target) ?? field.target,
    ...(field === typed && { value: null }),
  }));
  const sortedArguments = Object.entries(args)
    .sort(([one], [other]) => one.localeCompare(other))
    .map(([name, value]) => [name, (TARGET_ARGUMENTS.includes(name) && aliases.get(value)) || value]);
  return sha256(
    JSON.stringify({
      url,
      // The focus decides where a key goes.
      snapshot: tool === 'browser_press_key' ? text : withoutFocus(text),
      fields,
      surfaces: surfaces.map(({ id, hash }) => ({ id, hash })),
      tool,
      args: Object.fromEntries(sortedArguments),
    }),
  );
}

/** The snapshot without the inline value and the children of one control. */
function withoutValue(snapshot: string, reference: string): string {
  const marker = `[ref=${reference}]`;
  const lines = snapshot.split('\n');
  const at = lines.findIndex((line) => line.includes(marker));
  const line = lines[at]!;
  const colon = line.indexOf(':', line.indexOf(marker));
  const isChild = (next: string | undefined) => next?.trim() && indentationOf(next) > indentationOf(line);
  let end = at + 1;
  while (isChild(lines[end])) end++;
  return lines.toSpliced(at, end - at, colon < 0 ? line : line.slice(0, colon)).join('\n');
}
