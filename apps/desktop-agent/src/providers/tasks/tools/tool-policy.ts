// Whether a call only reads. The signed policy decides first; what a server says of its own tools counts last.
import { isOneOf, type JsonRecord, membersOf } from '#shared/checks.ts';
import type { ProviderCapabilities } from '#shared/policy/execution/capability-overrides.ts';
import type { OperationRule } from '#shared/policy/execution/operation-rules.ts';
import type { ProviderConnection } from '#shared/providers/connection.ts';
import type { ProviderRisk } from '#shared/providers/plan.ts';
import type { ProviderToolDescriptor as Tool } from '#shared/providers/tools.ts';
import type { ProductPolicy } from '../../../hosted/policy/product-policy.ts';
import { entryForEndpoint } from '../../directory.ts';

export type ToolPolicy = ReturnType<typeof toolPolicyOf>;

const READING_NAME = /^(?:get|list|search|fetch)(?:_[a-z0-9]+)+$/i;
const TELLS =
  'counts?|departures?|details?|history|hours|info|items?|list|lookup|options?|photos?|prices?|reviews?|search|status|summary|times?|totals?|tracking';
/** What a tool does wherever the word stands: many names begin with the app's, as `chat_post_message` does. */
const CHANGES = [
  'add|approve|archive|assign|buy|cancel|create|delete|edit|forward|insert|invite|merge|modify|pay|publish|purchase',
  'remove|rename|reply|reserve|respond|save|send|submit|subscribe|unsubscribe|update|upload|withdraw|write',
  'make(?=_(?:an?_)?(?:appointment|booking|order|payment|purchase|reservation|transfer))',
  'process(?=_(?:an?_)?(?:order|payment|refund))|(?:checkout|order)$',
  'place(?=_(?:an?_)?(?:bid|order))|post(?=_(?:comment|message|reply))',
  'book(?=_(?:an?_)?(?:appointment|flight|hotel|room|seat|slot|table|ticket|trip))',
  `check(?=_(?:in|out|off)(?:_|$))(?!_(?:in|out)_(?:${TELLS})$)`,
  'schedule(?=_(?:an?_)?(?:call|event|job|meeting|message|post))|transfer(?=_(?:funds|money|to))',
].join('|');
/** Words for a change at the beginning of a name. Elsewhere these are mostly nouns. */
const CHANGES_FIRST = [
  'accept|apply|confirm|decline|deploy|disable|enable|mark|put|reject|replace|reset|restart|set|change(?=_status$)|share(?=_(?:items?|list|photos?)$)',
  // These are nouns also at the beginning of `order_status`.
  `(?:book|change|charge|checkout|close|complete|move|order|place|post|refund|register|request|schedule|share|start|stop|transfer)(?!_(?:${TELLS})$)`,
  'activate|clear|clone|copy|deactivate|decrement|drop|duplicate|empty|flush|import|increment|install|lock|mute|pin|purge',
  'restore|revert|revoke|swap|sync|tick|toggle|uncheck|undo|uninstall|unlock|unpin|untick|wipe',
].join('|');
const READS =
  /(?:^|_)(?:availability|browse|check|count|describe|details|fetch|find|get|info|list|lookup|query|read|resolve|retrieve|search|show|status|view)(?:_|$)/;
/** Words that say alone that something changes. A calculator may `add`. */
const CHANGES_ALONE = /^(?:buy|cancel|checkout|delete|order|pay|publish|purchase|reserve|send|subscribe)$/;
/** The first verb of a name, in a group when it reads. `get_or_create_user` does more. */
const FIRST_VERB = new RegExp(
  `(?:^(?:.*_(?:and|or)_)?(?:${CHANGES_FIRST}|${CHANGES})|(?:^|_)(?:${CHANGES}|(check|count|describe|fetch|find|get|list|read|search|show)))(?=_|$)`,
);

/** Such as `add_to_basket`, `sendMail` or `delete-note`. */
function soundsLikeChange(tool: Tool): boolean {
  const words = wordsOf(tool);
  if (!words.includes('_')) return CHANGES_ALONE.test(words);
  const verb = FIRST_VERB.exec(words);
  return Boolean(verb && !verb[1]);
}

const wordsOf = ({ name }: Tool) => name.replace(/(?<=[a-z\d])(?=[A-Z])|\W+/g, '_').toLowerCase();

/** The rules for the tools of one connection, as the policy has them at this moment. */
export function toolPolicyOf(
  connection: ProviderConnection,
  policy: Pick<ProductPolicy, 'getDesktopProductPolicy'>,
) {
  const overrides = policy.getDesktopProductPolicy()?.providers.providerCapabilityOverrides ?? [];
  // What came with a catalog package makes no call a read.
  const reviewed: ProviderCapabilities = entryForEndpoint(overrides, connection.endpoint)?.capabilities ?? {};
  const providerOperationRule = ({ name }: Tool) =>
    reviewed.operationTools?.find(({ tool }) => tool === name);
  const isReviewedRead = ({ name }: Tool) =>
    reviewed.readOnlyTools?.includes(name) || connection.readOnlyTools.includes(name);
  // Many servers put the same hints on all of their tools. One that says to add something is not taken at its hint.
  const isTakenForChange = (tool: Tool) =>
    soundsLikeChange(tool) && !providerOperationRule(tool) && !isReviewedRead(tool);
  const needsApproval = (tool: Tool) =>
    connection.approvalRequiredTools?.includes(tool.name) === true || isTakenForChange(tool);

  /** Whether a tool only reads. Without arguments, one that has several operations does not. */
  function isReadOnlyProviderTool(tool: Tool, args?: JsonRecord): boolean {
    const { name, annotations } = tool;
    const rule = providerOperationRule(tool);
    if (rule) return isReviewedProviderRead(rule, args);
    if (reviewed.readOnlyTools?.includes(name)) return true;
    if (annotations.destructiveHint) return false;
    if (connection.authMode === 'tool_login' && READING_NAME.test(name)) return true;
    if (annotations.readOnlyHint === false) return false;
    if (connection.readOnlyTools.includes(name)) return true;
    if (connection.accessMode === 'read_only') return false;
    return (
      connection.reviewedCapabilities?.resourceDiscovery?.tool === name || annotations.readOnlyHint === true
    );
  }

  const mayOnlyRead = (tool: Tool) => !tool.annotations.destructiveHint && !soundsLikeChange(tool);

  function providerHasReadOperations(tool: Tool): boolean {
    return Boolean(providerOperationRule(tool)) || isReadOnlyProviderTool(tool);
  }

  return {
    reviewed,
    isReadOnlyProviderTool,
    /**
     * Whether a tool needs no approval. Where something is to be changed, a mark that many servers put on all
     * of their tools is not enough.
     */
    runsWithoutApproval: (tool: Tool, args?: JsonRecord, isForChange = false) =>
      isReadOnlyProviderTool(tool, args) &&
      !needsApproval(tool) &&
      (!isForChange ||
        Boolean(providerOperationRule(tool)) ||
        isReviewedRead(tool) ||
        READS.test(wordsOf(tool))),
    /** Whether nothing can have changed when its answer is lost. */
    leavesNoTrace: (tool: Tool, args?: JsonRecord) =>
      isReadOnlyProviderTool(tool, args) && !isTakenForChange(tool),
    providerHasReadOperations,
    /** Whether a task that only reads may call it without changing anything, as far as its name and its server tell. */
    mayOnlyRead,
    /** The same for a call in any task. In one that changes something, only a name that speaks of reading tells. */
    seemsToRead: (tool: Tool, effect: unknown) =>
      mayOnlyRead(tool) && (effect === 'read' || READS.test(wordsOf(tool))),

    providerToolRisk(tool: Tool, args: JsonRecord, effect: unknown): ProviderRisk {
      const isRead = isReadOnlyProviderTool(tool, args);
      if (connection.accessMode === 'read_only' && !isRead) return 'manual_only';
      const runsAtOnce = isRead && !needsApproval(tool) && (effect === 'read' || providerOperationRule(tool));
      if (runsAtOnce) return 'read_only';
      return connection.financial ? 'financial' : 'state_change';
    },

    /**
     * Whether one call may not be enough. A change may take several of the same tool, and so may a question: for each
     * of two cities, or for the next page of a list. Only a tool that takes no arguments says all that it can at once.
     */
    providerNeedsMultipleTools: (tools: readonly Tool[], effect: unknown): boolean =>
      effect === 'read'
        ? tools.length > 1 || tools.some((tool) => providerOperationRule(tool) || takesArguments(tool))
        : tools.length > 0,

    /**
     * Tools that may read, though nobody says so: many servers describe none of theirs, or forget some. A task that
     * only reads may use them, once the user has agreed to the call.
     */
    possibleReads(tools: readonly Tool[]): Tool[] {
      const describesNone = !tools.some(providerHasReadOperations);
      return tools.filter(
        (tool) =>
          !providerHasReadOperations(tool) &&
          !tool.annotations.destructiveHint &&
          (describesNone || READING_NAME.test(tool.name) || isForgotten(tool)),
      );
    },

    /** The arguments of an approved call. Some tools want to be told that the user has confirmed a change. */
    approvedProviderOperationArguments(tool: Tool, args: JsonRecord): JsonRecord {
      const rule = providerOperationRule(tool);
      if (!rule?.confirmation || !executes(rule, args) || isReviewedProviderRead(rule, args)) return args;
      const { container, field } = rule.confirmation;
      return { ...args, [container]: { ...membersOf(args[container]), [field]: true } };
    },
  };
}

/**
 * Whether nobody has said if a tool reads. Its server says nothing of it, and neither does its name tell of a
 * change.
 */
function isForgotten(tool: Tool): boolean {
  return Object.keys(tool.annotations).length === 0 && !soundsLikeChange(tool);
}

function takesArguments({ inputSchema }: Tool): boolean {
  return Object.keys(membersOf(inputSchema.properties)).length > 0;
}

function isReviewedProviderRead(rule: OperationRule, args: JsonRecord = {}): boolean {
  return (
    isOneOf(args[rule.actionField], rule.readActions) ||
    (executes(rule, args) && isOneOf(args[rule.operationField], rule.readOperations))
  );
}

function executes(rule: OperationRule, args: JsonRecord): boolean {
  return isOneOf(args[rule.actionField], rule.executionActions);
}
