import type { SurfaceStore } from '../../contracts/surface-state.ts';
import type { SurfaceName } from '../../contracts/surfaces.ts';
import { surfaceState } from './surface-state.ts';

/**
 * Writes the value or an attribute of an element: through its surface when it has one, which would otherwise undo
 * the change at its next drawing. An attribute without a text is removed.
 */
export function patchElement(element: HTMLElement, name: string, text: string | undefined): void {
  const surface = element.dataset.rendererSurface as SurfaceName | undefined;
  if (surface) (surfaceState(surface) as SurfaceStore).patch(element.id, { [name]: text });
  else if (name === 'value') Object.assign(element, { value: text });
  else if (text === undefined) element.removeAttribute(name);
  else element.setAttribute(name, text);
}
