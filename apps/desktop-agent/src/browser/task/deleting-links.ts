/** Words for deleting. In an address "trash" is a place as well: `/u/0/trash` only shows it. */
const DELETE = '(?:delete|destroy|erase|remove)';
/**
 * The same where it is part of a name, as `delete.php`, `delete_post` and `deletePost`. The words of a text
 * about it are joined by hyphens.
 */
const DELETE_IT = `${DELETE}(?:_[a-z_]+|(?<=delete)(?!d\\b)[a-z]+)?(?:\\.[a-z]+)?`;
const ENTRY = '(?:\\d+|(?=[a-f-]*\\d)[\\da-f-]{16,})';

const FORMS = [
  `[?&](?:action|act|do|op|cmd|task)=(?:trash|delete|destroy|erase)`,
  `[?&](?:del|delete)(?:_?id)?=${ENTRY}(?:[&#]|$)`,
  `^[^?#]*/${ENTRY}/${DELETE}(?:\\.[a-z]+)?/?(?:[?#]|$)`,
  `^[^?#]*/${DELETE_IT}/${ENTRY}/?(?:[?#]|$)`,
  `^[^?#]*/${DELETE_IT}/?\\?(?:[^#]*&)?(?:[a-z]+_?)?id=${ENTRY}(?:[&#]|$)`,
].map((form) => new RegExp(form, 'i'));

/** Whether following the link is enough to delete an entry, as on some blogs and in many small applications. */
export const deletesByLink = (url: string): boolean => FORMS.some((form) => form.test(url));
