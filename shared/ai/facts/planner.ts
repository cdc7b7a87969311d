import { matches, membersOf } from '../../checks.ts';
import {
  anything,
  both,
  having,
  jsonWithin,
  list,
  nullable,
  oneOf,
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

/** Which service plays and whether it does. What is playing stays with the user. */
const isPlayer: Shape = both(
  record({ service: oneOf('youtube_music', 'spotify'), playback: oneOf('playing', 'paused') }),
  // The members are sent in one order only.
  (value) => Object.keys(membersOf(value))[0] === 'service',
);

const hasValidParts = having({
  activePageSource: optional(isPageSource),
  availableAttachments: optional(list(record({ filename: text(160), mimeType: text(160) }), 4)),
  currentPlayer: nullable(isPlayer),
});

/** What a page says goes along only with a message about that page. */
export function isConversationPlanRequest(facts: unknown): boolean {
  const { activePageSource, activePageContext } = membersOf(facts);
  return hasValidParts(facts) && (activePageSource === undefined || activePageContext === true);
}
