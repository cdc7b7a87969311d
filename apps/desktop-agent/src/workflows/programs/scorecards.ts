// A report gives signals from 0 to 1. They are weighted here, so that missing data is refused and never scored.
import { type ScoreWeights, validateScoreWeights } from '#shared/catalog/score-weights.ts';
import { isFilledText, isNumberWithin, membersOf, type Unread } from '#shared/checks.ts';
import type { WorkflowScorecardCopy } from '#shared/policy/document/workflows.ts';
import type { ScoredEntry } from '#shared/programs/program-answer.ts';

export interface ScoredRow {
  readonly name: string;
  readonly components: Readonly<Record<string, number>>;
  readonly total: number;
}

/**
 * Rounds to two decimals, the precision that the table prints.
 */
const toHundredths = (value: number) => Math.round(value * 100) / 100;

export function calculateWorkflowScores(rows: unknown, weights: unknown): ScoredRow[] {
  // Where validation yields no weights there are no metrics, and each row gets a total of 0.
  const metrics = Object.entries(validateScoreWeights(weights) ?? {});
  // Exactly 500 rows still pass.
  if (!Array.isArray(rows) || rows.length > 500)
    throw new Error('The report must return a compact scorecard array.');
  return rows.map((row: Unread<ScoredEntry>) => {
    const { name, components } = membersOf(row);
    if (!isFilledText(name)) throw new Error('Each scorecard row needs a name.');
    const scores = metrics.map(([metric, weight]) => {
      const signal = membersOf(components)[metric];
      // Both the type and the range are checked before weighting, so a score lies between 0 and
      // its weight: 0.5 at a weight of 60 gives 30.
      if (isNumberWithin(signal, 0, 1)) return [metric, toHundredths(signal * weight)] as const;
      throw new Error(
        `The report needs a normalized 0–1 value for ${metric}; missing data cannot be scored silently.`,
      );
    });
    // Sums the rounded scores, so that the total agrees with the cells shown. Rounding again
    // removes floating-point remainders: 0.1 + 0.2 becomes 0.3.
    const total = toHundredths(scores.reduce((sum, [, score]) => sum + score, 0));
    return { name, components: Object.fromEntries(scores), total };
  });
}

export function scorecardMarkdown(
  rows: readonly ScoredRow[],
  weights: ScoreWeights,
  copy: WorkflowScorecardCopy | null | undefined,
): string {
  // Blank wording counts as missing, so no table is made with an empty heading or column name.
  if (!copy || ![copy.heading, copy.nameColumn, copy.totalColumn].every((text) => isFilledText(text))) {
    throw new Error('Workflow scorecard policy is unavailable.');
  }
  const metrics = Object.keys(weights);
  // A bar or line break would end the cell early and shift the columns.
  const cell = (text: string) => text.replace(/[|\r\n]/g, ' ');
  // The header and each row take their columns from the same list of metrics, so they line up
  // whatever order a row's components have.
  const table = [
    [copy.nameColumn, ...metrics.map((metric) => `${cell(metric)} /${weights[metric]}`), copy.totalColumn],
    ['---', ...metrics.map(() => '---:'), '---:'],
    ...rows.map(({ name, components, total }) => [
      cell(name),
      ...[...metrics.map((metric) => components[metric] ?? 0), total].map((score) => score.toFixed(2)),
    ]),
  ];
  return [copy.heading, '', ...table.map((cells) => `| ${cells.join(' | ')} |`)].join('\n');
}
