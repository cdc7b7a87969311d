import type { AIOperationFacts } from '#shared/ai/operations.ts';
import type { AIReply } from '#shared/ai/replies/replies.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { HostRequests } from '../../runtime/host-requests.ts';
import { type Broker, getAIBrokerConfig } from '../broker-config.ts';
import type { TaskBilling } from '../credits/task-billing.ts';
import { digest } from '../digest.ts';
import type { HostedSession } from '../session/hosted-session.ts';
import { createCapabilityCall } from './call/capability-call.ts';
import { createOperationCall, type RequestAIOperation } from './call/operation-call.ts';
import { createRuntimePolicyRequest, type GetRuntimePolicy } from './call/runtime-policy.ts';
import { type Answers, createAnswers } from './operations/answers.ts';
import { createAskForText, createAskOperation } from './operations/ask-operation.ts';
import { type CalendarOperations, createCalendarOperations } from './operations/calendar.ts';
import {
  type ConversationPlanning,
  type ConversationPlanTools,
  createConversationPlanning,
} from './operations/conversation-plan.ts';
import { createEvidenceOperations, type EvidenceOperations } from './operations/evidence.ts';
import {
  createFinishedExecutionOperations,
  type FinishedExecutionOperations,
} from './operations/finished-execution.ts';
import { createPrepareTodoGroundwork, type PrepareTodoGroundwork } from './operations/groundwork.ts';
import { createGenerateImage, type GenerateImage } from './operations/images.ts';
import { createMarketReportRequester } from './operations/market-report.ts';
import { createPlainOperations, type PlainOperations } from './operations/plain-operations.ts';
import { createSafeAnswers, type SafeAnswers } from './operations/safe-answers.ts';
import { createTranscribeVoice, type TranscribeVoice } from './operations/voice.ts';
import { createRewriteWriting, type RewriteWriting } from './operations/writing.ts';
import { currentAgentIdentity, currentPersonalAgentProfile } from './scope/agent-context.ts';

/**
 * All that the runtime asks of the hosted AI: `services.ai`. It gets facts and gives results; prompts and models
 * are the service's own. What a call needs from the task around it follows the work by itself, see `scope/`.
 */
export interface HostedAI
  extends PlainOperations,
    ConversationPlanning,
    Answers,
    EvidenceOperations,
    FinishedExecutionOperations,
    SafeAnswers,
    CalendarOperations {
  /** Null while there is no access. */
  getAIClient(): Broker | null;
  /** For operations that have no function of their own here. */
  readonly requestAIOperation: RequestAIOperation;
  readonly getRuntimePolicy: GetRuntimePolicy;
  readonly generateImageWithAI: GenerateImage;
  readonly prepareTodoGroundworkWithAI: PrepareTodoGroundwork;
  readonly rewriteWritingWithAI: RewriteWriting;
  readonly transcribeVoice: TranscribeVoice;
  generateMarketIntelligenceReportWithAI(
    facts: AIOperationFacts<'generateMarketIntelligenceReportWithAI'>,
  ): Promise<AIReply<'generateMarketIntelligenceReportWithAI'>>;
}

export interface HostedAITools extends ConversationPlanTools {
  readonly env?: EnvironmentVariables;
  readonly hostedSession: HostedSession;
  readonly hostRequests: Pick<HostRequests, 'readNativeNetworkStatus'>;
  readonly billing: TaskBilling;
}

export function createHostedAI(tools: HostedAITools): HostedAI {
  const { env = process.env, hostedSession, hostRequests, billing, productPolicy } = tools;
  const getAIClient = () => {
    const broker = getAIBrokerConfig(env);
    return broker.baseURL && broker.token ? broker : null;
  };
  const isOnline = () => hostRequests.readNativeNetworkStatus();
  const requestCapability = createCapabilityCall({ hostedSession, isOnline });
  const call = { getAIClient, requestCapability, hostedSession, productPolicy };
  const requestAIOperation = createOperationCall(call);
  const getRuntimePolicy = createRuntimePolicyRequest(call);
  const ask = createAskOperation(requestAIOperation);
  const askForText = createAskForText(requestAIOperation);
  const requestReport = createMarketReportRequester({
    getScope: () => cacheScope(getAIClient()),
    getPolicy: () => getRuntimePolicy(),
    request: (facts) => ask('generateMarketIntelligenceReportWithAI', facts),
  });

  return Object.freeze({
    getAIClient,
    requestAIOperation,
    getRuntimePolicy,
    ...createPlainOperations(ask),
    ...createConversationPlanning(ask, tools),
    ...createAnswers(ask, billing),
    ...createEvidenceOperations(ask, productPolicy),
    ...createFinishedExecutionOperations(ask, askForText),
    ...createSafeAnswers(ask),
    ...createCalendarOperations(ask),
    generateImageWithAI: createGenerateImage(ask, billing),
    prepareTodoGroundworkWithAI: createPrepareTodoGroundwork(ask, billing, productPolicy),
    rewriteWritingWithAI: createRewriteWriting(ask),
    transcribeVoice: createTranscribeVoice(getAIClient, requestCapability),
    async generateMarketIntelligenceReportWithAI({ companyWebsite = '', competitors = '' }) {
      if (getAIClient()) return requestReport({ companyWebsite, competitors });
      return { ok: false, source: 'openai', error: `${BRAND_NAME} AI broker is not configured.` };
    },
  } satisfies HostedAI);
}

/**
 * The key under which answers are kept. What is kept of one account, token and agent must never serve
 * another.
 */
function cacheScope(broker: Broker | null): string {
  return broker ? digest([broker, currentAgentIdentity(), currentPersonalAgentProfile()]) : '';
}
