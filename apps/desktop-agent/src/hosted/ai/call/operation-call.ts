import type { AIOperation, AIOperationFacts } from '#shared/ai/operations.ts';
import type { CapabilityReply, UnreadSnapshots } from '#shared/ai/replies/capability-reply.ts';
import type { UnreadReply } from '#shared/ai/replies/replies.ts';
import { listOf, membersOf, type UnreadMembers } from '#shared/checks.ts';
import {
  hideSecrets,
  refuseSecretsInAddresses,
  withoutSecretsInLinks,
} from '#shared/secrets/hide-secrets.ts';
import { hideAddressSecrets } from '#shared/secrets/secret-parameters.ts';
import { withoutHandoffCredentialDeep } from '#shared/web/handoff-fragment.ts';
import { reportAIProgress } from '../../../execution/ai-progress.ts';
import {
  isTypedHere,
  notedSecrets,
  noteShownSecret,
  secretsInProfile,
} from '../../../turns/redaction/noted-secrets.ts';
import type { Broker } from '../../broker-config.ts';
import { billingHeaders } from '../../credits/billing-scope.ts';
import { digest } from '../../digest.ts';
import type { ProductPolicy } from '../../policy/product-policy.ts';
import type { HostedSession } from '../../session/hosted-session.ts';
import { currentAgentIdentity, currentPersonalAgentProfile } from '../scope/agent-context.ts';
import { showAnswerSnapshot } from '../scope/answer-snapshots.ts';
import { reuseAITaskRequest } from '../scope/task-scope.ts';
import type { RequestCapability } from './capability-call.ts';
import { compactFacts } from './compact-facts.ts';
import { restOfMessage, withWholeTexts } from './whole-texts.ts';

/**
 * Asks the hosted AI and gives its result, which is any JSON value. `broker` is for callers that hold on to the
 * access with which they began.
 */
export type RequestAIOperation = <Operation extends AIOperation>(
  operation: Operation,
  facts: AIOperationFacts<Operation>,
  options?: { readonly broker?: Broker },
) => Promise<UnreadReply<Operation>>;

export interface OperationCallTools {
  readonly getAIClient: () => Broker | null;
  readonly requestCapability: RequestCapability;
  readonly hostedSession: Pick<HostedSession, 'getLocalIdentityHeaders' | 'brokerSessionGuard'>;
  readonly productPolicy: ProductPolicy;
}

const TIMEOUT_MS = 300_000;
const OPENS_PAGES: readonly AIOperation[] = ['planConversationTurn', 'browserMCPDecision'];

export function createOperationCall(tools: OperationCallTools): RequestAIOperation {
  const { getAIClient, requestCapability, hostedSession, productPolicy } = tools;

  /** The type of the answer only names its members: nobody has checked them. */
  return async function requestAIOperation(operation, given, options): Promise<never> {
    const sent = withoutHandoffCredentialDeep(compactFacts(operation, given, productPolicy));
    const addresses = hideAddressSecrets(sent);
    const personalAgentProfile = currentPersonalAgentProfile();
    const own = secretsInProfile(personalAgentProfile);
    const hidden = hideSecrets(
      { facts: addresses.facts, personalAgentProfile },
      [...notedSecrets(), ...own],
      noteShownSecret,
      (secret) => own.has(secret) || isTypedHere(secret),
    );
    const restore = (answer: unknown) => {
      if (OPENS_PAGES.includes(operation)) refuseSecretsInAddresses(answer, hidden.question);
      const shown = addresses.restore(hidden.restore(withoutSecretsInLinks(answer, hidden.question)));
      return withWholeTexts(shown, (quoted) => restOfMessage(quoted, sent, given));
    };
    const broker = options?.broker ?? getAIClient();
    if (!broker) throw new Error('AI broker is not configured.');
    const guard = hostedSession.brokerSessionGuard();
    const identityHeaders = await hostedSession.getLocalIdentityHeaders();
    guard();

    const body = JSON.stringify({ schemaVersion: 1, ...hidden.question, ...currentAgentIdentity() });
    const key = digest([identityHeaders, broker, billingHeaders(), operation, body]);
    return restore(await reuseAITaskRequest(operation, key, ask, guard)) as never;

    async function ask(): Promise<unknown> {
      const payload = await requestCapability(broker!, operation, {
        path: `/ai/operations/${encodeURIComponent(operation)}`,
        headers: { 'content-type': 'application/json', accept: 'text/event-stream' },
        timeoutMs: TIMEOUT_MS,
        identityHeaders,
        body,
        showEvents: (events) => showSnapshots(events, operation, restore),
      });
      return resultOf(payload, operation, restore);
    }
  };
}

function resultOf(
  payload: UnreadMembers<CapabilityReply>,
  operation: string,
  restore: (answer: unknown) => unknown,
): unknown {
  if (payload.schemaVersion !== 1 || !Object.hasOwn(payload, 'result')) {
    throw new Error('Invalid AI operation result.');
  }
  showSnapshots(payload.events, operation, restore);
  return payload.result;
}

/**
 * Shows the answer as it grows. A service that shows answers only when they are whole sends them with the
 * result.
 */
function showSnapshots(
  events: UnreadSnapshots,
  operation: string,
  restore: (answer: unknown) => unknown,
): void {
  for (const event of listOf(events)) {
    const { type, text } = membersOf(event);
    if (type !== 'display.snapshot' || typeof text !== 'string') throw new Error('Invalid AI display event.');
    reportAIProgress({ operation });
    showAnswerSnapshot(String(restore(text)));
  }
}
