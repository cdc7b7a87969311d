import { listOf, membersOf, textOf } from '#shared/checks.ts';
import { currentAccessGuide } from '../../../../page/results/access-guide.ts';

/** The steps by which the user lets the agent into a service's website. */
export function ServiceAccessGuide({ guide }: { readonly guide: unknown }) {
  const current = currentAccessGuide(guide);
  if (!current) return null;
  const { steps, unavailableHelp } = membersOf(current.website);
  return (
    <details className="service-access-guide" open>
      <summary>Set up {textOf(current.label)} website access</summary>
      <ol>
        {listOf(steps).map((step, index) => (
          <li key={index}>{textOf(step)}</li>
        ))}
      </ol>
      <p>{textOf(unavailableHelp)}</p>
    </details>
  );
}
