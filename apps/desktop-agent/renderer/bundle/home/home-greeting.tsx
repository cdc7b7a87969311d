import { SurfaceElement } from '../core/surface-element.tsx';

/** Greets the person by name once a name is known. */
export function HomeGreeting() {
  return (
    <SurfaceElement surface="chromeProfile" as="p" id="home-greeting" className="home-greeting" hidden>
      {'Good day, '}
      <SurfaceElement surface="chromeProfile" as="strong" id="home-profile-name" />
    </SurfaceElement>
  );
}
