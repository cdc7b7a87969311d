import { isOneOf, isRecord } from '../checks.ts';
import { list, nullable, optional, record, type Shape, text } from '../shapes.ts';
import { OPERATION_RULES } from './operation-rules.ts';
import { AI_OPERATION_FIELDS, type AIOperation } from './operations.ts';

/** Whether an operation may be asked with these facts. Sender and receiver test them alike. */
export function validateAIOperationFacts(operation: unknown, facts: unknown): boolean {
  if (!isAIOperation(operation)) return false;
  if (!(OPERATION_RULES[operation]?.(facts) ?? true)) return false;
  const fields = AI_OPERATION_FIELDS[operation];
  if (fields === 'text') return isOperationText(facts);
  if (!isRecord(facts)) return false;
  return Object.entries(facts).every(
    ([field, value]) => (fields === 'any' || isOneOf(field, fields)) && isCommonField(field, value),
  );
}

/** The personal agent that may go along with any operation. */
export const validatePersonalAgentProfile: Shape = nullable(
  record({ name: text(160), description: text(500), instructions: text(16_000), boundaries: text(4000) }),
);

function isAIOperation(value: unknown): value is AIOperation {
  return typeof value === 'string' && Object.hasOwn(AI_OPERATION_FIELDS, value);
}

const isOperationText = text(50_000);

/** What a field of this name holds in every operation that has it. */
function isCommonField(field: string, value: unknown): boolean {
  if (LIST_FIELDS.has(field)) return isCommonList(value);
  return !TEXT_FIELDS.has(field) || isCommonText(value);
}

const isCommonList = optional(list(() => true, 1000));
const isCommonText = nullable(text());

type NamedFact = Extract<(typeof AI_OPERATION_FIELDS)[AIOperation], readonly string[]>[number];

const LIST_FIELDS: ReadonlySet<string> = new Set<NamedFact>([
  'openTabs',
  'savedApps',
  'savedWorkflows',
  'apiConnections',
  'mcpConnections',
  'spaces',
  'actionCatalog',
  'pendingMissingFields',
  'conversationMessages',
  'attachments',
  'previousFollowUpSuggestions',
  'tools',
  'transcript',
  'subjects',
  'skills',
  'messages',
  'candidates',
  'steps',
  'suppliedUrls',
  'canvasImages',
]);

const TEXT_FIELDS: ReadonlySet<string> = new Set<NamedFact>([
  'message',
  'request',
  'command',
  'answer',
  'title',
  'notes',
  'criteria',
  'instruction',
  'documentText',
  'documentTitle',
  'blogPost',
  'brandVoice',
  'reviewGoal',
  'targetAudience',
  'query',
  'visibleText',
  'pageContent',
  'companyWebsite',
  'resultFormat',
  'currentResult',
  'localNow',
  'entrySurface',
  'currentTabId',
  'currentUrl',
  'workspaceId',
]);
