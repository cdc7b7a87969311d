import { registerFeature } from '../core/registry.ts';
import { createAgentResponseStream } from './agent-response-stream.ts';

registerFeature('agentResponseStreamController', { init: createAgentResponseStream });
