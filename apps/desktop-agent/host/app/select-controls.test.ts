import { expect, test } from 'vitest';

import { selectMarkup, selectPresentationStyles } from './select-controls.ts';

test.each([
  ['<select id="a"></select>', '<select class="ui-select-control" id="a">'],
  [
    '<select class="own"><option class="o"></select>',
    '<select class="ui-select-control own"><option class="o">',
  ],
])('%s gets the classes that the UI has styles for', async (select, styled) => {
  const markup = selectMarkup(select);
  expect(markup).toContain(styled);
  const styles = await selectPresentationStyles();
  for (const name of markup.match(/ui-select[\w-]*/g) ?? []) expect(styles).toContain(`.${name} {`);
  expect(styles).toContain('--control-height:');
});
