import { publish } from '../publish.ts';
import { createRecorder, recordingClock } from '../voice/recording.ts';
import { startSilenceDetector } from '../voice/silence-detector.ts';
import { transcribe, transcriptionFormData } from '../voice/transcription.ts';
import { createTurnRecorder } from '../voice/turn-recorder.ts';

publish('OrvanVoiceCapture', {
  createRecorder,
  recordingClock,
  transcriptionFormData,
  transcribe,
  createTurnRecorder,
  startSilenceDetector,
});
