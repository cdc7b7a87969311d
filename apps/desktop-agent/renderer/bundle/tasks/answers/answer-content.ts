import type {
  AnswerContentFeature,
  AnswerContentHandlers,
} from '../../../contracts/tasks/answers/structured-result.ts';

const handlers: { -readonly [Name in keyof AnswerContentHandlers]: AnswerContentHandlers[Name] } = {};

/** What the links and buttons within answers do, wherever an answer is drawn. */
export const answerContent: AnswerContentFeature = {
  handlers,
  configure(given) {
    Object.assign(handlers, given);
  },
};
