// What apps are called where several have the same name. Anybody may give a server any title.

interface NamedApp {
  readonly label: string;
  readonly domain?: string | null;
  readonly endpoint: string;
}

/** From what people know to what is always different. */
const MARKS: readonly ((app: NamedApp) => string | undefined)[] = [
  ({ domain }) => domain ?? undefined,
  ({ endpoint }) => URL.parse(endpoint)?.host,
  ({ endpoint }) => endpoint.replace(/^https:\/\//, ''),
];

/**
 * The apps' labels, in the same order. Of those that are alike each is followed by its address: "Ledger
 * (example.com)". So is one that is called like its site, where it is not that site's only app. One that is
 * called by its address gets more of that: "example.com/tools/mcp".
 */
export function labelsToldApart(apps: readonly NamedApp[]): string[] {
  return apps.map((app) => {
    const name = labelWithoutAddress(app.label);
    const namesakes = apps.filter(
      (other) =>
        other !== app &&
        (labelWithoutAddress(other.label).toLowerCase() === name.toLowerCase() ||
          ((siteNameIn(app) || isAddress(app)) && other.domain === app.domain)),
    );
    const markOf = MARKS.find((mark) => namesakes.every((other) => mark(other) !== mark(app)));
    const mark = namesakes.length > 0 && markOf?.(app);
    if (!mark) return app.label;
    return isAddress(app) && mark.startsWith(name) ? mark : `${name} (${mark})`;
  });
}

/** Whether an app is called by its address, as the second server of a site is that has told no name. */
const isAddress = ({ label, endpoint }: NamedApp) =>
  labelWithoutAddress(label) === URL.parse(endpoint)?.hostname;

/** The name of the app's site, if the app itself is called so, however that is spelled and whatever stands beside it. */
export function siteNameIn({ label, domain }: Pick<NamedApp, 'label' | 'domain'>): string {
  const name = labelWithoutAddress(label);
  const lettersOf = (text = '') => text.toLowerCase().replace(/[ &'+_-]/g, '');
  return lettersOf(domain?.split('.')[0]) === lettersOf(name) ? name : '';
}

export function labelWithoutAddress(label: string): string {
  return label.replace(/ \([^()\s]+\.[^()\s]+\)$/, '').replace(/^([^()\s/]+\.[^()\s/]+)\/\S*$/, '$1');
}
