/** Makes a select element with the look of the UI's. Runs in the host's own documents as source text. */
export function createSelectControl(): HTMLSelectElement {
  const select = document.createElement('select');
  select.className = 'ui-select-control';
  return select;
}
