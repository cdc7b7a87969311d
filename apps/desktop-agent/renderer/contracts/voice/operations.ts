import type { TaskResult } from '../tasks/task-turn.ts';

export interface VoiceOperations {
  speakResult(result: TaskResult): unknown;
}
