import type { AIOperation } from '#shared/ai/operations.ts';
import { joinTables } from '#shared/areas.ts';
import { HOSTED_AREAS } from '../../areas.ts';
import type { OperationQuestion } from '../operation.ts';
import type { SettledOperation } from '../settled-answers.ts';
import { answerGuides } from './answers.ts';
import { appGuides } from './apps.ts';
import { browserGuides } from './browser.ts';
import { browserDecisionGuide } from './browser-task.ts';
import { computerUseGuides } from './computer-use.ts';
import type { OperationGuide } from './guide.ts';
import { meetingGuides } from './meetings.ts';
import { planningGuide } from './planner/planner.ts';
import { providerToolGuides } from './provider-tools.ts';
import { researchGuides } from './research.ts';
import { rewriteGuide } from './rewrite.ts';
import { workflowGuides } from './workflows.ts';
import { writingGuides } from './writing.ts';

type Guide<Operation extends AIOperation = AIOperation> =
  OperationGuide<Operation> | ((question: OperationQuestion) => OperationGuide<Operation>);

/** How a model answers whatever takes thinking. Some operations are asked in more than one way. */
const GUIDES: { readonly [Operation in Exclude<AIOperation, SettledOperation>]: Guide<Operation> } = {
  planConversationTurn: planningGuide,
  browserMCPDecision: browserDecisionGuide,
  rewriteWritingWithAI: rewriteGuide,
  ...answerGuides,
  ...appGuides,
  ...browserGuides,
  ...computerUseGuides,
  ...meetingGuides,
  ...providerToolGuides,
  ...researchGuides,
  ...workflowGuides,
  ...writingGuides,
};

/** What an area exports as `guides` from its `area.ts`. */
export type AreaGuides = Partial<typeof GUIDES>;

const areas: readonly { create: unknown; guides?: AreaGuides }[] = Object.values(HOSTED_AREAS);
const ALL_GUIDES: Readonly<Record<string, Guide>> = {
  ...GUIDES,
  ...joinTables(areas.map(({ guides }) => guides)),
};

export function guideFor(question: OperationQuestion): OperationGuide | undefined {
  const guide = ALL_GUIDES[question.operation];
  return typeof guide === 'function' ? guide(question) : guide;
}
