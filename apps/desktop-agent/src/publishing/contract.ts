export * from './content-media.ts';
