import { isBoundedValue, type ValueLimits } from '#shared/bridge/bounded-value.ts';

const DEFAULTS = Object.freeze({
  maximumArguments: 4,
  maximumArrayLength: 200,
  maximumDepth: 5,
  maximumObjectKeys: 80,
  maximumStringLength: 100_000,
});

export type ArgumentLimits = Partial<ValueLimits & { readonly maximumArguments: number }>;

/**
 * Checks how much a page sends, on every channel that brings no check of its own. A limit left out or given as 0 takes
 * its default.
 */
export function boundedIpcArgs(args: readonly unknown[], limits: ArgumentLimits = {}): boolean {
  const given = Object.entries(limits).filter(([, limit]) => limit);
  const all = { ...DEFAULTS, ...Object.fromEntries(given) };
  return args.length <= all.maximumArguments && args.every((argument) => isBoundedValue(argument, all));
}
