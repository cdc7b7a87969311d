import type { SurfaceName } from '../../contracts/surfaces.ts';
import { SurfaceElement, type SurfaceElementProps } from './surface-element.tsx';

export type SurfaceButtonProps<Surface extends SurfaceName> = Omit<
  SurfaceElementProps<Surface, 'button'>,
  'as' | 'type'
> & {
  /** Its name and, unless it has another one, its tooltip; for buttons whose content doesn't say it. */
  readonly label?: string;
};

/** A button that the page controller can drive and hear. It never submits the form around it. */
export function SurfaceButton<Surface extends SurfaceName>({ label, ...rest }: SurfaceButtonProps<Surface>) {
  const own = { 'aria-label': label, title: label, ...rest } as SurfaceElementProps<Surface, 'button'>;
  return <SurfaceElement<Surface, 'button'> {...own} as="button" type="button" />;
}
