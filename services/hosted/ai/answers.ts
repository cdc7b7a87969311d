import { createChatModel, type ModelSettings } from './model/chat-model.ts';
import { createModelAnswers } from './model/model-answers.ts';
import type { AnswerOperation } from './operation.ts';
import { answerPlainly } from './plain/plain-answers.ts';
import { settledAnswer } from './settled-answers.ts';

/** What follows from rules is answered by rules, everything else by the model, if there is one. */
export function createAnswers(model: ModelSettings | undefined): AnswerOperation {
  const think = model ? createModelAnswers(createChatModel(model)) : answerPlainly;
  return (question) => settledAnswer(question) ?? think(question);
}
