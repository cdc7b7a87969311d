import { brandText } from '../../../core/brand-text.ts';

/** Stands where the answer will be. */
export function ResponseIndicator({ title }: { readonly title?: string }) {
  return (
    <div className="response-indicator" role="status">
      <span className="visually-hidden">{brandText('{{BRAND_NAME}} is responding: ')}</span>
      <span className="response-indicator-label">{title?.replace(/…$/, '') || 'Working'}</span>
      <span className="response-indicator-dots" aria-hidden="true">
        <i />
        <i />
        <i />
      </span>
    </div>
  );
}
