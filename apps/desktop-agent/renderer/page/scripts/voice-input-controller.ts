import { publish } from '../publish.ts';
import { createVoiceInputController } from '../voice/dictation/voice-input.ts';

publish('OrvanVoiceInput', { create: createVoiceInputController });
