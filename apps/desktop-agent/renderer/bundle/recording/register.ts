import { registerFeature } from '../core/registry.ts';
import { createTaskChatRecording } from './task-chat-recording.tsx';

registerFeature(
  'taskChatRecording',
  createTaskChatRecording(document.getElementById('task-chat-teach-root')),
);
