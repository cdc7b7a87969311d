export { SavedAppIcon, savedAppIconUrls } from './site-icon.tsx';
