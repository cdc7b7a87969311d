export * from './pending-browser-setup.ts';
export { ChromeProfilePicker } from './profile-picker.tsx';
