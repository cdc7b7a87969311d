export const BRAND_MARK_URL = '/brand-mark.svg';

/** The product's mark, as decoration. */
export function BrandMark({ size = 18, className }: { readonly size?: number; readonly className?: string }) {
  return <img src={BRAND_MARK_URL} alt="" width={size} height={size} className={className} />;
}
