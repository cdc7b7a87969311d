// What a browser task tells of itself when it has ended.

/** What an action does: it looks, goes somewhere, makes a change that can be undone, or sends something. */
export type BrowserEffect = 'read' | 'navigate' | 'prepare' | 'commit';

/** Where a task was when it stopped. */
export type BrowserFailureStage = 'connect' | 'observe' | 'plan' | 'review' | 'execute';

/** What a task can do to its page, by the names that planners use. */
export type BrowserToolName =
  | 'browser_action_batch'
  | 'browser_calculate'
  | 'browser_canvas_input'
  | 'browser_click'
  | 'browser_collect_result'
  | 'browser_drag'
  | 'browser_fill_form'
  | 'browser_find'
  | 'browser_handle_dialog'
  | 'browser_hover'
  | 'browser_mouse_click_xy'
  | 'browser_navigate'
  | 'browser_press_key'
  | 'browser_select_option'
  | 'browser_set_fields'
  | 'browser_snapshot'
  | 'browser_type'
  | 'browser_wait_for';

/** One of several actions that are proposed at once. */
export interface BatchItem {
  readonly tool: BrowserToolName | '';
  /** JSON text. */
  readonly arguments: string;
  readonly effect: BrowserEffect;
  readonly message: string;
}

export interface ActionBatch {
  readonly actions: readonly BatchItem[];
}

/** What a task says to be done by: what its page shows, or the ids of results that it has collected. */
export type CompletionProof =
  { readonly evidence: readonly EvidenceRequestItem[] } | { readonly collectedResults: readonly string[] };

/** What a calculation gives for input into a canvas. */
export interface CalculatedEntries {
  readonly entries: readonly { readonly x: number; readonly y: number; readonly key?: string }[];
}

/** One action that ran, or one proposal that did not. */
export interface BrowserJournalEntry {
  /** The tool, or why nothing was sent. */
  op: string;
  ok: boolean;
  /** As it is shown: `submit` for a commitment, `input` for a preparation. */
  effect?: string;
  actionEffect?: BrowserEffect;
  purpose?: string;
  /** Input may have reached the page. */
  attempted?: boolean;
  applicationStatus?: 'unverified' | 'verified' | 'not_applied';
  /** How many inputs a field plan sent. */
  inputCount?: number;
  /** Of a proposal that the page has overtaken. */
  tool?: string;
  error?: string;
  /** The names of the files that it made the browser download, which no page tells. */
  downloads?: readonly string[];
  durationMs?: number;
}

/** The element that is to prove one condition of the goal. */
export interface EvidenceRequestItem {
  readonly criterion: string;
  /** A snapshot reference, or `page` for the title and address. */
  readonly target: string;
  readonly format?: 'image';
}

export interface EvidenceControl {
  readonly value: string;
  readonly checked?: boolean;
  readonly selectedOptions?: readonly { readonly value: string; readonly text: string }[];
}

/** What the runtime itself saw of that element. */
export interface CompletionEvidenceItem extends Omit<EvidenceRequestItem, 'format'> {
  readonly format?: 'page' | 'dom' | 'image';
  readonly url: string;
  readonly observationId: number;
  readonly title?: string;
  readonly text?: string;
  readonly control?: EvidenceControl | null;
  readonly bounds?: {
    readonly x: number;
    readonly y: number;
    readonly width: number;
    readonly height: number;
  };
  readonly domHash?: string;
  readonly rendered?: true;
  readonly unobstructed?: true;
  readonly screenshotHash?: string;
  readonly imageId?: string;
}

/** The values of one record, kept from a page that the task has left since. */
export interface CollectedResult {
  readonly id: string;
  readonly signature: string;
  readonly url: string;
  readonly evidence: readonly CompletionEvidenceItem[];
}

export interface BrowserVerification {
  readonly verified: boolean;
  readonly kind?: string;
  /** Why the reviewer holds the goal to be met. */
  readonly evidence?: string;
  readonly observations?: readonly (CompletionEvidenceItem | CollectedResult)[];
}

/** How a search with a site's own controls ended. */
export type SiteDiscoveryState = 'opened' | 'results' | 'incomplete' | 'choice_required' | 'safely_stopped';
