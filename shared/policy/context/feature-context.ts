import { type LimitsOf, limitsWithin } from '../../checks.ts';

/** The most context of each kind that this build lets out to an AI operation. What the person wants now is never cut. */
export const CONTEXT_CEILINGS = {
  conversation: { messages: 20, textChars: 12_000, sources: 8, actions: 4 },
  provider: { messages: 6, textChars: 4_000 },
  workspace: { messages: 16, textChars: 24_000 },
  browserEvidence: {
    elements: 40,
    elementChars: 100,
    titleChars: 200,
    textChars: 3_500,
    dialogs: 3,
    dialogChars: 400,
  },
  askPage: {
    textChars: 60_000,
    sections: 240,
    sectionChars: 1_600,
    serializedSectionChars: 30_000,
    headings: 80,
    navigation: 12,
    tables: 30,
    rows: 80,
    columns: 30,
    forms: 30,
    fields: 40,
    fieldChars: 180,
    alerts: 20,
    controls: 100,
  },
  browserTask: { messages: 12, textChars: 2_000, latestMessageChars: 4_000 },
  pageSnapshot: { visibleTextChars: 80_000, pageContentChars: 100_000 },
  imageDocument: { textChars: 24_000 },
} as const;

export type FeatureContextKind = keyof typeof CONTEXT_CEILINGS;
export type FeatureContextBudget<Kind extends FeatureContextKind = FeatureContextKind> = LimitsOf<
  (typeof CONTEXT_CEILINGS)[Kind]
>;

export function validateFeatureContext<Kind extends FeatureContextKind>(
  kind: Kind,
  value: unknown,
): FeatureContextBudget<Kind> {
  if (!Object.hasOwn(CONTEXT_CEILINGS, kind)) throw new Error('Unsupported context budget.');
  return limitsWithin(CONTEXT_CEILINGS[kind], value, 'Invalid feature context budget.');
}
