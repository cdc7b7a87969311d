import { type ComponentType, render } from 'preact';
import { useRef } from 'preact/hooks';
import type { PageLifetime } from '../../contracts/core/page-lifetime.ts';
import type { FeatureName, RendererFeatures } from '../../contracts/features.ts';
import type { SurfaceControls, SurfaceName } from '../../contracts/surfaces.ts';
import { flushSync } from './flush-sync.ts';
import { feature, offerFeature } from './registry.ts';
import { surfaceState } from './surface-state.ts';
import { useSubscription } from './use-subscription.ts';

/** What an area brings to the component bundle. Declaring it does no work. */
export type BundleArea<Contract extends { features: object } = AnyFeatures> = AreaParts & Features<Contract>;

type AnyFeatures = { features: Partial<RendererFeatures> };

/** Each is made when it is first asked for. Who promises some in a contract can't leave them out. */
type Features<
  Contract extends { features: object },
  Made = MadeFeatures<Contract['features']>,
> = object extends Made ? { readonly features?: Made } : { readonly features: Made };

type MadeFeatures<Promised> = { readonly [Name in keyof Promised]: () => Promised[Name] };

interface AreaParts {
  /** The inner rooms of a large area, each declared like an area. */
  readonly rooms?: readonly BundleArea[];
  /** What is drawn into the `data-island` of that name. Wrap in `whenFirstShown` what the first screen hides. */
  readonly islands?: Readonly<Record<string, ComponentType>>;
  /** The features that must be in the page before anybody asks for them. */
  readonly atStart?: readonly FeatureName[];
  start?(lifetime: PageLifetime): void;
}

/** Offers every area's features, draws the islands, then starts the areas in their order. */
export function startAreas(listed: readonly BundleArea[], lifetime: PageLifetime): void {
  const areas = listed.flatMap((area) => [area, ...(area.rooms ?? [])]);
  for (const [name, make] of areas.flatMap(({ features = {} }) => Object.entries(features))) {
    offerFeature(name as FeatureName, make as () => object);
  }
  const islands = new Map(areas.flatMap(({ islands = {} }) => Object.entries(islands)));
  for (const { dataset } of document.querySelectorAll<HTMLElement>('[data-island]')) {
    if (!islands.has(dataset.island ?? '')) throw new Error(`Nobody draws the island "${dataset.island}".`);
  }
  for (const [key, Island] of islands) {
    const host = document.querySelector(`[data-island="${key}"]`);
    if (!host) throw new Error(`The page has no place for the island "${key}".`);
    flushSync(() => render(<Island />, host));
    lifetime.add(() => render(null, host));
  }
  for (const area of areas) {
    for (const name of area.atStart ?? []) feature(name);
    area.start?.(lifetime);
  }
}

/**
 * Makes an island that is not drawn until the hook first says that it is shown, and stays from then on. Its
 * controls lose nothing meanwhile: their state waits in their surface.
 */
export function whenFirstShown(Island: ComponentType, useShown: () => boolean): ComponentType {
  return function DeferredIsland() {
    const wasShown = useRef(false);
    if (useShown()) wasShown.current = true;
    return wasShown.current ? <Island /> : null;
  };
}

/** Whether a control that begins hidden has been patched with `hidden: false`. */
export function useIsShown<Surface extends SurfaceName>(
  surface: Surface,
  id: SurfaceControls[Surface],
): boolean {
  const controls = surfaceState(surface);
  return useSubscription(
    (listener) => controls.subscribe(id, listener),
    () => controls.get(id).hidden === false,
    [controls, id],
  );
}
