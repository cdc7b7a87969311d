import type { ModelServer, ModelSettings } from './model/chat-model.ts';
import { drawImage } from './model/image-model.ts';
import { transcribe } from './model/transcription-model.ts';
import type { AnswerOperation } from './operation.ts';
import { answerPlainly } from './plain/plain-answers.ts';
import { settledAnswer } from './settled-answers.ts';

/** Models for what a language model doesn't do. Without one the service says that none is connected. */
export interface SpecialModels {
  readonly imageModel?: ModelServer | undefined;
  readonly transcriptionModel?: ModelServer | undefined;
}

/**
 * Makes what answers the questions. What follows from rules is answered by rules, everything else by the
 * model, if there is one.
 */
export function createAnswers(
  model: ModelSettings | undefined,
  { imageModel, transcriptionModel }: SpecialModels = {},
): AnswerOperation {
  const think = model ? thinkWith(model) : answerPlainly;
  return (question) => {
    if (question.operation === 'generateImageWithAI') return drawImage(imageModel, question);
    if (question.operation === 'voice.transcription') return transcribe(transcriptionModel, question);
    return settledAnswer(question) ?? think(question);
  };
}

/**
 * Answers with the model, whose code is loaded with the first question. Whoever starts the application
 * shouldn't wait for that.
 */
function thinkWith(model: ModelSettings): AnswerOperation {
  let answers: Promise<AnswerOperation> | undefined;
  return async (question) => {
    answers ??= loadModelAnswers().then(({ answerWithModel }) => answerWithModel(model));
    return (await answers)(question);
  };
}

/**
 * Loads the code that asks the model. Only what this very import has loaded before is there without its file,
 * which an update may have taken away.
 */
export const loadModelAnswers = () => import('./model/model-answers.ts');
