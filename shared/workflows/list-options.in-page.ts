/** An entry of a list, by what the person reads there. */
export interface ListOption {
  /** Its words, after those of its group where another entry says the same. */
  readonly name: string;
  readonly label: string;
  readonly value: string;
  readonly selected: boolean;
}

export function listOptions(list: Element): ListOption[] {
  const tidy = (text: string) => text.normalize('NFKC').replace(/\s+/g, ' ').trim();
  const options = [...(list as HTMLSelectElement).options];
  const labels = options.map(({ label }) => tidy(label));
  return options.map((option, place) => {
    const name = labels[place] ?? '';
    const isAlone = labels.indexOf(name) === labels.lastIndexOf(name);
    const group = isAlone ? '' : (option.closest('optgroup')?.label ?? '');
    const { label, value, selected } = option;
    return { name: tidy(`${group} ${name}`), label, value, selected };
  });
}
