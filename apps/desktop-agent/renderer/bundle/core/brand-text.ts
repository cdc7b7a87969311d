export { brandText } from '../../page/utilities/brand-text.ts';
