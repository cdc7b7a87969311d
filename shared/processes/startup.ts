/** States and stages of the runtime's start, as its status route reports them and the host passes them on. */
export const STARTUP_STATES = Object.freeze([
  'starting',
  'ready',
  'recoverable_error',
  'permanent_error',
] as const);
export type RuntimeStartupState = (typeof STARTUP_STATES)[number];

/** The stages of the runtime's start, in the order it enters them. */
export const RUNTIME_STARTUP_STAGES = Object.freeze([
  'server_listen',
  'local_profile',
  'profile_activation',
  'hosted_services',
  'ready',
] as const);
export type RuntimeStartupStage = (typeof RUNTIME_STARTUP_STAGES)[number];

/** One start-up status. Each change replaces the whole record, so a reader never sees half of one. */
export interface RuntimeStartupSnapshot {
  /** True only in the state `ready`. */
  readonly ok: boolean;
  readonly state: RuntimeStartupState;
  /** A runtime stage, or where the host or the bootstrap itself stands ("forking", "status_probe", "bootstrap"). */
  readonly stage: string;
  readonly retryable: boolean;
  /** Null when ready; absent while the host has no runtime to ask yet. */
  readonly code?: string | null;
  /** A short sentence for the user. */
  readonly message: string;
}
