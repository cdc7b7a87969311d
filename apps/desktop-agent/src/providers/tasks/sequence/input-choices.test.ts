import { expect, test } from 'vitest';

import { providerInputChoices } from './input-choices.ts';

test('choices come from good reads of one site only', () => {
  const source = {
    tool: 'users',
    field: 'author',
    siteField: 'site',
    recordPaths: ['data.users'],
    idFields: ['ID', 'id'],
    labelFields: ['name'],
    descriptionFields: ['login'],
  };
  const read = (site: unknown, users: object[], more?: object) => ({
    tool: 'users',
    arguments: { site },
    result: JSON.stringify({ data: { users }, ...more }),
  });
  const transcript = [
    read('other', [{ id: 9 }]),
    read(7, [{ id: 1, name: 'kim', login: 'kim' }, { name: 'Nobody' }]),
    read(7, [{ id: 8 }], { isError: true }),
    read('7', [{ ID: 2, id: 3, login: 'lee' }]),
  ];
  expect(providerInputChoices([source], transcript).get('author')).toEqual([
    { value: '1', label: 'kim', description: '' },
    { value: '2', label: '2', description: 'lee' },
  ]);
  expect(providerInputChoices([source], transcript, 'other').get('author')).toMatchObject([{ value: '9' }]);
});
