import type { TaskResult } from '../tasks/task-turn.ts';

export interface VoiceOperations {
  /** Settles when the answer has been spoken; never when it is cut short. */
  speakResult(result: TaskResult): Promise<void>;
  /** Whether somebody speaks with Ask, so that its button must stay within reach. */
  isTalkingToAsk(): boolean;
}
