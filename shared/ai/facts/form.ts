import { distinct, flag, having, list, oneOf, optional, record, type Shape, text } from '../../shapes.ts';

const isDetail: Shape = (value) => typeof value === 'number' || flag(value) || text(400)(value);

const isControl = record({
  id: text(100),
  kind: oneOf('file', 'field'),
  ...Object.fromEntries(
    [
      'index',
      'type',
      'name',
      'domId',
      'label',
      'ariaLabel',
      'labelledBy',
      'placeholder',
      'description',
      'autocomplete',
      'accept',
      'required',
    ].map((detail) => [detail, optional(isDetail)]),
  ),
});

/** The labels of a form's controls, without anything entered there. */
export const isFormToClassify = having({
  title: text(500),
  headings: list(text(400), 20),
  fields: distinct('id', list(isControl, 100)),
});
