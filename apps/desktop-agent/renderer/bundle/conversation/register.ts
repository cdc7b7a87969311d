import { answerContent } from '../answers/answer-content.ts';
import { registerFeature } from '../core/registry.ts';
import { createConversation } from './conversation-feature.tsx';
import { workspaceStreamDelta } from './workspace-stream-delta.tsx';
import './conversation.css';
import './markdown.css';

const conversation = createConversation(document.getElementById('messages'));
registerFeature('conversation', conversation);
registerFeature('workspaceStreamDelta', workspaceStreamDelta);
registerFeature('answerContent', answerContent);
