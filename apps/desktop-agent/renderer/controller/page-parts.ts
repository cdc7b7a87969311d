import type { ComposerAutocomplete } from '../contracts/features/composer-autocomplete.ts';
import type { Disposer, PageLifetime } from '../contracts/features/page-lifetime.ts';
import type { FollowUpQueue } from '../contracts/features/task-execution.ts';
import type { TaskExecutionController } from '../contracts/features/task-execution-controller.ts';
import type { TaskOutputs } from '../contracts/features/task-output.ts';
import type { TaskSwitcherController } from '../contracts/features/task-switcher.ts';
import type { VoiceInput } from '../contracts/features/voice-input.ts';
import type {
  AssistantOperations,
  BillingOperations,
  BrowserNavigationOperations,
  ConversationOperations,
  DocumentOperations,
  LocalAgentOperations,
  MusicOperations,
  OverlayOperations,
  RecordingOperations,
  ResultFormatOperations,
  SidebarOperations,
  StreamingOperations,
  TaskHistoryServices,
  TaskLifecycleOperations,
  TaskViewOperations,
  TodoOperations,
  VoiceOperations,
  WidgetOperations,
  WorkflowLaunchOperations,
  WorkspaceNavigationOperations,
} from '../contracts/page-operations.ts';
import type { PageStores } from '../contracts/page-stores.ts';
import type { HomeSubmission } from './home/home-submission.ts';
import type { InternalDocument } from './start/internal-document.ts';
import type { UnsentText } from './tasks/unsent-text.ts';

/** What the page is made of. A part may name parts made after it, as long as it only asks for them later. */
export interface PageParts {
  readonly document: InternalDocument;
  readonly lifetime: PageLifetime;
  /** A timer that ends with the page. */
  readonly schedulePageTimeout: (callback: () => void, delay: number) => Disposer;
  readonly stores: PageStores;
  readonly conversation: ConversationOperations;
  readonly taskView: TaskViewOperations;
  readonly taskLifecycle: TaskLifecycleOperations;
  readonly history: TaskHistoryServices;
  readonly outputs: TaskOutputs;
  readonly recentTasks: TaskSwitcherController;
  readonly streaming: StreamingOperations;
  readonly resultFormat: ResultFormatOperations;
  readonly billing: BillingOperations;
  readonly browser: BrowserNavigationOperations;
  readonly assistant: AssistantOperations;
  readonly overlays: OverlayOperations;
  readonly sidebar: SidebarOperations;
  readonly composer: ComposerAutocomplete;
  readonly voiceInput: VoiceInput;
  readonly workflows: WorkflowLaunchOperations;
  readonly music: MusicOperations;
  readonly voice: VoiceOperations;
  readonly todos: TodoOperations;
  readonly recording: RecordingOperations;
  readonly widgets: WidgetOperations;
  readonly localAgents: LocalAgentOperations;
  readonly documents: DocumentOperations;
  readonly navigation: WorkspaceNavigationOperations;
  readonly home: HomeSubmission;
  readonly followUps: FollowUpQueue;
  readonly unsentText: UnsentText;
  readonly turns: TaskExecutionController;
}

export interface PageAssembly {
  readonly page: PageParts;
  add<Name extends keyof PageParts>(name: Name, part: PageParts[Name]): void;
}

/** Asking for a part that isn't there yet is a mistake in the order of the page, and says so. */
export function createPageAssembly(): PageAssembly {
  const parts = new Map<string | symbol, unknown>();
  const page = new Proxy(Object.freeze({}), {
    get(_target, name) {
      if (!parts.has(name)) throw new Error(`The page has no "${String(name)}" yet.`);
      return parts.get(name);
    },
  });
  return {
    page: page as PageParts,
    add: (name, part) => {
      parts.set(name, part);
    },
  };
}
