import { matches, membersOf } from '../../checks.ts';
import { currentPlayerFact } from '../../policy/context/planner-context.ts';
import {
  anything,
  both,
  having,
  jsonWithin,
  list,
  nullable,
  optional,
  record,
  type Shape,
  text,
} from '../../shapes.ts';

const isPageSource = both(
  record({
    sourceUrl: (value) => matches(value, /^https:\/\//i),
    title: anything,
    content: text(8192),
    metadata: anything,
  }),
  jsonWithin(16_384),
);

/** Nothing may go along with what the fact itself tells. */
const isPlayer: Shape = (value) => JSON.stringify(value) === JSON.stringify(currentPlayerFact(value));

const hasValidParts = having({
  activePageSource: optional(isPageSource),
  availableAttachments: optional(list(record({ filename: text(160), mimeType: text(160) }), 4)),
  currentPlayer: nullable(isPlayer),
});

/**
 * Whether facts ask for a plan of a turn. What a page says goes along only with a message about that page.
 */
export const isConversationPlanRequest = both(hasValidParts, (facts) => {
  const { activePageSource, activePageContext } = membersOf(facts);
  return activePageSource === undefined || activePageContext === true;
});
