import type { ResearchReportFile } from '#shared/downloads/contract.ts';
import type { ActionId } from '#shared/turns/action-definitions.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { PlanStep } from '#shared/turns/result.ts';
import type { ApiRequest } from '../../globals/api.ts';
import type { MessageAction } from '../conversation/conversation.ts';
import type { AccountIdentity } from '../task-execution.ts';
import type { TaskResult } from '../task-turn.ts';
import type {
  ChartmogulExecution,
  CompactRevenue,
  RevenueCustomer,
  RevenueResult,
  StructuredResult,
  VoiceRevenue,
} from './structured-result.ts';

type Execution = Partial<TaskExecution> | null | undefined;

/** What a result says to the user. */
export interface ResultMessages {
  resultMessage(result: TaskResult): string;
  /** What an execution says, beside the message that came with it. */
  finalMessage(execution: Execution, assistantMessage?: string): string;
  userFacingAssistantMessage(text: string): string;
  /** The lines of an account that came as raw data, or the empty text. */
  formatReadableJiraPayload(execution: Execution, fallback?: string): string;
  /** The service whose sign-in page somebody read instead of an answer, or the empty text. */
  authenticationDiagnosticService(text: string): string;
  /** A result that waits for a sign-in asks for it; any other stays as it is. */
  normalizeUserFacingResult(result: TaskResult): TaskResult;
  resultAuthenticationService(result: TaskResult): string;
  voiceModeSpokenResult(result: TaskResult): {
    readonly display: string;
    readonly speech: string;
    /** The answer with its formats, for the conversation that is kept. */
    readonly written?: string;
  };
  creditExhaustionMessage(account?: AccountIdentity | null): string;
}

export interface ResultMessagesFeature {
  init(): ResultMessages;
}

/** Results that a view of their own tells better than text. Nothing for all others. */
export interface StructuredResultController {
  renderStructuredResult(execution: Execution, text?: string): StructuredResult | null;
  chartmogulResultExecution(execution: Execution, text?: string): ChartmogulExecution | null;
  chartmogulCompactViewModel(execution: unknown): CompactRevenue | null;
  chartmogulResultViewModel(execution: unknown): RevenueResult | null;
  voiceModeChartmogulData(execution: Execution): VoiceRevenue;
  parseChartmogulCustomers(text: string): readonly RevenueCustomer[];
}

export interface StructuredResultControllerFeature {
  init(sources: {
    readonly parseChartmogulMetricSummary: (text: string) => readonly unknown[] | null;
  }): StructuredResultController;
}

export interface AnswerActionsListController {
  answerActionsForExecution(execution: Execution): readonly MessageAction[] | undefined;
  directAnswerFollowUpActions(execution: Execution): readonly MessageAction[] | undefined;
  isProviderConnectionRecovery(execution: Execution): boolean | undefined;
}

export interface AnswerActionsListControllerFeature {
  init(sources: {
    readonly openCommand: (target: string) => string;
    readonly actionCommand: (action: ActionId, fallback?: string) => string;
    readonly approvalActionLabel: () => string;
    readonly outputCommandFromDetails: () => string;
    readonly getCurrentTaskCommand: () => string;
    readonly getWorkflowSaveSuggestion: () => boolean;
  }): AnswerActionsListController;
}

export interface ReportAnswer {
  readonly ok?: boolean;
  readonly filename?: string;
  readonly reason?: string;
  readonly error?: string;
}

export interface ReportButton {
  disabled: boolean;
  textContent: string | null;
  title?: string;
}

export interface ResearchReportSources {
  readonly apiRequest: ApiRequest;
  readonly getExecution: () => Execution;
  readonly getTitle: () => string;
  readonly saveReport: (report: ResearchReportFile) => Promise<ReportAnswer | null | undefined>;
  readonly schedule?: (step: () => void, delay: number) => unknown;
}

export interface ResearchReportDownloadControllerFeature {
  init(sources: ResearchReportSources): { download(button: ReportButton): Promise<ReportAnswer> };
}

export interface MovieResponseFormatFeature {
  /** The text, with recommended films laid out as a table. */
  formatMovieResponseForDisplay(execution: Execution, text: string): string;
}

export interface PlanFeature {
  setResultStatus(result: TaskResult): void;
  render(steps: readonly PlanStep[]): void;
}

export interface DurationFeature {
  render(ms?: number): void;
}

/** One thing that the agent does, with how far it is. */
export interface ActivityItem {
  readonly status: string;
  readonly title: string;
  readonly detail: string;
  readonly statusLabel: string;
}

export type WorkingActivityModel =
  | { readonly compact: true; readonly title: string; readonly detail: string }
  | {
      readonly compact: false;
      readonly heading: string;
      /** Percent. */
      readonly progress: number;
      readonly items: readonly ActivityItem[];
    };

export interface WorkingActivityFeature {
  configure(handlers: { readonly onViewDetails?: () => void }): void;
  /** Nothing is drawn without a model. */
  render(model: WorkingActivityModel | null): void;
}

export interface PerformedStep {
  readonly status: 'done' | 'skipped' | 'blocked';
  readonly title: string;
  readonly detail: string;
  /** Bookkeeping that no list shows. */
  readonly internal?: boolean;
}

export interface PerformedStepsView {
  readonly status?: string;
  readonly items?: readonly PerformedStep[];
}

export interface PerformedStepsFeature {
  render(view: PerformedStepsView): void;
  /** Only the steps that did something. */
  renderResult(view: PerformedStepsView): void;
}

export interface PerformedStepsBuilderFeature {
  init(sources: { readonly formatMs: (ms: number) => string }): {
    buildPerformedSteps(result: TaskResult): readonly PerformedStep[] | undefined;
  };
}

export interface ConnectionPresentationFeature {
  setReadiness(
    service: 'calendar' | 'gmail' | 'drive' | 'stripe' | 'spotify' | 'youtubeMusic',
    isReady: boolean,
    options?: { readonly checking?: boolean },
  ): void;
}
