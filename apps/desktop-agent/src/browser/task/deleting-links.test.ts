import { expect, test } from 'vitest';

import { deletesByLink } from './deleting-links.ts';

test.each([
  '/wp-admin/post.php?post=12&action=trash&_wpnonce=4f',
  '/posts/5/delete',
  '/posts/5/Delete/?next=/posts',
  '/cart/remove/17',
  '/notes/3f2b8c1e-9d4a-4c55-8e21-0a1b2c3d4e5f/destroy',
  '/delete/5',
  '/admin/delete_user/5',
  '/deleteEmployee?id=5',
  '/delete.php?confirm=1&post_id=5',
  '/index.php?page=list&delete=5',
])('%s deletes something', (path) => {
  expect(deletesByLink(`https://site.test${path}`)).toBe(true);
});

test.each([
  '/blog/how-to-delete-a-post',
  '/questions/53513/delete-a-file-in-python',
  '/delete-your-account/48211',
  '/docs/sql/delete?utm_source=news',
  '/docs/http/methods/delete#5',
  '/products/eraser/512',
  '/mail/u/0/trash',
  '/trash/512',
  '/deleted/5',
  '/edit.php?post_status=trash&deleted=5',
  '/search?q=/posts/5/delete',
])('%s only shows something', (path) => {
  expect(deletesByLink(`https://site.test${path}`)).toBe(false);
});
