export { savedAppIconUrls } from './site-icon.tsx';
